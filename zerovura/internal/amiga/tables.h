// Tables that the music programs of the Amiga share.
#pragma once

#include <cstdint>

namespace zerovura::amiga {

// Sixteen rows of 37, for the finetunes 0 to 7 and -8 to -1: the periods of three octaves
// from C-1 on, and a 0. Some more entries, which stood behind the table by chance, are reached
// by arpeggios of the last row.
extern const int16_t PeriodTable[16 * 37 + 15];

extern const uint8_t VibratoTable[32];  // half a wave of a sine, up to 255
extern const uint8_t FunkTable[16];     // the speeds at which a loop is inverted

}  // namespace zerovura::amiga
