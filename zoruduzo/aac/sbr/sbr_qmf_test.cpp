// The filter banks beside their plain form, the sums of the standard.

#include "zoruduzo/aac/sbr/sbr_qmf.h"

#include <gtest/gtest.h>

#include <complex>
#include <numbers>
#include <random>

#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

using std::numbers::pi;

// Two units, because the first slots of the second need samples that `Analysis` kept from the
// first.
TEST(SBRQMF, Analysis) {
  std::mt19937 random(1);
  Analysis analysis;
  std::vector<double> x(320);  // newest first
  for (int unit = 0; unit < 2; unit++) {
    std::array<float, 1024> core;
    for (float& v : core) v = float(int(random() % 20000) - 10000);
    std::array<LowRow, 32> got;
    analysis.run(core, got);
    for (int l = 0; l < 32; l++) {
      x.insert(x.begin(), 32, 0);
      x.resize(320);
      // The newest sample goes to the front: sample 31 of the slot to x[0], sample 0 to x[31]. The
      // 288 behind them are the history.
      for (int j = 0; j < 32; j++) x[31 - j] = core[32 * l + j];
      for (int k = 0; k < 32; k++) {
        std::complex<double> want;
        for (int n = 0; n < 64; n++) {
          double u = 0;
          // The window has 640 coefficients for the 64 bands of the synthesis. With half as many
          // bands each second one is used, up to 2 * 319 = 638.
          for (int j = 0; j < 5; j++) u += x[n + 64 * j] * qmfWindow[2 * (n + 64 * j)];
          want += u * std::polar(2.0, pi / 64 * (k + 0.5) * (2 * n - 0.5));
        }
        ASSERT_NEAR(got[l].re[k], want.real(), 0.05) << l << " " << k;
        ASSERT_NEAR(got[l].im[k], want.imag(), 0.05) << l << " " << k;
      }
    }
  }
}

// As for the analysis, the second unit shows whether the history is carried over. It reaches back
// nine slots of 128 values.
TEST(SBRQMF, Synthesis) {
  std::mt19937 random(1);
  Synthesis synthesis;
  std::vector<double> v(1280);
  for (int unit = 0; unit < 2; unit++) {
    QmfMatrix in;
    for (HighRow& row : in)
      for (int k = 0; k < 64; k++) {
        row.re[k] = float(int(random() % 20000) - 10000);
        row.im[k] = float(int(random() % 20000) - 10000);
      }
    std::array<float, 2048> got;
    synthesis.run(in, got);
    for (int l = 0; l < 32; l++) {
      // Room for a new slot at the front, and the oldest of the ten drops out.
      v.insert(v.begin(), 128, 0);
      v.resize(1280);
      for (int n = 0; n < 128; n++)
        for (int k = 0; k < 64; k++) {
          const double angle = pi / 128 * (k + 0.5) * (2 * n - 255);
          v[n] += (in[l].re[k] * std::cos(angle) - in[l].im[k] * std::sin(angle)) / 64;
        }
      for (int k = 0; k < 64; k++) {
        double want = 0;
        // The even slots give their first 64 values and the odd ones their last. For j = 1 and k =
        // 0 these are v[256], the start of slot 2, and v[448], which is 64 into slot 3.
        for (int j = 0; j < 5; j++)
          want += qmfWindow[k + 128 * j] * v[k + 256 * j] +
                  qmfWindow[k + 128 * j + 64] * v[k + 256 * j + 192];
        ASSERT_NEAR(got[64 * l + k], want, 0.02) << l << " " << k;
      }
    }
  }
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
