/*
 * Feeds made-up sounds and band energies to the encoder's analysis functions and checks what they
 * decide. Sounds are functions from a sample index to a value, which `sampled` turns into arrays.
 * The boost test needs no sound: it sweeps sizes, channels and loud bands, and compares a tight
 * frame with one of ample size. The last test depends on call order, as a state carries what it
 * heard from one run to the next.
 */
#include "zoruduzo/opus/celt/decisions.h"

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "zoruduzo/opus/celt/sounds_test.h"

namespace zoruduzo::opus {
namespace {

using Sound = std::function<double(int)>;
// Radians a sample for 1 Hz at 48 kHz, the unit of `celtTone::freq`: 1000 Hz gives about 0.131.
constexpr double kTurn = 2 * std::numbers::pi / 48000;

Sound tone(double hertz) {
  return [=](int i) { return 0.3 * std::sin(kTurn * hertz * i); };
}
// The generator sits behind a shared pointer, so copies of one noise go on with the same sequence.
// The index is ignored: the order of calls decides the values.
Sound noise() {
  return [random = std::make_shared<std::mt19937>(1)](int) {
    return 0.3 * (double((*random)()) / 0x1p31 - 1);
  };
}

std::vector<float> sampled(const Sound& sound, int n, float scale = 1) {
  std::vector<float> x(static_cast<size_t>(n));
  for (int i = 0; i < n; i++) x[size_t(i)] = scale * float(sound(i));
  return x;
}

TEST(CeltDecisions, TonesAndAttacksAreFound) {
  const auto quiet = noise();
  const struct {
    const char* name;
    Sound sound;
    double hertz;  // 0: no tone
    bool attack;
  } cases[] = {
      {"1 kHz", tone(1000), 1000, false},
      {"15 kHz", tone(15000), 15000, false},
      {"50 Hz", tone(50), 50, false},
      {"noise", noise(), 0, false},
      {"silence", [](int) { return 0.0; }, 0, false},
      {"a click", [=](int i) { return i == 700 ? 0.9 : 0.001 * quiet(i); }, 0, true},
      {"a loud beginning", [=](int i) { return (i < 600 ? 0.001 : 1) * quiet(i); }, 0, true},
  };
  for (const auto& c : cases) {
    const std::vector<float> x = sampled(c.sound, 1080, 32768);
    // Both channels are the same array, so the mix to mono changes nothing and one expectation
    // serves both counts.
    const float* channels[] = {x.data(), x.data()};
    for (size_t count : {1u, 2u}) {
      const celtSound in(channels, count);
      const celtTone found = toneDetect(in, 1080);
      if (c.hertz > 0) {
        EXPECT_NEAR(found.freq, kTurn * c.hertz, 1e-4) << c.name;
        EXPECT_GT(found.toneishness, 0.99) << c.name;
      } else {
        EXPECT_LT(found.toneishness, 0.98) << c.name;
      }
      // Needs the tone found above: 50 Hz is 0.0065 radians a sample, below the 0.026 under which
      // a pure tone is not taken for an attack.
      const celtTransient attack = transientAnalysis(in, 1080, false, found);
      EXPECT_EQ(attack.isTransient, c.attack) << c.name;
      EXPECT_EQ(attack.tfEstimate > 0.2, c.attack) << c.name;
    }
  }
}

TEST(CeltDecisions, FlatSpectraKeepTheirBits) {
  celtEnergies flat;
  flat.fill(3);
  std::vector<float> x(960, 0.1f);
  EXPECT_EQ(allocTrimRFC({x.data(), 1, 3}, flat, celtBands), 5);
  // Equal energies cancel in the slope, which leaves 4 - 1/6, rounded to 4.
  EXPECT_EQ(allocTrimAnalysis(flat, celtBands, 1, 0, 0, {}), 4);
}

// A frame of fixed size must have something left for the bands that don't stand out, and
// something for each that does: a tone whose band gets nothing turns into noise.
TEST(CeltDecisions, BoostsShareTwoThirds) {
  int limited = 0;
  // 45 is 30 + 5 * 3, the smallest size at which boosts are worked out for lm 3.
  for (int effBytes = 45; effBytes < 200; effBytes += 7)
    for (int c : {1, 2})
      for (int loud = 0; loud < celtBands; loud++) {
        celtEnergies e{};
        for (int i : {loud, (loud + 7) % celtBands, (loud + 14) % celtBands})
          e[size_t(i)] = e[size_t(celtBands + i)] = 12;
        auto found = [&](int bytes) {
          return dynallocAnalysis({0, celtBands, c, 3, false, false, bytes}, e, e, e, {}, {});
        };
        // At 1275 bytes the limit is 64 * 850 = 54400, above what boosts of at most 4 can ask for,
        // so `wanted` is unscaled.
        const celtDynalloc here = found(effBytes), wanted = found(1275);
        int sum = 0;
        for (int i = 0; i < celtBands; i++) {
          const int units = here.offsets[size_t(i)];
          sum += units * boostUnit(c * (celtEBand5ms[i + 1] - celtEBand5ms[i]) * 8);
          EXPECT_EQ(units > 0, wanted.offsets[size_t(i)] > 0)
              << effBytes << " bytes, " << c << " channels, bands " << loud << " and " << i;
        }
        EXPECT_EQ(sum, here.totBoost);
        // In eighths of a bit: 45 bytes allow 64 * 30 = 1920, which is 240 of 360 bits.
        EXPECT_LE(sum, 64 * (2 * effBytes / 3));
        limited += here.totBoost < wanted.totBoost;
      }
  // Without enough frames that hit the limit, the checks above would prove little.
  EXPECT_GT(limited, 10);
}

TEST(CeltDecisions, TonalityIsKnownAfterAFrame) {
  // 10 ms packets: the first one is too short for a frame.
  analysisState state;
  const std::vector<float> silence(480);
  for (int i = 0; i < 5; i++) EXPECT_FALSE(state.run(silence, 1).valid);
  const std::vector<float> first = sampled(tone(1000), 960);
  analysisState other;
  EXPECT_FALSE(other.run(std::span(first).first(480), 1).valid);
  EXPECT_TRUE(other.run(std::span(first).last(480), 1).valid);

  // For longer than the ring of results.
  auto last = [](const Sound& sound) {
    analysisState s;
    const std::vector<float> x = sampled(sound, 960 * 130);
    analysisInfo info;
    for (size_t at = 0; at < x.size(); at += 960) info = s.run(std::span(x).subspan(at, 960), 1);
    return info;
  };
  const analysisInfo steady =
      last([](int i) { return tone(400)(i) / 2 + tone(1030)(i) / 2 + tone(2700)(i) / 2; });
  const analysisInfo hiss = last(noise());
  EXPECT_GT(steady.tonality, 2 * hiss.tonality);
  EXPECT_EQ(steady.maxPitchRatio, 1);
  EXPECT_LT(hiss.maxPitchRatio, 0.3);
}

}  // namespace
}  // namespace zoruduzo::opus
