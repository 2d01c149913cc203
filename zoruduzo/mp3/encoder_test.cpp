#include "zoruduzo/mp3/encoder.h"

#include <gtest/gtest.h>

#include <limits>
#include <set>

#include "zoruduzo/mp3/header.h"
#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/mp3/quant.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::mp3 {
namespace {

using format::Options;
using testdata::Encoded;
using testdata::Open;
using testdata::SampleStream;
using Data = testdata::Bytes;
using Samples = std::vector<float>;

struct MP3Writer : testing::Test {
  void SetUp() override { init(); }
};

// A rising tone in noise, a little different in each channel.
Samples sound(int64_t frames, int64_t channels) {
  std::mt19937 random(1);
  Samples samples(frames * channels);
  for (int64_t i = 0; i < std::ssize(samples); i++) {
    const double t = double(i / channels);
    const double tone = std::sin(t * (0.05 + t / 400'000)), noise = int(random() % 2001) - 1000;
    samples[i] = float(0.3 * tone + noise / 50'000 + 0.05 * double(i % channels) * std::sin(t / 9));
  }
  return samples;
}

struct Written {
  Data file;
  format::Samples back;
};
Written write(const Samples& samples, int64_t channels, const Options& options,
              int64_t rate = 44100) {
  SampleStream source(rate, channels, samples);
  auto file = Encoded("mp3", source, options);
  EXPECT_TRUE(file) << file.err().text();
  if (!file) return {};
  auto stream = Open("mp3", *file);
  EXPECT_TRUE(stream);
  return {std::move(*file), format::ReadAll(**stream, 1 << 24)};
}

// Signal over noise, in dB.
double quality(const Samples& want, const Samples& got) {
  double signal = 0, noise = 0;
  for (size_t i = 0; i < want.size(); i++) {
    signal += double(want[i]) * want[i];
    noise += std::pow(double(want[i]) - got[i], 2);
  }
  return 10 * std::log10(signal / noise);
}

TEST_F(MP3Writer, GivesBackTheLengthAndLittleNoise) {
  const struct {
    int64_t channels, rate;
    Options options;
    double quality;
    size_t most;  // bytes
  } cases[] = {
      {2, 44100, {.Bitrate = 320'000}, 40, 43'000}, {2, 44100, {}, 27, 17'300},
      {2, 48000, {.Bitrate = 64'000}, 21.5, 7'950}, {1, 32000, {.Bitrate = 64'000}, 31, 11'900},
      {2, 44100, {.Quality = 1}, 22, 6'800},        {2, 44100, {.Quality = 10}, 30, 27'700}};
  for (const auto& c : cases) {
    const Samples want = sound(44'100, c.channels);
    const Written w = write(want, c.channels, c.options, c.rate);
    ASSERT_EQ(w.back.samples.size(), want.size());
    EXPECT_EQ(w.back.info.SampleRate, c.rate);
    const double db = quality(want, w.back.samples);
    EXPECT_TRUE(db > c.quality && w.file.size() < c.most)
        << c.options.Bitrate << ", " << c.options.Quality << ": " << db << " dB, " << w.file.size();
  }
}

// Not one of the loudest frames behind the quietest ones, at the lowest rate, may need more than
// there is.
TEST_F(MP3Writer, FitsWhateverComes) {
  std::mt19937 random(1);
  Samples samples(2 * 60'000);
  float loud = 0;
  for (size_t i = 0; i < samples.size(); i++) {
    if (i % 1500 == 0) loud = std::exp2(-float(random() % 20)) * float(random() % 4 > 0);
    samples[i] = loud * (float(random() % 2001) / 1000 - 1);
  }
  for (const Options& options : {Options{.Bitrate = 32'000}, Options{.Bitrate = 320'000},
                                 Options{.Quality = 1}, Options{.Quality = 10}})
    for (int64_t rate : {32000, 48000})
      EXPECT_EQ(write(samples, 2, options, rate).back.samples.size(), samples.size());

  const float inf = std::numeric_limits<float>::infinity(), nan = std::nanf("");
  EXPECT_EQ(write({nan, inf, -inf, 3, -3, nan}, 1, {}).back.samples.size(), 6);
}

TEST_F(MP3Writer, WritesFramesThatPlayersKnow) {
  for (auto [frames, count] : {std::pair(0, 1), {1, 1}, {95, 1}, {96, 2}, {1152, 2}, {2000, 3}}) {
    const Written w = write(sound(frames, 2), 2, {});
    EXPECT_EQ(w.back.samples.size(),
              2 * (frames ? frames : 1152));  // nothing is a frame of silence
    EXPECT_EQ(base::beat<uint32_t>(w.file, 36 + 8), count) << frames;
  }

  for (const Options& options : {Options{.Bitrate = 128'000}, Options{.Quality = 5}}) {
    const Data file = write(sound(30'000, 2), 2, options).file;
    const bool vbr = options.Quality;
    const size_t tag = 36, frames = base::beat<uint32_t>(file, tag + 8);
    EXPECT_EQ(base::textof(std::span(file).subspan(tag, 4)), vbr ? "Xing" : "Info");
    EXPECT_EQ(base::beat<uint32_t>(file, tag + 12), file.size());
    EXPECT_EQ(base::textof(std::span(file).subspan(tag + 120, 9)), "zoruduzo ");
    const uint32_t trim = base::beat<uint32_t>(file, tag + 141) >> 8;
    EXPECT_EQ(trim, 528 << 12 | (frames * 1152 - 30'000 - 528));

    std::vector<size_t> starts;
    std::set<size_t> sizes;
    for (size_t at = 0; at < file.size();) {
      starts.push_back(at);
      ASSERT_TRUE(hdrValid(&file[at]));
      const size_t size = hdrFrameBytes(&file[at], 0) + hdrPadding(&file[at]);
      if (at) sizes.insert(size);
      at += size;
    }
    EXPECT_EQ(starts.size(), frames + 1);
    EXPECT_TRUE(vbr || sizes == (std::set<size_t>{417, 418}));
    for (size_t i = 0; i < 100; i++) {
      const size_t place = vbr ? starts[1 + frames * i / 100] * 256 / file.size() : i * 256 / 100;
      EXPECT_EQ(file[tag + 16 + i], place) << i;
    }
    auto crc = [&](size_t from, size_t to) {
      unsigned crc = 0;
      for (size_t i = from; i < to; i++) {
        crc ^= file[i];
        for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xA001 : 0);
      }
      return crc;
    };
    EXPECT_EQ(base::beat<uint16_t>(file, tag + 152), crc(starts[1], file.size()));
    EXPECT_EQ(base::beat<uint16_t>(file, tag + 154), crc(0, tag + 154));
  }
}

TEST_F(MP3Writer, TakesTheNearestRate) {
  for (auto [asked, kbps] :
       {std::pair(1, 32), {36'000, 32}, {37'000, 40}, {44'000, 40}, {0, 128}, {500'000, 320}}) {
    const Data file = write(sound(3000, 1), 1, {.Bitrate = asked}).file;
    EXPECT_EQ(file[21 + 140], std::min(kbps, 255)) << asked;
  }
}

TEST_F(MP3Writer, RefusesWhatItDoesNotWrite) {
  const std::tuple<int64_t, int64_t, std::string> cases[] = {
      {22050, 1, "mp3: cannot write 22050 Hz: convert the audio to 32000, 44100 or 48000 Hz first"},
      {44100, 6, "mp3: cannot write 6 channels: MP3 holds one or two, mix the audio down first"}};
  for (const auto& [rate, channels, text] : cases) {
    SampleStream source(rate, channels, Samples(channels));
    EXPECT_EQ(Encoded("mp3", source).err().text(), text);
  }

  testdata::IdleStream idle(44100, 1, Samples(1));
  EXPECT_EQ(Encoded("mp3", idle).err().text(), "mp3: the audio stream gave no frames and no end");
}

// What a plan says that numbers cost is what they take.
TEST_F(MP3Writer, PlansCodes) {
  Bounds bounds = {};
  for (int b = 1; b <= kBands; b++) bounds[b] = b < kBands ? 26 * b : 576;
  std::array<int32_t, 576> ix = {};
  std::array<bool, 576> neg = {};
  auto plan = [&](bool full) {
    std::array<BandNumbers, kBands> numbers;
    Bands bands;
    for (int b = 0; b < kBands; b++) {
      const int from = bounds[b];
      numbers[b] = BandNumbers(std::span(ix).subspan(from, bounds[b + 1] - from), from);
      bands[b] = &numbers[b];
    }
    return mp3::plan(bands, bounds, full);
  };
  EXPECT_EQ(plan(true).bits3, 0);
  ix[575] = 2;
  Coding cd = plan(true);
  EXPECT_TRUE(cd.bigValues == 288 && cd.count1 == 0);
  ix[575] = 0;
  ix[0] = ix[2] = ix[3] = 1;
  cd = plan(true);
  EXPECT_TRUE(cd.bigValues == 0 && cd.count1 == 1);

  std::mt19937 random(1);
  for (int round = 0; round < 500; round++) {
    const int most = 1 << random() % 14, end = int(random() % 577);
    for (int i = 0; i < 576; i++) {
      ix[i] = i >= end ? 0 : int(random() % std::max(most * (end - i) / end, 2)) % 8207;
      neg[i] = random() % 2;
    }
    const int quick = plan(false).bits3;
    cd = plan(true);
    base::HighBitWriter w;
    writeValues(w, ix, neg, cd, bounds);
    ASSERT_EQ(int(w.position()), cd.bits3) << round;
    ASSERT_LE(cd.bits3, quick);
  }
}

}  // namespace
}  // namespace zoruduzo::mp3
