/*
 * Checks the chip by its sound: Blep's table, then pitch, volume, side, blocks, period changes and
 * filters of rendered voices, and at last the ticks that drive a chip. Most cases set up a voice
 * with `start`, render some frames and measure the result. Where single samples matter, a low rate
 * makes each last many frames, and the last of them is read, after the step has rung out.
 */
#include "zerovura/internal/paula/paula.h"

#include <gtest/gtest.h>

#include "zerovura/internal/paula/ticks.h"
#include "zerovura/music/players_test.h"

namespace zerovura::paula {
namespace {

using music::Sound;

std::vector<int8_t> sine() {
  std::vector<uint8_t> wave = music::SineWave();
  return {wave.begin(), wave.end()};
}

// `rate` only labels the sound and has to be the one that the chip was made with, or pitches come
// out wrong.
Sound render(Paula& chip, int64_t frames, int64_t rate = 44100) {
  Sound sound{rate, {std::vector<float>(frames), std::vector<float>(frames)}};
  chip.Render(sound.sides[0], sound.sides[1]);
  return sound;
}

// Start comes last because it copies the registers: data set after it would be heard only when the
// block repeats.
void start(Paula& chip, int64_t voice, std::span<const int8_t> data, int64_t period) {
  chip.SetData(voice, data, 0);
  chip.SetLength(voice, std::ssize(data) / 2);
  chip.SetPeriod(voice, period);
  chip.SetVolume(voice, 64);
  chip.Start(voice);
}

TEST(Blep, RestsOfAStep) {
  auto rest = [](int entry) {
    Blep blep;
    // From 0 to -1 the height is 1, so Next gives the table's own values. Entry 58 is phase 10 of
    // tap 3, an edge 0.625 frames back.
    blep.Step(-1, float(entry % 16) / 16);
    return blep.Next(100)[entry / 16];
  };
  const std::pair<int, double> cases[] = {{0, 1.00004768},     {8, 0.997915685},  {32, 0.736442029},
                                          {48, 0.0330797508},  {58, -0.16674221}, {64, -0.10242067},
                                          {128, -0.011621609}, {240, 0},          {255, 0}};
  for (auto [entry, want] : cases) EXPECT_NEAR(rest(entry), want, 0.017) << entry;
  // Entry 58 is the lowest point, where the wave overshoots its new value the most.
  for (int entry = 0; entry < 256; entry++) EXPECT_GE(rest(entry), rest(58)) << entry;
}

TEST(Paula, PlaysEachPeriodAtItsPitch) {
  const std::vector<int8_t> wave = sine();
  for (int64_t rate : {8000, 44100, 192000})
    for (double period : {56., 113.5, 428., 1712.}) {
      Paula chip(1, rate, Model::A1200);
      // Otherwise period 56 would be raised to 113.
      chip.MinPeriod = 28;
      start(chip, 0, wave, 0);
      chip.SetPeriodF(0, period);
      // `start` began with period 0, which counts as 65536, and a new period waits for the next
      // sample. Starting again makes it count from the first.
      chip.Start(0);
      // The wave has 32 samples, so period 428 sounds at about 259 Hz.
      const double pitch = kClock / 32 / period;
      EXPECT_NEAR(render(chip, rate, rate).pitch(0), pitch, pitch * 0.001) << rate << " " << period;
    }
}

TEST(Paula, PansAndAmplifies) {
  const std::vector<int8_t> wave = sine();
  const struct {
    int64_t volume;
    double level;
  } cases[] = {{64, -3.08}, {32, -9.1}, {200, -3.08}, {128, -200}};
  // Eight voices run through the order of the sides twice.
  for (int64_t voice = 0; voice < 8; voice++)
    for (auto& c : cases) {
      Paula chip(8, 44100, Model::A1200);
      start(chip, voice, wave, 428);
      chip.SetVolume(voice, c.volume);
      Sound sound = render(chip, 44100);
      const int side = voice % 4 == 1 || voice % 4 == 2;
      EXPECT_NEAR(sound.level(side), c.level, 0.05) << voice << " " << c.volume;
      // Exactly 0: the pan multiplies the other side by 0, and the filters keep zeros as they are.
      EXPECT_EQ(sound.peak(1 - side), 0);
    }
}

// A voice plays single samples: the values that it holds, in order, each for ten frames.
std::vector<int> played(Paula& chip, int count) {
  std::vector<int> values;
  for (int i = 0; i < count; i++) {
    Sound sound = render(chip, 10, 1000);
    // A full voice plays a sample as its value / 128, which the factor undoes.
    values.push_back(int(std::lround(chip.Voices[0].active ? sound.sides[0][9] * 128 : 0)));
  }
  return values;
}

TEST(Paula, PlaysTheBlockThatItsRegistersName) {
  const std::vector<int8_t> data = {10, 20, 30, 40, 50, 60};
  auto chip = [&] {
    Paula chip(1, 1000, Model::NoFilters);
    chip.LED = true;  // has no part in this model
    chip.SetData(0, data, 0);
    chip.SetLength(0, 2);
    chip.SetPeriodF(0, kClock / 100);  // a hundred samples a second
    chip.SetVolume(0, 64);
    chip.Start(0);
    return chip;
  };
  // Steps ring for some frames, so values are read near the end of each sample.
  auto near = [](const std::vector<int>& got, const std::vector<int>& want) {
    ASSERT_EQ(got.size(), want.size());
    for (size_t i = 0; i < got.size(); i++) EXPECT_NEAR(got[i], want[i], 1) << i;
  };
  Paula loops = chip();
  near(played(loops, 6), {10, 20, 30, 40, 10, 20});
  // The second round is half played and ends with 30 and 40 as before; then the new block of one
  // word repeats.
  loops.SetData(0, data, 4);
  loops.SetLength(0, 1);
  near(played(loops, 5), {30, 40, 50, 60, 50});
  loops.SetData(0, data, 6);  // nothing is there
  near(played(loops, 3), {60, 0, 0});
  loops.Stop(0);
  near(played(loops, 1), {0});

  Paula past = chip();
  past.SetData(0, data, 4);
  // The length is still 2 words, but the data ends after 60, so the second word is silent.
  near(played(past, 8), {10, 20, 30, 40, 50, 60, 0, 0});

  Paula once = chip();
  once.Then(0, {}, 0, 1);
  // The registers' block is heard twice: once from Start, and once more when the next block begins
  // and `Then` moves into the registers.
  near(played(once, 10), {10, 20, 30, 40, 10, 20, 30, 40, 0, 0});
}

TEST(Paula, ChangesThePeriodWithTheNextSample) {
  const std::vector<int8_t> data = {100, -100};
  Paula chip(1, 1000, Model::NoFilters);
  start(chip, 0, data, 0);
  chip.SetPeriodF(0, kClock / 10);  // a hundred frames a sample
  chip.Start(0);
  render(chip, 50, 1000);
  chip.SetPeriodF(0, kClock / 100);
  // The first sample keeps its old length of 100 frames, at 100 / 128 = 0.78. After it, samples
  // last ten frames.
  EXPECT_GT(render(chip, 50, 1000).sides[0][49], 0.7);
  EXPECT_LT(render(chip, 10, 1000).sides[0][9], -0.6);
  EXPECT_GT(render(chip, 10, 1000).sides[0][9], 0.6);
}

TEST(Paula, FiltersByItsModel) {
  const std::vector<int8_t> wave = sine();
  auto level = [&](Model model, bool led, int64_t period) {
    Paula chip(1, 44100, model);
    chip.LED = led;
    start(chip, 0, wave, period);
    return render(chip, 44100).level(0);
  };
  // Simple filters: -3 dB where they begin. At period 25 such a wave has 4434 Hz, but 113 is
  // the shortest: 981 Hz.
  EXPECT_NEAR(level(Model::A500, false, 25), -3.08 - 10 * std::log10(1 + std::pow(981 / 4421., 2)),
              0.1);
  // 981 Hz lies well below the LED filter's 3090 Hz, so it changes little.
  EXPECT_NEAR(level(Model::A1200, true, 113) - level(Model::A1200, false, 113), 0, 0.3);
  EXPECT_EQ(level(Model::NoFilters, true, 428), level(Model::NoFilters, false, 428));

  Paula silent(4, 44100, Model::A500);
  EXPECT_EQ(render(silent, 1000).peak(0), 0);
}

TEST(Ticks, LastAsLongAsTheySay) {
  auto chip = std::make_shared<Paula>(1, 44100, Model::NoFilters);
  const std::vector<int8_t> wave(2, 127);
  start(*chip, 0, wave, 428);
  int ticks = 0;
  Ticks renderer(chip, 0.5f, [&] { return ++ticks <= 10 ? 100.25 : 0.; });
  std::vector<float> samples(700 * 2);
  EXPECT_EQ(renderer.Render(samples), 700);
  // Six ticks make 601.5 frames, so the seventh is needed for 700. All ten make 1002.5, which
  // leaves 302 whole frames for the second call.
  EXPECT_EQ(ticks, 7);
  EXPECT_NEAR(samples[1000], 127 / 256., 1e-4);
  EXPECT_EQ(renderer.Render(samples), 302);
  EXPECT_EQ(renderer.Render(samples), 0);
}

}  // namespace
}  // namespace zerovura::paula
