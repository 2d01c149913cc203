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

}  // namespace

stereoEncState::Plan stereoEncState::lrToMS(int16_t* x1, int16_t* x2, int totalRate,
                                            int32_t prevSpeechQ8, int fsKHz, int frameLen) {
  const size_t length = size_t(frameLen);
  const bool short10 = frameLen == 10 * fsKHz;
  int16_t side[silkMaxFrame + 2];
  for (int n = 2; n < frameLen + 2; n++) {
    const int32_t left = x1[n], right = x2[n];
    x1[n] = int16_t(rshiftRound(left + right, 1));
    side[n] = int16_t(sat16(rshiftRound(left - right, 1)));
  }
  int16_t* const mid = x1;
  std::copy_n(sMid, 2, mid);
  std::copy_n(sSide, 2, side);
  std::copy_n(mid + frameLen, 2, sMid);
  std::copy_n(side + frameLen, 2, sSide);

  int16_t lowMid[silkMaxFrame], highMid[silkMaxFrame], lowSide[silkMaxFrame],
      highSide[silkMaxFrame];
  auto split = [&](const int16_t* s, int16_t* low, int16_t* high) {
    for (int n = 0; n < frameLen; n++) {
      low[n] = int16_t(rshiftRound(s[n] + s[n + 2] + 2 * s[n + 1], 2));
      high[n] = int16_t(s[n + 1] - low[n]);
    }
  };
  split(mid, lowMid, highMid);
  split(side, lowSide, highSide);

  // It follows fast while somebody speaks.
  const int32_t smooth = smulwb(smulbb(prevSpeechQ8, prevSpeechQ8), short10 ? 328 : 655);
  const Predictor low =
      stereoFindPredictor({lowMid, length}, {lowSide, length}, midSideAmpQ0, smooth);
  const Predictor high =
      stereoFindPredictor({highMid, length}, {highSide, length}, midSideAmpQ0 + 2, smooth);
  const int32_t frac = std::min(high.ratioQ14 + 3 * low16(low.ratioQ14), 65536);

  Plan plan;
  const int total = std::max(totalRate - (short10 ? 1200 : 600), 1);
  const int least = 2000 + 600 * fsKHz;  // for the mid
  int32_t width = 16384;
  plan.rates[0] = div32VarQ(total, 851968 + 3 * frac, 19);
  if (plan.rates[0] < least) {
    plan.rates[0] = least;
    width = std::clamp(div32VarQ(2 * (total - least) - least, smulwb(65536 + 3 * frac, least), 16),
                       0, 16384);
  }
  plan.rates[1] = total - plan.rates[0];
  smthWidthQ14 = int16_t(smlawb(smthWidthQ14, width - smthWidthQ14, smooth));

  int32_t pred[2] = {low.weightQ13, high.weightQ13};
  auto narrow = [&] {
    for (int32_t& p : pred) p = (smthWidthQ14 * low16(p)) >> 14;
  };
  const int32_t heard = smulwb(frac, smthWidthQ14);
  if (widthPrevQ14 == 0 && (8 * total < 13 * least || heard < 819)) {
    narrow();
    plan.ix = stereoQuantPred(pred);
    width = pred[0] = pred[1] = 0;
    plan.rates[0] = total;
    plan.rates[1] = 0;
    plan.midOnly = true;
  } else if (widthPrevQ14 != 0 && (8 * total < 11 * least || heard < 328)) {
    narrow();
    plan.ix = stereoQuantPred(pred);
    width = pred[0] = pred[1] = 0;
  } else if (smthWidthQ14 > 15565) {
    plan.ix = stereoQuantPred(pred);
    width = 16384;
  } else {
    narrow();
    plan.ix = stereoQuantPred(pred);
    width = smthWidthQ14;
  }

  // The side is left out only when it has been silent for a while.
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

  const int ramp = 8 * fsKHz;
  const int32_t denom = 65536 / ramp;
  int32_t w[2], step[2], wide = widthPrevQ14 * 1024;
  for (int k = 0; k < 2; k++) {
    w[k] = -predPrevQ13[k];
    step[k] = -rshiftRound(smulbb(pred[k] - predPrevQ13[k], denom), 16);
  }
  const int32_t wideStep = smulwb(width - widthPrevQ14, denom) * 1024;
  for (int n = 0; n < frameLen; n++) {
    if (n < ramp) {
      w[0] += step[0], w[1] += step[1], wide += wideStep;
    } else {
      w[0] = -pred[0], w[1] = -pred[1], wide = width * 1024;
    }
    const int32_t sum = (mid[n] + mid[n + 2] + 2 * mid[n + 1]) * 512;
    int32_t s = smlawb(smulwb(wide, side[n + 1]), sum, w[0]);
    s = smlawb(s, mid[n + 1] * 2048, w[1]);
    x2[n + 1] = int16_t(sat16(rshiftRound(s, 8)));
  }
  for (int k = 0; k < 2; k++) predPrevQ13[k] = int16_t(pred[k]);
  widthPrevQ14 = int16_t(width);
  return plan;
}

void stereoEncodePred(ecEnc& enc, const stereoIx& ix) {
  enc.icdf(5 * ix.ix[0][2] + ix.ix[1][2], silkStereoPredJointICDF, 8);
  for (const int8_t* weight : ix.ix) {
    enc.icdf(weight[0], silkUniform3ICDF, 8);
    enc.icdf(weight[1], silkUniform5ICDF, 8);
  }
}

}  // namespace zoruduzo::opus
