// The order in which a frame is looked at: its pitch, the noise it may have, what of it can be
// predicted, and then how loud the rest is, which gives the quantiser its steps. The result is in
// floating point, and `makeNsqControl` hands it to the quantiser in whole numbers.

#include <cmath>

#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

// What the second stage's indices -4 to 4 cost (Q5) in each of its tables.
constexpr uint8_t ratesNBMB[8][9] = {
    {255, 255, 255, 131, 6, 145, 255, 255, 255},  //
    {255, 255, 236, 93, 15, 96, 255, 255, 255},   //
    {255, 255, 194, 83, 25, 71, 221, 255, 255},   //
    {255, 255, 162, 73, 34, 66, 162, 255, 255},   //
    {255, 210, 126, 73, 43, 57, 173, 255, 255},   //
    {255, 201, 125, 71, 48, 58, 130, 255, 255},   //
    {255, 166, 110, 73, 57, 62, 104, 210, 255},   //
    {255, 251, 123, 65, 55, 68, 100, 171, 255},
};
constexpr uint8_t ratesWB[8][9] = {
    {255, 255, 255, 156, 4, 154, 255, 255, 255},  //
    {255, 255, 227, 102, 15, 92, 255, 255, 255},  //
    {255, 255, 213, 83, 24, 72, 236, 255, 255},   //
    {255, 255, 150, 76, 33, 63, 214, 255, 255},   //
    {255, 190, 121, 77, 43, 55, 185, 255, 255},   //
    {255, 245, 137, 71, 43, 59, 139, 255, 255},   //
    {255, 255, 131, 66, 50, 66, 107, 194, 255},   //
    {255, 166, 116, 76, 55, 53, 125, 255, 255},
};

// To the nearest whole number, as far as T goes.
template <class T>
T fixed(double v, double scale) {
  return base::saturate<T>(std::nearbyint(v * scale));
}

}  // namespace

silkChanEnc::silkChanEnc(int fsKHz, int subframes) : fs(fsKHz), nbSubfr(subframes) {
  const bool wide = fs == 16;
  subfrLen = 5 * fs;
  frameLen = subfrLen * nbSubfr;
  ltpMemLen = 20 * fs;
  laShape = 5 * fs;
  laPitch = 2 * fs;
  pitchWinLen = (nbSubfr == 4 ? 24 : 14) * fs;
  shapeWinLen = 15 * fs;
  warpingQ16 = 983 * fs;
  cb = wide ? &nlsfCBWB : &nlsfCBNBMB;
  predOrder = cb->order;
  cbRates = wide ? ratesWB : ratesNBMB;
  invStepQ6 = wide ? 427 : 356;
  xBuf.resize(size_t(ltpMemLen + frameLen + laShape));
  vad.init();

  cbWght.resize(cb->cb1Q8.size());
  for (int v = 0; v < cb->nVectors; v++) {
    int16_t nlsf[16], w[16];
    for (int i = 0; i < predOrder; i++)
      nlsf[i] = int16_t(cb->cb1Q8[size_t(v * predOrder + i)] * 128);
    nlsfVQWeightsLaroia(w, nlsf, predOrder);
    for (int i = 0; i < predOrder; i++)
      cbWght[size_t(v * predOrder + i)] = int16_t(sqrtApprox(w[i] * 65536));
  }
}

void silkChanEnc::reset() {
  nsq = {};
  lastGainIndex = 10;
  harmShapeSmth = tiltSmth = 0;
  prevLag = 100;
  prevSignalType = silkInactive;
  std::fill(std::begin(prevNLSFq), std::end(prevNLSFq), int16_t(0));
  firstFrame = true;
}

void silkChanEnc::push(std::span<const int16_t> in, const silkVAD::Result& about) {
  std::copy(in.begin(), in.end(), std::copy(xBuf.begin() + frameLen, xBuf.end(), xBuf.begin()));
  voice = about;
}

void silkChanEnc::x16(int16_t* out) const {
  for (int i = 0; i < frameLen; i++)
    out[i] = base::saturate<int16_t>(std::round(xBuf[size_t(ltpMemLen + i)]));
}

void silkChanEnc::controlSNR(int rate) {
  const std::span<const uint8_t> table = fs == 8    ? std::span<const uint8_t>(silkSNRTableNB)
                                         : fs == 12 ? std::span<const uint8_t>(silkSNRTableMB)
                                                    : std::span<const uint8_t>(silkSNRTableWB);
  if (nbSubfr == 2) rate -= 2000 + fs / 16;
  const int index = std::min((rate + 200) / 400 - 10, int(table.size()) - 1);
  snrQ7 = index > 0 ? 21 * table[size_t(index)] : 0;
}

silkFrameCtl silkChanEnc::analyse(int signalType, int cond) {
  silkFrameCtl c;
  c.ix.signalType = int8_t(signalType);
  c.ix.seed = int8_t(frameCounter++ & 3);

  // Digital silence has no direction to predict: a hint of noise helps.
  for (int i = 0; i < 8; i++)
    xBuf[size_t(ltpMemLen + laShape + i * (frameLen >> 3))] += (1 - (i & 2)) * 1e-6;

  double res[(2 + 20 + 20) * 16];
  findPitchLags(c, res);
  noiseShapeAnalysis(c, res + ltpMemLen);
  findPredCoefs(c, res);
  processGains(c, cond);
  return c;
}

void silkChanEnc::processGains(silkFrameCtl& c, int cond) {
  const bool voiced = c.ix.signalType == silkVoiced;
  const double less = voiced ? 1 - 0.5 / (1 + std::exp(-0.25 * (c.ltpPredCodGain - 12))) : 1;
  const double m = std::exp2(0.33 * (21 - snrQ7 / 128.0)) / subfrLen;
  for (int k = 0; k < nbSubfr; k++) {
    const double gain = c.gains[k] * less;
    c.gains[k] = std::min(std::sqrt(gain * gain + c.resNrg[k] * m), 32767.0);
    c.gainsUnqQ16[k] = int32_t(c.gains[k] * 65536);
  }
  int32_t gQ16[4];
  std::copy_n(c.gainsUnqQ16, 4, gQ16);
  c.lastGainIndexPrev = lastGainIndex;
  gainsQuant(c.ix.gains, gQ16, lastGainIndex, cond == codeConditionally, nbSubfr);
  for (int k = 0; k < nbSubfr; k++) c.gains[k] = gQ16[k] / 65536.0;

  if (voiced) c.ix.quantOffset = c.ltpPredCodGain + voice.tiltQ15 / 32768.0 <= 1;
  c.lambda = 1 - 0.2 * voice.speechQ8 / 256 - 0.1 * c.inputQuality - 0.2 * c.codingQuality +
             0.8 * silkQuantOffsetsQ10[c.ix.signalType >> 1][c.ix.quantOffset] / 1024;
}

void gainsQuant(int8_t* ind, int32_t* gQ16, int8_t& prev, bool conditional, int nb) {
  int last = prev;
  for (int k = 0; k < nb; k++) {
    int i = smulwb(2251, lin2log(gQ16[k]) - 2090);
    if (i < last) i++;  // rather the level of before
    i = std::clamp(i, 0, 63);
    if (k == 0 && !conditional) {
      last = std::max(i, last - 4);
      ind[k] = int8_t(last);
    } else {
      // From `wide` on the steps up are twice as large.
      const int wide = 8 + last;
      int d = i - last;
      if (d > wide) d = wide + ((d - wide + 1) >> 1);
      d = std::clamp(d, -4, 36);
      last = d > wide ? std::min(last + 2 * d - wide, 63) : last + d;
      ind[k] = int8_t(d + 4);
    }
    gQ16[k] = log2lin(std::min(((last * 1907825) >> 16) + 2090, 3967));
  }
  prev = int8_t(last);
}

nsqControl silkChanEnc::makeNsqControl(const silkFrameCtl& c) const {
  nsqControl q;
  q.nbSubfr = nbSubfr;
  q.subfrLen = subfrLen;
  q.ltpMemLen = ltpMemLen;
  q.predOrder = predOrder;
  q.warpingQ16 = warpingQ16;
  for (int i = 0; i < 24 * nbSubfr; i++) q.arQ13[i] = fixed<int16_t>(c.ar[i], 8192);
  for (int k = 0; k < nbSubfr; k++) {
    q.lfShpQ14[k] =
        shl32(fixed<int16_t>(c.lfAR[k], 16384), 16) | (fixed<int16_t>(c.lfMA[k], 16384) & 0xFFFF);
    q.tiltQ14[k] = fixed<int32_t>(c.tilt[k], 16384);
    q.harmShapeQ14[k] = fixed<int32_t>(c.harmShape[k], 16384);
    q.gainsQ16[k] = fixed<int32_t>(c.gains[k], 65536);
    q.pitchL[k] = c.pitchL[k];
  }
  q.lambdaQ10 = fixed<int32_t>(c.lambda, 1024);
  for (int i = 0; i < 5 * nbSubfr; i++) q.ltpCoefQ14[i] = fixed<int16_t>(c.ltpCoef[i], 16384);
  for (int h = 0; h < 2; h++)
    for (int i = 0; i < predOrder; i++)
      q.predCoefQ12[h][i] = fixed<int16_t>(c.predCoef[h][i], 4096);
  if (c.ix.signalType == silkVoiced) q.ltpScaleQ14 = silkLTPScalesQ14[c.ix.ltpScaleIndex];
  q.signalType = c.ix.signalType;
  q.quantOffset = c.ix.quantOffset;
  q.nlsfInterpQ2 = c.ix.nlsfInterpQ2;
  q.seed = c.ix.seed;
  return q;
}

}  // namespace zoruduzo::opus
