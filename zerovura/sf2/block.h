// Sound is made in blocks of 64 frames: within one, nothing but levels and filters moves.
#pragma once

#include <array>

namespace zerovura::sf2 {

inline constexpr int kBlock = 64;
using Block = std::array<float, kBlock>;

}  // namespace zerovura::sf2
