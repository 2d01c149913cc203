// A transform of n = r * m values is m transforms of r values, turned a little and followed
// by r transforms of m values. Done for each factor in turn, that is the fast Fourier
// transform. Here each step reads one array and writes the other in the order that the next
// step wants (Stockham's form), so nothing is ever sorted, and the inner loops run over
// neighbours, four floats or two doubles at a time.
//
// Only the first step has no neighbours: `stride` 1 means that each group is a value of its
// own. It takes several groups at once and turns the result on its way out.
//
// Real and imaginary parts lie apart. So a complex product is four plain ones, and the
// inverse transform is the forward one with the two parts exchanged.
//
// An MDCT of m lines becomes an Fft of m / 2 values: pairs of lines from both ends are one
// complex value, turned before and after.
//
// Vectors are the compiler's own, of a size that each x86-64 has. No product is fused with a
// sum, so the results are the same everywhere. Short loops over the values of a group must be
// unrolled: else they go through memory, at half the speed.

#include "zoruduzo/internal/fft/fft.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <numbers>
#include <utility>

#include "base/vectors.h"

namespace zoruduzo::fft {
namespace {

#define INLINE [[gnu::always_inline]] inline

using base::Floats, base::reversed;
typedef double Doubles __attribute__((vector_size(16)));
template <typename T>
using Vector = std::conditional_t<sizeof(T) == 4, Floats, Doubles>;
template <typename T>
constexpr size_t kLanes = 16 / sizeof(T);

template <typename V, typename T>
INLINE V load(const T* p) {
  V v;
  std::memcpy(&v, p, sizeof v);
  return v;
}
template <typename V, typename T>
INLINE void store(T* p, V v) {
  std::memcpy(p, &v, sizeof v);
}

INLINE Doubles reversed(Doubles v) { return __builtin_shufflevector(v, v, 1, 0); }
// Every second value of two neighbours, and back.
INLINE Floats evens(Floats a, Floats b) { return __builtin_shufflevector(a, b, 0, 2, 4, 6); }
INLINE Doubles evens(Doubles a, Doubles b) { return __builtin_shufflevector(a, b, 0, 2); }
INLINE Floats odds(Floats a, Floats b) { return __builtin_shufflevector(a, b, 1, 3, 5, 7); }
INLINE Doubles odds(Doubles a, Doubles b) { return __builtin_shufflevector(a, b, 1, 3); }
INLINE Floats low(Floats a, Floats b) { return __builtin_shufflevector(a, b, 0, 4, 1, 5); }
INLINE Doubles low(Doubles a, Doubles b) { return __builtin_shufflevector(a, b, 0, 2); }
INLINE Floats high(Floats a, Floats b) { return __builtin_shufflevector(a, b, 2, 6, 3, 7); }
INLINE Doubles high(Doubles a, Doubles b) { return __builtin_shufflevector(a, b, 1, 3); }

// Four values of each group, which stand in four vectors, to groups that follow each other.
INLINE void storeturned(float* p, const Floats* v) {
  Floats a = low(v[0], v[2]), b = high(v[0], v[2]), c = low(v[1], v[3]), d = high(v[1], v[3]);
  store(p, low(a, c));
  store(p + 4, high(a, c));
  store(p + 8, low(b, d));
  store(p + 12, high(b, d));
}
INLINE void storeturned(double* p, const Doubles* v) {
  store(p, low(v[0], v[1]));
  store(p + 2, low(v[2], v[3]));
  store(p + 4, high(v[0], v[1]));
  store(p + 6, high(v[2], v[3]));
}

// ---- Transforms of R values, in place ----

template <size_t R, typename T, typename V>
INLINE void small(V* re, V* im) {
  if constexpr (R == 2) {
    V r = re[0] - re[1], i = im[0] - im[1];
    re[0] += re[1], im[0] += im[1];
    re[1] = r, im[1] = i;
  }
  if constexpr (R == 3) {
    const T sin = T(0.86602540378443864676);
    V sr = re[1] + re[2], si = im[1] + im[2];
    V dr = (re[1] - re[2]) * sin, di = (im[1] - im[2]) * sin;
    V mr = re[0] - sr * T(0.5), mi = im[0] - si * T(0.5);
    re[0] += sr, im[0] += si;
    re[1] = mr + di, im[1] = mi - dr;
    re[2] = mr - di, im[2] = mi + dr;
  }
  if constexpr (R == 4) {
    V ar = re[0] + re[2], ai = im[0] + im[2], br = re[0] - re[2], bi = im[0] - im[2];
    V cr = re[1] + re[3], ci = im[1] + im[3], dr = re[1] - re[3], di = im[1] - im[3];
    re[0] = ar + cr, im[0] = ai + ci;
    re[1] = br + di, im[1] = bi - dr;
    re[2] = ar - cr, im[2] = ai - ci;
    re[3] = br - di, im[3] = bi + dr;
  }
  if constexpr (R == 5) {
    const T c1 = T(0.30901699437494742410), c2 = T(-0.80901699437494742410);
    const T s1 = T(0.95105651629515357212), s2 = T(0.58778525229247312917);
    V ar = re[1] + re[4], ai = im[1] + im[4], br = re[2] + re[3], bi = im[2] + im[3];
    V cr = re[1] - re[4], ci = im[1] - im[4], dr = re[2] - re[3], di = im[2] - im[3];
    V er = re[0] + ar * c1 + br * c2, ei = im[0] + ai * c1 + bi * c2;
    V fr = re[0] + ar * c2 + br * c1, fi = im[0] + ai * c2 + bi * c1;
    V gr = cr * s1 + dr * s2, gi = ci * s1 + di * s2;
    V hr = cr * s2 - dr * s1, hi = ci * s2 - di * s1;
    re[0] += ar + br, im[0] += ai + bi;
    re[1] = er + gi, im[1] = ei - gr;
    re[2] = fr + hi, im[2] = fi - hr;
    re[3] = fr - hi, im[3] = fi + hr;
    re[4] = er - gi, im[4] = ei + gr;
  }
  if constexpr (R == 8) {
    V er[4] = {re[0], re[2], re[4], re[6]}, ei[4] = {im[0], im[2], im[4], im[6]};
    V fr[4] = {re[1], re[3], re[5], re[7]}, fi[4] = {im[1], im[3], im[5], im[7]};
    small<4, T>(er, ei);
    small<4, T>(fr, fi);
    const T half = T(0.70710678118654752440);  // √½
    V r1 = (fr[1] + fi[1]) * half, i1 = (fi[1] - fr[1]) * half;
    V r3 = (fi[3] - fr[3]) * half, i3 = (fr[3] + fi[3]) * -half;
    re[0] = er[0] + fr[0], im[0] = ei[0] + fi[0];
    re[4] = er[0] - fr[0], im[4] = ei[0] - fi[0];
    re[1] = er[1] + r1, im[1] = ei[1] + i1;
    re[5] = er[1] - r1, im[5] = ei[1] - i1;
    re[2] = er[2] + fi[2], im[2] = ei[2] - fr[2];
    re[6] = er[2] - fi[2], im[6] = ei[2] + fr[2];
    re[3] = er[3] + r3, im[3] = ei[3] + i3;
    re[7] = er[3] - r3, im[7] = ei[3] - i3;
  }
}

template <typename V, typename W>
INLINE void turn(V& re, V& im, W wr, W wi) {
  V r = re * wr - im * wi;
  im = re * wi + im * wr;
  re = r;
}

// ---- Steps ----

// One group: V is a vector of neighbours or a single value.
template <size_t R, bool Turned, typename V, typename T>
INLINE void group(const T* a, T* b, size_t n, size_t from, size_t to, size_t apart, size_t stride,
                  const T* w) {
  V re[R], im[R];
#pragma GCC unroll 8
  for (size_t i = 0; i < R; i++) {
    re[i] = load<V>(a + from + i * apart);
    im[i] = load<V>(a + n + from + i * apart);
  }
  small<R, T>(re, im);
#pragma GCC unroll 8
  for (size_t i = 0; i < R; i++) {
    if (Turned && i) turn(re[i], im[i], w[2 * i - 2], w[2 * i - 1]);
    store(b + to + i * stride, re[i]);
    store(b + n + to + i * stride, im[i]);
  }
}

template <size_t R, bool Turned, typename T>
INLINE void neighbours(const T* a, T* b, size_t n, size_t p, size_t groups, size_t stride,
                       const T* w) {
  const size_t from = stride * p, to = stride * R * p, apart = stride * groups;
  size_t q = 0;
  for (; q + kLanes<T> <= stride; q += kLanes<T>) {
    group<R, Turned, Vector<T>>(a, b, n, from + q, to + q, apart, stride, w);
  }
  for (; q < stride; q++) {
    group<R, Turned, T>(a, b, n, from + q, to + q, apart, stride, w);
  }
}

template <size_t R, typename T>
void step(const T* a, T* b, size_t groups, size_t stride, const T* w) {
  const size_t n = R * groups * stride;
  neighbours<R, false>(a, b, n, 0, groups, stride, w);
  for (size_t p = 1; p < groups; p++) {
    neighbours<R, true>(a, b, n, p, groups, stride, w + 2 * (R - 1) * p);
  }
}

// The step of factor 4 with stride 1. Its table has the factors of each i together.
template <typename T>
void first(const T* a, T* b, size_t groups, const T* w) {
  using V = Vector<T>;
  const size_t n = 4 * groups;
  size_t p = 0;
  for (; p + kLanes<T> <= groups; p += kLanes<T>) {
    V re[4], im[4];
#pragma GCC unroll 8
    for (size_t i = 0; i < 4; i++) {
      re[i] = load<V>(a + p + i * groups);
      im[i] = load<V>(a + n + p + i * groups);
    }
    small<4, T>(re, im);
#pragma GCC unroll 8
    for (size_t i = 1; i < 4; i++) {
      const T* at = w + 2 * (i - 1) * groups + p;
      turn(re[i], im[i], load<V>(at), load<V>(at + groups));
    }
    storeturned(b + 4 * p, re);
    storeturned(b + n + 4 * p, im);
  }
  for (; p < groups; p++) {
    T own[6];
    for (size_t i = 0; i < 6; i++) own[i] = w[i * groups + p];
    group<4, true, T>(a, b, n, p, 4 * p, groups, 1, own);
  }
}

// Two arrays for the steps, kept by each task.
template <typename T>
T* room(size_t n) {
  thread_local std::vector<T> room;
  if (room.size() < n) room.resize(n);
  return room.data();
}

template <typename Plan, typename... Args>
const Plan& shared(Args... args) {
  static std::mutex mu;
  static auto* plans = new std::map<std::tuple<Args...>, std::unique_ptr<Plan>>;
  std::lock_guard lock(mu);
  std::unique_ptr<Plan>& plan = (*plans)[std::tuple(args...)];
  if (!plan) plan = std::make_unique<Plan>(args...);
  return *plan;
}

}  // namespace

// ---- Fft ----

template <typename T>
Fft<T>::Fft(size_t n) : n_(n) {
  size_t left = n, stride = 1;
  while (left > 1) {
    // An 8 where it saves a pass, but not in the first step, which has no neighbours.
    const int twos = std::countr_zero(left);
    const bool eight = (twos == 3 || twos > 4) && (stride > 1 || left == 8);
    const size_t radix = eight ? 8 : left % 4 == 0 ? 4 : left % 2 == 0 ? 2 : left % 3 == 0 ? 3 : 5;
    const size_t groups = left / radix;
    Step step{radix, groups, stride, std::vector<T>(2 * (radix - 1) * groups)};
    for (size_t p = 0; p < groups; p++) {
      for (size_t i = 1; i < radix; i++) {
        const double angle = -2 * std::numbers::pi * double(i * p) / double(left);
        const bool together = stride == 1 && radix == 4;
        const size_t at = together ? 2 * (i - 1) * groups + p : 2 * ((radix - 1) * p + i - 1);
        step.twiddles[at] = T(std::cos(angle));
        step.twiddles[at + (together ? groups : 1)] = T(std::sin(angle));
      }
    }
    steps_.push_back(std::move(step));
    left = groups;
    stride *= radix;
  }
}

template <typename T>
const Fft<T>& Fft<T>::of(size_t n) {
  return shared<Fft>(n);
}

template <typename T>
T* Fft<T>::run(T* a, T* b) const {
  for (const Step& s : steps_) {
    const T* w = s.twiddles.data();
    switch (s.radix) {
      case 2:
        step<2>(a, b, s.groups, s.stride, w);
        break;
      case 3:
        step<3>(a, b, s.groups, s.stride, w);
        break;
      case 4:
        if (s.stride == 1) {
          first(a, b, s.groups, w);
        } else {
          step<4>(a, b, s.groups, s.stride, w);
        }
        break;
      case 5:
        step<5>(a, b, s.groups, s.stride, w);
        break;
      case 8:
        step<8>(a, b, s.groups, s.stride, w);
        break;
    }
    std::swap(a, b);
  }
  return a;
}

template <typename T>
void Fft<T>::forward(std::span<const std::complex<T>> in, std::span<std::complex<T>> out) const {
  T* a = room<T>(4 * n_);
  for (size_t i = 0; i < n_; i++) a[i] = in[i].real(), a[n_ + i] = in[i].imag();
  const T* c = run(a, a + 2 * n_);
  for (size_t i = 0; i < n_; i++) out[i] = {c[i], c[n_ + i]};
}

template <typename T>
void Fft<T>::inverse(std::span<const std::complex<T>> in, std::span<std::complex<T>> out) const {
  T* a = room<T>(4 * n_);
  for (size_t i = 0; i < n_; i++) a[i] = in[i].imag(), a[n_ + i] = in[i].real();
  const T* c = run(a, a + 2 * n_);
  for (size_t i = 0; i < n_; i++) out[i] = {c[n_ + i], c[i]};
}

// ---- Mdct ----

template <typename T>
Mdct<T>::Mdct(size_t m, double scale) : m_(m), fft_(Fft<T>::of(m / 2)), before_(m), after_(m) {
  for (size_t i = 0; i < m / 2; i++) {
    const double angle = -std::numbers::pi * (double(i) + 0.125) / double(m);
    before_[i] = T(scale * std::cos(angle));
    before_[m / 2 + i] = T(scale * std::sin(angle));
    after_[i] = T(std::cos(angle));
    after_[m / 2 + i] = T(std::sin(angle));
  }
}

template <typename T>
const Mdct<T>& Mdct<T>::of(size_t m, double scale) {
  return shared<Mdct>(m, scale);
}

template <typename T>
void Mdct<T>::dct4(std::span<const T> in, std::span<T> out) const {
  using V = Vector<T>;
  constexpr size_t L = kLanes<T>;
  const size_t m = m_, h = m / 2;
  T* a = room<T>(2 * m);
  const T *before = before_.data(), *after = after_.data();

  // a[i] = (in[2i] + j in[m - 1 - 2i]) * before[i]
  //
  // Vectors come from both ends at once: what is in the gaps of one belongs to the other.
  auto prepare = [&](size_t i, V re, V im) {
    turn(re, im, load<V>(before + i), load<V>(before + h + i));
    store(a + i, re);
    store(a + h + i, im);
  };
  const bool whole = h % L == 0;
  for (size_t i = 0; whole && 2 * i < h; i += L) {
    const size_t k = h - L - i;
    const V up0 = load<V>(&in[2 * i]), up1 = load<V>(&in[2 * i + L]);
    const V down0 = load<V>(&in[2 * k]), down1 = load<V>(&in[2 * k + L]);
    prepare(i, evens(up0, up1), reversed(odds(down0, down1)));
    prepare(k, evens(down0, down1), reversed(odds(up0, up1)));
  }
  for (size_t i = 0; !whole && i < h; i++) {
    a[i] = in[2 * i], a[h + i] = in[m - 1 - 2 * i];
    turn(a[i], a[h + i], before[i], before[h + i]);
  }

  const T* c = fft_.run(a, a + m);

  // c * after: its real part goes to out[2i], its negative imaginary part to out[m - 1 - 2i]
  for (size_t i = 0; whole && 2 * i < h; i += L) {
    const size_t k = h - L - i;
    V re0 = load<V>(c + i), im0 = load<V>(c + h + i), re1 = load<V>(c + k),
      im1 = load<V>(c + h + k);
    turn(re0, im0, load<V>(after + i), load<V>(after + h + i));
    turn(re1, im1, load<V>(after + k), load<V>(after + h + k));
    im0 = reversed(-im0), im1 = reversed(-im1);
    store(&out[2 * i], low(re0, im1));
    store(&out[2 * i + L], high(re0, im1));
    store(&out[2 * k], low(re1, im0));
    store(&out[2 * k + L], high(re1, im0));
  }
  for (size_t i = 0; !whole && i < h; i++) {
    T re = c[i], im = c[h + i];
    turn(re, im, after[i], after[h + i]);
    out[2 * i] = re;
    out[m - 1 - 2 * i] = -im;
  }
}

template <typename T>
void Mdct<T>::forward(std::span<const T> in, std::span<T> lines) const {
  const size_t m = m_, h = m / 2;
  T* folded = room<T>(3 * m) + 2 * m;  // behind what dct4 uses
  for (size_t i = 0; i < h; i++) {
    folded[i] = -in[3 * h - 1 - i] - in[3 * h + i];
    folded[h + i] = in[i] - in[m - 1 - i];
  }
  dct4(std::span(folded, m), lines);
}

template <typename T>
void join(std::span<const T> before, std::span<const T> after, std::span<const T> window,
          std::span<T> out) {
  using V = Vector<T>;
  constexpr size_t L = kLanes<T>;
  const size_t n = out.size(), h = n / 2;
  const T *b = before.data(), *a = after.data(), *w = window.data();
  size_t i = 0;
  for (; i + L <= h; i += L) {
    V x = load<V>(a + i), y = reversed(load<V>(b + h - L - i));
    V up = load<V>(w + i), down = reversed(load<V>(w + n - L - i));
    store(&out[i], x * up - y * down);
    store(&out[n - L - i], reversed(-(x * down) - y * up));
  }
  for (; i < h; i++) {
    out[i] = a[i] * w[i] - b[h - 1 - i] * w[n - 1 - i];
    out[n - 1 - i] = -(a[i] * w[n - 1 - i]) - b[h - 1 - i] * w[i];
  }
}

void interleave(std::span<const float* const> channels, size_t n, float* out) {
  const size_t count = channels.size();
  size_t i = 0;
  for (; count == 2 && i + 4 <= n; i += 4) {
    const auto left = load<Floats>(channels[0] + i), right = load<Floats>(channels[1] + i);
    store(out + 2 * i, low(left, right));
    store(out + 2 * i + 4, high(left, right));
  }
  for (size_t c = 0; c < count; c++)
    for (size_t k = i; k < n; k++) out[k * count + c] = channels[c][k];
}

template class Fft<float>;
template class Fft<double>;
template class Mdct<float>;
template class Mdct<double>;
template void join(std::span<const float>, std::span<const float>, std::span<const float>,
                   std::span<float>);
template void join(std::span<const double>, std::span<const double>, std::span<const double>,
                   std::span<double>);

}  // namespace zoruduzo::fft
