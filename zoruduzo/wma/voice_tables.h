// The tables of WMA Voice.
#pragma once

#include <cstdint>

namespace zoruduzo::wma::voice {

// Line spectral frequencies: what all sets have in common, by the row that the stream chooses.
extern const double meanLsf10[2][10];
// Sets that stand for themselves, in steps: the stages of a set add up.
extern const uint8_t dqLsp10i[384][10];
// What two sets differ by from their place between others: entry 2i + j is frequency i of set j.
extern const uint8_t dqLsp10r[256][20];
// That place, between the set before and the one after them: by index, set, and frequency.
extern const double lsp10IntercoeffA[32][2][10];
extern const double lsp10IntercoeffB[32][2][10];
extern const double meanLsf16[2][16];
extern const uint8_t dqLsp16i1[320][5];
extern const uint8_t dqLsp16i2[192][5];
extern const uint8_t dqLsp16i3[128][6];
extern const uint8_t dqLsp16r1[128][10];
extern const uint8_t dqLsp16r2[128][10];
extern const uint8_t dqLsp16r3[128][12];
extern const double lsp16IntercoeffA[32][2][16];
extern const double lsp16IntercoeffB[32][2][16];
// Noise, and its gains.
extern const double stdCodebook[1000];
extern const double gainSilence[256];
extern const double gainUniversal[64];
// Gains of what repeats, and logarithms of those of the pulses.
extern const double gainCodebookAcb[128];
extern const double gainCodebookFcb[128];
// Samples between samples: taps by 17 and by 4 phases.
extern const double ipol1Coeffs[9][17];
extern const double ipol2Coeffs[8][4];

}  // namespace zoruduzo::wma::voice
