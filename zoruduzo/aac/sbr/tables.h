// The numbers that the standard prints for Spectral Band Replication and Parametric Stereo.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace zoruduzo::aac::sbr {

// Codes of numbers that go up by one from `lowest`.
struct CodeTable {
  std::span<const uint8_t> lengths;
  std::span<const uint32_t> codes;
  int lowest;
};

// t: differences along time, f: along frequency; Bal: of the balance of a pair; 15 and 30: steps of
// 1.5 and 3 dB.
extern const CodeTable tEnv15, fEnv15, tEnvBal15, fEnvBal15;
extern const CodeTable tEnv30, fEnv30, tEnvBal30, fEnvBal30, tNoise30, tNoiseBal30;
// Df: along frequency, Dt: along time; 0: coarse steps, 1: fine ones.
extern const CodeTable iidDf0, iidDt0, iidDf1, iidDt1, iccDf, iccDt, ipdDf, ipdDt, opdDf, opdDt;

extern const std::array<float, 640> qmfWindow;
// 512 numbers, and the first 64 again, so that a row of bands can begin at each of them.
extern const std::array<float, 576> noiseRe, noiseIm;

// By output rate, up to 16000, 22050, 24000, 32000, 44100 to 64000 Hz and above, and by the
// start frequency that a header names.
extern const int8_t startOffset[6][16];

// The filters that split the lowest bands, up to the middle of their 13 taps, which the others
// mirror; Q tells into how many parts.
extern const double psG20Q8[7], psG20Q2[7], psG34Q12[7], psG34Q8[7], psG34Q4[7];
// The middles of those parts in bands, times 8 and 24.
extern const int8_t psFCenter20x8[10], psFCenter34x24[32];

extern const int8_t psIIDDefault[15], psIIDFine[31];  // level differences in dB
extern const double psICCRho[8];                      // coherence

}  // namespace zoruduzo::aac::sbr
