#include <gtest/gtest.h>

#include "zoruduzo/flac/flac.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::flac {
namespace {

using namespace testdata;

// A chirp under noise, whose samples have `bits` bits.
std::vector<float> sound(int64_t frames, int64_t channels, int bits) {
  std::vector<float> samples(frames * channels);
  std::mt19937 random(1);
  const double scale = std::ldexp(1.0, std::min(bits, 24) - 1);
  for (size_t i = 0; i < samples.size(); i++) {
    const double t = double(i / channels), noise = double(random() % 1000) / 50'000;
    const double v = 0.7 * std::sin(t * t * 1e-5 * double(1 + i % channels)) + noise;
    samples[i] = float(std::floor(v * scale) / scale);
  }
  return samples;
}

TEST(FLACPeer, ReadsWhatOursWrites) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const struct {
    int64_t frames, channels;
    int bits, quality;
  } cases[] = {{0, 2, 16, 5}, {1, 1, 16, 5}, {9000, 1, 4, 1}, {9000, 2, 24, 5}, {9000, 3, 31, 8}};
  for (auto& c : cases)
    CheckWriting("flac", sound(c.frames, c.channels, c.bits), c.channels,
                 {.Bits = c.bits, .Quality = c.quality});
}

}  // namespace
}  // namespace zoruduzo::flac
