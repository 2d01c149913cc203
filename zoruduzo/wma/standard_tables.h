// The tables of WMA Standard.
#pragma once

#include <cstdint>
#include <span>

namespace zoruduzo::wma {

// The codes of a set of symbols: their lengths, and their bits at the low end of each word.
struct CodeTable {
  std::span<const uint8_t> bits;
  std::span<const uint32_t> codes;
};
// Codes for a coefficient and the zeros before it. Symbol 0 is the escape and 1 the end of the
// block. Then follow, for each level from 1 on, those with 0, 1, 2... zeros: `levels` counts
// them.
struct CoefTable : CodeTable {
  std::span<const uint16_t> levels;
};

extern const CoefTable coefTables[6];
extern const CodeTable scaleTable;  // steps of the envelope, from -60 on
extern const CodeTable hgainTable;  // steps of the gain of a band of noise, from -18 on
// The line spectral pairs, as cosines. Pairs 0, 8 and 9 have only 8 values.
extern const double lspCodebook[10][16];

// Where bands end, in Hz.
inline constexpr int criticalFreqs[25] = {100,  200,  300,  400,  510,   630,   770,  920,  1080,
                                          1270, 1480, 1720, 2000, 2320,  2700,  3150, 3700, 4400,
                                          5300, 6400, 7700, 9500, 12000, 15500, 24500};
// The widths of the bands in blocks of 128, 256 and 512 lines, where they are not critical ones.
using ExpBands = std::span<const uint8_t>[3];
extern const ExpBands expBand22050, expBand32000, expBand44100;

}  // namespace zoruduzo::wma
