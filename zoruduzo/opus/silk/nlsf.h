// The spectral envelope of SILK: normalised line spectral frequencies (NLSFs, Q15, rising), the
// codebooks that carry them, and the way to the coefficients of a filter.
#pragma once

#include <cstdint>
#include <span>

namespace zoruduzo::opus {

struct nlsfCB {
  int nVectors, order;               // of the first stage; of the filter
  int32_t quantStepSizeQ16;          // of the second stage
  std::span<const uint8_t> cb1Q8;    // nVectors * order
  std::span<const uint8_t> cb1ICDF;  // nVectors for inactive and unvoiced frames, then for voiced
  std::span<const uint8_t> predQ8;   // two sets of order - 1 weights
  std::span<const uint8_t> ecSel;    // order / 2 bytes a vector: which tables and weights it uses
  std::span<const uint8_t> ecICDF;   // rows of 9
  std::span<const int16_t> deltaMinQ15;  // order + 1 least spacings

  // For each coefficient of a first-stage vector: the start of its row in ecICDF, and its weight.
  void unpack(int16_t* ecIx, uint8_t* weights, int cb1Index) const;
  // What an index of the second stage stands for (Q10).
  int32_t step(int index) const;
  // The NLSFs of 1 + order indices.
  void decode(int16_t* nlsf, const int8_t* indices) const;
};
extern const nlsfCB nlsfCBNBMB;  // order 10, for 8 and 12 kHz
extern const nlsfCB nlsfCBWB;    // order 16, for 16 kHz

// Weights (Q2) that are large where two frequencies are close; d is even.
void nlsfVQWeightsLaroia(int16_t* w, const int16_t* nlsf, int d);
// Moves them apart until all spacings hold.
void nlsfStabilize(int16_t* nlsf, const int16_t* deltaMinQ15, int order);
// `quarters` of the way from one to the other; at 4 it has arrived.
void nlsfInterpolate(int16_t* out, const int16_t* from, const int16_t* to, int quarters, int order);
// To the coefficients (Q12) of a stable filter. The order is 10 or 16.
void nlsf2a(int16_t* aQ12, const int16_t* nlsf, int order);

// 1 over the gain of the predictor (Q30), 0 for an unstable one.
int32_t lpcInversePredGain(const int16_t* aQ12, int order);

// Makes the resonances wider: multiplies coefficient i by chirp^(i + 1), chirp in Q16.
void bwexpander32(std::span<int32_t> ar, int32_t chirpQ16);
void bwexpander16(std::span<int16_t> ar, int32_t chirpQ16);

}  // namespace zoruduzo::opus
