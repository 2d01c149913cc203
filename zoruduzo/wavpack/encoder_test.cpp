#include "zoruduzo/wavpack/encoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/wavpack/block.h"
#include "zoruduzo/wavpack/wavpack.h"

namespace zoruduzo::wavpack {
namespace {

using namespace testdata;

struct WavPackWriter : testing::Test {
  void SetUp() override { init(); }
};

// Silence, then the lowest and the highest sample in turn, then a tone, for 8 bits and more.
std::vector<float> sound(int64_t frames, int64_t channels) {
  std::vector<float> samples(frames * channels);
  for (int64_t i = 0; i < std::ssize(samples); i++) {
    const int64_t n = i / channels;
    samples[i] =
        n % 1000 < 300 ? 0
        : n % 1000 < 600
            ? float(n % 2 ? 127 : -128) / 128
            : float(std::lround(100 * std::sin(double(n * (1 + i % channels)) / 20))) / 128;
  }
  return samples;
}

TEST_F(WavPackWriter, WritesWhatComesBack) {
  for (int64_t bits : {8, 16, 24})
    for (int64_t quality : {0, 1, 3, 7, 9})
      for (int64_t channels : {1, 2, 5})
        for (int64_t frames : {1, 5000}) {
          const std::vector<float> samples = sound(frames, channels);
          SampleStream source(8000, channels, samples);
          auto file = Encoded("wv", source, {.Bits = bits, .Quality = quality});
          ASSERT_TRUE(file);
          const Samples all = ReadAll(**Open("wv", *file), frames);
          ASSERT_FALSE(all.err) << all.err.text();
          EXPECT_EQ(all.samples, samples)
              << bits << " bits, quality " << quality << ", " << channels << " channels";
          EXPECT_EQ(all.info.Bits, bits);
        }
}

TEST_F(WavPackWriter, DescribesItsBlocks) {
  SampleStream source(48000, 2, sound(60'000, 2));
  const Bytes file = *Encoded("wv", source);
  std::vector<int64_t> samples;
  for (size_t at = 0; at < file.size();) {
    const Header h = *parseHeader(std::span(file).subspan(at));
    EXPECT_EQ(h.index, 24'000 * std::ssize(samples));
    EXPECT_EQ(h.totalSamples, 60'000);
    EXPECT_EQ(h.flags, 1u | flagJoint | flagInitial | flagFinal | 16 << 18 | 10 << 23);
    samples.push_back(h.samples);
    at += h.size + 8;
  }
  EXPECT_EQ(samples, (std::vector<int64_t>{24'000, 24'000, 12'000}));
  const std::string first("\x02\x01\x47\x57\x03\x02\x40\x40\x40\x40\x04\x08", 12);
  EXPECT_EQ(std::string(file.begin() + 32, file.begin() + 32 + first.size()), first);
}

TEST_F(WavPackWriter, TellsRateAndSpeakers) {
  const struct {
    int64_t rate, channels;
    uint32_t mask, told;
  } cases[] = {{44100, 2, 0, 0},       {50'000, 2, 0x600, 0x600}, {12'345, 3, 0, 0x7},
               {1 << 24, 7, 0, 0x70F}, {8000, 4, 0x7, 0x33},      {8000, 12, 0, 0},
               {8000, 300, 0, 0}};
  for (auto& c : cases) {
    SampleStream source({{{.SampleRate = c.rate, .Channels = c.channels, .ChannelMask = c.mask},
                          sound(10, c.channels)}});
    auto stream = Open("wv", *Encoded("wv", source));
    ASSERT_TRUE(stream) << stream.err().text();
    EXPECT_EQ((*stream)->info().SampleRate, c.rate);
    EXPECT_EQ((*stream)->info().Channels, c.channels);
    EXPECT_EQ((*stream)->info().ChannelMask, c.told) << c.channels;
  }
}

// Says that it has another length.
struct Wrong : SampleStream {
  explicit Wrong(int64_t told) : SampleStream(8000, 1, sound(9000, 1)), told(told) {}
  Info info() override {
    Info info = SampleStream::info();
    info.Frames = told;
    return info;
  }
  int64_t told;
};

TEST_F(WavPackWriter, CorrectsTheLength) {
  Wrong right(9000);
  const Bytes want = *Encoded("wv", right);
  for (int64_t told : {-1, 1000, 10'000}) {
    Wrong source(told);
    EXPECT_EQ(*Encoded("wv", source), want) << told;

    Pipe sink;
    Wrong again(told);
    const Err err = Encode(sink, again, {});
    if (told < 0)
      EXPECT_EQ(sink.bytes, want);
    else
      EXPECT_EQ(err.text(), fmt::format("the audio stream ended after 9000 frames, but said it had "
                                        "{}: write it to a file, which can be patched",
                                        told));
  }
}

TEST_F(WavPackWriter, RefusesWhatItDoesNotWrite) {
  for (auto& [options, what] :
       {std::pair(Options{.Bits = 32}, "32-bit PCM"), {Options{.Float = true}, "16-bit float"}}) {
    SampleStream source(8000, 1, {0});
    EXPECT_EQ(Encoded("wv", source, options).err().text(),
              fmt::format("WavPack writing does not write {}: choose 8, 16 or 24 bit PCM", what));
  }
  SampleStream empty(8000, 1, {});
  EXPECT_TRUE(Encoded("wv", empty)->empty());
}

}  // namespace
}  // namespace zoruduzo::wavpack
