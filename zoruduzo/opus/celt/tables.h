// The tables of CELT, and what its decoder and encoder both call the frame's parts.
//
// A frame has 120 << LM samples at 48 kHz, LM from 0 to 3, and as many spectral lines a
// channel. Band i holds the lines from celtEBand5ms[i] << LM to celtEBand5ms[i + 1] << LM.
// Inverse cumulative tables (ICDF) are for `icdf` of the range coder.
//
// The transforms stand in zoruduzo/internal/fft: fft::Mdct<float>::of(lines) has CELT's sign and,
// back to samples, its scale.
#pragma once

#include <cstdint>

namespace zoruduzo::opus {

inline constexpr int celtBands = 21;
inline constexpr int celtOverlap = 120;     // samples that two blocks share
inline constexpr int celtMaxPacket = 1275;  // bytes of a frame
inline constexpr float celtSigScale = 32768;
// The LM of a frame's length, or -1.
constexpr int celtSizeIndex(int n) {
  for (int lm = 0; lm < 4; lm++)
    if (n == 120 << lm) return lm;
  return -1;
}
inline constexpr float celtSilenceLogE = -28;
// Prediction of a band's energy from the one below in frames that don't know the one before.
inline constexpr float celtBetaIntr = 4915 / 32768.f;

enum { spreadNone = 0, spreadLight = 1, spreadNormal = 2, spreadAggressive = 3 };

// [band]: first bin at 2.5 ms; entry 21 = end
extern const int16_t celtEBand5ms[22];
inline constexpr int celtWidest = 176;  // lines of a band, at 20 ms
inline int celtWidth(int band) { return celtEBand5ms[band + 1] - celtEBand5ms[band]; }
// [band]: log2 of the band width, 1/8 bit
extern const int16_t celtLogN400[21];
// [n]: log2(n + 1), 1/8 bit, rounded up
extern const uint8_t celtLog2Frac[24];
// [quality][band]: 1/32 bit a bin
extern const uint8_t celtBandAllocation[11][21];
// [band]: mean energy, log2; only 21 bands exist
extern const float celtEMeans[25];
// 84 × LM + 42 × intra + 2 × band: probability of 0 / 128, then decay / 64
extern const uint8_t celtEProbModel[336];
// [LM]: prediction from the frame before
extern const float celtPredCoef[4];
// [LM]: prediction from the band below
extern const float celtBetaCoef[4];
// total 4; symbols 0, 1, 2 = 0, -1, +1
extern const uint8_t smallEnergyICDF[3];
// 21 × (LM + 1) + band: start of a row of celtCacheBits50, -1 = none
extern const int16_t celtCacheIndex50[105];
// a row: count K, then the cost of 1 to K pseudo-pulses less one, 1/8 bit
extern const uint8_t celtCacheBits50[392];
// 21 × (2 × LM + channels - 1) + band
extern const uint8_t celtCacheCaps50[168];
// total 4
extern const uint8_t tapsetICDF[3];
// total 32
extern const uint8_t spreadICDF[4];
// total 128
extern const uint8_t trimICDF[11];
// [LM][4 × transient + 2 × tf_select + flag]
extern const int8_t tfSelectTable[4][8];
// orderings for 2, 4, 8 and 16 blocks; that for s blocks starts at s - 2
extern const uint8_t celtOrdery[30];
// [tapset][centre, ±1, ±2]
extern const float combGains[3][3];
// sin(π/2 sin²(π (i + 1/2) / 240)): the rising side of the overlap; w[i]² + w[119 - i]² = 1
extern const float celtWindow120[120];

}  // namespace zoruduzo::opus
