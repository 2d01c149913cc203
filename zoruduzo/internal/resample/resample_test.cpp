#include "zoruduzo/internal/resample/resample.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

namespace zoruduzo::resample {
namespace {

// The sound of a pure tone at a time, in seconds; on the right side quieter and later.
double tone(double hertz, double time, int64_t channel = 0) {
  return (channel ? 0.5 : 0.9) * sin(2 * std::numbers::pi * hertz * time + double(channel));
}

// Two channels, from the given time on.
std::vector<float> recorded(double hertz, int64_t rate, int64_t frames, double from = 0) {
  std::vector<float> samples;
  for (int64_t i = 0; i < frames * 2; i++)
    samples.push_back(float(tone(hertz, from + double(i / 2) / double(rate), i % 2)));
  return samples;
}

// The largest distance from the tone in the frames [from, to).
double error(std::span<const float> samples, double hertz, int64_t rate, int64_t from, int64_t to) {
  double most = 0;
  for (int64_t i = from * 2; i < to * 2; i++)
    most = std::max(most, std::abs(samples[i] - tone(hertz, double(i / 2) / double(rate), i % 2)));
  return most;
}

TEST(Resampler, KeepsTones) {
  const struct {
    int64_t in, out;
    double hertz, most;
  } cases[] = {
      {44100, 48000, 1000, 1.5e-6}, {44100, 48000, 15000, 1.5e-5}, {48000, 44100, 19000, 1.5e-4},
      {44100, 44101, 1000, 1.5e-6},  // too many steps for a table
      {8000, 48000, 1000, 1.5e-6},  {96000, 8000, 1000, 1.5e-6},   {44100, 44100, 1000, 1e-7},
  };
  for (auto& c : cases) {
    const int64_t n = c.in / 4, want = (n * c.out + c.in - 1) / c.in;
    auto out = Resampler(2, c.in, c.out).Process(recorded(c.hertz, c.in, n), true);
    ASSERT_EQ(std::ssize(out), want * 2) << c.in << " to " << c.out;
    EXPECT_LT(error(out, c.hertz, c.out, want / 4, want * 3 / 4), c.most)
        << c.in << " to " << c.out;
  }
}

TEST(Resampler, DoesNotSeeBlocks) {
  std::mt19937 random(1);
  for (auto [in, out] : {std::pair{44100, 48000}, {48000, 44100}, {44100, 44101}, {48000, 8000}}) {
    for (int64_t n : {0, 1, 49, 3001}) {
      SCOPED_TRACE(fmt::format("{} frames of {} to {} Hz", n, in, out));
      const auto input = recorded(3000, in, n);
      const auto whole = Resampler(2, in, out).Process(input, true);
      EXPECT_EQ(std::ssize(whole), (n * out + in - 1) / in * 2);

      Resampler parts(2, in, out);
      parts.Process(recorded(500, in, 777), false);
      parts.Reset();
      std::vector<float> joined;
      for (int64_t at = 0; at < n;) {
        const int64_t size = std::min<int64_t>(random() % 300, n - at);
        parts.AppendProcess(joined, std::span(input).subspan(at * 2, size * 2), false);
        at += size;
      }
      parts.AppendProcess(joined, {}, true);
      EXPECT_EQ(joined, whole);
    }
  }
}

TEST(Resampler, KeepsAConstant) {
  const std::vector<float> input(2000, 0.25f);
  const auto out = Resampler(1, 44100, 48000).Process(input, false);
  for (size_t i = 60; i < out.size(); i++) ASSERT_FLOAT_EQ(out[i], 0.25f);
}

// A tone whose recording changes its rate half-way is as smooth there as elsewhere.
TEST(Resampler, ChangesTheRateWithoutASeam) {
  constexpr int64_t kOut = 48000;
  for (auto [before, after] : {std::pair{44100, 32000}, {44100, kOut}, {kOut, 44100}}) {
    Resampler first(2, before, kOut);
    auto out = first.Process(recorded(1000, before, before / 10), false);
    auto [tail, second] = first.Change(after);
    out.insert(out.end(), tail.begin(), tail.end());
    const int64_t seam = std::ssize(out) / 2;
    EXPECT_EQ(seam, kOut / 10);
    second.AppendProcess(out, recorded(1000, after, after / 10, 0.1), true);
    EXPECT_EQ(std::ssize(out) / 2, kOut / 5);
    EXPECT_LT(error(out, 1000, kOut, seam - 200, seam + 200), 1e-4) << before << " to " << after;
  }
}

TEST(Resampler, ChangesTheRateOfShortAndSilentStreams) {
  for (int64_t n : {0, 1, 10, 500}) {
    Resampler first(1, 44100, 48000);
    first.Process(std::vector<float>(n), false);
    auto [tail, second] = first.Change(22050);
    for (float sample : tail) EXPECT_EQ(sample, 0);
    for (float sample : second.Process(std::vector<float>(n), true)) EXPECT_EQ(sample, 0);
  }
}

}  // namespace
}  // namespace zoruduzo::resample
