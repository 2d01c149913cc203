#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/error.h"
#include "base/numbers.h"

namespace base {
namespace {

constexpr ErrorValue ErrLost{"lost"}, ErrSame{"lost"};

TEST(Err, IsFoundByIdentityThroughItsCauses) {
  Err err = wrap("opening", wrap("reading", ErrLost));
  EXPECT_EQ(err.text(), "opening: reading: lost");
  EXPECT_TRUE(is(err, ErrLost));
  EXPECT_FALSE(is(err, ErrSame));
  EXPECT_FALSE(is(Err(), ErrLost));
  EXPECT_FALSE(Err());
  EXPECT_TRUE(Err(""));
}

TEST(ByteReader, GivesZerosPastTheEnd) {
  const uint8_t bytes[] = {1, 2, 3, 4, 5, 6, 7};
  ByteReader r(bytes);
  EXPECT_EQ(r.le<uint16_t>(), 0x0201);
  EXPECT_EQ(r.be<uint32_t>(), 0x03040506u);
  EXPECT_FALSE(r.truncated());
  EXPECT_EQ(r.le<uint16_t>(), 0);
  EXPECT_TRUE(r.truncated());
  EXPECT_EQ(r.u8(), 0) << "the byte that was left is not read after a failure";
  EXPECT_TRUE(r.take(SIZE_MAX).empty());
}

TEST(ByteReader, KeepsTheBytesOfANumberThatTheEndCuts) {
  const uint8_t bytes[] = {1, 2, 3};
  ByteReader little(bytes), big(bytes);
  little.skip(1);
  EXPECT_EQ(little.lecut<uint32_t>(), 0x0302u);
  EXPECT_TRUE(little.truncated());
  EXPECT_EQ(little.lecut<uint16_t>(), 0);
  EXPECT_EQ(big.becut<uint16_t>(), 0x0102);
  EXPECT_FALSE(big.truncated());
  EXPECT_EQ(big.becut<uint16_t>(), 0x0300);
  EXPECT_EQ(beat<uint32_t>(bytes, 1), 0x02030000u);
  EXPECT_EQ(leat<uint64_t>(bytes, SIZE_MAX), 0u);
}

TEST(Numbers, AreDefinedForEveryInput) {
  EXPECT_EQ(wrapadd(INT32_MAX, 1), INT32_MIN);
  EXPECT_EQ(wrapmul<int16_t>(-32768, -32768), 0);
  EXPECT_EQ(shl(1, 32), 0);
  EXPECT_EQ(shr(-5, 40), -1);
  EXPECT_EQ(floordiv(-7, 2), -4);
  EXPECT_EQ(floormod(-7, 2), 1);
  EXPECT_EQ(floormod(-8, 2), 0);

  EXPECT_EQ(saturate<int32_t>(std::nan("")), 0);
  EXPECT_EQ(saturate<int32_t>(-2147483648.9), INT32_MIN);
  EXPECT_EQ(saturate<int32_t>(2147483648.0f), INT32_MAX);
  EXPECT_EQ(saturate<uint8_t>(-0.5), 0);
  EXPECT_EQ(saturate<int64_t>(1e300), INT64_MAX);
  EXPECT_EQ(saturate<int32_t>(-1.9), -1);
}

}  // namespace
}  // namespace base
