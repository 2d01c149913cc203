// From pulses to samples (RFC 6716, 4.2.7.9). Each pulse becomes an excitation with a random sign;
// a voiced frame adds what the sound was a pitch period ago, and a predictor shapes the rest.
//
// The history for the pitch is the excitation, not the sound. It is taken back from the output with
// the filter of this frame, at its start and, when the second half has a filter of its own,
// again in the middle. All history is kept in units of the gain, so it is scaled whenever
// that changes.

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {
namespace {

// Filters one subframe. s[-order] ... s[-1] are its past.
template <int order>
void shortTerm(int32_t* s, const int32_t* res, const int16_t* aQ12, int32_t gainQ10, int16_t* xq,
               int n) {
  for (int i = 0; i < n; i++) {
    int32_t pred = order / 2;
    for (int j = 0; j < order; j++) pred = smlawb(pred, s[i - 1 - j], aQ12[j]);
    s[i] = addSat32(res[i], lshiftSat32(pred, 4));
    xq[i] = int16_t(sat16(rshiftRound(smulww(s[i], gainQ10), 8)));
  }
}

}  // namespace

void silkChannel::decodeCore(silkControl& ctl, int16_t* xq, const int32_t* pulses) {
  constexpr int most = silkMaxFrame / 4;
  int16_t sLTP[silkMaxFrame];
  int32_t sLTPQ15[2 * silkMaxFrame] = {}, sLPCQ14[16 + most], resQ14[most];

  const int type = indices.signalType;
  const int32_t offset = silkQuantOffsetsQ10[type >> 1][indices.quantOffset] * 16;
  const bool interpolated = indices.nlsfInterpQ2 < 4;
  int32_t seed = indices.seed;
  int32_t* ltp = sLTPQ15 + ltpMemLength;  // where the next sample goes
  std::copy_n(sLPCQ14Buf, 16, sLPCQ14);

  for (int k = 0; k < nbSubfr; k++) {
    const int16_t* aQ12 = ctl.predCoefQ12[k >> 1];
    int16_t* bQ14 = ctl.ltpCoefQ14 + 5 * k;
    const int32_t gainQ16 = ctl.gainsQ16[k], gainQ10 = gainQ16 >> 6;
    int32_t invGainQ31 = inverse32VarQ(gainQ16, 47), gainAdjQ16 = 65536;
    if (gainQ16 != prevGainQ16) {
      gainAdjQ16 = div32VarQ(prevGainQ16, gainQ16, 16);
      for (int i = 0; i < 16; i++) sLPCQ14[i] = smulww(gainAdjQ16, sLPCQ14[i]);
    }
    prevGainQ16 = gainQ16;

    // After a loss the pitch of the made up frames must not end at once.
    bool voiced = type == silkVoiced;
    if (lossCnt && prevSignalType == silkVoiced && !voiced && k < 2) {
      std::fill_n(bQ14, 5, int16_t(0));
      bQ14[2] = 4096;
      ctl.pitchL[k] = lagPrev;
      voiced = true;
    }

    const int lag = ctl.pitchL[k];
    if (voiced) {
      if (k == 0 || (k == 2 && interpolated)) {
        const int start = ltpMemLength - lag - lpcOrder - 2;
        if (k == 2) std::copy_n(xq - 2 * subfrLength, 2 * subfrLength, outBuf + ltpMemLength);
        lpcAnalysisFilter(sLTP + start, outBuf + start + k * subfrLength, aQ12,
                          ltpMemLength - start, lpcOrder);
        if (k == 0) invGainQ31 = shl32(smulwb(invGainQ31, ctl.ltpScaleQ14), 2);
        for (int i = 1; i <= lag + 2; i++) ltp[-i] = smulwb(invGainQ31, sLTP[ltpMemLength - i]);
      } else if (gainAdjQ16 != 65536) {
        for (int i = 1; i <= lag + 2; i++) ltp[-i] = smulww(gainAdjQ16, ltp[-i]);
      }
    }

    for (int i = 0; i < subfrLength; i++) {
      const int32_t pulse = *pulses++;
      seed = silkRand(seed);
      int32_t e = shl32(pulse, 14) - (pulse > 0 ? 1280 : pulse < 0 ? -1280 : 0) + offset;
      if (seed < 0) e = -e;
      seed = add32(seed, pulse);
      excQ14[k * subfrLength + i] = e;
      if (voiced) {
        int32_t pred = 2;
        for (int j = 0; j < 5; j++) pred = smlawb(pred, ltp[2 - lag - j], bQ14[j]);
        e = add32(e, shl32(pred, 1));
        *ltp++ = shl32(e, 1);
      }
      resQ14[i] = e;
    }

    (lpcOrder == 16 ? shortTerm<16> : shortTerm<10>)(sLPCQ14 + 16, resQ14, aQ12, gainQ10, xq,
                                                     subfrLength);
    std::copy_n(sLPCQ14 + subfrLength, 16, sLPCQ14);
    xq += subfrLength;
  }
  std::copy_n(sLPCQ14, 16, sLPCQ14Buf);
}

}  // namespace zoruduzo::opus
