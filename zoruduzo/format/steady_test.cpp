/*
 * Steady is tested in its two ways of choosing a format: from the parts a source lists beforehand,
 * and from the format a source begins with. PartedStream serves the first and is asked only for
 * its info or for an immediate failure. For the second, read drains a plain SampleStream whose
 * parts change rate and channels, and the result is compared with one unbroken tone.
 */
#include "zoruduzo/format/steady.h"

#include <gtest/gtest.h>

#include <numbers>

#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::format {
namespace {

using testdata::SampleStream;
using Part = SampleStream::Part;

// A sine of 500 Hz at half of full scale, in every channel. It goes on from `phase`, in
// seconds.
Part tone(int64_t rate, int64_t channels, int64_t frames, double phase = 0) {
  std::vector<float> samples(frames * channels);
  for (int64_t i = 0; i < std::ssize(samples); i++) {
    // i / channels is a whole division and gives the frame, so all channels of a frame get the
    // same value.
    const double seconds = phase + double(i / channels) / double(rate);
    samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * 500 * seconds));
  }
  return {{.SampleRate = rate, .Channels = channels}, samples};
}

// Steady finds the list by a dynamic_cast to Parted, hence the second base. The stream itself
// holds just one silent frame in the format of the first part.
struct PartedStream : SampleStream, Parted {
  explicit PartedStream(std::vector<Info> parts)
      : SampleStream({{parts[0], std::vector<float>(parts[0].Channels)}}), parts(parts) {}
  std::vector<Info> Parts() override { return parts; }
  std::vector<Info> parts;
};

TEST(Steady, ChoosesOneFormatForAllParts) {
  // Frames are converted part by part and rounded to the nearest. 100 frames at 22050 become 200
  // at 44100, and with the other 100 make 300. 100 frames at 48000 become 91.875, so 92, and one
  // frame at 8000 becomes 5.5, so 6. The first part's own rate and channels are a lower bound,
  // even against `rates` and `maxchannels`.
  const struct {
    const char* what;
    std::vector<Info> parts;
    int64_t maxchannels;
    std::vector<int64_t> rates;
    int64_t rate, channels, frames;
  } cases[] = {
      {"the highest rate",
       {{22050, 1, 100}, {44100, 2, 100}},
       0,
       {32000, 44100, 48000},
       44100,
       2,
       300},
      {"only lower rates may be",
       {{44100, 1, 100}, {48000, 1, 100}},
       0,
       {8000, 16000},
       44100,
       1,
       192},
      {"at most two channels", {{8000, 1, 1}, {8000, 6, 1}, {8000, 2, 1}}, 2, {}, 8000, 2, 3},
      {"more in the first part", {{8000, 4, 1}, {8000, 6, 1}}, 2, {}, 8000, 4, 2},
      {"a frame that becomes six", {{44100, 1, 44100}, {8000, 1, 1}}, 0, {}, 44100, 1, 44106},
      {"an unknown length", {{8000, 1, 1}, {8000, 1, -1}}, 0, {}, 8000, 1, -1},
      {"no rate", {{8000, 1, 1}, {0, 1, 1}}, 0, {}, 8000, 1, -1},
      {"one part stays as it is", {{8000, 6, 1}}, 2, {44100}, 8000, 6, 1},
  };
  for (auto& c : cases) {
    PartedStream source(c.parts);
    const Info info = Steady(source, c.maxchannels, c.rates).info();
    EXPECT_EQ(info.SampleRate, c.rate) << c.what;
    EXPECT_EQ(info.Channels, c.channels) << c.what;
    EXPECT_EQ(info.Frames, c.frames) << c.what;
  }
}

std::vector<float> read(std::vector<Part> parts, int64_t most) {
  SampleStream source(std::move(parts));
  Steady steady(source);
  std::vector<float> all, block(most * steady.info().Channels);
  for (;;) {
    auto [n, err] = ReadSome(steady, block);
    EXPECT_LE(n, most);
    // Frames may come together with the end, so they are kept before the error is looked at.
    all.insert(all.end(), block.begin(), block.begin() + n * steady.info().Channels);
    if (err) {
      EXPECT_TRUE(is(err, EndOfFile)) << err.text();
      return all;
    }
  }
}

// The tone goes on over changes of rate and channels as if there were none.
TEST(Steady, HasNoStepWhereTheFormatChanges) {
  // Each part lasts 0.1 seconds, and its phase is the time at which it starts. Together they make
  // 0.4 seconds, the 17640 frames at 44100 of the wanted tone.
  const std::vector<Part> parts = {tone(44100, 2, 4410), tone(22050, 1, 2205, 0.1),
                                   tone(48000, 2, 4800, 0.2), tone(44100, 1, 4410, 0.3)};
  const std::vector<float> got = read(parts, 4096), want = tone(44100, 2, 17640).samples;
  ASSERT_EQ(got.size(), want.size());
  // The last 100 frames, where the tone breaks off, are not compared.
  for (size_t i = 0; i < want.size() - 200; i++) ASSERT_NEAR(got[i], want[i], 1e-3) << i / 2;
  // The size of the caller's blocks must not alter a single sample, so this comparison is exact.
  for (int64_t most : {1, 7, 100000}) EXPECT_EQ(read(parts, most), got);
}

TEST(Steady, EndsWhereAFormatIsNone) {
  // Rate 0 is none at all. Rate 10 is too far from 44100: 44100 / 500 is 88, which is more than
  // 10. The 200 good frames before it, 400 samples, must still come out.
  for (Info bad : {Info{0, 2}, Info{10, 2}}) {
    SampleStream source({tone(44100, 2, 100), tone(44100, 2, 100), {bad, {0, 0}}});
    Steady steady(source);
    const Samples all = ReadAll(steady, 1000);
    EXPECT_EQ(all.samples.size(), 400u);
    EXPECT_EQ(all.err.text(), "the audio changes to no sample rate or channels");
  }
  // Here the first part already has no rate, so the constructor sets the error and the first read
  // gives it.
  PartedStream source({{0, 1, 1}, {8000, 1, 1}});
  Steady steady(source);
  EXPECT_EQ(ReadAll(steady, 1000).err.text(), "the audio changes to no sample rate or channels");
}

}  // namespace
}  // namespace zoruduzo::format
