// What the player looks up: pitches, and the waves that modulate them.
#pragma once

#include <array>
#include <cstdint>

namespace zerovura::it {

struct Tables {
  Tables();

  // Factors of 65536.
  std::array<uint32_t, 120> pitchTable;                                // of each note against C-5
  std::array<uint32_t, 257> linearSlideUpTable, linearSlideDownTable;  // in 1/16 semitones
  std::array<uint32_t, 16> fineLinearSlideUpTable, fineLinearSlideDownTable;  // in 1/64

  std::array<int8_t, 768> fineSineData;  // a sine, a falling ramp and a square
};

const Tables& tables();

}  // namespace zerovura::it
