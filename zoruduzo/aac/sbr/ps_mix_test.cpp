/*
 * Checks how the lowest bands are split and put together again, how parameters and matrices go
 * over to other numbers of bands, and how one channel becomes two. noise() gives the signal and
 * data() a payload of one envelope with the same value in each band. apply() sends two units
 * through a PSState and keeps what the second one gives, which the tests compare with the mono
 * signal, with the other channel or with the result of another state.
 */
#include "zoruduzo/aac/sbr/ps_mix.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>

namespace zoruduzo::aac::sbr {
namespace {

// Rows of random values, 38 in a row of time.
std::vector<HighRow> noise(uint32_t seed) {
  // The seed alone decides the rows, so apply() can ask for the start of the next unit early and
  // gets the same signal again later.
  std::mt19937 random(seed);
  std::vector<HighRow> rows(38);
  for (HighRow& row : rows)
    for (int k = 0; k < 64; k++) {
      row.re[k] = float(int(random() % 2000) - 1000);
      row.im[k] = float(int(random() % 2000) - 1000);
    }
  return rows;
}

// The largest distance of a real or imaginary part. With a sign of -1 it is 0 when b is the exact
// opposite of a.
double difference(const HighRow& a, const HighRow& b, float sign = 1) {
  double most = 0;
  for (int k = 0; k < 64; k++)
    most = std::max<double>(
        {most, std::abs(a.re[k] - sign * b.re[k]), std::abs(a.im[k] - sign * b.im[k])});
  return most;
}

TEST(PSHybrid, PartsAddUpToTheirBand) {
  const auto rows = noise(1);
  std::vector<Row<8>> low(13);
  for (int t = 0; t < 13; t++) {
    std::copy_n(rows[t].re, 8, low[t].re);
    std::copy_n(rows[t].im, 8, low[t].im);
  }
  for (const PSConfig* cfg : {&c20(), &c34()}) {
    HybridRow parts;
    HighRow back;
    // Slot 6 is the middle one of the 13, so there are six slots of the low bands before it and
    // six after it.
    hybrid(*cfg, rows[6], low.data(), parts);
    unhybrid(*cfg, parts, back);
    EXPECT_LT(difference(back, rows[6]), 0.01) << cfg->bands;
  }
}

TEST(PSHybrid, MapsParameters) {
  auto first = [](const PSBands& b) { return std::vector(b.begin(), b.begin() + 6); };
  const PSBands ten{1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  EXPECT_EQ(first(mapParams(ten, 10, 20)), (std::vector{1, 1, 2, 2, 3, 3}));
  EXPECT_EQ(first(mapParams(ten, 10, 34)), (std::vector{1, 1, 1, 2, 2, 2}));
  EXPECT_EQ(mapParams(ten, 10, 34)[33], 10);
  // Some of the 34 bands lie across two of the 20 and take their mean, rounded toward zero: -3 and
  // -4 give -3, and 5 and 0 give 2.
  EXPECT_EQ(first(mapParams({-3, -4, 5}, 20, 34)), (std::vector{-3, -3, -4, 5, 2, 0}));
  // Only five values count here. The 6 stands for an old value behind them and must not show up in
  // band 10, the first one after 5 * 2.
  EXPECT_EQ(first(mapParams({1, 2, 3, 4, 5, 6}, 5, 20)), (std::vector{1, 1, 2, 2, 3, 3}));
  EXPECT_EQ(mapParams({1, 2, 3, 4, 5, 6}, 5, 20)[10], 0);

  // Matrices that are all the same stay so.
  Mixings h;
  h.fill({0.5, 2, Complex(0, 1), -1});
  for (int bands : {20, 34}) {
    const Mixings to = mapH(h, bands);
    for (int b = 0; b < bands; b++) {
      EXPECT_LT(std::abs(to[b].h11 - h[0].h11), 1e-6);
      EXPECT_LT(std::abs(to[b].h21 - h[0].h21), 1e-6);
    }
  }
}

// Two units: the matrices have arrived at the second.
struct Result {
  QmfMatrix l, r;
  std::vector<HighRow> mono;
};
std::unique_ptr<Result> apply(PSState& state, PSData p) {
  auto out = std::make_unique<Result>();
  for (int unit = 0; unit < 2; unit++) {
    out->mono = noise(unit);
    std::copy_n(out->mono.begin(), 32, out->l.begin());
    std::vector<LowRow> look(6);
    for (int t = 0; t < 6; t++) {
      // The next unit begins like this.
      const HighRow row = noise(unit + 1)[t];
      std::copy_n(row.re, 32, look[t].re);
      std::copy_n(row.im, 32, look[t].im);
    }
    // The mixer clears `have` in what it gets, so each unit needs a fresh copy or the second would
    // come without data.
    PSData now = p;
    state.apply(&now, out->l, out->r, std::span<const LowRow, 6>(look), 64);
    EXPECT_FALSE(now.have);
  }
  return out;
}
PSData data(int iid, int icc, int iidMode = 1, int iccMode = 1) {
  PSData p{.enableIID = true, .enableICC = true, .iidMode = iidMode, .iccMode = iccMode};
  p.have = p.start = true;
  p.numEnv = 1;
  p.iid[0].fill(iid);
  p.icc[0].fill(icc);
  // A unit without envelopes has only these last values to go by, so they must match the envelope.
  p.lastIID = p.iid[0];
  p.lastICC = p.icc[0];
  return p;
}

TEST(PSMix, LevelsAndCoherence) {
  // The squares of both gains add up to 2 in each case, which keeps the power. For a level of 7,
  // 1.4120 / 0.0794 is about 17.8, or 25 dB.
  const struct {
    int iid, icc, iidMode, iccMode;
    double left, right;  // of the mono signal
  } cases[] = {{0, 0, 1, 1, 1, 1},
               {0, 0, 4, 4, 1, 1},
               {0, 0, 5, 5, 1, 1},
               {7, 0, 0, 0, 1.4120, 0.0794},
               {-7, 0, 2, 2, 0.0794, 1.4120},
               {7, 0, 1, 4, 1.4120, 0.0794}};
  for (const auto& c : cases) {
    PSState state;
    const auto got = apply(state, data(c.iid, c.icc, c.iidMode, c.iccMode));
    for (int t = 0; t < 32; t++) {
      // Band 0 is one of the eight that the hybrid split works from, and 40 lies far above them.
      for (int k : {0, 3, 40}) {
        EXPECT_NEAR(got->l[t].re[k], c.left * got->mono[t].re[k], 0.2) << c.iid << " " << c.iidMode;
        EXPECT_NEAR(got->r[t].im[k], c.right * got->mono[t].im[k], 0.2)
            << c.iid << " " << c.iccMode;
      }
    }
  }
  // Opposite channels have nothing of the mono signal.
  PSState state;
  const auto got = apply(state, data(0, 7));
  for (int t = 0; t < 32; t++) EXPECT_LT(difference(got->l[t], got->r[t], -1), 0.01);
}

TEST(PSMix, BeforeTheFirstEnvelopeItIsMono) {
  PSState state;
  PSData p = data(7, 7);
  // There is still an envelope with strong values, so the output can only be mono because no
  // header has come with it.
  p.start = false;
  const auto got = apply(state, p);
  for (int t = 0; t < 32; t++) {
    EXPECT_EQ(difference(got->l[t], got->mono[t]), 0);
    EXPECT_EQ(difference(got->r[t], got->mono[t]), 0);
  }
  EXPECT_FALSE(state.started());
}

// A unit with reserved modes is refused, but the next one may play without data.
TEST(PSMix, ReservedModesAreMono) {
  PSState state(true);
  PSData p = data(3, 3, 7, 1);
  p.have = false;
  const auto got = apply(state, p);
  // Mode 7 would be outside the tables of six modes. The channels must be equal to the last bit,
  // so they are compared with each other.
  for (int t = 0; t < 32; t++) EXPECT_EQ(difference(got->l[t], got->r[t]), 0);
}

// A header can go over to coarse steps in a unit without envelopes: the old values are too large.
TEST(PSMix, HeldValuesStayInTheRange) {
  PSState state(true), other(true);
  PSData p = data(15, 0);
  p.numEnv = 0;
  const auto got = apply(state, p);
  // Mode 1 has coarse steps, which end at 7, so a held 15 must sound just like a 7. Two separate
  // states keep the first run from touching the second.
  p.lastIID.fill(7);
  const auto want = apply(other, p);
  for (int t = 0; t < 32; t++) EXPECT_EQ(difference(got->l[t], want->l[t]), 0);
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
