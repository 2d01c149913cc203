#include <gtest/gtest.h>

#include <numbers>

#include "zoruduzo/testdata/ffmpeg_test.h"
#include "zoruduzo/wma/standard_test.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

struct WmaPeer : testing::Test {
  void SetUp() override {
    if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
    init();
  }
};

// The samples of ours and of ffmpeg, which leaves out the first two frames of a stream.
struct Both {
  std::vector<float> ours, theirs;
  explicit Both(const WaveFormat& wf, const Bytes& file) {
    auto stream = Open("wma", file);
    EXPECT_TRUE(stream) << stream.err().text();
    if (!stream) return;
    ours = ReadAll(**stream, 1 << 24).samples;
    ours.erase(ours.begin(), ours.begin() + 2 * (*newSetup(wf))->N * wf.channels);
    theirs = FFmpegReads(".wma", file);
    EXPECT_GE(theirs.size(), ours.size());
    theirs.resize(ours.size());
    for (float& x : theirs) x = std::clamp(x, -1.f, 1.f);
  }
};

TEST_F(WmaPeer, RandomStreams) {
  const struct {
    const char* what;
    int version, rate, channels, bitrate, flags, units = 8;
  } cases[] = {
      {"one frame a unit", 2, 44100, 2, 128000, kBands},
      {"a reservoir", 2, 44100, 2, 128000, kBands | kReservoir},
      {"all sizes", 2, 44100, 2, 128000, kBands | kReservoir | kVariable | kMostSizes},
      {"mono", 2, 44100, 1, 64000, kBands | kReservoir | kVariable},
      {"32000 Hz", 2, 32000, 2, 96000, kBands | kReservoir | kVariable | kMostSizes},
      {"22050 Hz", 2, 22050, 2, 128000, kBands | kReservoir | kVariable | kMostSizes},
      {"flags that mean one size", 2, 44100, 2, 128000, kBands | kVariable | 8},
      {"spectral pairs", 2, 44100, 2, 128000, kReservoir},
      {"spectral pairs, all sizes", 2, 44100, 2, 128000, kReservoir | kVariable | kMostSizes},
      {"version 1", 1, 44100, 2, 128000, kBands},
      {"version 1, mono", 1, 22050, 1, 64000, kBands | kReservoir},
      {"version 1, a reservoir", 1, 44100, 2, 128000, kBands | kReservoir, 60},
  };
  int n = 0;
  for (auto& c : cases) {
    const WaveFormat wf = standardFormat(c.version, c.rate, c.channels, c.bitrate, c.flags);
    StandardWriter writer(wf, ++n);
    // In version 1 ffmpeg takes the envelope three lines too low.
    writer.even = c.version == 1;
    const Both both(wf, asfFile(wf, writer.units(c.units)));
    double loudest = 0;
    for (size_t i = 0; i < both.ours.size(); i++) {
      loudest = std::max<double>(loudest, std::abs(both.ours[i]));
      ASSERT_NEAR(both.ours[i], both.theirs[i], 1e-5) << c.what << ", sample " << i;
    }
    EXPECT_GT(loudest, 0.01) << c.what;
  }
}

// The noise is other noise, but as strong in each part of the spectrum.
TEST_F(WmaPeer, Noise) {
  const struct {
    const char* what;
    int version, rate, channels, bitrate, flags;
  } cases[] = {
      {"stereo", 2, 44100, 2, 32000, kBands | kReservoir},
      {"two sizes", 2, 44100, 1, 20000, kBands | kReservoir | kVariable},
      {"spectral pairs", 2, 16000, 1, 16000, kReservoir},
      {"version 1", 1, 32000, 1, 20000, kBands | kReservoir},
  };
  int n = 0;
  for (auto& c : cases) {
    const WaveFormat wf = standardFormat(c.version, c.rate, c.channels, c.bitrate, c.flags);
    StandardWriter writer(wf, ++n);
    writer.even = true;
    const Both both(wf, asfFile(wf, writer.units(40)));
    constexpr size_t kLines = 512, kParts = 16;
    std::array<double, kParts> ours{}, theirs{};
    auto measure = [&](const std::vector<float>& samples, size_t at,
                       std::array<double, kParts>& to) {
      std::vector<float> block(2 * kLines), lines(kLines);
      for (size_t i = 0; i < block.size(); i++)
        block[i] = samples[at + i * c.channels] *
                   float(std::sin((double(i) + 0.5) * std::numbers::pi / double(block.size())));
      fft::Mdct<float>::of(kLines).forward(block, lines);
      for (size_t i = 0; i < kLines; i++) to[i * kParts / kLines] += double(lines[i]) * lines[i];
    };
    for (size_t at = 0; at + 2 * kLines * c.channels <= both.ours.size();
         at += kLines * c.channels) {
      measure(both.ours, at, ours);
      measure(both.theirs, at, theirs);
    }
    for (size_t part = 0; part < kParts; part++)
      EXPECT_NEAR(ours[part] / theirs[part], 1, 0.1)
          << c.what << ", part " << part << " " << ours[part];
  }
}

}  // namespace
}  // namespace zoruduzo::wma
