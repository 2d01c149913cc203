#include "zoruduzo/opus/silk/fixed.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace zoruduzo::opus {
namespace {

TEST(Fixed, ApproximationsAreOffByTheRightAmount) {
  const std::pair<int32_t, int32_t> roots[] = {
      {0, 0}, {-5, 0}, {2, 1}, {65536, 256}, {1 << 20, 1024}};
  for (auto [x, root] : roots) EXPECT_EQ(sqrtApprox(x), root) << "root of " << x;
  const std::pair<int32_t, int32_t> powers[] = {
      {-1, 0}, {0, 1}, {2048, 65536}, {3966, (1 << 30) + 125 * (1 << 23)}, {3967, INT32_MAX}};
  for (auto [x, power] : powers) EXPECT_EQ(log2lin(x), power) << "power of " << x << " / 128";
  EXPECT_EQ(div32VarQ(1000, 1000, 16), 65535);
  EXPECT_EQ(div32VarQ(123456, 123456, 16), 65536);
  EXPECT_EQ(inverse32VarQ(65536, 47), 2147483646);
  EXPECT_EQ(inverse32VarQ(65536, 16), 0);
  EXPECT_EQ(lin2log(0), -128);
  for (int x = 1; x < 1 << 30; x += x / 3 + 1)
    EXPECT_NEAR(lin2log(x), 128 * std::log2(x), 2.5) << "logarithm of " << x;
}

TEST(Fixed, EnergiesKeepTheirSize) {
  const silkEnergy loud = sumSqrShift(std::vector<int16_t>(160, -32768));
  EXPECT_EQ(loud.energy, 160 << 22);
  EXPECT_EQ(loud.shift, 8);
  const silkEnergy odd = sumSqrShift(std::vector<int16_t>{3, 4, 5});
  EXPECT_EQ(odd.energy, 50);
  EXPECT_EQ(odd.shift, 0);
}

}  // namespace
}  // namespace zoruduzo::opus
