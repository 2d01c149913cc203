#include <gtest/gtest.h>

#include "zoruduzo/testdata/ffmpeg_test.h"
#include "zoruduzo/vorbis/vorbis.h"

namespace zoruduzo::vorbis {
namespace {

using namespace testdata;

// ffmpeg reads what ours does, in the same order of channels: each has a tone of its own, low
// enough for the one that is meant for low sounds.
TEST(VorbisPeer, ReadsWhatOursWrites) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  for (int64_t channels = 1; channels <= 8; channels++) {
    std::vector<float> samples(9000 * channels);
    for (int64_t i = 0; i < std::ssize(samples); i++)
      samples[i] = 0.5f * std::sin(float(i / channels) * 0.01f * float(i % channels + 1));
    SampleStream source(44100, channels, samples);
    const Bytes file = *Encoded("ogg", source, {.Quality = 8});
    const std::vector<float> theirs = FFmpegReads(".ogg", file);
    const Samples ours = ReadAll(**Open("ogg", file), 1 << 20);
    ASSERT_EQ(theirs.size(), samples.size()) << channels;
    ASSERT_EQ(ours.samples.size(), samples.size()) << channels;
    double noise = 0;
    for (size_t i = 0; i < samples.size(); i++) {
      ASSERT_NEAR(theirs[i], ours.samples[i], 1e-5) << channels;
      noise += std::pow(theirs[i] - samples[i], 2);
    }
    EXPECT_LT(noise / double(samples.size()), 0.125 / 200) << channels;
  }
}

}  // namespace
}  // namespace zoruduzo::vorbis
