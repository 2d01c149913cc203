// A slot of either bank is a window over the last samples and a sum over cosines and sines. The
// sums have symmetries that leave two cosine transforms of as many values as there are bands: one
// for the cosines, and one for the sines, which are the cosines backwards with every second sign
// changed.
//
// The analysis has its cosines a quarter of a step beside those of the transform, so its bands are
// turned by an angle each.

#include "zoruduzo/aac/sbr/sbr_qmf.h"

#include <algorithm>
#include <complex>
#include <numbers>

#include "base/once.h"
#include "base/vectors.h"
#include "zoruduzo/aac/sbr/tables.h"
#include "zoruduzo/internal/fft/fft.h"

namespace zoruduzo::aac::sbr {
namespace {

using base::four;

struct Tables {
  const fft::Mdct<float>& dct32 = fft::Mdct<float>::of(32, 2);
  const fft::Mdct<float>& dct64 = fft::Mdct<float>::of(64, 1 / 64.0);
  alignas(32) float window[5][64];  // every second coefficient, for samples in their order
  float turnRe[32], turnIm[32];

  Tables() {
    for (int i = 0; i < 5; i++)
      for (int n = 0; n < 64; n++) window[i][n] = qmfWindow[2 * (319 - 64 * i - n)];
    for (int k = 0; k < 32; k++) {
      const auto turn = std::polar(1.0, -std::numbers::pi / 32 * 0.75 * (k + 0.5));
      turnRe[k] = float(turn.real());
      turnIm[k] = float(turn.imag());
    }
  }
};

}  // namespace

void Analysis::run(std::span<const float, 1024> core, std::span<LowRow, 32> out) {
  const Tables& t = base::once<Tables>();
  alignas(32) float x[kHistory + 1024];
  std::ranges::copy(x_, x);
  std::ranges::copy(core, x + kHistory);
  std::copy_n(x + 1024, kHistory, x_.begin());

  for (int l = 0; l < 32; l++) {
    const float* in = x + 32 * l;
    alignas(32) float u[64], even[32], odd[32], c[32], s[32];
    for (int n = 0; n < 64; n++) {
      u[n] = in[n] * t.window[0][n] + in[n + 64] * t.window[1][n] + in[n + 128] * t.window[2][n] +
             in[n + 192] * t.window[3][n] + in[n + 256] * t.window[4][n];
    }
    for (int n = 0; n < 32; n++) {
      even[n] = u[63 - n] - u[n];
      odd[n] = u[32 + n] + u[31 - n];
    }
    t.dct32.dct4(even, c);
    t.dct32.dct4(odd, s);
    for (int k = 1; k < 32; k += 2) s[k] = -s[k];
    for (int k = 0; k < 32; k++) {
      out[l].re[k] = tame(c[k] * t.turnRe[k] - s[k] * t.turnIm[k]);
      out[l].im[k] = tame(c[k] * t.turnIm[k] + s[k] * t.turnRe[k]);
    }
  }
}

void Synthesis::run(const QmfMatrix& in, std::span<float, 2048> out) {
  const Tables& t = base::once<Tables>();
  alignas(32) float all[kHistory + 32 * 128];
  std::ranges::copy(v_, all);
  for (int l = 0; l < 32; l++) {
    alignas(32) float im[64], c[64], s[64];
    for (int k = 0; k < 64; k += 2) {
      im[k] = in[l].im[k];
      im[k + 1] = -in[l].im[k + 1];
    }
    t.dct64.dct4(in[l].re, c);
    t.dct64.dct4(im, s);
    float* v = all + kHistory + 128 * l;
    for (int n = 0; n < 64; n++) v[n] = s[63 - n] - c[n];
    for (int n = 0; n < 64; n++) v[64 + n] = s[n] + c[63 - n];
  }
  for (int l = 0; l < 32; l += 4) {  // four slots share what is loaded of the window
    const float* v = all + kHistory + 128 * l;
    for (int k = 0; k < 64; k += 4) {
      base::Floats sum[4] = {};
      for (int j = 0; j < 10; j++)
        for (int i = 0; i < 4; i++)
          sum[i] += four(&qmfWindow[64 * j + k]) * four(v + 128 * (i - j) + 64 * (j % 2) + k);
      for (int i = 0; i < 4; i++) four(&out[64 * (l + i) + k]) = sum[i];
    }
  }
  std::copy_n(all + 32 * 128, kHistory, v_.begin());
}

}  // namespace zoruduzo::aac::sbr
