// An encoder has much to choose, and no time to try it all. So each choice has a cheap sign of its
// own: a predictor of two taps that fits a whole frame means a tone; energy that nothing before
// or after it masks means an attack; a spectrum whose sum of magnitudes falls when neighbours
// are added and subtracted has found its better resolution.
//
// Energies are log2 units of amplitude, 6 dB each, with the mean of the band left out.

#include "zoruduzo/opus/celt/decisions.h"

#include <cmath>
#include <numbers>

#include "zoruduzo/opus/celt/shape.h"

namespace zoruduzo::opus {
namespace {

constexpr int kLongest = 960 + celtOverlap;

float median3(const float* x) {
  return std::max(std::min(x[0], x[1]), std::min(std::max(x[0], x[1]), x[2]));
}

float median5(const float* x) {
  float v[5];
  std::copy_n(x, 5, v);
  std::nth_element(v, v + 2, v + 5);
  return v[2];
}

// x[t] = lpc0 x[t - d] + lpc1 x[t - 2d], fitted forwards and backwards. False: there is no such
// thing.
bool toneLPC(std::span<const float> x, size_t d, float& lpc0, float& lpc1) {
  const size_t last = x.size() - 2 * d;
  float r00 = 0, r01 = 0, r02 = 0;
  for (size_t t = 0; t < last; t++) {
    r00 += x[t] * x[t];
    r01 += x[t] * x[t + d];
    r02 += x[t] * x[t + 2 * d];
  }
  float r11 = r00, r12 = r01;
  for (size_t k = 0; k < d; k++) {
    r11 += x[last + k] * x[last + k] - x[k] * x[k];
    r12 += x[last + k] * x[last + d + k] - x[k] * x[k + d];
  }
  float r22 = r11;
  for (size_t k = 0; k < d; k++) r22 += x[last + d + k] * x[last + d + k] - x[d + k] * x[d + k];

  const float R00 = r00 + r22, R01 = r01 + r12, R11 = 2 * r11, R02 = 2 * r02, R12 = R01;
  const float den = R00 * R11 - R01 * R01;
  if (!(den >= 0.001f * R00 * R11) || den == 0) return false;
  auto ratio = [den](float num, float most) {
    return num >= most * den ? most : num <= -most * den ? -most : num / den;
  };
  lpc1 = ratio(R02 * R11 - R01 * R12, 1);
  lpc0 = ratio(R00 * R12 - R02 * R01, 1.999999f);
  return true;
}

}  // namespace

celtTone toneDetect(celtSound in, int length) {
  float mono[kLongest];
  for (int i = 0; i < length; i++)
    mono[i] = in.size() == 2 ? 0.5f * (in[0][i] + in[1][i]) : in[0][i];
  const std::span<const float> x(mono, size_t(length));

  // A low tone hardly bends from one sample to the next, so it is looked at from further away.
  size_t d = 1;
  float lpc0 = 0, lpc1 = 0;
  bool found = toneLPC(x, d, lpc0, lpc1);
  while (d <= 16 && (!found || (lpc0 > 1 && lpc1 < 0))) {
    d *= 2;
    found = toneLPC(x, d, lpc0, lpc1);
  }
  if (!found || !(lpc0 * lpc0 + 3.999999f * lpc1 < 0)) return {};
  return {std::acos(0.5f * lpc0) / float(d), -lpc1};
}

// ---- Attacks ----

namespace {

// 6 * 64 / i, for a harmonic mean.
constexpr uint8_t transientInv[128] = {
    255, 255, 156, 110, 86, 70, 59, 51, 45, 40, 37, 33, 31, 28, 26, 25, 23, 22, 21, 20, 19, 18,
    17,  16,  16,  15,  15, 14, 13, 13, 12, 12, 12, 12, 11, 11, 11, 10, 10, 10, 9,  9,  9,  9,
    9,   9,   8,   8,   8,  8,  8,  7,  7,  7,  7,  7,  7,  6,  6,  6,  6,  6,  6,  6,  6,  6,
    6,   6,   6,   6,   6,  6,  6,  5,  5,  5,  5,  5,  5,  5,  5,  5,  5,  5,  5,  4,  4,  4,
    4,   4,   4,   4,   4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,  4,
    3,   3,   3,   3,   3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  3,  2};

// Two channels side by side. Each step below waits for the one before, and two such chains take no
// longer than one.
typedef float Pair __attribute__((vector_size(8)));

Pair larger(Pair a, Pair b) { return a > b ? a : b; }

// How much of each channel is masked neither by what came before nor by what follows soon.
std::array<int, 2> unmasked(const float* left, const float* right, int length, float decay) {
  const int half = length / 2;
  Pair tmp[kLongest], m0{}, m1{};
  for (int i = 0; i < length; i++) {
    const Pair x{left[i], right[i]}, y = m0 + x;
    m0 = m1 + y - 2 * x;
    m1 = x - 0.5f * y;
    tmp[i] = y;
  }
  std::fill_n(tmp, 12, Pair{});

  Pair mean{}, most{}, mem{};
  for (int j = 0; j < half; j++) {
    const Pair e = tmp[2 * j] * tmp[2 * j] + tmp[2 * j + 1] * tmp[2 * j + 1];
    mean += e;
    mem = e + (1 - decay) * mem;
    tmp[j] = decay * mem;
  }
  mem = Pair{};
  for (int j = half - 1; j >= 0; j--) {
    mem = tmp[j] + 0.875f * mem;
    tmp[j] = 0.125f * mem;
    most = larger(most, tmp[j]);
  }

  std::array<int, 2> result;
  for (int c = 0; c < 2; c++) {
    const float norm =
        64 * float(half) / (std::sqrt(mean[c] * most[c] * 0.5f * float(half)) + 1e-15f);
    int sum = 0;
    for (int j = 12; j < half - 5; j += 4)
      sum += transientInv[int(std::clamp(norm * (tmp[j][c] + 1e-15f), 0.f, 127.f))];
    result[size_t(c)] = 256 * sum / (6 * half - 102);
  }
  return result;
}

}  // namespace

celtTransient transientAnalysis(celtSound in, int length, bool allowWeak, celtTone tone) {
  celtTransient result;
  const auto metrics = unmasked(in.front(), in.back(), length, allowWeak ? 0.03125f : 0.0625f);
  result.tfChan = metrics[1] > metrics[0];
  int metric = std::max(metrics[0], metrics[1]);
  // Less than a period of a low tone looks like an attack.
  if (tone.toneishness > 0.98f && tone.freq < 0.026f) metric = 0;
  result.isTransient = metric > 200;
  if (allowWeak && result.isTransient && metric < 600) {
    result.isTransient = false;
    result.weak = true;
  }
  const float most = std::max(0.f, std::sqrt(27 * float(metric)) - 42);
  result.tfEstimate = std::sqrt(std::max(0.f, 0.0069f * std::min(163.f, most) - 0.139f));
  return result;
}

bool patchTransientDecision(const celtEnergies& now, const celtEnergies& before, int end, int c) {
  // What the old energies mask, one unit a band away from them.
  float spread[celtBands];
  for (int i = 0; i < end; i++) {
    spread[i] = before[size_t(i)];
    if (c == 2) spread[i] = std::max(spread[i], before[size_t(celtBands + i)]);
    if (i > 0) spread[i] = std::max(spread[i], spread[i - 1] - 1);
  }
  for (int i = end - 2; i >= 0; i--) spread[i] = std::max(spread[i], spread[i + 1] - 1);
  float rise = 0;
  for (int k = 0; k < c; k++)
    for (int i = 2; i < end - 1; i++)
      rise +=
          std::max(0.f, std::max(0.f, now[size_t(celtBands * k + i)]) - std::max(0.f, spread[i]));
  return rise / float(c * (end - 3)) > 1;
}

// ---- Time or frequency ----

namespace {

float l1Metric(const float* x, int n, int level, float bias) {
  float sum = 0;
  for (int j = 0; j < n; j++) sum += std::abs(x[j]);
  return sum + float(level) * bias * sum;
}

// The best path through the two states of all bands, which costs `lambda` for each change and
// importance times the distance from what a band wants. Gives its cost.
int bestPath(const celtBandInts& metric, const celtBandInts& importance, int end, int lambda,
             const int8_t* change, bool isTransient, celtBandInts* flags) {
  auto cost = [&](int i, int state) {
    return importance[size_t(i)] * std::abs(metric[size_t(i)] - 2 * change[state]);
  };
  int cost0 = cost(0, 0), cost1 = cost(0, 1) + (isTransient ? 0 : lambda);
  celtBandInts path0{}, path1{};  // where the best way into a state comes from
  for (int i = 1; i < end; i++) {
    path0[size_t(i)] = cost0 >= cost1 + lambda;
    path1[size_t(i)] = cost0 + lambda >= cost1;
    const int next0 = std::min(cost0, cost1 + lambda), next1 = std::min(cost0 + lambda, cost1);
    cost0 = next0 + cost(i, 0);
    cost1 = next1 + cost(i, 1);
  }
  if (flags) {
    int state = cost0 >= cost1;
    for (int i = end - 1; i >= 0; i--) {
      (*flags)[size_t(i)] = state;
      state = (state ? path1 : path0)[size_t(i)];
    }
  }
  return std::min(cost0, cost1);
}

}  // namespace

int tfAnalysis(const celtSpectrum& x, int end, bool isTransient, celtBandInts& tfRes, int lambda,
               float tfEstimate, int tfChan, const celtBandInts& importance) {
  const int lm = x.lm;
  const float bias = 0.04f * std::max(-0.25f, 0.5f - tfEstimate);
  celtBandInts metric{};
  for (int i = 0; i < end; i++) {
    const int n = x.width(i);
    const bool narrow = celtWidth(i) == 1;
    float tmp[celtWidest];
    std::copy_n(x.band(i, tfChan), n, tmp);
    float best = l1Metric(tmp, n, isTransient ? lm : 0, bias);
    int level = 0;
    if (isTransient && !narrow) {
      float shorter[celtWidest];
      std::copy_n(tmp, n, shorter);
      haar1(shorter, n >> lm, 1 << lm);
      if (const float l1 = l1Metric(shorter, n, lm + 1, bias); l1 < best) {
        best = l1;
        level = -1;
      }
    }
    for (int k = 0; k < lm + !(isTransient || narrow); k++) {
      haar1(tmp, n >> k, 1 << k);
      const float l1 = l1Metric(tmp, n, isTransient ? lm - k - 1 : k + 1, bias);
      if (l1 >= best) continue;
      best = l1;
      level = k + 1;
    }
    int& m = metric[size_t(i)];
    m = isTransient ? 2 * level : -2 * level;
    // These can't go further, and would rather.
    if (narrow && (m == 0 || m == -2 * lm)) m--;
  }

  const int8_t* table = tfSelectTable[lm] + 4 * isTransient;
  auto cost = [&](int select, celtBandInts* flags) {
    return bestPath(metric, importance, end, lambda, table + 2 * select, isTransient, flags);
  };
  const int select = isTransient && cost(1, nullptr) < cost(0, nullptr);
  cost(select, &tfRes);
  std::fill(tfRes.begin() + end, tfRes.end(), tfRes[size_t(end - 1)]);
  return select;
}

void tfEncode(int start, int end, bool isTransient, celtBandInts& tfRes, int lm, int tfSelect,
              ecEnc& enc) {
  int budget = int(enc.storage) * 8, logp = isTransient ? 2 : 4;
  const int8_t* table = tfSelectTable[lm] + 4 * isTransient;
  const bool reserved = lm > 0 && enc.tell() + logp + 1 <= budget;
  budget -= reserved;
  int curr = 0, changed = 0;
  for (int i = start; i < end; i++) {
    int& flag = tfRes[size_t(i)];
    if (enc.tell() + logp <= budget) {
      enc.bitLogp(flag ^ curr, unsigned(logp));
      curr = flag;
      changed |= curr;
    }
    flag = curr;
    logp = isTransient ? 4 : 5;
  }
  if (reserved && table[changed] != table[2 + changed])
    enc.bitLogp(tfSelect, 1);
  else
    tfSelect = 0;
  for (int i = start; i < end; i++) tfRes[size_t(i)] = table[2 * tfSelect + tfRes[size_t(i)]];
}

int spreadingDecision(const celtSpectrum& x, int end, const celtBandInts& weight, bool updateHF,
                      celtSpread& state) {
  if (x.width(end - 1) <= 8) return spreadNone;
  int sum = 0, bands = 0, high = 0;
  for (int k = 0; k < x.c; k++)
    for (int i = 0; i < end; i++) {
      const int n = x.width(i);
      if (n <= 8) continue;
      int t0 = 0, t1 = 0, t2 = 0;
      const float* band = x.band(i, k);
      for (int j = 0; j < n; j++) {
        const float v = band[j] * band[j] * float(n);
        t0 += v < 0.25f;
        t1 += v < 0.0625f;
        t2 += v < 0.015625f;
      }
      if (i > celtBands - 4) high += 32 * (t1 + t0) / n;
      sum += ((2 * t2 >= n) + (2 * t1 >= n) + (2 * t0 >= n)) * weight[size_t(i)];
      bands += weight[size_t(i)];
    }

  if (updateHF) {
    if (high) high /= x.c * (end - celtBands + 4);
    state.hfAverage = (state.hfAverage + high) >> 1;
    const int v = state.hfAverage + (state.tapset == 2 ? 4 : state.tapset == 0 ? -4 : 0);
    state.tapset = v > 22 ? 2 : v > 18 ? 1 : 0;
  }
  state.tonalAverage = (256 * sum / bands + state.tonalAverage) >> 1;
  const int v = (3 * state.tonalAverage + 194) >> 2;
  return v < 80 ? spreadAggressive : v < 256 ? spreadNormal : v < 384 ? spreadLight : spreadNone;
}

// ---- Stereo ----

namespace {

float common(const celtSpectrum& x, int band) {
  const float *l = x.band(band), *r = x.band(band, 1);
  float sum = 0;
  for (int j = 0; j < x.width(band); j++) sum += l[j] * r[j];
  return sum;
}

float commonBelow8(const celtSpectrum& x) {
  float sum = 0;
  for (int i = 0; i < 8; i++) sum += common(x, i);
  return sum / 8;
}

}  // namespace

bool stereoAnalysis(const celtSpectrum& x) {
  const int lines = celtEBand5ms[13] << x.lm;
  float sumLR = 1e-15f, sumMS = 1e-15f;
  for (int j = 0; j < lines; j++) {
    const float l = x.band(0)[j], r = x.band(0, 1)[j];
    sumLR += std::abs(l) + std::abs(r);
    sumMS += std::abs(l + r) + std::abs(l - r);
  }
  // Mid and side also take an angle for each band.
  const int w = 2 * lines, thetas = x.lm <= 1 ? 5 : 13;
  return 0.707107f * sumMS * float(w + thetas) > float(w) * sumLR;
}

float updateStereoSaving(const celtSpectrum& x, int intensity, float& saving) {
  const float low = std::min(1.f, std::abs(commonBelow8(x)));
  float least = low;
  for (int i = 8; i < intensity; i++) least = std::min(least, std::abs(common(x, i)));
  auto apart = [](float v) { return float(std::log2(1.001 - double(v * v))); };
  const float logXC = apart(low);
  saving = std::min(saving + 0.25f, -0.5f * std::max(0.5f * logXC, apart(least)));
  return logXC;
}

// ---- Where the bits go ----

int allocTrimAnalysis(const celtEnergies& bandLogE, int end, int c, float logXC, float tfEstimate,
                      const analysisInfo& info) {
  float trim = 4 + std::max(-4.f, 0.75f * logXC), diff = 0;
  for (int k = 0; k < c; k++)
    for (int i = 0; i < end - 1; i++)
      diff += bandLogE[size_t(celtBands * k + i)] * float(2 + 2 * i - end);
  diff /= float(c * (end - 1));
  trim -= std::clamp((diff + 1) / 6, -2.f, 2.f) + 2 * tfEstimate;
  if (info.valid) trim -= std::clamp(2 * (info.tonalitySlope + 0.05f), -2.f, 2.f);
  return int(std::clamp(std::floor(0.5f + trim), 0.f, 10.f));
}

int allocTrimRFC(const celtSpectrum& x, const celtEnergies& bandLogE, int end) {
  int trim = 5;
  if (x.c == 2) {
    const float sum = commonBelow8(x);
    trim = sum > 0.995f ? 1 : sum > 0.92f ? 2 : sum > 0.85f ? 3 : sum > 0.8f ? 4 : 5;
  }
  float diff = 0;
  for (int k = 0; k < x.c; k++)
    for (int i = 0; i < end - 1; i++)
      diff += bandLogE[size_t(celtBands * k + i)] * float(2 * i + 2 - celtBands);
  diff /= float(2 * x.c * (end - 1));
  trim += (diff < -4) + (diff < -10) - (diff > 2) - (diff > 8);
  return std::clamp(trim, 0, 10);
}

namespace {

using Bands = std::array<float, celtBands>;

// What a band would have if it were like its neighbours: they rise and fall only so fast.
// `last` is the last band that stands out from the one below.
void follow(const float* e, int end, const Bands& floor, float* f, int& last) {
  f[0] = e[0];
  for (int i = 1; i < end; i++) {
    if (e[i] > e[i - 1] + 0.5f) last = i;
    f[i] = std::min(f[i - 1] + 1.5f, e[i]);
  }
  for (int i = last - 1; i >= 0; i--) f[i] = std::min({f[i], f[i + 1] + 2, e[i]});
  for (int i = 2; i < end - 2; i++) f[i] = std::max(f[i], median5(e + i - 2) - 1);
  const float low = median3(e) - 1, high = median3(e + end - 3) - 1;
  for (int i = 0; i < 2; i++) {
    f[i] = std::max(f[i], low);
    f[end - 1 - i] = std::max(f[end - 1 - i], high);
  }
  for (int i = 0; i < end; i++) f[i] = std::max(f[i], floor[size_t(i)]);
}

// A pure tone needs its neighbours too, where the window spreads it.
void boostTone(celtTone tone, int end, Bands& boost) {
  const int bin = int(std::floor(0.5f + tone.freq * 120 / std::numbers::pi_v<float>));
  auto near = [&](int i, int distance) {
    return celtEBand5ms[i] - distance <= bin && bin <= celtEBand5ms[i + 1] + distance;
  };
  for (int i = 0; i < end; i++)
    boost[size_t(i)] += 2.f * near(i, 0) + near(i, 1) + near(i, 2) + 0.5f * near(i, 3);
  if (bin < celtEBand5ms[end]) return;
  boost[size_t(end - 1)] += 2;
  boost[size_t(end - 2)] += 1;
}

}  // namespace

celtDynalloc dynallocAnalysis(const celtFrameKind& frame, const celtEnergies& bandLogE,
                              const celtEnergies& bandLogE2, const celtEnergies& oldBandE,
                              celtTone tone, const analysisInfo& info) {
  const int start = frame.start, end = frame.end, c = frame.c;
  celtDynalloc result;

  // The noise of 9 bits, as the ear hears it, and the depth of the signal above it.
  Bands floor{}, signal{};
  result.maxDepth = -31.9f;
  for (int i = 0; i < end; i++) {
    const size_t b = size_t(i);
    floor[b] =
        0.0625f * celtLogN400[i] + 0.5f - 7 - celtEMeans[i] + 0.0062f * float((i + 5) * (i + 5));
    signal[b] = bandLogE[b] - floor[b];
    if (c == 2) signal[b] = std::max(signal[b], bandLogE[celtBands + b] - floor[b]);
    result.maxDepth = std::max(result.maxDepth, signal[b]);
  }

  // Bands that others mask have no say in the spreading.
  Bands mask = signal;
  for (size_t i = 1; i < size_t(end); i++) mask[i] = std::max(mask[i], mask[i - 1] - 2);
  for (size_t i = size_t(end) - 1; i-- > 0;) mask[i] = std::max(mask[i], mask[i + 1] - 3);
  for (size_t i = 0; i < size_t(end); i++) {
    const float above = signal[i] - std::max({0.f, result.maxDepth - 12, mask[i]});
    result.spreadWeight[i] = 32 >> int(std::clamp(-std::floor(0.5f + above), 0.f, 5.f));
  }
  result.importance.fill(13);
  if (frame.effBytes < 30 + 5 * frame.lm) return result;

  // How far each band stands out.
  Bands boost{};
  float f[2][celtBands];
  int last = 0;
  for (int k = 0; k < c; k++) {
    float e[celtBands];
    std::copy_n(bandLogE2.begin() + celtBands * k, celtBands, e);
    for (int i = 0; frame.lm == 0 && i < std::min(8, end); i++)
      e[i] = std::max(e[i], oldBandE[size_t(celtBands * k + i)]);
    follow(e, end, floor, f[k], last);
  }
  for (int i = start; i < end; i++) {
    const size_t b = size_t(i);
    if (c == 2) {
      f[1][i] = std::max(f[1][i], f[0][i] - 4);
      f[0][i] = std::max(f[0][i], f[1][i] - 4);
      boost[b] = (std::max(0.f, bandLogE[b] - f[0][i]) +
                  std::max(0.f, bandLogE[celtBands + b] - f[1][i])) /
                 2;
    } else {
      boost[b] = std::max(0.f, bandLogE[b] - f[0][i]);
    }
    result.importance[b] = int(std::floor(0.5f + 13 * std::exp2(std::min(boost[b], 4.f))));
    if (!frame.isTransient) boost[b] /= 2;
    if (i < 8) boost[b] *= 2;
    if (i >= 12) boost[b] /= 2;
  }
  if (tone.toneishness > 0.98f) boostTone(tone, end, boost);
  for (size_t i = 0; info.valid && i < size_t(std::min(end, 19)); i++)
    boost[i] += float(info.leakBoost[i]) / 64;

  // A boost of 1 is a bit for each line. In a frame of fixed size all of them share two thirds.
  float all = 0;
  for (int i = start; i < end; i++) {
    float& b = boost[size_t(i)];
    b = std::min(b, 4.f);
    all += b * float(8 * ((c * celtWidth(i)) << frame.lm));
  }
  const float most = float(64 * (2 * frame.effBytes / 3));
  const bool limited = !frame.vbr || !frame.isTransient;
  const float share = limited && all > most ? most / all : 1;

  // In steps of what the format has.
  for (int i = start; i < end; i++) {
    const float b = share * boost[size_t(i)];
    const int lines = (c * celtWidth(i)) << frame.lm;
    const int units = int(lines < 6 ? b : lines > 48 ? 8 * b : b * float(lines) / 6);
    result.offsets[size_t(i)] = units;
    result.totBoost += units * boostUnit(lines);
  }
  return result;
}

}  // namespace zoruduzo::opus
