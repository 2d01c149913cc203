// Tables and rules that the music programs of the Amiga share, and those that came after them.
#pragma once

#include <cstdint>

namespace zerovura::amiga {

// Sixteen rows of 37, for the finetunes 0 to 7 and -8 to -1: the periods of three octaves
// from C-1 on, and a 0. Some more entries, which stood behind the table by chance, are reached
// by arpeggios of the last row.
extern const int16_t PeriodTable[16 * 37 + 15];

// Those of five octaves without a finetune.
extern const int16_t FiveOctaves[60];

extern const uint8_t VibratoTable[32];  // half a wave of a sine, up to 255
extern const uint8_t FunkTable[16];     // the speeds at which a loop is inverted

// A whole sine, in 64 steps.
inline int Sine(int step) {
  const int height = VibratoTable[step & 31];
  return step & 32 ? -height : height;
}

// How far a wave of 256 steps is from its middle, up to 255. The lowest two bits of `form` say
// whether it is a sine, a ramp or a square. `falling`: the ramp is in its second half.
inline int Wave(int form, uint8_t step, bool falling) {
  if (!(form & 3)) return VibratoTable[step >> 2 & 31];
  if (form & 2) return 255;
  const int ramp = step * 2 & 0xF8;
  return falling ? 255 - ramp : ramp;
}

// The volume of a note that starts again, which one of 16 ways may change. Way 6 takes about a
// third, and each program has an arithmetic of its own for that.
int Retriggered(int volume, int way, int way6);

}  // namespace zerovura::amiga
