#include "zoruduzo/wma/codec.h"

#include <gtest/gtest.h>

#include <random>

#include "base/bits.h"

namespace zoruduzo::wma {
namespace {

// Bits of several units, from any place in each, follow each other.
TEST(SavedBits, AppendsFromAnyBitToAnyBit) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; round++) {
    SavedBits saved;
    base::HighBitWriter want;
    for (int part = 0; part < 4; part++) {
      Bytes u(random() % 20);
      for (uint8_t& b : u) b = uint8_t(random());
      const size_t start = random() % (u.size() * 8 + 10);
      const size_t n = random() % 2 ? SIZE_MAX : random() % 60;
      base::HighBitReader r(u);
      r.seek(start);
      for (size_t i = 0; i < n && r.left() > 0; i++) want.put(r.bit(), 1);
      saved.append(u, start, n);
      ASSERT_EQ(saved.count, want.position()) << round;
    }
    ASSERT_EQ(saved.bytes, want.take()) << round;
  }
  EXPECT_EQ(shiftBits(Bytes{0xAB, 0xCD}, 4).bytes, (Bytes{0xBC, 0xD0}));
  EXPECT_EQ(shiftBits(Bytes{0xAB}, 8).count, 0);
}

}  // namespace
}  // namespace zoruduzo::wma
