// The 18 lines of a subband become 36 samples, and each granule's second half is added to the next
// one's first, under windows. All that the samples hold is in 18 values, those of a DCT-IV: its
// upper half makes the first 18 samples, its lower half the others.
//
// The lower half waits as it is, without its window. The next granule knows that one too: in a good
// stream both belong together. So 9 values are kept, in the order of the samples. Of three short
// transforms the first six samples are finished, and fit in the same place, since the window after
// them is 1 there.
//
// A vector holds two subbands of both channels. Where one channel has short transforms and the
// other a long one, both are made, and each takes its own.

#include "zoruduzo/mp3/imdct.h"

#include <cmath>
#include <cstring>
#include <numbers>

#include "base/once.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::Floats, base::four, base::Ints, base::reversed;

using std::numbers::pi;

#define INLINE [[gnu::always_inline]] inline

struct Complex {
  Floats re, im;
};
INLINE Complex operator+(Complex a, Complex b) { return {a.re + b.re, a.im + b.im}; }
INLINE Complex operator-(Complex a, Complex b) { return {a.re - b.re, a.im - b.im}; }
INLINE Complex operator*(Complex a, Complex b) {
  return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
}

constexpr Floats kFlip = {1, 1, -1, -1};  // the second subband has its spectrum reversed

struct Tables {
  Complex turn9[9], turn3[3], ninth[5];  // ninth: e^(-2πi k/9)
  Floats rise[2][2][18];                 // long windows by whether left and right are `stop`
  Floats rise6[6];

  Tables() {
    auto turned = [](double angle) {
      return Complex{Floats{} + float(std::cos(angle)), Floats{} - float(std::sin(angle))};
    };
    for (int k = 0; k < 9; k++) turn9[k] = turned(pi * (8 * k + 1) / 144);
    for (int k = 0; k < 3; k++) turn3[k] = turned(pi * (8 * k + 1) / 48);
    for (int k = 0; k < 5; k++) ninth[k] = turned(2 * pi * k / 9);
    auto brief = [](int i) { return float(std::sin(pi / 12 * (i + 0.5))); };
    for (int i = 0; i < 6; i++) rise6[i] = Floats{} + brief(i);
    for (int i = 0; i < 18; i++) {
      const auto normal = float(std::sin(pi / 36 * (i + 0.5)));
      const float stop = i < 6 ? 0 : i < 12 ? brief(i - 6) : 1;
      for (int l = 0; l < 2; l++)
        for (int r = 0; r < 2; r++) {
          const float a = l ? stop : normal, b = r ? stop : normal;
          rise[l][r][i] = Floats{a, b, a, b};
        }
    }
  }
};

INLINE void fft3(Complex& a, Complex& b, Complex& c) {
  const Complex sum = b + c, middle = {a.re - sum.re * 0.5f, a.im - sum.im * 0.5f};
  constexpr float kSin = std::numbers::sqrt3_v<float> / 2;
  const Complex side = {(b.im - c.im) * kSin, (c.re - b.re) * kSin};
  a = a + sum;
  b = middle + side;
  c = middle - side;
}

// out[i] = sum of in[k] cos(π/N (i + 1/2) (k + 1/2)). Pairs from both ends make a complex
// transform of half the length, which is turned before and after.
template <int N>
INLINE void dct4(const Floats* in, Floats* out, const Complex* turn, const Tables& t) {
  constexpr int M = N / 2;
  Complex z[M];
#pragma GCC unroll 9
  for (int k = 0; k < M; k++) z[k] = Complex{in[2 * k], in[N - 1 - 2 * k]} * turn[k];
  if constexpr (M == 9) {
#pragma GCC unroll 3
    for (int k = 0; k < 3; k++) fft3(z[k], z[k + 3], z[k + 6]);
    z[4] = z[4] * t.ninth[1];
    z[5] = z[5] * t.ninth[2];
    z[7] = z[7] * t.ninth[2];
    z[8] = z[8] * t.ninth[4];
#pragma GCC unroll 3
    for (int k = 0; k < 3; k++) fft3(z[3 * k], z[3 * k + 1], z[3 * k + 2]);
  } else {
    fft3(z[0], z[1], z[2]);
  }
#pragma GCC unroll 9
  for (int k = 0; k < M; k++) {
    const Complex y = z[M == 9 ? k % 3 * 3 + k / 3 : k] * turn[k];
    out[2 * k] = y.re;
    out[N - 1 - 2 * k] = -y.im;
  }
}

// The samples 0 to N - 1 where a transform, of which `before` is left, gives way to the next.
// `after` is the upper half of that one's DCT-IV.
template <int N>
INLINE void join(const Floats* before, const Floats* after, const Floats* rise, Floats* out) {
#pragma GCC unroll 9
  for (int i = 0; i < N / 2; i++) {
    const Floats a = before[i], b = after[i];
    out[i] = a * rise[N - 1 - i] + b * rise[i];
    out[N - 1 - i] = a * rise[i] - b * rise[N - 1 - i];
  }
}

// What is left of a transform: the lower half of its DCT-IV, in the order of the samples.
template <int N>
INLINE void keep(const Floats* c, Floats* overlap) {
#pragma GCC unroll 9
  for (int i = 0; i < N / 2; i++) overlap[i] = -c[N / 2 - 1 - i];
}

void l3Imdct36(const Floats* lines, Floats* overlap, const Floats* rise, Floats* out,
               const Tables& t) {
  Floats c[18];
  dct4<18>(lines, c, t.turn9, t);
  join<18>(overlap, c + 9, rise, out);
  keep<18>(c, overlap);
}

void l3ImdctShort(const Floats* lines, Floats* overlap, Floats* out, const Tables& t) {
  Floats c[3][6], left[3];
  for (int w = 0; w < 3; w++) {
    const Floats in[6] = {lines[w],     lines[w + 3],  lines[w + 6],
                          lines[w + 9], lines[w + 12], lines[w + 15]};
    dct4<6>(in, c[w], t.turn3, t);
  }
  for (int i = 0; i < 6; i++) out[i] = overlap[i];
  join<6>(overlap + 6, c[0] + 3, t.rise6, out + 6);
  keep<6>(c[0], left);
  join<6>(left, c[1] + 3, t.rise6, out + 12);
  keep<6>(c[1], left);
  join<6>(left, c[2] + 3, t.rise6, overlap);
  keep<6>(c[2], overlap + 6);
}

}  // namespace

void Imdct::l3ImdctGr(const Channel& left, const Channel& right, Subbands& out) {
  const Tables& t = base::once<Tables>();
  for (int pair = 0; pair < 16; pair++) {
    const float *l = left.lines + 36 * pair, *r = right.lines + 36 * pair;
    const Window windows[2] = {pair ? left.others : left.first, pair ? right.others : right.first};
    Floats in[18], samples[18];
    for (int i = 0; i < 18; i++) in[i] = Floats{l[i], r[i], l[i + 18], r[i + 18]};

    Floats* overlap = mdctOverlap_[pair].at;
    const bool briefs[2] = {windows[0] == Window::brief, windows[1] == Window::brief};
    const Floats* rise = t.rise[windows[0] == Window::stop][windows[1] == Window::stop];
    if (briefs[0] && briefs[1]) {
      l3ImdctShort(in, overlap, samples, t);
    } else if (!briefs[0] && !briefs[1]) {
      l3Imdct36(in, overlap, rise, samples, t);
    } else {
      Floats other[18];
      Overlap rest = mdctOverlap_[pair];
      l3Imdct36(in, overlap, rise, samples, t);
      l3ImdctShort(in, rest.at, other, t);
      const Ints brief = {-briefs[0], -briefs[1], -briefs[0], -briefs[1]};
      for (int i = 0; i < 18; i++) samples[i] = brief ? other[i] : samples[i];
      for (int i = 0; i < 9; i++) overlap[i] = brief ? rest.at[i] : overlap[i];
    }

    for (int i = 0; i < 18; i++) {
      const Floats v = i % 2 ? samples[i] * kFlip : samples[i];
      std::memcpy(out.at[2 * pair][i], &v, 8);
      std::memcpy(out.at[2 * pair + 1][i], reinterpret_cast<const char*>(&v) + 8, 8);
    }
  }
}

void l3Antialias(float* lines, int boundaries, Mixing mixing) {
  struct Factors {
    float cs[8], ca[8];
    Factors() {
      for (int i = 0; i < 8; i++) {
        const double c = aliasC[i];
        cs[i] = float(1 / std::sqrt(1 + c * c));
        ca[i] = float(c / std::sqrt(1 + c * c));
      }
    }
  };
  static const Factors factors;
  const float sign = mixing == Mixing::undo ? 1 : -1;
  for (int b = 1; b <= boundaries; b++)
    for (int i = 0; i < 8; i += 4) {
      float *below = lines + 18 * b - 4 - i, *above = lines + 18 * b + i;
      const Floats cs = four(factors.cs + i), ca = four(factors.ca + i) * sign, d = four(above);
      const Floats last = four(below), u = reversed(last);
      const Floats mixed = u * cs + d * ca;
      four(below) = reversed(mixed);
      four(above) = d * cs - u * ca;
    }
}

}  // namespace zoruduzo::mp3
