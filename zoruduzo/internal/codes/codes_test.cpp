/*
 * Compares the table reader with a plain tree that is walked one bit at a time. Random sets of
 * lengths get their codes from assign, both readers are built from them, and each reads the same
 * bytes through a bit reader of its own, in both bit orders. Fixed cases then pin down which codes
 * assign hands out, and how empty and one-symbol sets read.
 */
#include "zoruduzo/internal/codes/codes.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

namespace zoruduzo::codes {
namespace {

// The tree that formats describe, walked from bit to bit.
struct Tree {
  // Node 0 is the root and nobody's child, so 0 is free to mean nothing; ~symbol is negative even
  // for symbol 0.
  std::vector<std::array<int32_t, 2>> child{{0, 0}};  // > 0: a node; < 0: ~symbol; 0: nothing

  Tree(const std::vector<uint8_t>& lengths, const std::vector<uint32_t>& codes) {
    for (size_t s = 0; s < lengths.size(); s++) {
      size_t node = 0;
      // Goes from the highest bit of the code to the lowest; a length of 0 adds nothing.
      for (int i = lengths[s] - 1; i >= 0; i--) {
        const int bit = codes[s] >> i & 1;
        if (i == 0) {
          child[node][bit] = ~int32_t(s);
        } else if (child[node][bit] == 0) {
          child[node][bit] = int32_t(child.size());
          node = child.size();
          child.push_back({0, 0});
        } else {
          node = child[node][bit];
        }
      }
    }
  }
  int32_t read(auto& r) const {
    int32_t node = 0;
    // The root is 0 too, so the test must come after the first step. A walk thus takes at least
    // one bit, even where there is no code.
    do {
      node = child[node][r.bit()];
      if (r.truncated()) return -1;
    } while (node > 0);
    return node < 0 ? ~node : -1;
  }
};

template <bool HighFirst>
void readsLikeTheTree(const std::vector<uint8_t>& lengths, std::mt19937& random) {
  const auto codes = assign(lengths);
  ASSERT_TRUE(codes);
  const Codes<HighFirst> fast(lengths, *codes);
  const Tree tree(lengths, *codes);
  std::vector<uint8_t> bytes(random() % 60);
  // About a quarter of the bytes are all zeros or all ones, which makes long runs of equal bits
  // likelier.
  for (uint8_t& b : bytes) b = random() % 4 ? random() : random() % 2 * 255;
  base::BitReader<HighFirst> a(bytes), b(bytes);
  while (!b.truncated()) {
    const int32_t symbol = tree.read(b);
    ASSERT_EQ(fast.read(a), symbol);
    ASSERT_EQ(a.truncated(), b.truncated());
    // Positions count only before the end: there the table may drop several bits at once, where
    // the walk stops at the first one missing.
    if (!b.truncated()) {
      ASSERT_EQ(a.position(), b.position());
    }
  }
}

TEST(Codes, AreReadAsByAWalkThroughTheirTree) {
  std::mt19937 random(1);
  for (int round = 0; round < 1500; round++) {
    // Splits codes at random until there are enough, some down to 32 bits; then drops some.
    std::vector<uint8_t> lengths{1, 1};
    const size_t n = 2 + random() % (round % 10 ? 40 : 3000);
    const bool skewed = random() % 2;
    while (lengths.size() < n) {
      // A code of length l becomes two of l + 1, so the set stays exactly full. The skewed choice
      // splits one of the last two again and again, which soon gives very long codes.
      uint8_t& l = lengths[skewed ? lengths.size() - 1 - random() % 2 : random() % lengths.size()];
      if (l == 32) break;
      lengths.push_back(++l);
    }
    for (uint8_t& l : lengths) {
      if (random() % 8 == 0) l = 0;
    }
    // An empty set takes no bits, but the tree takes one, so their positions would differ.
    if (std::ranges::all_of(lengths, [](uint8_t l) { return l == 0; })) continue;
    // From short to long they always fit.
    std::ranges::sort(lengths);
    readsLikeTheTree<true>(lengths, random);
    readsLikeTheTree<false>(lengths, random);
    // A failed ASSERT leaves only the helper, so the rounds must be stopped here.
    if (HasFatalFailure()) return;
  }
}

TEST(Codes, TakeTheLowestFreeOnes) {
  using Lengths = std::vector<uint8_t>;
  using Words = std::vector<uint32_t>;
  EXPECT_EQ(assign(Lengths{2, 2, 2, 2}), (Words{0, 1, 2, 3}));
  EXPECT_EQ(assign(Lengths{1, 2, 2}), (Words{0, 2, 3}));
  // In bits: 00, 0100, 0101, 0110, 0111, 10, 110, 111. The second 2-bit symbol gets 10, as the
  // 4-bit ones have used up 01.
  EXPECT_EQ(assign(Lengths{2, 4, 4, 4, 4, 2, 3, 3}), (Words{0, 4, 5, 6, 7, 2, 6, 7}));
  EXPECT_EQ(assign(Lengths{3, 0, 1, 3}), (Words{0, 0, 1, 1}));
  EXPECT_EQ(assign(Lengths{32, 32, 1}), (Words{0, 1, 1}));
  EXPECT_EQ(assign(Lengths{1, 1, 1}), std::nullopt);
  EXPECT_EQ(assign(Lengths{1, 2, 2, 32}), std::nullopt);
  EXPECT_EQ(assign(Lengths{0, 0}), (Words{0, 0}));
}

TEST(Codes, MayBeNoneOrOne) {
  const uint8_t byte[] = {0x02};
  base::LowBitReader r(byte);
  EXPECT_EQ(LowBitCodes().read(r), -1);
  EXPECT_EQ(LowBitCodes(std::vector<uint8_t>{0}, std::vector<uint32_t>{0}).read(r), -1);
  // Neither empty set took a bit, so all eight are left for the eight reads below, and the ninth
  // meets the end.
  EXPECT_EQ(r.position(), 0u);

  const LowBitCodes one = LowBitCodes::single(7);
  for (int i = 0; i < 8; i++) EXPECT_EQ(one.read(r), 7);
  EXPECT_EQ(one.read(r), -1);
  EXPECT_TRUE(r.truncated());
}

}  // namespace
}  // namespace zoruduzo::codes
