/*
 * Checks the tables that newSBRFreq derives from a header. The first test compares them with fixed
 * numbers for a few headers and rates, among them both kinds of master table. The second goes
 * through many headers at ten rates and checks only ranges and order, which the code that copies
 * and adjusts bands relies on when it indexes its arrays.
 */
#include "zoruduzo/aac/sbr/sbr_freq.h"

#include <gtest/gtest.h>

namespace zoruduzo::aac::sbr {
namespace {

using Table = std::vector<int>;

TEST(SBRFreq, TablesOfHeaders) {
  const SbrHeader common{.startFreq = 5, .stopFreq = 9};
  auto f = newSBRFreq(common, 44100);
  ASSERT_TRUE(f);
  EXPECT_EQ(f->k0, 14);
  EXPECT_EQ(f->k2, 47);
  EXPECT_EQ(f->master, (Table{14, 15, 16, 17, 18, 19, 20, 22, 24, 26, 28, 30, 33, 36, 39, 43, 47}));
  EXPECT_EQ(f->high, f->master);
  EXPECT_EQ(f->low, (Table{14, 16, 18, 20, 24, 28, 33, 39, 47}));
  EXPECT_EQ(f->noise, (Table{14, 18, 28, 47}));
  EXPECT_EQ(f->patchNum, (Table{12, 10, 11}));
  EXPECT_EQ(f->patchStart, (Table{2, 4, 2}));
  EXPECT_EQ(f->lim, (Table{14, 18, 26, 36, 47}));

  f = newSBRFreq(common, 48000);
  ASSERT_TRUE(f);
  EXPECT_EQ(f->master, (Table{13, 14, 15, 16, 17, 18, 19, 20, 22, 24, 26, 28, 31, 34, 37, 41, 45}));
  EXPECT_EQ(f->noise, (Table{13, 17, 22, 31, 45}));
  EXPECT_EQ(f->patchNum, (Table{11, 10, 11}));
  EXPECT_EQ(f->patchStart, (Table{1, 2, 2}));
  EXPECT_EQ(f->lim, (Table{13, 17, 24, 34, 45}));

  // stopFreq 14 doubles k0, so the band is 14 to 28 and one run of 12 is left after the narrow
  // rest is dropped.
  f = newSBRFreq({.startFreq = 5, .stopFreq = 14}, 44100);
  ASSERT_TRUE(f);
  EXPECT_EQ(f->k2, 28);
  EXPECT_EQ(f->patchNum, Table{12});
  EXPECT_EQ(f->patchStart, Table{2});

  // Without a scale the 36 bands from 16 to 52 are groups of one, hence 37 borders. limiterBands 0
  // makes a single limiter group.
  f = newSBRFreq(
      {.startFreq = 4, .stopFreq = 9, .freqScale = 0, .alterScale = 0, .limiterBands = 0}, 32000);
  ASSERT_TRUE(f);
  EXPECT_EQ(f->master.size(), 37u);
  EXPECT_EQ(f->master.front(), 16);
  EXPECT_EQ(f->master.back(), 52);
  EXPECT_EQ(f->noise, (Table{16, 28, 40, 52}));
  EXPECT_EQ(f->patchNum, (Table{14, 14, 8}));
  EXPECT_EQ(f->patchStart, (Table{2, 2, 8}));
  EXPECT_EQ(f->lim, (Table{16, 52}));
}

// Whatever a header says, its tables keep what the rest relies on, or there are none.
TEST(SBRFreq, EveryHeader) {
  int good = 0;
  for (int fs : {16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000, 192000}) {
    // The 16 bits hold the six fields that sameTables compares; limiterBands reuses the lowest
    // two, which startFreq has as well.
    for (int i = 0; i < 1 << 16; i++) {
      const SbrHeader h{.startFreq = i & 15,
                        .stopFreq = i >> 4 & 15,
                        .xover = i >> 8 & 7,
                        .freqScale = i >> 11 & 3,
                        .alterScale = i >> 13 & 1,
                        .noiseBands = i >> 14 & 3,
                        .limiterBands = i & 3};
      auto f = newSBRFreq(h, fs);
      if (!f) {
        ASSERT_TRUE(is(f.err(), errSBRData));
        continue;
      }
      good++;
      ASSERT_TRUE(f->kx > 0 && f->kx <= 32 && f->m > 0 && f->kx + f->m <= 64);
      ASSERT_TRUE(f->nq >= 1 && f->nq <= 5);
      for (const Table& table : {f->high, f->low, f->noise, f->lim}) {
        ASSERT_EQ(table.front(), f->kx);
        ASSERT_LE(table.back(), f->kx + f->m);
        ASSERT_TRUE(std::ranges::is_sorted(table));
      }
      int bands = 0;
      for (size_t p = 0; p < f->patchNum.size(); p++) {
        ASSERT_GE(f->patchStart[p], 0);
        // Sources must lie below k0, or a run would read bands that the core doesn't supply.
        ASSERT_LE(f->patchStart[p] + f->patchNum[p], std::min(f->k0, 32));
        bands += f->patchNum[p];
      }
      ASSERT_LE(bands, f->m);
    }
  }
  // Of 655360 tries many may fail, but a change that turns most headers away shows here.
  EXPECT_GT(good, 300000);
}

}  // namespace
}  // namespace zoruduzo::aac::sbr
