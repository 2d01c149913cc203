#include "zoruduzo/opus/writer.h"

#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/opus/head.h"
#include "zoruduzo/opus/opus.h"
#include "zoruduzo/opus/packet.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::opus {
namespace {

using namespace testdata;

constexpr double kTurn = 2 * 3.14159265358979;

// A tone of `hertz` and a weaker one of 10 kHz, which is on the second channel too, `side` times
// as strong and the other way round.
std::vector<float> tones(int64_t rate, int64_t channels, int64_t frames, double hertz,
                         double high = 0, double side = 0) {
  std::vector<float> samples;
  for (int64_t i = 0; i < frames; i++) {
    const double t = kTurn * double(i) / double(rate);
    const double mid = 0.3 * std::sin(t * hertz) + high * std::sin(t * 10000);
    const double s = 0.3 * side * std::sin(t * 0.7 * hertz);
    samples.push_back(float(mid + s));
    if (channels == 2) samples.push_back(float(mid - s));
  }
  return samples;
}

Link written(int64_t rate, int64_t channels, std::vector<float> samples, const Options& options) {
  SampleStream source(rate, channels, std::move(samples));
  const auto file = Encoded("opus", source, options);
  EXPECT_TRUE(file) << file.err().text();
  auto links = opus::Open(*file);
  EXPECT_TRUE(links && links->size() == 1);
  return std::move((*links)[0]);
}

TEST(OpusWriter, GivesBackTheSoundAndItsLength) {
  init();
  const struct {
    int64_t rate, channels, frames;
    Options options;
    double noise;  // of the sound's level
  } cases[] = {
      {48000, 1, 48000, {}, 0.01},
      {48000, 2, 961, {.Quality = 5}, 0.03},
      {44100, 2, 22050, {}, 0.01},
      {8000, 1, 4001, {}, 0.02},
      {96000, 2, 19200, {.Bitrate = 510000}, 0.01},
      {48000, 1, 24000, {.Bitrate = 24000, .Speech = true}, 0.15},
      {48000, 1, 900, {}, 0.06},
      {48000, 1, 1, {}, 2},
      {48000, 2, 0, {}, 0},
  };
  for (const auto& c : cases) {
    SampleStream source(c.rate, c.channels, tones(c.rate, c.channels, c.frames, 400));
    const auto file = Encoded("opus", source, c.options);
    ASSERT_TRUE(file) << file.err().text();
    const Samples out = ReadAll(**testdata::Open("opus", *file), 1 << 20);
    const std::string where = fmt::format("{} frames at {} Hz", c.frames, c.rate);
    const int64_t frames = (c.frames * 48000 + c.rate - 1) / c.rate;
    ASSERT_FALSE(out.err) << where << ": " << out.err.text();
    ASSERT_EQ(out.info.Channels, c.channels);
    ASSERT_EQ(std::ssize(out.samples), frames * c.channels) << where;
    const auto want = tones(48000, c.channels, frames, 400);
    double level = 1e-9, noise = 0;
    for (size_t i = 0; i < want.size(); i++) {
      level += std::pow(want[i], 2);
      noise += std::pow(want[i] - out.samples[i], 2);
    }
    EXPECT_LE(std::sqrt(noise / level), c.noise) << where;
  }
}

TEST(OpusWriter, TheHeadersTellWhatTheFileHolds) {
  init();
  const Link link = written(44100, 1, std::vector<float>(44100),
                            {.Tags = {{"TITLE", {"a", "b"}}, {"ARTIST", {"c"}}}});
  EXPECT_EQ(link.Head.Channels, 1);
  EXPECT_EQ(link.Head.PreSkip, 120);
  EXPECT_EQ(link.Head.InputRate, 44100);
  EXPECT_EQ(link.Vendor, "zoruduzo");
  EXPECT_EQ(link.Tags, (TagMap{{"ARTIST", {"c"}}, {"TITLE", {"a", "b"}}}));
  // One second and the decoder's delay take 51 packets, and a page has 25.
  ASSERT_EQ(link.Packets.size(), 51u);
  std::map<size_t, int64_t> ends;
  for (size_t i = 0; i < 51; i++)
    if (link.Packets[i].Granule >= 0) ends[i + 1] = link.Packets[i].Granule;
  EXPECT_EQ(ends, (std::map<size_t, int64_t>{{25, 24000}, {50, 48000}, {51, 48120}}));
}

TEST(OpusWriter, SpeechGetsTheModeThatSuitsIt) {
  init();
  const struct {
    int64_t channels, bitrate;
    double high, side;
    Mode mode;
  } cases[] = {
      {1, 24000, 0.03, 0, Mode::hybrid}, {1, 24000, 0.003, 0, Mode::SILK},
      {1, 19999, 0.03, 0, Mode::SILK},   {1, 48001, 0.003, 0, Mode::CELT},
      {2, 40000, 0.03, 0.3, Mode::CELT}, {2, 40000, 0.03, 0.1, Mode::hybrid},
      {2, 19999, 0.03, 0.3, Mode::SILK}, {2, 56001, 0.03, 0.1, Mode::CELT},
      {2, 24000, 0.03, 1, Mode::hybrid}, {2, 24000, 0.03, 3, Mode::SILK},
  };
  for (const auto& c : cases) {
    for (bool speech : {true, false}) {
      const Link link =
          written(48000, c.channels, tones(48000, c.channels, 9600, 400, c.high, c.side),
                  {.Bitrate = c.bitrate, .Speech = speech});
      const Mode want = speech ? c.mode : Mode::CELT;
      EXPECT_EQ(ParsePacket(link.Packets[0].Data)->Mode, want)
          << c.channels << " channels, " << c.bitrate << " bit/s, " << c.high << ", " << c.side;
      EXPECT_EQ(link.Head.PreSkip, want == Mode::CELT ? 120 : 310);
    }
  }
}

// What is no number is silence, and its neighbours stay what they are, at any rate.
TEST(OpusWriter, BrokenSamplesCostOnlyThemselves) {
  init();
  for (int64_t rate : {48000, 44100}) {
    for (bool speech : {true, false}) {
      auto samples = tones(rate, 1, rate / 2, 400);
      const Options options{.Bitrate = 32000, .Speech = speech};
      samples[5000] = samples[9000] = samples[9001] = 0;
      const Link want = written(rate, 1, samples, options);
      samples[5000] = NAN;
      samples[9000] = INFINITY;
      samples[9001] = -INFINITY;
      EXPECT_EQ(ogg::PacketsOf(written(rate, 1, samples, options).Packets),
                ogg::PacketsOf(want.Packets))
          << "at " << rate << " Hz, " << (speech ? "speech" : "music");
    }
  }
}

TEST(OpusWriter, SaysWhatItCannotWrite) {
  init();
  const struct {
    int64_t rate, channels, bitrate;
    const char* text;
  } cases[] = {
      {7999, 1, 0,
       "opus: the audio is at 7999 Hz: zoruduzo writes Opus from audio of 8000 to 768000 Hz"},
      {768001, 1, 0,
       "opus: the audio is at 768001 Hz: zoruduzo writes Opus from audio of 8000 to 768000 Hz"},
      {48000, 3, 0, "opus: the audio has 3 channels and zoruduzo writes Opus with 1 or 2"},
      {48000, 1, 5999, "opus: bit rate 5999 is out of range: use 6000 to 510000 bits a second"},
      {48000, 1, 1LL << 40,
       "opus: bit rate 1099511627776 is out of range: use 6000 to 510000 bits a second"},
      {768000, 1, 0, ""},
  };
  for (const auto& c : cases) {
    SampleStream source(c.rate, c.channels, std::vector<float>(size_t(960 * c.channels)));
    const auto file = Encoded("opus", source, {.Bitrate = c.bitrate});
    EXPECT_EQ(file ? "" : file.err().text(), c.text);
  }
}

}  // namespace
}  // namespace zoruduzo::opus
