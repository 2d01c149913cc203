/*
 * Checks the shape arithmetic by going there and back: numbers are decoded to pulse vectors and
 * encoded again, and the rotation and the reordering are each applied and undone. The first test
 * takes its pulse counts from the allocator's cost tables, band by band and size by size. A small
 * case pins the numbering itself, since a round trip alone would not notice if the order changed.
 */
#include "zoruduzo/opus/celt/shape.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "zoruduzo/opus/celt/alloc.h"

namespace zoruduzo::opus {
namespace {

// Every leaf that a band can come to: its coefficients and the most pulses it may get.
TEST(Shape, PulseVectorsOfAllBandsHaveNumbers) {
  std::mt19937 random(1);
  int leaves = 0;
  for (int lm = -1; lm < 4; lm++) {
    for (int band = 0; band < celtBands; band++) {
      const int width = celtEBand5ms[band + 1] - celtEBand5ms[band];
      // At lm -1 a band of 2.5 ms is cut in half, so a width of 1 leaves no line.
      const int n = lm < 0 ? width / 2 : width << lm;
      if (n < 2) continue;
      const int most = pulseCosts(band, lm)[0];
      for (int q = 1; q <= most; q++) {
        const int k = pulsesOf(q);
        ASSERT_LE(std::min(n, k + 1), 15);
        // 2^cost vectors or a few less: so the table has not wrapped.
        const uint32_t v = pvqV(n, k);
        const double bits = std::log2(double(v));
        ASSERT_LE(bits * 8, costOf(pulseCosts(band, lm), q) + 0.01);
        // The logarithm may lie up to an eighth of a bit under the cost; 0.01 absorbs rounding.
        ASSERT_GT(bits * 8, costOf(pulseCosts(band, lm), q) - 1.01);

        std::vector<int> y(static_cast<size_t>(n));
        for (uint32_t i : {0u, v - 1, v / 2, uint32_t(random()) % v}) {
          const float squares = cwrsDecode(y, k, i);
          int sum = 0, want = 0;
          for (int c : y) sum += std::abs(c), want += c * c;
          ASSERT_EQ(squares, float(want));
          ASSERT_EQ(sum, k);
          ASSERT_EQ(cwrsEncode(y, k), i) << k << " pulses on " << n << " lines";
        }
        leaves++;
      }
    }
  }
  EXPECT_GT(leaves, 1000);
}

TEST(Shape, TwoCoefficientsInOrder) {
  // A leading positive pulse comes first and a leading negative one last; vectors that begin with
  // 0 lie between.
  const int want[4][2] = {{1, 0}, {0, 1}, {0, -1}, {-1, 0}};
  for (uint32_t i = 0; i < 4; i++) {
    std::vector<int> y(2);
    cwrsDecode(y, 1, i);
    EXPECT_EQ(y, (std::vector<int>{want[i][0], want[i][1]}));
  }
}

TEST(Shape, RotationAndOrderAreUndone) {
  std::vector<float> x(96), want;
  for (size_t i = 0; i < x.size(); i++) x[i] = float(i % 7) - 3;
  want = x;
  for (int blocks : {1, 2, 4, 8}) {
    SCOPED_TRACE(std::to_string(blocks) + " blocks");
    expRotation(x, 1, blocks, 5, spreadNormal);
    EXPECT_NE(x, want);
    expRotation(x, -1, blocks, 5, spreadNormal);
    for (size_t i = 0; i < x.size(); i++) ASSERT_NEAR(x[i], want[i], 1e-5);
    for (bool hadamard : {false, true}) {
      // One block has no order to change, so the check for a difference would fail.
      if (blocks == 1) continue;
      // The rotation leaves rounding errors. Reordering only moves values, so it starts from a
      // fresh copy and must match exactly.
      x = want;
      deinterleaveHadamard(x.data(), 96 / blocks, blocks, hadamard);
      EXPECT_NE(x, want);
      interleaveHadamard(x.data(), 96 / blocks, blocks, hadamard);
      EXPECT_EQ(x, want);
    }
  }
}

}  // namespace
}  // namespace zoruduzo::opus
