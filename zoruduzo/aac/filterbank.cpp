// A block has 2048 samples, and half of it overlaps the next one. Windows fade both halves, so that
// they add up to the sound. There are two shapes of them, and a long one may rise or fall as
// steeply as a short one beside it: zeros, 128 samples of the slope, and ones.
//
// So every long block is its transform times a rising window, and times a falling one, which is
// a rising one read backwards. The transform itself is symmetric: its 1024 different values, as
// dct4() gives them, are laid out by the windowing.

#include "zoruduzo/aac/filterbank.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "base/once.h"
#include "zoruduzo/internal/fft/fft.h"

namespace zoruduzo::aac {
namespace {

using fft::Mdct;

constexpr int kLong = 1024, kShort = 128, kFlat = (kLong - kShort) / 2;

// The rising half of a window, by its shape.
template <int N>
struct Windows {
  alignas(32) float left[2][N];

  explicit Windows(double alpha) {
    double kernel[N + 1], all = 0;
    for (int p = 0; p <= N; p++) {
      const double x = 2.0 * p / N - 1;
      all += kernel[p] = std::cyl_bessel_i(0, std::numbers::pi * alpha * std::sqrt(1 - x * x));
    }
    double sum = 0;
    for (int p = 0; p < N; p++) {
      sum += kernel[p];
      left[0][p] = float(std::sin((p + 0.5) * std::numbers::pi / (2 * N)));
      left[1][p] = float(std::sqrt(sum / all));
    }
  }
};

struct Tables {
  Windows<kLong> longWin{4}, steepWin = longWin;  // the second with the slope of a short window
  Windows<kShort> shortWin{6};
  const Mdct<float>& longMdct = Mdct<float>::of(kLong, 1.0 / kLong);
  const Mdct<float>& shortMdct = Mdct<float>::of(kShort, 1.0 / kShort);

  Tables() {
    for (int shape = 0; shape < 2; shape++) {
      float* w = steepWin.left[shape];
      std::fill_n(w, kFlat, 0.0f);
      std::copy_n(shortWin.left[shape], kShort, w + kFlat);
      std::fill_n(w + kFlat + kShort, kFlat, 1.0f);
    }
  }
};

void makeFinite(std::span<float, kLong> samples) {
  // Those that are not finite have all bits of the exponent set.
  constexpr uint32_t kExponent = 0x7F800000;
  uint32_t bad = 0;
  for (float x : samples) bad |= (std::bit_cast<uint32_t>(x) & kExponent) == kExponent;
  if (!bad) return;
  for (float& x : samples)
    if (!std::isfinite(x)) x = 0;
}

// The halves of a block of 2m samples, whose dct4() is c, under their windows. `out` gets what it
// has plus the first half, `rest` the second one.
template <int M>
void fade(const float* c, const float* rising, const float* falling, float* out, float* rest) {
  constexpr int h = M / 2;
  for (int i = 0; i < h; i++) out[i] += c[h + i] * rising[i];
  for (int i = 0; i < h; i++) out[h + i] -= c[M - 1 - i] * rising[h + i];
  for (int i = 0; i < h; i++) rest[i] -= c[h - 1 - i] * falling[M - 1 - i];
  for (int i = 0; i < h; i++) rest[h + i] -= c[i] * falling[h - 1 - i];
}

}  // namespace

void filterbank(const Channel& c, ChState& state, std::span<float, 1024> out) {
  const Tables& t = base::once<Tables>();
  const int shape = c.info.windowShape, prev = state.prevShape;
  alignas(32) float lines[kLong], z[2 * kLong];
  std::ranges::copy(state.overlap, z);
  std::fill_n(z + kLong, kLong, 0.0f);

  if (c.info.isShort()) {
    const auto* windows = t.shortWin.left;
    for (int w = 0; w < 8; w++) {
      const std::span<float, kShort> part(lines + kShort * w, kShort);
      t.shortMdct.dct4(std::span(c.spec).subspan(kShort * w, kShort), part);
      float* at = z + kFlat + kShort * w;
      fade<kShort>(part.data(), windows[w ? shape : prev], windows[shape], at, at + kShort);
    }
  } else {
    const auto& rising = c.info.windowSequence == kLongStop ? t.steepWin : t.longWin;
    const auto& falling = c.info.windowSequence == kLongStart ? t.steepWin : t.longWin;
    t.longMdct.dct4(c.spec, lines);
    fade<kLong>(lines, rising.left[prev], falling.left[shape], z, z + kLong);
  }
  std::copy_n(z, kLong, out.begin());
  std::copy_n(z + kLong, kLong, state.overlap.begin());
  makeFinite(out);
  makeFinite(state.overlap);
  state.prevShape = shape;
}

}  // namespace zoruduzo::aac
