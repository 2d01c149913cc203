#include "zoruduzo/opus/range/range.h"

#include <gtest/gtest.h>

#include <random>

namespace zoruduzo::opus {
namespace {

const uint8_t kTable[] = {200, 199, 90, 3, 0};

struct Symbol {
  int kind;
  uint32_t value, total;
};

std::vector<Symbol> symbols(unsigned seed, int count) {
  std::mt19937 random(seed);
  std::vector<Symbol> list;
  for (int i = 0; i < count; i++) {
    Symbol s{int(random() % 6), 0, 0};
    switch (s.kind) {
      case 0:
        s.total = 1 + random() % 15, s.value = random() % 8 == 0;
        break;  // bitLogp
      case 1:
        s.value = random() % 5;
        break;  // icdf
      case 2:
        s.total = 1 + random() % 300, s.value = random() % s.total;
        break;
      case 3:
        s.total = 1 + random() % 4000000000u, s.value = random() % s.total;
        break;
      case 4:
        s.total = random() % 26, s.value = random() & ((1u << s.total) - 1);
        break;  // raw
      case 5:
        s.total = 3 + random() % 5000, s.value = random() % s.total;
        break;  // of any total
    }
    list.push_back(s);
  }
  return list;
}

void write(ecEnc& enc, const Symbol& s) {
  switch (s.kind) {
    case 0:
      return enc.bitLogp(int(s.value), s.total);
    case 1:
      return enc.icdf(int(s.value), kTable, 8);
    case 2:
    case 3:
      return enc.uint(s.value, s.total);
    case 4:
      return enc.bits(s.value, int(s.total));
    case 5:
      return enc.encode(s.value, s.value + 1, s.total);
  }
}

uint32_t read(ecDec& dec, const Symbol& s) {
  switch (s.kind) {
    case 0:
      return uint32_t(dec.bitLogp(s.total));
    case 1:
      return uint32_t(dec.icdf(kTable, 8));
    case 2:
    case 3:
      return dec.uint(s.total);
    case 4:
      return dec.bits(int(s.total));
    default: {
      const uint32_t fl = dec.decode(s.total);
      dec.update(fl, fl + 1, s.total);
      return fl;
    }
  }
}

TEST(Range, BothSidesAgreeOnSymbolsAndOnTheBitsTheyTake) {
  for (unsigned seed = 0; seed < 300; seed++) {
    const auto list = symbols(seed, int(seed) + 1);
    ecEnc enc(6000);
    std::vector<uint32_t> told;
    for (const Symbol& s : list) {
      write(enc, s);
      told.push_back(enc.tellFrac());
    }
    // Seldom there is one byte less than the bits that tell() counts.
    enc.shrink(size_t(enc.tell() + 7) / 8);
    const auto body = enc.done();
    ASSERT_FALSE(enc.err) << "seed " << seed;

    ecDec dec(body);
    for (size_t i = 0; i < list.size(); i++) {
      ASSERT_EQ(read(dec, list[i]), list[i].value) << "seed " << seed << ", symbol " << i;
      ASSERT_EQ(dec.tellFrac(), told[i]) << "seed " << seed << ", symbol " << i;
    }
    EXPECT_EQ(dec.rng, enc.rng);
    EXPECT_FALSE(dec.err);
  }
}

TEST(Range, BytesThatDoNotFitAreReported) {
  for (int size = 0; size < 40; size++) {
    ecEnc enc{size_t(size)};
    for (const Symbol& s : symbols(1, 100)) write(enc, s);
    EXPECT_EQ(enc.done().size(), size_t(size));
    EXPECT_TRUE(enc.err) << "in " << size << " bytes";
  }
}

TEST(Range, AnyBytesDecode) {
  // Nothing is like zeros, and ones make even the rarest bit 1.
  const std::vector<uint8_t> ones(2, 0xFF);
  ecDec nothing(std::span<const uint8_t>{}), full(ones);
  EXPECT_EQ(nothing.tell(), 1);
  EXPECT_EQ(nothing.tellFrac(), 8u);
  for (int i = 0; i < 100; i++) EXPECT_EQ(nothing.bitLogp(1), 0);
  EXPECT_EQ(full.bitLogp(15), 1);

  const std::vector<uint8_t> many(10, 0xFF);
  ecDec beyond(many);
  EXPECT_EQ(beyond.uint(0xFFFFFF00), 0xFFFFFEFFu);
  EXPECT_TRUE(beyond.err);
}

}  // namespace
}  // namespace zoruduzo::opus
