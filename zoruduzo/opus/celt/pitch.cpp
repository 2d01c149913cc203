// The pitch is where a sound looks most like itself a little earlier. Comparing at every lag
// would take long, so a coarse search at a quarter of the rate finds the two best places, a
// closer look at half the rate decides between them, and the neighbours of the best lag tell on
// which side of it the peak lies. Whitening comes first: it flattens the resonances, which
// would look like a pitch of their own.
//
// A sound that repeats after T samples also repeats after 2T, and the longer lag often wins by
// chance. So the fractions of a period are tried as well and preferred when they do nearly as
// good.
//
// Sums run over four values at a time, always in the same order.

#include "zoruduzo/opus/celt/pitch.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "zoruduzo/opus/celt/tables.h"

namespace zoruduzo::opus {
namespace {

typedef float Floats __attribute__((vector_size(16)));

Floats load(const float* p) {
  Floats v;
  std::memcpy(&v, p, sizeof v);
  return v;
}

float dot(const float* a, const float* b, int n) {
  Floats even{}, odd{};
  int i = 0;
  for (; i + 8 <= n; i += 8) {
    even += load(a + i) * load(b + i);
    odd += load(a + i + 4) * load(b + i + 4);
  }
  even += odd;
  float sum = (even[0] + even[1]) + (even[2] + even[3]);
  for (; i < n; i++) sum += a[i] * b[i];
  return sum;
}

// dot() of a with b, b + 1, b + 2 and b + 3.
Floats dots(const float* a, const float* b, int n) {
  Floats even[4]{}, odd[4]{};
  int i = 0;
  for (; i + 8 <= n; i += 8) {
    const Floats low = load(a + i), high = load(a + i + 4);
#pragma GCC unroll 4
    for (int k = 0; k < 4; k++) {
      even[k] += low * load(b + i + k);
      odd[k] += high * load(b + i + k + 4);
    }
  }
  Floats sum;
#pragma GCC unroll 4
  for (int k = 0; k < 4; k++) {
    const Floats s = even[k] + odd[k];
    sum[k] = (s[0] + s[1]) + (s[2] + s[3]);
  }
  for (; i < n; i++) sum += a[i] * load(b + i);
  return sum;
}

// The taps of a comb, and what they give at a place of x.
struct Taps {
  explicit Taps(const celtComb& comb)
      : period(std::max(comb.period, celtCombMinPeriod)),
        centre(comb.gain * combGains[comb.tapset][0]),
        near(comb.gain * combGains[comb.tapset][1]),
        far(comb.gain * combGains[comb.tapset][2]) {}

  float at(const float* x) const {
    const float* p = x - period;
    return centre * p[0] + near * (p[-1] + p[1]) + far * (p[-2] + p[2]);
  }
  Floats four(const float* x) const {
    const float* p = x - period;
    return centre * load(p) + near * (load(p - 1) + load(p + 1)) +
           far * (load(p - 2) + load(p + 2));
  }

  int period;
  float centre, near, far;
};

}  // namespace

void combFilter(float* y, const float* x, celtComb from, celtComb to, int n, int overlap) {
  if (from.gain == 0 && to.gain == 0) {
    if (y != x) std::copy_n(x, n, y);
    return;
  }
  const Taps old(from), now(to);
  overlap = std::min(overlap, n);
  int i = 0;
  for (; i < overlap; i++) {
    const float f = celtWindow120[i] * celtWindow120[i];
    y[i] = x[i] + (1 - f) * old.at(x + i) + f * now.at(x + i);
  }
  // The nearest sample that the filter reads lies 13 back, so four at a time are independent.
  for (; i + 4 <= n; i += 4) {
    const Floats v = load(x + i) + now.four(x + i);
    std::memcpy(y + i, &v, sizeof v);
  }
  for (; i < n; i++) y[i] = x[i] + now.at(x + i);
}

void celtLPC(const float* ac, float* lpc, int p) {
  std::fill_n(lpc, p, 0.f);
  float err = ac[0];
  if (ac[0] == 0) return;
  for (int i = 0; i < p; i++) {
    float sum = ac[i + 1];
    for (int j = 0; j < i; j++) sum += lpc[j] * ac[i - j];
    const float r = -sum / err;
    lpc[i] = r;
    for (int j = 0; j < (i + 1) / 2; j++) {
      const float a = lpc[j], b = lpc[i - 1 - j];
      lpc[j] = a + r * b;
      lpc[i - 1 - j] = b + r * a;
    }
    err -= r * r * err;
    if (err < 0.001f * ac[0]) break;
  }
}

void pitchDownsample(std::span<const float* const> x, float* xlp, int length) {
  const int half = length / 2;
  std::fill_n(xlp, half, 0.f);
  for (const float* channel : x) {
    xlp[0] += 0.5f * (0.5f * channel[1] + channel[0]);
    for (int i = 1; i < half; i++)
      xlp[i] += 0.5f * (0.5f * (channel[2 * i - 1] + channel[2 * i + 1]) + channel[2 * i]);
  }

  float ac[5], lpc[4];
  for (int k = 0; k < 5; k++) ac[k] = dot(xlp + k, xlp, half - k);
  ac[0] = 1.0001f * (ac[0] + 10);
  for (int k = 1; k < 5; k++) ac[k] -= ac[k] * (0.008f * float(k)) * (0.008f * float(k));
  celtLPC(ac, lpc, 4);
  float wide = 1;
  for (float& c : lpc) c *= wide *= 0.9f;

  // The predictor's error, and then a little less of the high frequencies.
  float past[4] = {}, last = 0;
  for (int i = 0; i < half; i++) {
    const float in = xlp[i];
    const float white =
        in + lpc[0] * past[0] + lpc[1] * past[1] + lpc[2] * past[2] + lpc[3] * past[3];
    past[3] = past[2], past[2] = past[1], past[1] = past[0], past[0] = in;
    xlp[i] = white + 0.8f * last;
    last = white;
  }
}

namespace {

// The two lags with the best correlation for their energy, the best one first.
std::array<int, 2> findBestPitch(const float* xcorr, const float* y, int length, int maxPitch) {
  float syy = 1 + dot(y, y, length);
  float num[2] = {-1, -1}, den[2] = {0, 0};
  std::array<int, 2> best = {0, 1};
  for (int i = 0; i < maxPitch; i++) {
    if (xcorr[i] > 0) {
      const float n = xcorr[i] * xcorr[i];
      if (n * den[1] > num[1] * syy) {
        const bool first = n * den[0] > num[0] * syy;
        if (first) num[1] = num[0], den[1] = den[0], best[1] = best[0];
        num[!first] = n, den[!first] = syy, best[!first] = i;
      }
    }
    syy = std::max(1.f, syy + y[i + length] * y[i + length] - y[i] * y[i]);
  }
  return best;
}

// On which side of the middle one the peak of three correlations lies.
int peakSide(float a, float b, float c) {
  if (c - a > 0.7f * (b - a)) return 1;
  return a - c > 0.7f * (b - c) ? -1 : 0;
}

}  // namespace

int pitchSearch(const float* xlp, const float* y, int length, int maxPitch) {
  std::array<float, 512> x4{}, y4{};
  std::array<float, 1024> xcorr{};
  for (int j = 0; j < length / 4; j++) x4[size_t(j)] = xlp[2 * j];
  for (int j = 0; j < (length + maxPitch) / 4; j++) y4[size_t(j)] = y[2 * j];
  for (int i = 0; i < maxPitch / 4; i += 4) {
    const Floats sums = dots(x4.data(), y4.data() + i, length / 4);
    for (int k = 0; k < 4; k++) xcorr[size_t(i + k)] = std::max(-1.f, sums[k]);
  }
  const auto coarse = findBestPitch(xcorr.data(), y4.data(), length / 4, maxPitch / 4);

  const int lags = maxPitch / 2;
  for (int i = 0; i < lags; i++) {
    const bool close = std::abs(i - 2 * coarse[0]) <= 2 || std::abs(i - 2 * coarse[1]) <= 2;
    xcorr[size_t(i)] = close ? std::max(-1.f, dot(xlp, y + i, length / 2)) : 0;
  }
  const int best = findBestPitch(xcorr.data(), y, length / 2, lags)[0];
  if (best <= 0 || best >= lags - 1) return 2 * best;
  const float* c = xcorr.data() + best;
  return 2 * best - peakSide(c[-1], c[0], c[1]);
}

float removeDoubling(const float* x, int maxperiod, int minperiod, int n, int& period,
                     int prevPeriod, float prevGain) {
  constexpr int secondCheck[] = {0, 0, 3, 2, 3, 2, 5, 2, 3, 2, 3, 2, 5, 2, 3, 2};
  const int least = minperiod;
  maxperiod /= 2, minperiod /= 2, n /= 2, prevPeriod /= 2;
  x += maxperiod;
  const int t0 = std::min(period / 2, maxperiod - 1);

  const float xx = dot(x, x, n);
  float xy = dot(x, x - t0, n), yy = dot(x - t0, x - t0, n);
  const float g0 = xy / std::sqrt(1 + xx * yy);
  float gain = g0;
  int t = t0;
  for (int k = 2; k <= 15; k++) {
    const int t1 = (2 * t0 + k) / (2 * k);
    if (t1 < minperiod) break;
    // A true period shows at another multiple as well.
    int t1b = (2 * secondCheck[k] * t0 + k) / (2 * k);
    if (k == 2) t1b = t0 + t1 > maxperiod ? t0 : t0 + t1;
    const float xy1 = dot(x, x - t1, n) + dot(x, x - t1b, n);
    const float yy1 = dot(x - t1, x - t1, n) + dot(x - t1b, x - t1b, n);
    const float g1 = xy1 / std::sqrt(1 + 2 * xx * yy1);
    const int away = std::abs(t1 - prevPeriod);
    const float cont = away <= 1 ? prevGain : away == 2 && 5 * k * k < t0 ? 0.5f * prevGain : 0;
    if (g1 > 0.3f + 0.4f * g0 - cont) xy = xy1, yy = yy1, t = t1, gain = g1;
  }

  const float pg = yy > xy ? xy / (yy + 1) : 1;
  const int side = peakSide(dot(x, x - (t - 1), n), dot(x, x - t, n), dot(x, x - (t + 1), n));
  period = std::max(2 * t + side, least);
  return std::min(pg, gain);
}

}  // namespace zoruduzo::opus
