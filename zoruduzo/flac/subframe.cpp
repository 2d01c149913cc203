// Each predictor that the format has is tried: its residual is computed, and the bits that
// it would take are counted. This is nearly all of the time that writing a file takes, so it
// runs on eight samples at once, with products of 32 bits where they suffice. That gives the
// same numbers on any processor.
//
// A predictor of its own for these samples comes from their autocorrelation (Levinson's and
// Durbin's recursion gives one for each order on the way), in whole numbers. What rounding
// takes from one coefficient is added to the next.
//
// The residual is written in Rice codes, in 2^porder parts with a parameter each. The sums of
// the parts tell nearly how many bits each order takes. At the best one the bits are counted.

#include "zoruduzo/flac/subframe.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <utility>

namespace zoruduzo::flac {
namespace {

constexpr size_t kShortest = 17;  // samples that a predictor is made for
constexpr unsigned kMostK = 30;   // Rice parameters

typedef int32_t Ints __attribute__((vector_size(32), aligned(4)));
typedef uint32_t Words __attribute__((vector_size(32), aligned(4)));
typedef uint64_t Longs __attribute__((vector_size(32), aligned(4)));
typedef double Doubles __attribute__((vector_size(32), aligned(8)));

#define LOAD(Vector, p) (*reinterpret_cast<const Vector*>(p))

// Each loop is compiled twice, for processors with and without wide registers. The compiler offers
// that too (target_clones), but what it makes crashes with the thread sanitizer.
#define BOTH(name, result, parameters, arguments)                                 \
  [[gnu::target("avx2")]] result name##Wide parameters { return name arguments; } \
  result name##Plain parameters { return name arguments; }

[[gnu::always_inline]] inline void predict(const int32_t* y, size_t n, const int32_t* coef,
                                           size_t order, int shift, int32_t* res) {
  size_t i = order;
  for (; i + 16 <= n; i += 16) {
    Ints a = {}, b = {};
    for (size_t j = 0; j < order; j++) {
      a += coef[j] * LOAD(Ints, y + i - j - 1);
      b += coef[j] * LOAD(Ints, y + i - j + 7);
    }
    *reinterpret_cast<Ints*>(res + i) = LOAD(Ints, y + i) - (a >> shift);
    *reinterpret_cast<Ints*>(res + i + 8) = LOAD(Ints, y + i + 8) - (b >> shift);
  }
  for (; i < n; i++) {
    int32_t sum = 0;
    for (size_t j = 0; j < order; j++) sum += coef[j] * y[i - j - 1];
    res[i] = y[i] - (sum >> shift);
  }
}
BOTH(predict, void,
     (const int32_t* y, size_t n, const int32_t* coef, size_t order, int shift, int32_t* res),
     (y, n, coef, order, shift, res))

// Folds residuals into numbers that are not negative, and gives their sum.
[[gnu::always_inline]] inline uint64_t fold(const int32_t* res, size_t n, uint32_t* folded) {
  Longs sums = {};
  size_t i = 0;
  for (; i + 8 <= n; i += 8) {
    const Ints r = LOAD(Ints, res + i);
    const Words u = (Words)r << 1 ^ (Words)(r >> 31);
    *reinterpret_cast<Words*>(folded + i) = u;
    sums += ((Longs)u & 0xFFFFFFFF) + ((Longs)u >> 32);
  }
  uint64_t sum = sums[0] + sums[1] + sums[2] + sums[3];
  for (; i < n; i++) sum += folded[i] = uint32_t(res[i]) << 1 ^ uint32_t(res[i] >> 31);
  return sum;
}
BOTH(fold, uint64_t, (const int32_t* res, size_t n, uint32_t* folded), (res, n, folded))

struct Three {
  uint64_t sums[3];
};

// The sums of what is left of the numbers behind k, k + 1 and k + 2 low bits.
[[gnu::always_inline]] inline Three highparts(const uint32_t* folded, size_t n, unsigned k) {
  Longs a = {}, b = {}, c = {};
  size_t i = 0;
  for (; i + 8 <= n; i += 8) {
    const Words u = LOAD(Words, folded + i) >> k, v = u >> 1, w = u >> 2;
    a += ((Longs)u & 0xFFFFFFFF) + ((Longs)u >> 32);
    b += ((Longs)v & 0xFFFFFFFF) + ((Longs)v >> 32);
    c += ((Longs)w & 0xFFFFFFFF) + ((Longs)w >> 32);
  }
  Three t = {{a[0] + a[1] + a[2] + a[3], b[0] + b[1] + b[2] + b[3], c[0] + c[1] + c[2] + c[3]}};
  for (; i < n; i++)
    for (unsigned more = 0; more < 3; more++) t.sums[more] += folded[i] >> k >> more;
  return t;
}
BOTH(highparts, Three, (const uint32_t* folded, size_t n, unsigned k), (folded, n, k))

// The sum of the products of values `lag` apart.
[[gnu::always_inline]] inline double correlate(const double* d, size_t n, size_t lag) {
  Doubles a = {}, b = {};
  size_t i = lag;
  for (; i + 8 <= n; i += 8) {
    a += LOAD(Doubles, d + i) * LOAD(Doubles, d + i - lag);
    b += LOAD(Doubles, d + i + 4) * LOAD(Doubles, d + i + 4 - lag);
  }
  a += b;
  double sum = (a[0] + a[2]) + (a[1] + a[3]);
  for (; i < n; i++) sum += d[i] * d[i - lag];
  return sum;
}
BOTH(correlate, double, (const double* d, size_t n, size_t lag), (d, n, lag))

#define BEST(name) (__builtin_cpu_supports("avx2") ? name##Wide : name##Plain)

struct Rice {
  unsigned k;
  uint64_t bits;  // nearly
};

Rice riceParam(uint64_t sum, int64_t count) {
  if (count <= 0) return {0, 0};
  const auto e = int(std::bit_width(std::max<uint64_t>(sum / count, 1)) - 1);
  Rice best = {0, UINT64_MAX};
  for (int k = std::max(e - 1, 0); k <= std::min(e + 1, int(kMostK)); k++)
    if (const uint64_t bits = (sum >> k) + uint64_t(count) * (k + 1); bits < best.bits)
      best = {unsigned(k), bits};
  return best;
}

unsigned precision(size_t n) {
  constexpr size_t kLengths[] = {192, 384, 576, 1152, 2304, 4608};
  return unsigned(7 + (std::ranges::lower_bound(kLengths, n) - kLengths));
}

// Whole numbers of prec bits in place of c, to be shifted right.
bool quantise(std::span<const double> c, unsigned prec, Subframe& sub) {
  double cmax = 0;
  for (double v : c) cmax = std::max(cmax, std::fabs(v));
  if (!(cmax > 0) || !std::isfinite(cmax)) return false;
  int exp;
  std::frexp(cmax, &exp);
  sub.shift = std::min(int(prec) - exp - 1, 15);
  if (sub.shift < 0) return false;
  const double most = std::ldexp(1.0, int(prec) - 1);
  double error = 0;
  for (size_t j = 0; j < c.size(); j++) {
    error += std::ldexp(c[j], sub.shift);
    const double whole = std::clamp(std::round(error), -most, most - 1);
    sub.coef[j] = int32_t(whole);
    error -= whole;
  }
  sub.prec = prec;
  return true;
}

}  // namespace

template <class Sample>
bool lpcResidual(std::span<const Sample> y, std::span<const int32_t> coef, int shift,
                 unsigned width, std::vector<int32_t>& res) {
  res.resize(y.size());
  const size_t order = coef.size();
  if constexpr (sizeof(Sample) == 4) {
    int64_t most = 1;
    for (int32_t c : coef) most += std::abs(c);
    if (most <= int64_t{1} << 30 >> (width - 1)) {
      BEST(predict)(y.data(), y.size(), coef.data(), order, shift, res.data());
      return true;
    }
  }
  for (size_t i = order; i < y.size(); i++) {
    int64_t sum = 0;
    for (size_t j = 0; j < order; j++) sum += coef[j] * int64_t(y[i - j - 1]);
    const int64_t r = y[i] - (sum >> shift);
    if (r > INT32_MAX || r < -INT32_MAX) return false;
    res[i] = int32_t(r);
  }
  return true;
}
template bool lpcResidual(std::span<const int32_t>, std::span<const int32_t>, int, unsigned,
                          std::vector<int32_t>&);
template bool lpcResidual(std::span<const int64_t>, std::span<const int32_t>, int, unsigned,
                          std::vector<int32_t>&);

void Predictor::subframe(std::span<const int32_t> x, unsigned bps, Subframe& best) {
  choose(x, bps, narrow_, best);
}
void Predictor::subframe(std::span<const int64_t> x, unsigned bps, Subframe& best) {
  choose(x, bps, wide_, best);
}

// Of equally short ways the earlier one wins.
template <class Sample>
void Predictor::choose(std::span<const Sample> x, unsigned bps, std::vector<Sample>& y,
                       Subframe& best) {
  const size_t n = x.size();
  const Sample used = std::accumulate(x.begin(), x.end(), Sample(0), std::bit_or<Sample>());
  const unsigned wasted = used ? unsigned(std::countr_zero(std::make_unsigned_t<Sample>(used))) : 0;
  const unsigned width = bps - wasted;
  y.resize(n);
  for (size_t i = 0; i < n; i++) y[i] = x[i] >> wasted;

  best.wasted = wasted;
  best.order = 0;
  best.samples.assign(1, y[0]);
  best.kind = Subframe::constant;
  best.bits = bps + 8;
  if (std::ranges::all_of(y, [&](Sample s) { return s == y[0]; })) return;

  const int64_t header = 8 + wasted;
  best.kind = Subframe::verbatim;
  best.bits = int64_t(n) * width + header;
  next_.wasted = wasted;
  auto attempt = [&](int64_t extra) {
    const auto coef = std::span(next_.coef).first(next_.order);
    if (!lpcResidual<Sample>(y, coef, next_.shift, width, next_.res)) return;
    extra += header + int64_t(next_.order) * width;
    if (!codeResidual(next_, best.bits - extra)) return;
    next_.bits += extra;
    std::swap(best, next_);
  };

  constexpr int32_t kFixed[5][4] = {{}, {1}, {2, -1}, {3, -3, 1}, {4, -6, 4, -1}};
  for (int order = 0; order <= 4 && order < int(n); order++) {
    next_.kind = Subframe::fixed;
    next_.order = order;
    next_.shift = 0;
    std::ranges::copy(kFixed[order], next_.coef.begin());
    attempt(0);
  }
  if (maxLPC_ > 0 && n >= kShortest)
    for (const Subframe& candidate : lpcCandidates<Sample>(y)) {
      next_.kind = Subframe::lpc;
      next_.order = candidate.order;
      next_.prec = candidate.prec;
      next_.shift = candidate.shift;
      next_.coef = candidate.coef;
      attempt(int64_t(next_.order) * next_.prec + 9);
    }

  const size_t plain = best.kind == Subframe::verbatim ? n : best.order;
  best.wasted = wasted;
  best.samples.assign(y.begin(), y.begin() + plain);
}

// A window whose ends fall off over a quarter of the block each.
void Predictor::tukey(size_t n) {
  const auto taper = size_t(0.5 * 0.5 * double(n));
  window_.assign(n, 1);
  for (size_t i = 0; i < taper; i++)
    window_[i] = window_[n - 1 - i] =
        0.5 - 0.5 * std::cos(std::numbers::pi * double(i) / double(taper));
}

// A predictor of each order, the lowest first.
template <class Sample>
std::vector<Subframe> Predictor::lpcCandidates(std::span<const Sample> y) {
  const size_t n = y.size(), most = std::min<size_t>(maxLPC_, n - 1);
  if (window_.size() != n) tukey(n);
  windowed_.resize(n);
  for (size_t i = 0; i < n; i++) windowed_[i] = double(y[i]) * window_[i];
  std::array<double, 33> ac;
  for (size_t lag = 0; lag <= most; lag++) ac[lag] = BEST(correlate)(windowed_.data(), n, lag);

  std::vector<Subframe> candidates;
  if (ac[0] == 0) return candidates;
  ac[0] *= 1.000000001;
  double err = ac[0];
  std::array<double, 33> a = {}, c;
  for (size_t i = 1; i <= most; i++) {
    double r = ac[i];
    for (size_t j = 1; j < i; j++) r += a[j] * ac[i - j];
    r = -r / err;
    a[i] = r;
    for (size_t j = 1; j <= i / 2; j++) {
      const double low = a[j], high = a[i - j];
      a[j] = low + r * high;
      a[i - j] = high + r * low;
    }
    err *= 1 - r * r;
    if (!(err > 0)) break;
    for (size_t j = 0; j < i; j++) c[j] = -a[j + 1];
    Subframe next{.order = int(i)};
    if (quantise(std::span(c).first(i), precision(n), next)) candidates.push_back(std::move(next));
  }
  return candidates;
}

// Sets how the residual is coded. False when that takes `least` bits or more.
bool Predictor::codeResidual(Subframe& sub, int64_t least) {
  const size_t n = sub.res.size(), order = sub.order;
  int highest = 0;
  while (highest < maxPart_ && n % (size_t{2} << highest) == 0 && n >> (highest + 1) > order)
    highest++;

  // The first part lacks what the predictor begins with; zeros there add nothing.
  std::array<uint64_t, 64> sums;
  std::fill_n(sub.res.begin(), order, 0);
  folded_.resize(n);
  const size_t small = n >> highest;
  for (size_t part = 0; part < size_t{1} << highest; part++)
    sums[part] = BEST(fold)(&sub.res[part * small], small, &folded_[part * small]);

  std::array<uint8_t, 64> estimates = {};  // for the best order so far
  uint64_t lowest = UINT64_MAX;
  for (int porder = highest; porder >= 0; porder--) {
    const size_t parts = size_t{1} << porder;
    std::array<uint8_t, 64> params;
    uint64_t cost = 6;
    unsigned largest = 0;
    for (size_t part = 0; part < parts; part++) {
      const auto [k, bits] = riceParam(sums[part], int64_t((n >> porder) - (part ? 0 : order)));
      params[part] = uint8_t(k);
      largest = std::max(largest, k);
      cost += bits;
    }
    cost += parts * (largest >= 15 ? 5 : 4);
    if (cost < lowest) {
      lowest = cost;
      sub.porder = porder;
      estimates = params;
    }
    for (size_t part = 0; part < parts / 2; part++)
      sums[part] = sums[2 * part] + sums[2 * part + 1];
  }

  const size_t parts = size_t{1} << sub.porder, length = n >> sub.porder;
  uint64_t bits = 6;
  unsigned largest = 0;
  sub.params.resize(parts);
  for (size_t part = 0; part < parts; part++) {
    const unsigned e = estimates[part], from = e ? e - 1 : 0, to = std::min(e + 1, kMostK);
    const Three high = BEST(highparts)(&folded_[part * length], length, from);
    uint64_t fewest = UINT64_MAX;
    for (unsigned k = from; k <= to; k++) {
      const uint64_t count = (length - (part ? 0 : order)) * (k + 1) + high.sums[k - from];
      if (count >= fewest) continue;
      fewest = count;
      sub.params[part] = uint8_t(k);
    }
    largest = std::max<unsigned>(largest, sub.params[part]);
    bits += fewest;
    if (int64_t(bits) >= least) return false;
  }
  sub.bits = int64_t(bits + parts * (largest >= 15 ? 5 : 4));
  return sub.bits < least;
}

void Subframe::write(base::HighBitWriter& w, unsigned bps) const {
  w.put(0, 1);
  w.put(uint64_t(kind + order), 6);
  w.put(wasted != 0, 1);
  if (wasted) w.zeros(wasted - 1);
  for (int64_t s : samples) w.put(uint64_t(s), bps - wasted);
  if (kind < fixed) return;
  if (kind == lpc) {
    w.put(prec - 1, 4);
    w.put(uint64_t(shift), 5);
    for (int j = 0; j < order; j++) w.put(uint64_t(coef[j]), prec);
  }

  const bool five = std::ranges::max(params) >= 15;
  w.put(five, 2);
  w.put(uint64_t(porder), 4);
  const size_t length = res.size() >> porder;
  for (size_t part = 0, i = order; part < params.size(); part++) {
    const unsigned k = params[part];
    w.put(k, five ? 5 : 4);
    for (; i < (part + 1) * length; i++) {
      const uint32_t u = uint32_t(res[i]) << 1 ^ uint32_t(res[i] >> 31), high = u >> k;
      const uint64_t code = uint64_t{1} << k | (u & ((uint64_t{1} << k) - 1));
      if (high + k < 63) {
        w.put(code, high + 1 + k);
      } else {
        w.zeros(high);
        w.put(code, k);
      }
    }
  }
}

}  // namespace zoruduzo::flac
