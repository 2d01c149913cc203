// The standard's filterbank splits the sound into 32 subbands, and a transform splits each of those
// into 18 lines. This is a hundredth of the encoder's work, so the sums are the standard's own.
// Only the first one is halved, since each of its cosines comes twice.

#include "zoruduzo/mp3/analysis.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/once.h"
#include "base/vectors.h"
#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/mp3/imdct.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::Floats, base::four;

using std::numbers::pi;

struct Tables {
  float analysisWindow[512], analysisMatrix[32][32], mdctSin[36];
  const fft::Mdct<float>& mdct = fft::Mdct<float>::of(18, 1.0 / 9);

  Tables() {
    for (int i = 0; i < 512; i++) analysisWindow[i] = float(analysisD[i]) * 0x1p-21f;
    for (int m = 0; m < 32; m++)
      for (int k = 0; k < 32; k++)
        analysisMatrix[m][k] = float(std::cos((2 * k + 1) * m * pi / 64));
    for (int i = 0; i < 36; i++) mdctSin[i] = float(std::sin((i + 0.5) * pi / 36));
  }
};

// Takes 32 samples into `x`, and gives one of each subband.
void push(float* x, const float* in, float* out, const Tables& t) {
  std::copy_backward(x, x + 480, x + 512);
  std::reverse_copy(in, in + 32, x);

  float y[64] = {}, z[32];
  for (int j = 0; j < 8; j++)
    for (int i = 0; i < 64; i++) y[i] += x[64 * j + i] * t.analysisWindow[64 * j + i];
  z[0] = y[16];
  for (int m = 1; m <= 16; m++) z[m] = y[16 + m] + y[16 - m];
  for (int m = 17; m < 32; m++) z[m] = y[16 + m] - y[80 - m];

  Floats sums[8] = {};
  for (int m = 0; m < 32; m++)
#pragma GCC unroll 8
    for (int k = 0; k < 8; k++) sums[k] += z[m] * four(t.analysisMatrix[m] + 4 * k);
  for (int k = 0; k < 8; k++) four(out + 4 * k) = sums[k];
}

}  // namespace

void GranuleFilter::granule(std::span<const float, 576> in, std::span<float, 576> xr) {
  const Tables& t = base::once<Tables>();
  float now[32][18];
  for (int slot = 0; slot < 18; slot++) {
    float bands[32];
    push(x_, &in[32 * slot], bands, t);
    for (int k = 0; k < 32; k++) now[k][slot] = k % 2 && slot % 2 ? -bands[k] : bands[k];
  }
  for (int k = 0; k < 32; k++) {
    float z[36];
    for (int i = 0; i < 18; i++) {
      z[i] = t.mdctSin[i] * before_[k][i];
      z[18 + i] = t.mdctSin[18 + i] * now[k][i];
    }
    t.mdct.forward(z, xr.subspan(18 * k, 18));
  }
  std::copy_n(now[0], 576, before_[0]);
  l3Antialias(xr.data(), 31, Mixing::apply);
}

double fullScaleLine() {
  static const double largest = [] {
    GranuleFilter filter;
    float in[576], xr[576];
    double largest = 0;
    for (int n = 0; n < 6 * 576;) {
      for (float& sample : in) sample = float(32768 * std::sin(n++ * 80.5 * pi / 576));
      filter.granule(in, xr);
      for (double line : xr) largest = std::max(largest, line * line);
    }
    return largest;
  }();
  return largest;
}

}  // namespace zoruduzo::mp3
