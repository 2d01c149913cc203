/*
 * Sets the chip up through its registers alone and judges it by the samples that come out: their
 * peaks, how often they rise through zero, their steepest step. No chip is shared between tests.
 * Where a steady tone is measured, the registers come first, then the key, then 5000 samples that
 * are dropped while the envelope settles. The last test instead folds a long random run into one
 * number.
 */
#include "zerovura/opl/chip.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <utility>
#include <vector>

namespace zerovura::opl {

using Writes = std::vector<std::pair<int, int>>;

static void write(Chip& chip, const Writes& writes) {
  for (auto [reg, data] : writes) chip.Write(uint8_t(reg), uint8_t(data));
}

// The chip moves on by as many samples, so a call whose result is dropped just lets time pass.
static std::vector<int> play(Chip& chip, int samples) {
  std::vector<int> sound(samples);
  for (int& sample : sound) sample = chip.Sample();
  return sound;
}

// A channel whose second operator alone is heard, at once and at its loudest.
static const Writes tone = {{0x20, 0x01}, {0x23, 0x21}, {0x60, 0x00},
                            {0x63, 0xF0}, {0x83, 0x0F}, {0xA0, 343 & 0xFF}};
// Key bit, block 4 and the top bit of 343 make 0x31; the low eight bits are in 0xA0. The phase
// gains 343 * 16 = 5488 a sample and a cycle is 2^20, so the tone has 5488 * 49716 / 1048576 = 260
// Hz.
static constexpr int kKey = 0x20 | 4 << 2 | 343 >> 8;

// A wave that never falls below zero counts none, so silence and rectified sines have pitch 0.
static int rises(const std::vector<int>& sound) {
  int count = 0;
  for (size_t i = 1; i < sound.size(); i++) count += sound[i - 1] < 0 && sound[i] >= 0;
  return count;
}
static std::pair<int, int> peaks(const std::vector<int>& sound) {
  auto [low, high] = std::ranges::minmax(sound);
  return {low, high};
}

TEST(OPL, Tone) {
  Chip chip;
  EXPECT_EQ(peaks(play(chip, 5000)), std::pair(0, 0));
  write(chip, tone);
  EXPECT_EQ(peaks(play(chip, 5000)), std::pair(0, 0));  // no key yet
  chip.Write(0xB0, kKey);
  play(chip, 5000);
  auto sound = play(chip, 497159);  // ten seconds
  EXPECT_NEAR(rises(sound), 2602, 1);
  EXPECT_EQ(peaks(sound), std::pair(-4088, 4080));

  chip.Write(0xB0, kKey & ~0x20);
  play(chip, 5000);
  EXPECT_EQ(peaks(play(chip, 1000)), std::pair(0, 0));
}

TEST(OPL, Registers) {
  struct Case {
    const char* what;
    Writes writes;
    int pitch;  // in Hz
    std::pair<int, int> peaks;
  };
  for (const Case& c : std::vector<Case>{
           {"half the pitch", {{0x23, 0x20}}, 130, {-4088, 4080}},
           {"ten times the pitch", {{0x23, 0x2B}}, 2602, {-4088, 4080}},
           {"twelve times the pitch", {{0x23, 0x2D}}, 3122, {-4088, 4080}},
           {"a level of -6 dB", {{0x43, 8}}, 260, {-2044, 2040}},
           {"waveforms need their switch", {{0xE3, 2}}, 260, {-4088, 4080}},
           {"half a sine", {{1, 0x20}, {0xE3, 1}}, 0, {12, 4080}},
           {"both halves up", {{1, 0x20}, {0xE3, 2}}, 0, {12, 4080}},
           {"a low sustain level", {{0x63, 0xFF}, {0x83, 0xFF}}, 0, {0, 0}},
           {"an attack that never comes", {{0x63, 0x0F}}, 0, {0, 0}},
       }) {
    Chip chip;
    write(chip, tone);
    // Written after the tone, these override its registers.
    write(chip, c.writes);
    chip.Write(0xB0, kKey);
    play(chip, 5000);
    auto sound = play(chip, 49716);
    EXPECT_NEAR(rises(sound), c.pitch, 1) << c.what;
    EXPECT_EQ(peaks(sound), c.peaks) << c.what;
  }
}

TEST(OPL, ModulationAndFeedback) {
  // A modulator makes the sound richer, not louder; added, both are heard.
  auto sound = [](int connection) {
    Chip chip;
    write(chip, tone);
    write(chip, {{0x20, 0x21}, {0x60, 0xF0}, {0xC0, connection}, {0xB0, kKey}});
    play(chip, 5000);
    return play(chip, 5000);
  };
  auto steepest = [](const std::vector<int>& sound) {
    int most = 0;
    for (size_t i = 1; i < sound.size(); i++) most = std::max(most, sound[i] - sound[i - 1]);
    return most;
  };
  EXPECT_EQ(peaks(sound(0)), std::pair(-4088, 4080));
  // A sine climbs at most amplitude * 2 pi * pitch / rate a sample, here about 134. Bending the
  // phase must exceed that five times; two added sines stay near twice that.
  EXPECT_GT(steepest(sound(0)), 5 * 4088 * 6.28 * 260 / 49716);
  EXPECT_GT(peaks(sound(1)).second, 8000);
  EXPECT_LT(steepest(sound(1)), 1.2 * 8176 * 6.28 * 260 / 49716);
  EXPECT_GT(steepest(sound(1 | 7 << 1)), 2 * steepest(sound(1)));
}

TEST(OPL, Tremolo) {
  for (auto [depth, deepest] : {std::pair{0, 13}, {0x80, 52}}) {
    Chip chip;
    write(chip, tone);
    write(chip, {{0x23, 0xA1}, {0xBD, depth}, {0xB0, kKey}});
    int least = 4088;
    // 382 samples are two cycles of the tone, so each stretch has a crest to measure. 64 steps of
    // level halve the amplitude, hence exp2(-deepest / 64).
    for (int i = 0; i < 60; i++) least = std::min(least, peaks(play(chip, 382)).second);
    EXPECT_NEAR(least / 4088., std::exp2(-deepest / 64.), 0.01);
  }
}

// The pitch goes up and down again, and after 8192 samples both tones are as far.
TEST(OPL, Vibrato) {
  auto sound = [](int mode, int depth) {
    Chip chip;
    write(chip, tone);
    write(chip, {{0x23, mode}, {0xBD, depth}, {0xB0, kKey}});
    return play(chip, 8192);
  };
  const auto plain = sound(0x21, 0);
  auto farthest = [&](int depth) {
    const auto bent = sound(0x61, depth);
    EXPECT_EQ(bent.back(), plain.back());
    int most = 0;
    for (size_t i = 0; i < bent.size(); i++) most = std::max(most, std::abs(bent[i] - plain[i]));
    return most;
  };
  EXPECT_NEAR(farthest(0x40), 2 * farthest(0), 100);
}

TEST(OPL, Drums) {
  for (int drum = 0; drum < 5; drum++) {
    Chip chip;
    for (int op = 0x10; op < 0x16; op++)
      write(chip, {{0x20 + op, 0x01}, {0x60 + op, 0xF4}, {0x80 + op, 0x07}});
    // The key bit stays clear in 0xB0, so just the drum bits of 0xBD can start these operators.
    for (int ch = 6; ch < 9; ch++) write(chip, {{0xA0 + ch, 0x50}, {0xB0 + ch, 0x0A}});
    chip.Write(0xBD, uint8_t(1 << drum));
    EXPECT_EQ(peaks(play(chip, 2000)), std::pair(0, 0)) << "without the rhythm mode";
    chip.Write(0xBD, uint8_t(0x20 | 1 << drum));
    EXPECT_GT(peaks(play(chip, 2000)).second, 3000) << drum;
    chip.Write(0xBD, 0x20);
    play(chip, 50000);
    EXPECT_EQ(peaks(play(chip, 2000)), std::pair(0, 0)) << drum;
  }
}

// Any registers at any time, with and without drums. Levels and pitches are worked out seldom,
// and nothing may miss that.
TEST(OPL, SoundsAsItDid) {
  std::mt19937 random(1);
  Chip chip;
  uint64_t sum = 0;
  for (int turn = 0; turn < 3000; turn++) {
    constexpr int kinds[] = {0x20, 0x40, 0x60, 0x80, 0xE0, 0xA0, 0xB0, 0xC0, 0xBD, 0x08, 0x01};
    const int kind = kinds[random() % std::size(kinds)];
    // Operator registers span 22 offsets, channel registers 9, and the rest stand alone.
    const int count = kind < 0x20 || kind == 0xBD ? 1 : kind >= 0xA0 && kind < 0xE0 ? 9 : 22;
    chip.Write(uint8_t(kind + random() % count), uint8_t(random()));
    for (int i = random() % (turn % 100 ? 100 : 9000); i > 0; i--)
      sum = (sum ^ uint16_t(chip.Sample())) * 1099511628211;
  }
  // Multiplying by an odd number loses nothing, so a single differing sample changes the sum.
  EXPECT_EQ(sum, 5506859732782802113);
}

}  // namespace zerovura::opl
