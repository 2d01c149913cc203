// When a frame is missing, the last pitch period goes on, with noise from the last excitation,
// and both fade. What fades into is not silence but noise like the background before: without
// it each loss would be a hole. The first true frame after a loss starts softly when it is louder.
//
// No encoder knows of any of this, so it changes nothing that the next frames build on, but for
// the history of a lost frame, which must come from somewhere.

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {
namespace {

// Q15, for the first lost frame and for all others.
constexpr int32_t kHarmonics[] = {32440, 31130};
constexpr int32_t kNoiseVoiced[] = {31130, 26214};
constexpr int32_t kNoiseUnvoiced[] = {32440, 29491};

}  // namespace

void silkChannel::plcReset() {
  plc.pitchLQ8 = frameLength << 7;
  plc.prevGainQ16[0] = plc.prevGainQ16[1] = 65536;
  plc.subfrLength = 20;
  plc.nbSubfr = 2;
}

void silkChannel::plcStep(silkControl& ctl, int16_t* frame, bool lost) {
  if (plc.fsKHz != fsKHz) {
    plcReset();
    plc.fsKHz = fsKHz;
  }
  if (!lost) return plcUpdate(ctl);
  plcConceal(ctl, frame);
  lossCnt++;
}

void silkChannel::plcUpdate(const silkControl& ctl) {
  std::fill(std::begin(plc.ltpCoefQ14), std::end(plc.ltpCoefQ14), int16_t(0));
  if (indices.signalType != silkVoiced) {
    plc.pitchLQ8 = 18 * fsKHz << 8;
  } else {
    // The strongest filter of the last period, as one tap that neither dies out at once nor rings.
    int32_t best = 0;
    const int lastLag = ctl.pitchL[nbSubfr - 1];
    for (int j = 0; j * subfrLength < lastLag && j < nbSubfr; j++) {
      const int k = nbSubfr - 1 - j;
      int32_t sum = 0;
      for (int i = 0; i < 5; i++) sum += ctl.ltpCoefQ14[5 * k + i];
      if (sum > best) best = sum, plc.pitchLQ8 = ctl.pitchL[k] << 8;
    }
    constexpr int32_t least = 11469, most = 15565;  // 0.7 and 0.95
    if (best < least)
      best = (best * low16((least << 10) / std::max(best, 1))) >> 10;
    else if (best > most)
      best = (best * low16((most << 14) / best)) >> 14;
    plc.ltpCoefQ14[2] = int16_t(best);
  }
  std::copy_n(ctl.predCoefQ12[1], lpcOrder, plc.prevLPCQ12);
  plc.prevLTPScaleQ14 = int16_t(ctl.ltpScaleQ14);
  std::copy_n(ctl.gainsQ16 + nbSubfr - 2, 2, plc.prevGainQ16);
  plc.nbSubfr = nbSubfr;
  plc.subfrLength = subfrLength;
}

void silkChannel::plcConceal(silkControl& ctl, int16_t* frame) {
  const int32_t gainQ10[] = {plc.prevGainQ16[0] >> 6, plc.prevGainQ16[1] >> 6};
  const int16_t* aQ12 = plc.prevLPCQ12;
  if (firstFrameAfterReset)
    std::fill(std::begin(plc.prevLPCQ12), std::end(plc.prevLPCQ12), int16_t(0));

  // Noise comes from the quieter of the last two subframes, so that no click repeats.
  const int n = plc.subfrLength;
  int16_t loud[2][silkMaxFrame / 4];
  for (int k = 0; k < 2; k++) {
    const int32_t* exc = excQ14 + (k + plc.nbSubfr - 2) * n;
    for (int i = 0; i < n; i++) loud[k][i] = int16_t(sat16(smulww(exc[i], gainQ10[k]) >> 8));
  }
  const silkEnergy e1 = sumSqrShift({loud[0], size_t(n)}), e2 = sumSqrShift({loud[1], size_t(n)});
  const bool earlier =
      (e1.energy >> std::min(e2.shift, 31)) < (e2.energy >> std::min(e1.shift, 31));
  const int32_t* noise = excQ14 + std::max(0, (plc.nbSubfr - earlier) * n - 128);

  const int first = std::min(lossCnt, 1);
  const bool voiced = prevSignalType == silkVoiced;
  int32_t randScale = plc.randScaleQ14;
  int32_t randGain = (voiced ? kNoiseVoiced : kNoiseUnvoiced)[first];
  bwexpander16({plc.prevLPCQ12, size_t(lpcOrder)}, 64881);
  if (lossCnt == 0) {
    randScale = 16384;
    if (voiced) {
      for (int16_t tap : plc.ltpCoefQ14) randScale -= tap;
      randScale = std::max(low16(randScale), 3277);
      randScale = low16((randScale * plc.prevLTPScaleQ14) >> 14);
    } else {
      // A strong filter would make the noise too loud.
      const int32_t gain = std::clamp(lpcInversePredGain(aQ12, lpcOrder), 1 << 22, 1 << 27);
      randGain = smulwb(gain << 3, randGain) >> 14;
    }
  }

  // The excitation of the past.
  int16_t sLTP[silkMaxFrame];
  int32_t sLTPQ14[2 * silkMaxFrame] = {};
  int lag = rshiftRound(plc.pitchLQ8, 8);
  const int start = ltpMemLength - lag - lpcOrder - 2;
  lpcAnalysisFilter(sLTP + start, outBuf + start, aQ12, ltpMemLength - start, lpcOrder);
  const int32_t invGainQ30 =
      std::min(inverse32VarQ(plc.prevGainQ16[1], 46), std::numeric_limits<int32_t>::max() >> 1);
  for (int i = start + lpcOrder; i < ltpMemLength; i++) sLTPQ14[i] = smulwb(invGainQ30, sLTP[i]);

  // It goes on.
  int32_t seed = plc.randSeed;
  int32_t* at = sLTPQ14 + ltpMemLength;
  for (int k = 0; k < nbSubfr; k++) {
    for (int i = 0; i < subfrLength; i++, at++) {
      int32_t v = 2;
      for (int j = 0; j < 5; j++) v = smlawb(v, at[2 - lag - j], plc.ltpCoefQ14[j]);
      seed = silkRand(seed);
      *at = shl32(smlawb(v, noise[(seed >> 25) & 127], randScale), 2);
    }
    for (int16_t& tap : plc.ltpCoefQ14) tap = int16_t((kHarmonics[first] * tap) >> 15);
    randScale = low16((randScale * low16(randGain)) >> 15);
    plc.pitchLQ8 = std::min(smlawb(plc.pitchLQ8, plc.pitchLQ8, 655), 18 * fsKHz << 8);
    lag = rshiftRound(plc.pitchLQ8, 8);
  }

  int32_t* s = sLTPQ14 + ltpMemLength;
  std::copy_n(sLPCQ14Buf, 16, s - 16);
  for (int i = 0; i < frameLength; i++) {
    int32_t pred = lpcOrder >> 1;
    for (int j = 0; j < lpcOrder; j++) pred = smlawb(pred, s[i - 1 - j], aQ12[j]);
    s[i] = add32(s[i], shl32(pred, 4));
    frame[i] = int16_t(sat16(rshiftRound(smulww(s[i], gainQ10[1]), 8)));
  }
  std::copy_n(s + frameLength - 16, 16, sLPCQ14Buf);

  plc.randSeed = seed;
  plc.randScaleQ14 = int16_t(randScale);
  std::fill(std::begin(ctl.pitchL), std::end(ctl.pitchL), lag);
}

void silkChannel::plcGlue(int16_t* frame, int length) {
  const std::span<int16_t> samples(frame, size_t(length));
  if (lossCnt) {
    const silkEnergy e = sumSqrShift(samples);
    plc.concEnergy = e.energy;
    plc.concEnergyShift = e.shift;
    plc.lastFrameLost = true;
    return;
  }
  if (!plc.lastFrameLost) return;
  plc.lastFrameLost = false;

  auto [energy, shift] = sumSqrShift(samples);
  int32_t made = plc.concEnergy;
  if (shift > plc.concEnergyShift)
    made >>= std::min(shift - plc.concEnergyShift, 31);
  else
    energy >>= std::min(plc.concEnergyShift - shift, 31);
  if (energy <= made) return;

  const int lz = clz32(made) - 1;
  made = shl32(made, lz);
  energy >>= std::max(24 - lz, 0);
  int32_t gainQ16 = sqrtApprox(made / std::max(energy, 1)) << 4;
  const int32_t slope = (65536 - gainQ16) / length * 4;
  for (int16_t& v : samples) {
    v = int16_t(smulwb(gainQ16, v));
    gainQ16 += slope;
    if (gainQ16 > 65536) break;
  }
}

void silkChannel::cngReset() {
  const int step = 32767 / (lpcOrder + 1);
  for (int i = 0; i < lpcOrder; i++) cng.smthNLSFQ15[i] = int16_t((i + 1) * step);
  cng.smthGainQ16 = 0;
  cng.randSeed = 3176576;
}

void silkChannel::cngStep(const silkControl& ctl, int16_t* frame, int length) {
  if (cng.fsKHz != fsKHz) {
    cngReset();
    cng.fsKHz = fsKHz;
  }
  if (lossCnt == 0) {
    std::fill(std::begin(cng.synthState), std::end(cng.synthState), 0);
    if (prevSignalType != silkInactive) return;

    // Background: its envelope, and the excitation of its loudest subframe.
    for (int i = 0; i < lpcOrder; i++) {
      int16_t& smooth = cng.smthNLSFQ15[i];
      smooth = int16_t(smooth + smulwb(prevNLSFQ15[i] - smooth, 16348));
    }
    const int loudest = int(std::max_element(ctl.gainsQ16, ctl.gainsQ16 + nbSubfr) - ctl.gainsQ16);
    std::copy_backward(cng.excBufQ14, cng.excBufQ14 + (nbSubfr - 1) * subfrLength,
                       cng.excBufQ14 + nbSubfr * subfrLength);
    std::copy_n(excQ14 + loudest * subfrLength, subfrLength, cng.excBufQ14);
    for (int i = 0; i < nbSubfr; i++) {
      const int32_t gain = ctl.gainsQ16[i];
      cng.smthGainQ16 = smlawb(cng.smthGainQ16, sub32(gain, cng.smthGainQ16), 4634);
      if (gain < (int64_t(cng.smthGainQ16) * 11599) >> 14) cng.smthGainQ16 = gain;
    }
    return;
  }

  // As much noise as the concealment lacks.
  int32_t gain = smulww(plc.randScaleQ14, plc.prevGainQ16[1]);
  if (gain >= 1 << 21 || cng.smthGainQ16 > 1 << 23) {
    const int32_t has = mul32(gain >> 16, gain >> 16), wants = cng.smthGainQ16 >> 16;
    gain = shl32(sqrtApprox(sub32(mul32(wants, wants), shl32(has, 5))), 16);
  } else {
    const int32_t wants = smulww(cng.smthGainQ16, cng.smthGainQ16);
    gain = shl32(sqrtApprox(sub32(wants, shl32(smulww(gain, gain), 5))), 8);
  }
  const int32_t gainQ10 = gain >> 6;

  int16_t aQ12[16];
  nlsf2a(aQ12, cng.smthNLSFQ15, lpcOrder);
  int mask = 255;
  while (mask > length) mask >>= 1;
  int32_t states[16 + silkMaxFrame];
  std::copy_n(cng.synthState, 16, states);
  int32_t* s = states + 16;
  for (int i = 0; i < length; i++) {
    cng.randSeed = silkRand(cng.randSeed);
    int32_t pred = lpcOrder >> 1;
    for (int j = 0; j < lpcOrder; j++) pred = smlawb(pred, s[i - 1 - j], aQ12[j]);
    s[i] = addSat32(cng.excBufQ14[(cng.randSeed >> 24) & mask], lshiftSat32(pred, 4));
    frame[i] = int16_t(sat16(frame[i] + sat16(rshiftRound(smulww(s[i], gainQ10), 8))));
  }
  std::copy_n(s + length - 16, 16, cng.synthState);
}

}  // namespace zoruduzo::opus
