// From the spectrum of a channel to its samples.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "zoruduzo/aac/channel.h"

namespace zoruduzo::aac {

// What a block leaves for the next one of its channel.
struct ChState {
  alignas(32) std::array<float, 1024> overlap{};
  uint8_t prevShape = 0;
};

// Gives 1024 samples. What is not finite becomes 0.
void filterbank(const Channel& c, ChState& state, std::span<float, 1024> out);

}  // namespace zoruduzo::aac
