// Sound for one number of channels as sound for another: what a missing speaker would say
// goes to its neighbours. No channel gets louder than full scale by it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace zoruduzo::chmix {

// The frames of `in` with `to` channels in place of `from`; both are at least 1. That is
// `in` itself where they are equal, else `buf`, whose old content is gone. Beyond eight
// channels nobody knows the speakers, and the first channels are copied.
std::span<const float> Mix(std::span<const float> in, int64_t from, int64_t to,
                           std::vector<float>& buf);

}  // namespace zoruduzo::chmix
