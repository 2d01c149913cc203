// A steady tone turns its phase by the same angle from one window to the next. So two windows of
// 20 ms, 10 ms apart, are transformed together, as the real and the imaginary part of one
// signal, and each bin is followed: where the second difference of its phase stays near 0 there is
// a tone, elsewhere noise.
//
// Half the rate is enough for that. What lies above 12 kHz is only measured, by the same filter
// that halves the rate.

#include "zoruduzo/opus/celt/tonality.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/vectors.h"
#include "zoruduzo/internal/fft/fft.h"

namespace zoruduzo::opus {
namespace {

constexpr int kSize = 480;  // of a window
// Bins of 50 Hz where bands begin.
constexpr int kEdges[19] = {4,  8,  12, 16, 20,  24,  28,  32,  40, 48,
                            56, 64, 80, 96, 112, 136, 160, 192, 240};
constexpr float kPi = std::numbers::pi_v<float>;

// The rising half.
const std::array<float, 240>& window() {
  static const std::array<float, 240> w = [] {
    std::array<float, 240> v;
    for (size_t i = 0; i < v.size(); i++) {
      const double s = std::sin(std::numbers::pi * double(i + 1) / kSize);
      v[i] = float(std::round(s * s * 1e6) / 1e6);
    }
    return v;
  }();
  return w;
}

// Four bins side by side.
using base::Floats, base::four, base::Ints;

Floats choose(Ints which, Floats a, Floats b) { return which ? a : b; }

// About the angle of x + iy.
Floats fastAtan2(Floats y, Floats x) {
  constexpr float cA = 0.43157974f, cB = 0.67848402f, cC = 0.08595542f;
  const Floats x2 = x * x, y2 = y * y, xy = x * y, half = Floats{} + kPi / 2;
  const Ints steep = x2 < y2;
  const Floats more = choose(steep, y2, x2), less = choose(steep, x2, y2);
  const Floats size = xy * (more + cA * less) / ((more + cB * less) * (more + cC * less));
  const Floats quarter = choose(y < 0, -half, half);
  const Floats angle = choose(steep, quarter - size, size + quarter - choose(xy < 0, -half, half));
  return choose(x2 + y2 < 1e-18f, Floats{}, angle);
}

// What is left of v without its nearest whole number; v is below 4 million.
Floats fraction(Floats v) {
  constexpr float whole = 12582912;  // floats near it have no fraction
  return v - ((v + whole) - whole);
}

Floats magnitude(Floats v) { return choose(v < 0, -v, v); }

template <typename T>
T fourth(T v) {
  return v * v * v * v;
}

}  // namespace

analysisInfo analysisState::run(std::span<const float> pcm, int ch) {
  const size_t most = 960 * size_t(ch);
  for (size_t at = 0; at < pcm.size(); at += most)
    tonality(pcm.subspan(at, std::min(most, pcm.size() - at)), ch);
  return getInfo(int(pcm.size()) / ch);
}

// At most 20 ms.
void analysisState::tonality(std::span<const float> pcm, int ch) {
  const int length = int(pcm.size()) / ch / 2, first = std::min(length, kHeld - memFill_);
  const std::span<const float> now = pcm.first(size_t(2 * first * ch));
  hpEnerAccum_ += downmixResample(now, ch, inmem_.data() + memFill_);
  memFill_ += first;
  if (memFill_ < kHeld) return;

  analysisInfo& info = info_[size_t(writePos_)];
  const analysisInfo& before = info_[size_t((writePos_ + kResults - 1) % kResults)];
  writePos_ = (writePos_ + 1) % kResults;
  if (std::all_of(inmem_.begin(), inmem_.end(), [](float v) { return v == 0; }))
    info = before;
  else
    frame(hpEnerAccum_, info);

  std::copy(inmem_.begin() + kSize, inmem_.end(), inmem_.begin());
  hpEnerAccum_ = downmixResample(pcm.subspan(now.size()), ch, inmem_.data() + 240);
  memFill_ = 240 + length - first;
}

// Every second sample of all channels together. Gives the energy of what is lost by that.
float analysisState::downmixResample(std::span<const float> pcm, int ch, float* y) {
  float* const s = downmixState_;
  auto sample = [&](size_t i) {
    float sum = 0;
    for (int c = 0; c < ch; c++) sum += pcm[i * size_t(ch) + size_t(c)] * 32768;
    if (std::isnan(sum)) return 0.f;
    return std::clamp(sum, -65536.f, 65536.f) / float(ch);
  };
  auto allpass = [](float x, float coef, float& state) {
    const float step = (x - state) * coef, out = state + step;
    state = x + step;
    return out;
  };
  float energy = 0;
  for (size_t i = 0; i < pcm.size() / size_t(ch); i += 2) {
    const float x0 = sample(i), x1 = sample(i + 1);
    const float even = allpass(x0, 0.6074371f, s[0]);
    *y++ = (even + allpass(x1, 0.15063f, s[1])) / 2;
    const float high = even + allpass(-x1, 0.15063f, s[2]);
    energy += high * high;
  }
  return energy * 0x1p-30f;
}

void analysisState::frame(float hpEner, analysisInfo& info) {
  const auto& w = window();
  std::complex<double> in[kSize];
  for (int i = 0; i < 240; i++) {
    const float* mem = inmem_.data();
    const float v = w[size_t(i)];
    in[i] = {v * mem[i], v * mem[240 + i]};
    in[kSize - 1 - i] = {v * mem[kSize - 1 - i], v * mem[kHeld - 1 - i]};
  }
  fft::Fft<double>::of(kSize).forward(in, in);
  std::complex<float> x[kSize];
  for (int i = 0; i < kSize; i++) x[i] = std::complex<float>(in[i] / double(kSize));

  Bins tonality, noisiness;
  phases(x, tonality, noisiness);
  auto energy = [&](int i) { return (std::norm(x[i]) + std::norm(x[kSize - i])) * 0x1p-30f; };
  // Half a log2 unit of energy is one of amplitude.
  auto level = [](float e) { return 0.7213475f * std::log(e + 1e-10f); };

  Levels levels;
  levels[0] = level(std::norm(2.f * x[0]) * 0x1p-30f + energy(1) + energy(2) + energy(3));
  float noisinessSum = 0, relativeSum = 0, slope = 0, frameSum = 0, maxTonality = 0;
  float below = 0, above = hpEner / 3600;
  float bandTonality[kBands];
  for (int b = 0; b < kBands; b++) {
    float sum = 0, tonal = 0, noisy = 0;
    for (int i = kEdges[b]; i < kEdges[b + 1]; i++) {
      const float e = energy(i);
      sum += e;
      tonal += e * std::max(0.f, tonality[size_t(i)]);
      noisy += e * 2 * (0.5f - noisiness[size_t(i)]);
    }
    (kEdges[b] < 64 ? below : above) += sum;
    e_[eCount_][b] = sum;
    noisinessSum += noisy / (1e-15f + sum);
    levels[size_t(b + 1)] = level(sum);
    relativeSum += track(b, std::log(sum + 1e-10f));

    // A band that stays as loud as it was stays as tonal, too.
    float l1 = 0, l2 = 0;
    for (const auto& e : e_) l1 += std::sqrt(e[b]), l2 += e[b];
    const float steady = fourth(std::min(0.99f, l1 / std::sqrt(1e-15f + 8 * l2)));
    float& previous = prevBandTonality_[size_t(b)];
    const float t = std::max(tonal / (1e-15f + sum), steady * previous);
    previous = bandTonality[b] = t;

    frameSum += t - (b >= 9 ? bandTonality[b - 9] : 0);
    maxTonality = std::max(maxTonality, (1 + 0.03f * float(b - kBands)) * frameSum);
    slope += t * float(b - 8);
  }
  leakage(levels, info);

  info.maxPitchRatio = above > below ? below / above : 1;
  const float noise = noisinessSum / kBands, relative = count_ < 10 ? 0.5f : relativeSum / kBands;
  info.activity = noise + (1 - noise) * relative;
  info.tonality = prevTonality_ = std::max(maxTonality / 9, 0.8f * prevTonality_);
  info.tonalitySlope = slope / 64;
  info.valid = true;
  eCount_ = (eCount_ + 1) % 8;
  count_ = std::min(count_ + 1, 10000);
}

void analysisState::phases(const std::complex<float>* x, Bins& tonality, Bins& noisiness) {
  constexpr float pi4 = 640 * 97.40909103f;  // 640 π^4
  auto tonal = [](Floats change) { return 1 / (1 + pi4 * change) - 0.015f; };
  // The sums and differences that are the spectra of the first window and of the second.
  Bins re1, im1, re2, im2;
  for (size_t i = 0; i < kBins; i++) {
    const std::complex<float> a = x[i], b = x[(kSize - i) % kSize];
    re1[i] = a.real() + b.real();
    im1[i] = a.imag() - b.imag();
    re2[i] = a.imag() + b.imag();
    im2[i] = b.real() - a.real();
  }
  Bins second;  // from the second window alone
  for (size_t i = 0; i < kBins; i += 4) {
    const Floats angle1 = fastAtan2(four(&im1[i]), four(&re1[i])) / (2 * kPi);
    const Floats angle2 = fastAtan2(four(&im2[i]), four(&re2[i])) / (2 * kPi);
    const Floats d1 = angle1 - four(&angle_[i]), d2 = angle2 - angle1;
    const Floats m1 = fraction(d1 - four(&dAngle_[i])), m2 = fraction(d2 - d1);
    four(&noisiness[i]) = magnitude(m1) + magnitude(m2);
    const Floats change = fourth(m2);
    four(&tonality[i]) = tonal(0.25f * (four(&d2Angle_[i]) + fourth(m1) + 2 * change));
    four(&second[i]) = tonal(change);
    four(&angle_[i]) = angle2;
    four(&dAngle_[i]) = d2;
    four(&d2Angle_[i]) = change;
  }
  for (size_t i = 2; i < kBins - 1; i++) {
    const float t = std::min(second[i], std::max(second[i - 1], second[i + 1]));
    tonality[i] = 0.9f * std::max(tonality[i], t - 0.1f);
  }
}

// Where the band's energy lies between its lowest and highest.
float analysisState::track(int band, float logE) {
  float &low = lowE_[size_t(band)], &high = highE_[size_t(band)];
  if (count_ == 0) low = high = logE;
  if (high > low + 7.5f) {
    if (high - logE > logE - low)
      high -= 0.01f;
    else
      low += 0.01f;
  }
  if (logE > high) {
    high = logE;
    low = std::max(high - 15, low);
  } else if (logE < low) {
    low = logE;
    high = std::min(low + 15, high);
  }
  return (logE - low) / (1e-5f + high - low);
}

// A window lets every band leak into its neighbours, less and less with the distance. A band that
// is weaker than that is coded too well, and one far above it not well enough.
void analysisState::leakage(const Levels& level, analysisInfo& info) {
  constexpr float offset = 2.5f;
  auto slope = [](int k) { return float(kEdges[k] - kEdges[k - 1]) / 2; };
  Levels from, to;
  from[0] = level[0];
  to[0] = level[0] - offset;
  for (size_t k = 1; k <= kBands; k++) {
    from[k] = std::min(from[k - 1] + slope(int(k)), level[k]);
    to[k] = std::max(to[k - 1] - slope(int(k)), level[k] - offset);
  }
  for (size_t k = kBands - 1; k-- > 0;) {
    from[k] = std::min(from[k + 1] + slope(int(k + 1)), from[k]);
    to[k] = std::max(to[k + 1] - slope(int(k + 1)), to[k]);
  }
  for (size_t k = 0; k <= kBands; k++) {
    const float boost =
        std::max(0.f, to[k] - level[k]) + std::max(0.f, level[k] - (from[k] + offset));
    info.leakBoost[k] = uint8_t(std::min(255.f, std::floor(0.5f + 64 * boost)));
  }
}

analysisInfo analysisState::getInfo(int length) {
  int pos = readPos_;
  readSubframe_ += length / 120;
  readPos_ = (readPos_ + readSubframe_ / 8) % kResults;
  readSubframe_ %= 8;
  if (pos == writePos_) pos = (pos + kResults - 1) % kResults;

  analysisInfo result = info_[size_t(pos)];
  if (!result.valid) return result;
  float most = result.tonality, sum = most;
  int n = 1;
  for (int i = 0; i < 3; i++) {
    pos = (pos + 1) % kResults;
    if (pos == writePos_) break;
    const float t = info_[size_t(pos)].tonality;
    most = std::max(most, t);
    sum += t;
    n++;
  }
  result.tonality = std::max(sum / float(n), most - 0.2f);
  return result;
}

}  // namespace zoruduzo::opus
