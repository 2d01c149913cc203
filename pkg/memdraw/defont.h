// The default font as a font file. Guest programs draw text with it too.
#pragma once

#include <array>
#include <cstdint>

namespace memdraw {

extern const std::array<uint8_t, 5734> Defontdata;

}  // namespace memdraw
