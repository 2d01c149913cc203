// The mid gets most of the bits: as many more as the side's rest is quieter. When there are few,
// the side is made narrower, and below a limit it is left out, which the decoder fills by its
// weights. All changes fade in over 8 ms, as they do in the decoder.

#include "zoruduzo/opus/silk/stereo.h"

#include <cstdlib>

namespace zoruduzo::opus {
namespace {

struct Predictor {
  int32_t weightQ13, ratioQ14;  // ratio: how loud the rest is
};

// The part of y that is x. `amp` has the smoothed loudness of x and of the rest.
Predictor stereoFindPredictor(std::span<const int16_t> x, std::span<const int16_t> y, int32_t* amp,
                              int32_t smoothQ16) {
  auto [nrgX, shiftX] = sumSqrShift(x);
  auto [nrgY, shiftY] = sumSqrShift(y);
  int shift = std::max(shiftX, shiftY);
  shift += shift & 1;
  nrgY >>= shift - shiftY;
  nrgX = std::max(nrgX >> (shift - shiftX), 1);
  int32_t corr = 0;
  for (size_t i = 0; i < x.size(); i++) corr = add32(corr, (x[i] * y[i]) >> shift);

  const int32_t weight = std::clamp(div32VarQ(corr, nrgX, 13), -16384, 16384);
  const int32_t squareQ10 = smulwb(weight, weight);
  const int32_t smooth = std::max(smoothQ16, std::abs(squareQ10));
  auto follow = [&](int32_t& a, int32_t energy) {
    a = smlawb(a, sub32(shl32(sqrtApprox(energy), shift / 2), a), smooth);
  };
  follow(amp[0], nrgX);
  const int32_t rest =
      add32(sub32(nrgY, shl32(smulwb(corr, weight), 4)), shl32(smulwb(nrgX, squareQ10), 6));
  follow(amp[1], rest);
  // Without any x nobody seems to speak, and the loudness stands still. But y is all there is.
  if (nrgX == 1 && corr == 0 && nrgY > 1) return {0, 32767};
  return {weight, std::clamp(div32VarQ(amp[1], std::max(amp[0], 1), 14), 0, 32767)};
}

// To the nearest weights that can be sent.
stereoIx stereoQuantPred(int32_t* predQ13) {
  stereoIx out;
  for (int n = 0; n < 2; n++) {
    int32_t least = INT32_MAX, best = 0;
    bool nearer = true;
    for (int i = 0; i < 15 && nearer; i++) {
      const int32_t low = silkStereoPredQuantQ13[i];
      const int32_t step = smulwb(silkStereoPredQuantQ13[i + 1] - low, 6554);
      for (int j = 0; j < 5 && nearer; j++) {
        const int32_t level = low + step * (2 * j + 1), err = std::abs(predQ13[n] - level);
        nearer = err < least;
        if (!nearer) break;
        least = err;
        best = level;
        out.ix[n][0] = int8_t(i % 3);
        out.ix[n][1] = int8_t(j);
        out.ix[n][2] = int8_t(i / 3);
      }
    }
    predQ13[n] = best;
  }
  predQ13[0] -= predQ13[1];
  return out;
}

// Gives the mid what it needs, and the side the others. Returns the width that this leaves, Q14.
int32_t shareRate(int* rates, int total, int leastMid, int32_t restQ16) {
  rates[0] = div32VarQ(total, 851968 + 3 * restQ16, 19);
  int32_t width = 16384;
  if (rates[0] < leastMid) {
    rates[0] = leastMid;
    const int over = 2 * (total - leastMid) - leastMid;
    width = std::clamp(div32VarQ(over, smulwb(65536 + 3 * restQ16, leastMid), 16), 0, 16384);
  }
  rates[1] = total - rates[0];
  return width;
}

}  // namespace

stereoEncState::Plan stereoEncState::lrToMS(int16_t* x1, int16_t* x2, int totalRate,
                                            int32_t prevSpeechQ8, int fsKHz, int frameLen) {
  int16_t side[silkMaxFrame + 2];
  midAndSide(x1, x2, side, frameLen);

  // It follows fast while somebody speaks.
  const bool short10 = frameLen == 10 * fsKHz;
  const int32_t smooth = smulwb(smulbb(prevSpeechQ8, prevSpeechQ8), short10 ? 328 : 655);
  int32_t weights[2];
  const int32_t rest = predict(x1, side, frameLen, smooth, weights);

  Plan plan;
  const Rates rates{std::max(totalRate - (short10 ? 1200 : 600), 1), 2000 + 600 * fsKHz};
  const int32_t width = shareRate(plan.rates, rates.total, rates.leastMid, rest);
  smthWidthQ14 = int16_t(smlawb(smthWidthQ14, width - smthWidthQ14, smooth));
  const Mix mix = chooseMix(plan, weights, rest, rates);
  holdSide(plan, rates.total, fsKHz, frameLen);
  fadeTo(mix, x2, x1, side, fsKHz, frameLen);
  return plan;
}

// Both with the last two samples of the frame before. `mid` has been the left.
void stereoEncState::midAndSide(int16_t* mid, const int16_t* right, int16_t* side, int frameLen) {
  for (int n = 2; n < frameLen + 2; n++) {
    const int32_t l = mid[n], r = right[n];
    mid[n] = int16_t(rshiftRound(l + r, 1));
    side[n] = int16_t(sat16(rshiftRound(l - r, 1)));
  }
  std::copy_n(sMid, 2, mid);
  std::copy_n(sSide, 2, side);
  std::copy_n(mid + frameLen, 2, sMid);
  std::copy_n(side + frameLen, 2, sSide);
}

// Finds how much of the side's low and high half is in the mid. Gives how loud the rest is, Q16.
int32_t stereoEncState::predict(const int16_t* mid, const int16_t* side, int frameLen,
                                int32_t smoothQ16, int32_t* weightsQ13) {
  struct Halves {
    int16_t low[silkMaxFrame], high[silkMaxFrame];
  };
  auto split = [frameLen](const int16_t* s, Halves& halves) {
    for (int n = 0; n < frameLen; n++) {
      halves.low[n] = int16_t(rshiftRound(s[n] + s[n + 2] + 2 * s[n + 1], 2));
      halves.high[n] = int16_t(s[n + 1] - halves.low[n]);
    }
  };
  Halves m, s;
  split(mid, m);
  split(side, s);
  const size_t n = size_t(frameLen);
  const Predictor low = stereoFindPredictor({m.low, n}, {s.low, n}, midSideAmpQ0, smoothQ16);
  const Predictor high = stereoFindPredictor({m.high, n}, {s.high, n}, midSideAmpQ0 + 2, smoothQ16);
  weightsQ13[0] = low.weightQ13;
  weightsQ13[1] = high.weightQ13;
  return std::min(high.ratioQ14 + 3 * low16(low.ratioQ14), 65536);
}

// A side that is there goes when it can hardly be heard, and comes back when there is a little
// more.
stereoEncState::Mix stereoEncState::chooseMix(Plan& plan, const int32_t* weightsQ13,
                                              int32_t restQ16, Rates rates) const {
  const int32_t heard = smulwb(restQ16, smthWidthQ14);
  const bool gone = widthPrevQ14 == 0;
  const bool silent = gone ? 8 * rates.total < 13 * rates.leastMid || heard < 819
                           : 8 * rates.total < 11 * rates.leastMid || heard < 328;
  const bool whole = !silent && smthWidthQ14 > 15565;
  Mix mix{{weightsQ13[0], weightsQ13[1]}, whole ? 16384 : smthWidthQ14};
  if (!whole)
    for (int32_t& w : mix.weightsQ13) w = (smthWidthQ14 * low16(w)) >> 14;
  plan.ix = stereoQuantPred(mix.weightsQ13);
  if (!silent) return mix;
  if (gone) {
    plan.rates[0] = rates.total;
    plan.rates[1] = 0;
    plan.midOnly = true;
  }
  return {};
}

// The side is left out only when it has been silent for a while.
void stereoEncState::holdSide(Plan& plan, int total, int fsKHz, int frameLen) {
  if (plan.midOnly) {
    silentSideLen = int16_t(silentSideLen + frameLen - 8 * fsKHz);
    if (silentSideLen < 5 * fsKHz)
      plan.midOnly = false;
    else
      silentSideLen = 10000;
  } else {
    silentSideLen = 0;
  }
  if (!plan.midOnly && plan.rates[1] < 1) {
    plan.rates[1] = 1;
    plan.rates[0] = std::max(1, total - 1);
  }
}

// What is left of the side when the mix goes from the last frame's to this one.
void stereoEncState::fadeTo(const Mix& mix, int16_t* out, const int16_t* mid, const int16_t* side,
                            int fsKHz, int frameLen) {
  const int ramp = 8 * fsKHz;
  const int32_t denom = 65536 / ramp, *const weights = mix.weightsQ13;
  int32_t w[2], step[2], wide = widthPrevQ14 * 1024;
  for (int k = 0; k < 2; k++) {
    w[k] = -predPrevQ13[k];
    step[k] = -rshiftRound(smulbb(weights[k] - predPrevQ13[k], denom), 16);
  }
  const int32_t wideStep = smulwb(mix.widthQ14 - widthPrevQ14, denom) * 1024;
  for (int n = 0; n < frameLen; n++) {
    if (n < ramp) {
      w[0] += step[0], w[1] += step[1], wide += wideStep;
    } else {
      w[0] = -weights[0], w[1] = -weights[1], wide = mix.widthQ14 * 1024;
    }
    const int32_t sum = (mid[n] + mid[n + 2] + 2 * mid[n + 1]) * 512;
    int32_t s = smlawb(smulwb(wide, side[n + 1]), sum, w[0]);
    s = smlawb(s, mid[n + 1] * 2048, w[1]);
    out[n + 1] = int16_t(sat16(rshiftRound(s, 8)));
  }
  for (int k = 0; k < 2; k++) predPrevQ13[k] = int16_t(weights[k]);
  widthPrevQ14 = int16_t(mix.widthQ14);
}

void stereoEncodePred(ecEnc& enc, const stereoIx& ix) {
  enc.icdf(5 * ix.ix[0][2] + ix.ix[1][2], silkStereoPredJointICDF, 8);
  for (const int8_t* weight : ix.ix) {
    enc.icdf(weight[0], silkUniform3ICDF, 8);
    enc.icdf(weight[1], silkUniform5ICDF, 8);
  }
}

}  // namespace zoruduzo::opus
