// How much noise a frame may have, and of what colour. A filter on a scale of frequencies like that
// of the ear follows the sound's spectrum, so that the noise is loud where the sound is. Low
// frequencies, the tilt of speech and the harmonics of the pitch are treated on their own.

#include <cmath>

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/linear.h"

namespace zoruduzo::opus {
namespace {

constexpr int shapeOrder = 24;

typedef double Doubles __attribute__((vector_size(32)));  // a value of each subframe

// Autocorrelations behind a chain of all-passes in place of delays, of all subframes at once.
[[gnu::always_inline]] inline void warpedAutocorr(Doubles* corr, const Doubles* in, double warping,
                                                  int length) {
  Doubles state[shapeOrder + 1] = {}, sum[shapeOrder + 1] = {};
  for (int n = 0; n < length; n++) {
    Doubles t1 = in[n];
    for (int i = 0; i < shapeOrder; i += 2) {
      const Doubles t2 = state[i] + warping * state[i + 1] - warping * t1;
      state[i] = t1;
      sum[i] += in[n] * t1;
      t1 = state[i + 1] + warping * state[i + 2] - warping * t2;
      state[i + 1] = t2;
      sum[i + 1] += in[n] * t2;
    }
    state[shapeOrder] = t1;
    sum[shapeOrder] += in[n] * t1;
  }
  std::copy_n(sum, shapeOrder + 1, corr);
}

// For processors with and without wide registers.
[[gnu::target("avx2")]] void warpedAutocorrWide(Doubles* corr, const Doubles* in, double warping,
                                                int length) {
  warpedAutocorr(corr, in, warping, length);
}
void warpedAutocorrPlain(Doubles* corr, const Doubles* in, double warping, int length) {
  warpedAutocorr(corr, in, warping, length);
}

// The filter as the quantiser runs it, whose first coefficient is 1, with none above 3.999.
void warpedTrue2Monic(double* c, double lambda) {
  constexpr double limit = 3.999;
  double gain = 1;
  auto monic = [&] {
    for (int i = shapeOrder - 1; i > 0; i--) c[i - 1] -= lambda * c[i];
    gain = (1 - lambda * lambda) / (1 + lambda * c[0]);
    for (int i = 0; i < shapeOrder; i++) c[i] *= gain;
  };
  monic();
  for (int iter = 0; iter < 10; iter++) {
    const double* most = std::max_element(
        c, c + shapeOrder, [](double a, double b) { return std::abs(a) < std::abs(b); });
    const double size = std::abs(*most);
    if (size <= limit) return;
    for (int i = 1; i < shapeOrder; i++) c[i - 1] += lambda * c[i];
    for (int i = 0; i < shapeOrder; i++) c[i] /= gain;
    bwexpand(c, shapeOrder,
             0.99 - (0.8 + 0.1 * iter) * (size - limit) / (size * double(most - c + 1)));
    monic();
  }
}

// Whether the energy goes up and down within the frame.
bool uneven(const double* x, int length, int segment) {
  double change = 0, before = 0;
  const int n = length / segment;
  for (int k = 0; k < n; k++) {
    const double now = std::log2(segment + energy(x + k * segment, segment));
    if (k > 0) change += std::abs(now - before);
    before = now;
  }
  return change > 0.6 * (n - 1);
}

}  // namespace

void silkChanEnc::noiseShapeAnalysis(silkFrameCtl& c, const double* pitchRes) {
  const bool voiced = indices.signalType == silkVoiced;
  const double snr = snrQ7 / 128.0, speech = voice.speechQ8 / 256.0;
  c.inputQuality = 0.5 * (voice.qualityQ15[0] + voice.qualityQ15[1]) / 32768;
  c.codingQuality = 1 / (1 + std::exp(-0.25 * (snr - 20)));
  const double adjusted =
      voiced ? snr + 2 * ltpCorr : snr + (-0.4 * snr + 6) * (1 - c.inputQuality);
  if (!voiced) indices.quantOffset = !uneven(pitchRes, frameLength, 2 * fsKHz);

  const double strength = 0.001 * c.predGain, chirp = 0.94 / (1 + strength * strength);
  const double warping = warpingQ16() / 65536.0 + 0.01 * c.codingQuality;
  const int length = 15 * fsKHz;
  Doubles all[15 * 16] = {}, corrs[shapeOrder + 1];
  for (int k = 0; k < nbSubfr; k++) {
    double windowed[15 * 16];
    const double* x = xBuf.data() + ltpMemLength - ahead() + k * subfrLength;
    window(windowed, x, length, 6 * fsKHz);
    for (int i = 0; i < length; i++) all[i][k] = windowed[i];
  }
  const bool wide = __builtin_cpu_supports("avx2");
  (wide ? warpedAutocorrWide : warpedAutocorrPlain)(corrs, all, warping, length);
  for (int k = 0; k < nbSubfr; k++) {
    double corr[shapeOrder + 1];
    for (int i = 0; i <= shapeOrder; i++) corr[i] = corrs[i][k];
    corr[0] += 3e-5 * corr[0] + 1;

    double* a = c.ar + shapeOrder * k;
    const double nrg = predictor(a, corr, shapeOrder);
    double g = a[shapeOrder - 1];
    for (int i = shapeOrder - 2; i >= 0; i--) g = -warping * g + a[i];
    c.gains[k] = std::sqrt(nrg) / (1 + warping * g);
    c.gains[k] = c.gains[k] * std::exp2(-0.16 * adjusted) + std::exp2(0.32);
    bwexpand(a, shapeOrder, chirp);
    warpedTrue2Monic(a, warping);
  }

  const double s = 4 * (1 + 0.5 * (voice.qualityQ15[0] / 32768.0 - 1)) * speech;
  const double tilt = voiced ? -0.25 - 0.2625 * speech : -0.25;
  const double harmonic =
      voiced ? (0.3 + 0.2 * (1 - (1 - c.codingQuality) * c.inputQuality)) * std::sqrt(ltpCorr) : 0;
  for (int k = 0; k < nbSubfr; k++) {
    const double b = voiced ? 0.2 / fsKHz + 3.0 / c.pitchL[k] : 1.3 / fsKHz;
    c.lfMA[k] = b - 1;
    c.lfAR[k] = 1 - b - (voiced ? 1 : 0.6) * b * s;
    harmShapeSmth += 0.4 * (harmonic - harmShapeSmth);
    c.harmShape[k] = harmShapeSmth;
    tiltSmth += 0.4 * (tilt - tiltSmth);
    c.tilt[k] = tiltSmth;
  }
}

}  // namespace zoruduzo::opus
