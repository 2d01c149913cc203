#include "zoruduzo/vorbis/encoder.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/bytes.h"
#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/vorbis/books.h"
#include "zoruduzo/vorbis/vorbis.h"

namespace zoruduzo::vorbis {
namespace {

using namespace testdata;

struct VorbisEncoder : testing::Test {
  void SetUp() override { init(); }
};

// A rising tone in noise, different in each channel.
std::vector<float> sound(int64_t frames, int64_t channels) {
  std::vector<float> samples(frames * channels);
  std::mt19937 random(1);
  for (int64_t i = 0; i < frames; i++)
    for (int64_t c = 0; c < channels; c++)
      samples[i * channels + c] =
          0.3f * std::sin(float(i) * (0.05f + 0.1f * float(c) + float(i) * 2e-6f)) +
          0.05f * (float(random() % 2001) / 1000 - 1);
  return samples;
}

Bytes written(const std::vector<float>& samples, int64_t channels, const Options& options = {}) {
  SampleStream source(44100, channels, samples);
  auto file = Encoded("ogg", source, options);
  EXPECT_TRUE(file) << file.err().text();
  return *file;
}

// In decibels.
double signalOverNoise(const std::vector<float>& samples, const Bytes& file) {
  const Samples got = ReadAll(**Open("ogg", file), 1 << 24);
  EXPECT_EQ(got.samples.size(), samples.size());
  double signal = 0, noise = 0;
  for (size_t i = 0; i < std::min(samples.size(), got.samples.size()); i++) {
    signal += std::pow(samples[i], 2);
    noise += std::pow(samples[i] - got.samples[i], 2);
  }
  return 10 * std::log10(signal / noise);
}

TEST_F(VorbisEncoder, QualityIsHeard) {
  for (int64_t channels : {1, 2, 6}) {
    const std::vector<float> samples = sound(30000, channels);
    double last = 13;
    for (int64_t quality : {-1, 2, 4, 7, 10}) {
      const double now = signalOverNoise(samples, written(samples, channels, {.Quality = quality}));
      EXPECT_GT(now, last + 1) << channels << " channels, quality " << quality;
      last = now;
    }
  }
  const std::vector<float> samples = sound(3000, 2);
  EXPECT_EQ(written(samples, 2), written(samples, 2, {.Quality = 4}));
  EXPECT_EQ(written(samples, 2, {.Quality = 15}), written(samples, 2, {.Quality = 10}));

  // A pure tone has lines far above the level around them.
  std::vector<float> tone(40000);
  for (size_t i = 0; i < tone.size(); i++) tone[i] = 0.9f * std::sin(float(i) * 0.14f);
  EXPECT_GT(signalOverNoise(tone, written(tone, 1, {.Quality = 10})), 40);
}

TEST_F(VorbisEncoder, KeepsTheBitrate) {
  const std::vector<float> samples = sound(200000, 2);
  for (int64_t rate : {64000, 128000, 256000}) {
    const Bytes file = written(samples, 2, {.Bitrate = rate});
    EXPECT_NEAR(double(file.size()) * 8 * 44100 / 200000, double(rate), double(rate) * 0.1);
    EXPECT_EQ(base::leat<uint32_t>(file, 28 + 20), rate);
  }
}

TEST_F(VorbisEncoder, PagesAndTags) {
  struct Case {
    int64_t frames;
    std::vector<int64_t> granules;  // of the audio packets that have one
  } cases[] = {{0, {0}},
               {1, {0, 1}},
               {1000, {0, 1000}},
               {9000, {0, 7168, 9000}},
               {16384, {0, 7168, 15360, 16384}}};
  for (auto& c : cases) {
    const Bytes file = written(std::vector<float>(c.frames), 1);
    const auto [streams, err] = ogg::Streams(file);
    EXPECT_FALSE(err);
    const ogg::Stream& packets = streams[0];
    EXPECT_EQ(int64_t(packets.size()), 3 + 1 + (c.frames + 1023) / 1024);
    std::vector<int64_t> granules;
    for (size_t i = 3; i < packets.size(); i++)
      if (packets[i].Granule >= 0) granules.push_back(packets[i].Granule);
    EXPECT_EQ(granules, c.granules) << c.frames;
    EXPECT_TRUE(packets[packets.size() - 1].EOS);
  }

  const Bytes file =
      written({}, 1, {.Tags = {{"title", {"X"}}, {"Artist", {"Y", "Z"}}, {"empty", {}}}});
  base::ByteWriter want;
  want.text("\3vorbis").le<uint32_t>(8).text("zoruduzo").le<uint32_t>(3);
  for (std::string_view comment : {"ARTIST=Y", "ARTIST=Z", "TITLE=X"})
    want.le<uint32_t>(uint32_t(comment.size())).text(comment);
  EXPECT_EQ(ogg::PacketsOf(ogg::Streams(file).streams[0])[1], want.le<uint8_t>(1).bytes);
}

TEST_F(VorbisEncoder, RefusesWhatItCannotWrite) {
  auto refused = [](int64_t rate, int64_t channels) {
    SampleStream source(rate, channels, std::vector<float>(100 * channels));
    MemorySink sink;
    const Err err = Encode(sink, source, {});
    EXPECT_TRUE(sink.bytes.empty());
    return err.text();
  };
  EXPECT_EQ(
      refused(8000, 9),
      "vorbis: cannot write 9 channels: Ogg Vorbis here holds 1 to 8, mix the audio down first");
  for (int64_t rate : {1999, 192001})
    EXPECT_EQ(refused(rate, 1),
              fmt::format("vorbis: cannot write {} Hz: convert the audio to a rate from 2000 to "
                          "192000 Hz first",
                          rate));
  IdleStream idle(44100, 1, {0});
  EXPECT_EQ(Encoded("ogg", idle).err().text(),
            "vorbis: the audio stream gave no frames and no end");

  // Samples that are no numbers are silence.
  std::vector<float> samples = sound(5000, 1);
  const Bytes good = written(samples, 1);
  samples[2000] = 0;
  const Bytes silent = written(samples, 1);
  samples[2000] = NAN;
  EXPECT_EQ(written(samples, 1), silent);
  EXPECT_NE(good, silent);
}

TEST_F(VorbisEncoder, CodeLengths) {
  using Lengths = std::vector<uint8_t>;
  const std::pair<std::vector<double>, Lengths> cases[] = {
      {{5}, {1}},
      {{1, 1, 2}, {2, 2, 1}},
      {{1, 1, 1, 1}, {2, 2, 2, 2}},
      {{0, 0, 0, 1e6}, {3, 3, 2, 1}},
  };
  for (auto& [weights, lengths] : cases) EXPECT_EQ(huffmanLengths(weights), lengths);
}

}  // namespace
}  // namespace zoruduzo::vorbis
