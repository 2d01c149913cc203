#include "base/bits.h"

#include <gtest/gtest.h>

#include <random>

namespace base {
namespace {

// Bit by bit, as the formats describe it.
template <bool HighFirst>
struct Plain {
  std::span<const uint8_t> bytes;
  size_t position = 0;
  bool truncated = false;

  bool bit() {
    size_t at = position++;
    if (at / 8 >= bytes.size()) {
      truncated = true;
      return false;
    }
    return bytes[at / 8] >> (HighFirst ? 7 - at % 8 : at % 8) & 1;
  }
  uint64_t bits(unsigned n) {
    uint64_t v = 0;
    for (unsigned i = 0; i < n; i++) {
      uint64_t b = bit();
      v = HighFirst ? v << 1 | b : v | b << i;
    }
    return v;
  }
  size_t run(bool of, size_t most) {
    size_t n = 0;
    while (n < most && bit() == of && position <= bytes.size() * 8) n++;
    return n;
  }
};

template <typename T>
class Bits : public testing::Test {};
using Orders = testing::Types<std::true_type, std::false_type>;
TYPED_TEST_SUITE(Bits, Orders);

TYPED_TEST(Bits, ReadAsOneByOneUpToTheEndAndBehindIt) {
  constexpr bool kHigh = TypeParam::value;
  std::mt19937 random(1);
  for (int round = 0; round < 4000; round++) {
    // A vector of the exact size, so that a sanitizer sees each step too far. Long runs of
    // equal bits take the slow path of the counts.
    std::vector<uint8_t> bytes(random() % 40);
    const int fill = random() % 3;
    for (uint8_t& b : bytes) b = fill == 0 ? random() : fill == 1 ? 0 : 0xff;
    if (!bytes.empty()) bytes[random() % bytes.size()] ^= random();

    BitReader<kHigh> r(bytes);
    Plain<kHigh> plain{bytes};
    while (plain.position < bytes.size() * 8 + 200) {
      const unsigned n = random() % 65;
      switch (random() % 9) {
        case 0:
          ASSERT_EQ(r.bits(n / 2), plain.bits(n / 2));
          break;
        case 1:
          ASSERT_EQ(r.bits64(n), plain.bits(n));
          break;
        case 2:
          ASSERT_EQ(r.bit(), plain.bit());
          break;
        case 3: {
          const size_t most = n % 3 ? n : SIZE_MAX;
          ASSERT_EQ(r.zeros(most), plain.run(false, most));
          break;
        }
        case 4: {
          const size_t most = n % 3 ? n : SIZE_MAX;
          ASSERT_EQ(r.ones(most), plain.run(true, most));
          break;
        }
        case 5: {
          Plain<kHigh> copy = plain;
          ASSERT_EQ(r.peek(n / 2), copy.bits(n / 2));
          const uint64_t next = r.ahead();
          ASSERT_EQ(kHigh ? next >> 32 : uint32_t(next), (copy = plain).bits(32));
          break;
        }
        case 6: {
          const size_t far = n * (random() % 4);
          r.skip(far);
          for (size_t i = 0; i < far; i++) plain.bit();
          break;
        }
        case 7:
          r.align();
          while (plain.position % 8) plain.bit();
          break;
        case 8:
          if (random() % 4) break;
          plain.position = random() % (bytes.size() * 8 + 20);
          r.seek(plain.position);
          break;
      }
      ASSERT_EQ(r.position(), plain.position);
      ASSERT_EQ(r.truncated(), plain.truncated);
      ASSERT_EQ(r.left(), int64_t(bytes.size() * 8) - int64_t(plain.position));
    }
  }
}

TYPED_TEST(Bits, ComeBackAsWritten) {
  constexpr bool kHigh = TypeParam::value;
  std::mt19937_64 random(2);
  BitWriter<kHigh> w;
  for (int round = 0; round < 200; round++) {
    struct Field {
      int kind;
      uint64_t v;
      unsigned n;
    };
    std::vector<Field> fields(random() % 200);
    size_t position = 0;
    for (Field& f : fields) {
      f = {int(random() % 5), random(), unsigned(random() % 65)};
      switch (f.kind) {
        case 0:
          w.zeros(f.v %= 300);
          break;
        case 1:
          w.ones(f.v %= 300);
          break;
        case 2:
          w.align();
          break;
        default:
          w.put(f.v, f.n);
      }
      position += f.kind < 2 ? f.v + 1 : f.kind == 2 ? -position % 8 : f.n;
      ASSERT_EQ(w.position(), position);
    }
    const std::vector<uint8_t> bytes(w.bytes().begin(), w.bytes().end());
    ASSERT_EQ(bytes.size(), (position + 7) / 8);
    BitReader<kHigh> r(bytes);
    for (const Field& f : fields) {
      switch (f.kind) {
        case 0:
          ASSERT_EQ(r.zeros(), f.v);
          break;
        case 1:
          ASSERT_EQ(r.ones(), f.v);
          break;
        case 2:
          r.align();
          break;
        case 3:
          ASSERT_EQ(r.bits64(f.n), f.n ? f.v << (64 - f.n) >> (64 - f.n) : 0);
          break;
        case 4:
          ASSERT_EQ(r.sbits(f.n), f.n ? int64_t(f.v << (64 - f.n)) >> (64 - f.n) : 0);
      }
    }
    EXPECT_FALSE(r.truncated());
    EXPECT_EQ(r.position(), position);
    if (round % 2) {
      w.clear();
    } else {
      EXPECT_EQ(w.take(), bytes);
    }
  }
}

TEST(Bits, BeginAtTheirEndOfTheByte) {
  const uint8_t bytes[] = {0xa1, 0x0f};
  EXPECT_EQ(HighBitReader(bytes).bits(12), 0xa10u);
  EXPECT_EQ(LowBitReader(bytes).bits(12), 0xfa1u);

  EXPECT_EQ(mirrored(0xfa1, 12), 0x85fu);

  HighBitWriter high;
  LowBitWriter low;
  high.put(0xa10, 12);
  low.put(0xfa1, 12);
  EXPECT_EQ(high.take(), (std::vector<uint8_t>{0xa1, 0x00}));
  EXPECT_EQ(low.take(), (std::vector<uint8_t>{0xa1, 0x0f}));
}

TEST(Bits, BehindTheEndCountOnlyWhenTheyAreTaken) {
  const uint8_t byte[] = {0xa0};
  HighBitReader r(byte);
  EXPECT_EQ(r.bits(3), 5u);
  r.seek(9);
  EXPECT_FALSE(r.truncated());
  EXPECT_EQ(r.bits(0), 0u);
  EXPECT_FALSE(r.truncated());
  r.skip(1);
  EXPECT_TRUE(r.truncated());
  r.seek(0);
  EXPECT_EQ(r.bits(3), 5u);
  EXPECT_TRUE(r.truncated()) << "for good";
  r.skip(SIZE_MAX);
  r.skip(SIZE_MAX);
  EXPECT_EQ(r.bits(32), 0u);
  EXPECT_LT(r.left(), 0);
}

}  // namespace
}  // namespace base
