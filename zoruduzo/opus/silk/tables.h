// The symbol tables and codebooks of SILK, for its decoder and encoder.
//
// Inverse cumulative tables (ICDF) have the total 256 and are for `icdf` of the range coder.
#pragma once

#include <cstdint>
#include <span>

namespace zoruduzo::opus {

// ---- Symbols ----

// symbol n: coarse indices n / 5 and n % 5 of the two stereo weights
extern const uint8_t silkStereoPredJointICDF[25];
// symbol 1: only the mid channel is coded
extern const uint8_t silkStereoOnlyCodeMidICDF[2];
// symbol + 1 = the flags of a 40 ms packet, bit i for frame i
extern const uint8_t silkLBRRFlags2ICDF[3];
// the same for 60 ms
extern const uint8_t silkLBRRFlags3ICDF[7];
// symbol = frame type of an inactive frame
extern const uint8_t silkTypeOffsetNoVADICDF[2];
// symbol + 2 = frame type of an active frame
extern const uint8_t silkTypeOffsetVADICDF[4];
// [signal type][symbol]: high part of the first gain
extern const uint8_t silkGainICDF[3][8];
// symbol = gain change + 4
extern const uint8_t silkDeltaGainICDF[41];
// 32 entries for inactive and unvoiced frames, then 32 for voiced
extern const uint8_t silkNLSFCB1ICDFNBMB[64];
// the same for wideband
extern const uint8_t silkNLSFCB1ICDFWB[64];
// 8 rows of 9, codebooks a to h; start a row at 9 × codebook
extern const uint8_t silkNLSFCB2ICDFNBMB[72];
// 8 rows of 9, codebooks i to p
extern const uint8_t silkNLSFCB2ICDFWB[72];
// extension of a residual of -4 or 4
extern const uint8_t silkNLSFExtICDF[7];
// interpolation factor, 4 = none
extern const uint8_t silkNLSFInterpICDF[5];
// high part of an absolute lag
extern const uint8_t silkPitchLagICDF[32];
// symbol 0: absolute lag follows; else change + 9
extern const uint8_t silkPitchDeltaICDF[21];
// contour index, 8 kHz, 10 ms
extern const uint8_t silkPitchContour10msNBICDF[3];
// contour index, 8 kHz, 20 ms
extern const uint8_t silkPitchContourNBICDF[11];
// contour index, 12 and 16 kHz, 10 ms
extern const uint8_t silkPitchContour10msICDF[12];
// contour index, 12 and 16 kHz, 20 ms
extern const uint8_t silkPitchContourICDF[34];
// periodicity index
extern const uint8_t silkLTPPerIndexICDF[3];
// filter index, periodicity 0
extern const uint8_t silkLTPGainICDF0[8];
// filter index, periodicity 1
extern const uint8_t silkLTPGainICDF1[16];
// filter index, periodicity 2
extern const uint8_t silkLTPGainICDF2[32];
// LTP scale index
extern const uint8_t silkLTPScaleICDF[3];
// [voiced][symbol]: rate level
extern const uint8_t silkRateLevelsICDF[2][9];
// [rate level][symbol]: pulse count, 17 = one more LSB. Rate level 10 of the RFC is row 9 read
// from its second entry on
extern const uint8_t silkPulsesPerBlockICDF[10][18];
// split of a pair; the row of pulse count p starts at silkShellCodeTableOffsets[p]
extern const uint8_t silkShellCodeTable0[152];
// split of 4 positions
extern const uint8_t silkShellCodeTable1[152];
// split of 8 positions
extern const uint8_t silkShellCodeTable2[152];
// split of 16 positions
extern const uint8_t silkShellCodeTable3[152];
// [pulse count]; entry 0 is never used
extern const uint8_t silkShellCodeTableOffsets[17];
// one extra magnitude bit
extern const uint8_t silkLSBICDF[2];
// 7 × (offset type + 2 × signal type) + min(pulse count, 6): first value of a two-entry table
// {value, 0}; symbol 0 = negative
extern const uint8_t silkSignICDF[42];
// fine index of a stereo weight
extern const uint8_t silkUniform3ICDF[3];
// low part of a lag at 8 kHz; noise seed
extern const uint8_t silkUniform4ICDF[4];
// sub-step of a stereo weight
extern const uint8_t silkUniform5ICDF[5];
// low part of a lag at 12 kHz
extern const uint8_t silkUniform6ICDF[6];
// low part of a lag at 16 kHz; low part of the first gain
extern const uint8_t silkUniform8ICDF[8];

// ---- Codebooks and values ----

// [index]: stereo weight, Q13
extern const int16_t silkStereoPredQuantQ13[16];
// vector × 10 + coefficient: first-stage vector, Q8
extern const uint8_t silkNLSFCB1NBMBQ8[320];
// vector × 16 + coefficient
extern const uint8_t silkNLSFCB1WBQ8[512];
// set × 9 + coefficient: prediction weight, Q8; set 0 = A, 1 = B
extern const uint8_t silkNLSFPredNBMBQ8[18];
// set × 15 + coefficient; set 0 = C, 1 = D
extern const uint8_t silkNLSFPredWBQ8[30];
// vector × 5 + pair: bit 0 weight set and bits 1 to 3 codebook of the even coefficient, bit 4
// and bits 5 to 7 of the odd one
extern const uint8_t silkNLSFCB2SelectNBMB[160];
// vector × 8 + pair: the same
extern const uint8_t silkNLSFCB2SelectWB[256];
// [position 0 to 10]: least spacing, Q15
extern const int16_t silkNLSFDeltaMinNBMBQ15[11];
// [position 0 to 16]
extern const int16_t silkNLSFDeltaMinWBQ15[17];
// [i]: about 8192 cos(πi / 128). Already doubled: twice the values of the RFC. No rounding of
// the cosine gives it
extern const int16_t silkLSFCosTabQ12[129];
// [subframe][contour]: lag offset, 8 kHz, 10 ms
extern const int8_t silkCBLagsStage2_10ms[2][3];
// [subframe][contour], 8 kHz, 20 ms
extern const int8_t silkCBLagsStage2[4][11];
// [subframe][contour], 12 and 16 kHz, 10 ms
extern const int8_t silkCBLagsStage3_10ms[2][12];
// [subframe][contour], 12 and 16 kHz, 20 ms
extern const int8_t silkCBLagsStage3[4][34];
// [filter][tap], Q7, periodicity 0
extern const int8_t silkLTPGainVQ0[8][5];
// [filter][tap], periodicity 1
extern const int8_t silkLTPGainVQ1[16][5];
// [filter][tap], periodicity 2
extern const int8_t silkLTPGainVQ2[32][5];

// By periodicity index: the LTP filters above, what each one gains, and the bits (Q5) that
// its index takes.
inline constexpr std::span<const int8_t[5]> silkLTPVQ[3] = {silkLTPGainVQ0, silkLTPGainVQ1,
                                                            silkLTPGainVQ2};
extern const std::span<const uint8_t> silkLTPVQGains[3], silkLTPBits[3];

inline constexpr const uint8_t* silkLTPGainICDF[3] = {silkLTPGainICDF0, silkLTPGainICDF1,
                                                      silkLTPGainICDF2};

inline constexpr int32_t silkLTPScalesQ14[3] = {15565, 12288, 8192};
// [voiced][offset type]
inline constexpr int32_t silkQuantOffsetsQ10[2][2] = {{100, 240}, {32, 100}};

// How many of `count` pulses at `size` positions are in the first half.
inline const uint8_t* silkShellICDF(int size, int count) {
  const uint8_t* const table = size == 2   ? silkShellCodeTable0
                               : size == 4 ? silkShellCodeTable1
                               : size == 8 ? silkShellCodeTable2
                                           : silkShellCodeTable3;
  return table + silkShellCodeTableOffsets[count];
}

// How the lag may move from subframe to subframe.
struct silkContours {
  const int8_t* offsets;  // [subframe][contour]
  int count;
  const uint8_t* icdf;

  int at(int subframe, int contour) const { return offsets[subframe * count + contour]; }
};
constexpr silkContours silkContoursOf(int fsKHz, int nbSubfr) {
  if (fsKHz == 8 && nbSubfr == 4) return {silkCBLagsStage2[0], 11, silkPitchContourNBICDF};
  if (fsKHz == 8) return {silkCBLagsStage2_10ms[0], 3, silkPitchContour10msNBICDF};
  if (nbSubfr == 4) return {silkCBLagsStage3[0], 34, silkPitchContourICDF};
  return {silkCBLagsStage3_10ms[0], 12, silkPitchContour10msICDF};
}

// What a decoder delays the sound by, at 48 kHz, for SILK at 8, 12 or 16 kHz.
constexpr int silkDelay(int fsKHz) { return fsKHz == 8 ? 315 : fsKHz == 12 ? 309 : 310; }

// ---- For the encoder's rate control: SNR (Q7, in steps) by bit rate ----

// step k: about (k + 10) × 400 b/s; 8 kHz
extern const uint8_t silkSNRTableNB[107];
// the same, 12 kHz
extern const uint8_t silkSNRTableMB[155];
// the same, 16 kHz
extern const uint8_t silkSNRTableWB[191];

}  // namespace zoruduzo::opus
