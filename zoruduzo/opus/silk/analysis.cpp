// The order in which a frame is looked at: its pitch, the noise it may have, what of it can be
// predicted, and then how loud the rest is, which gives the quantiser its steps. The result is in
// floating point, and `makeNsqControl` hands it to the quantiser in whole numbers.

#include <cmath>
#include <cstdlib>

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

silkChanEnc::silkChanEnc(int kHz, int subframes) {
  init();
  nbSubfr = subframes;
  if (setFs(kHz, 48000) || resampler.initEnc(kHz * 1000)) std::abort();
  cbRates = kHz == 16 ? ratesWB : ratesNBMB;
  xBuf.resize(size_t(ltpMemLength + frameLength + ahead()));

  cbWght.resize(cb->cb1Q8.size());
  for (int v = 0; v < cb->nVectors; v++) {
    int16_t nlsf[16], w[16];
    for (int i = 0; i < lpcOrder; i++) nlsf[i] = int16_t(cb->cb1Q8[size_t(v * lpcOrder + i)] * 128);
    nlsfVQWeightsLaroia(w, nlsf, lpcOrder);
    for (int i = 0; i < lpcOrder; i++)
      cbWght[size_t(v * lpcOrder + i)] = int16_t(sqrtApprox(w[i] * 65536));
  }
}

void silkChanEnc::reset() {
  forget();
  prevGainQ16 = 65536;
  nsq = {};
  harmShapeSmth = tiltSmth = 0;
}

void silkChanEnc::push(std::span<const int16_t> in, const silkVAD::Result& about) {
  std::copy(in.begin(), in.end(), std::copy(xBuf.begin() + frameLength, xBuf.end(), xBuf.begin()));
  voice = about;
}

void silkChanEnc::x16(int16_t* out) const {
  for (int i = 0; i < frameLength; i++)
    out[i] = base::saturate<int16_t>(std::round(xBuf[size_t(ltpMemLength + i)]));
}

void silkChanEnc::controlSNR(int rate) {
  const std::span<const uint8_t> table = fsKHz == 8    ? std::span<const uint8_t>(silkSNRTableNB)
                                         : fsKHz == 12 ? std::span<const uint8_t>(silkSNRTableMB)
                                                       : std::span<const uint8_t>(silkSNRTableWB);
  if (nbSubfr == 2) rate -= 2000 + fsKHz / 16;
  const int index = std::min((rate + 200) / 400 - 10, int(table.size()) - 1);
  snrQ7 = index > 0 ? 21 * table[size_t(index)] : 0;
}

silkFrameCtl silkChanEnc::analyse(int signalType, int cond) {
  silkFrameCtl c;
  indices = {};
  indices.signalType = int8_t(signalType);
  indices.seed = int8_t(frameCounter++ & 3);

  // Digital silence has no direction to predict: a hint of noise helps.
  for (int i = 0; i < 8; i++)
    xBuf[size_t(ltpMemLength + ahead() + i * (frameLength >> 3))] += (1 - (i & 2)) * 1e-6;

  double res[(2 + 20 + 20) * 16];
  findPitchLags(c, res);
  noiseShapeAnalysis(c, res + ltpMemLength);
  findPredCoefs(c, res);
  processGains(c, cond);
  return c;
}

void silkChanEnc::processGains(silkFrameCtl& c, int cond) {
  const bool voiced = indices.signalType == silkVoiced;
  const double less = voiced ? 1 - 0.5 / (1 + std::exp(-0.25 * (c.ltpPredCodGain - 12))) : 1;
  const double m = std::exp2(0.33 * (21 - snrQ7 / 128.0)) / subfrLength;
  for (int k = 0; k < nbSubfr; k++) {
    const double gain = c.gains[k] * less;
    c.gains[k] = std::min(std::sqrt(gain * gain + c.resNrg[k] * m), 32767.0);
    c.gainsUnqQ16[k] = int32_t(c.gains[k] * 65536);
  }
  int32_t gQ16[4];
  std::copy_n(c.gainsUnqQ16, 4, gQ16);
  setGains(c, gQ16, cond);

  if (voiced) indices.quantOffset = c.ltpPredCodGain + voice.tiltQ15 / 32768.0 <= 1;
  c.lambda = 1 - 0.2 * voice.speechQ8 / 256 - 0.1 * c.inputQuality - 0.2 * c.codingQuality +
             0.8 * silkQuantOffsetsQ10[indices.signalType >> 1][indices.quantOffset] / 1024;
}

void silkChanEnc::setGains(silkFrameCtl& c, int32_t* gQ16, int cond) {
  auto last = int8_t(lastGainIndex);
  gainsQuant(indices.gains, gQ16, last, cond == codeConditionally, nbSubfr);
  for (int k = 0; k < nbSubfr; k++) c.gains[k] = gQ16[k] / 65536.0;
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
    gQ16[k] = silkGainQ16(last);
  }
  prev = int8_t(last);
}

nsqControl silkChanEnc::makeNsqControl(const silkFrameCtl& c) const {
  nsqControl q;
  q.nbSubfr = nbSubfr;
  q.subfrLength = subfrLength;
  q.ltpMemLength = ltpMemLength;
  q.lpcOrder = lpcOrder;
  q.warpingQ16 = warpingQ16();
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
    for (int i = 0; i < lpcOrder; i++) q.predCoefQ12[h][i] = fixed<int16_t>(c.predCoef[h][i], 4096);
  if (indices.signalType == silkVoiced) q.ltpScaleQ14 = silkLTPScalesQ14[indices.ltpScaleIndex];
  q.signalType = indices.signalType;
  q.quantOffset = indices.quantOffset;
  q.nlsfInterpQ2 = indices.nlsfInterpQ2;
  q.seed = indices.seed;
  return q;
}

}  // namespace zoruduzo::opus
