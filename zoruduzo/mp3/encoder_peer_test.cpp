#include <gtest/gtest.h>

#include "zoruduzo/mp3/mp3.h"
#include "zoruduzo/testdata/ffmpeg_test.h"

namespace zoruduzo::mp3 {
namespace {

using namespace testdata;

// ffmpeg leaves out what encoders add only where it knows the encoder's name.
TEST(MP3Peer, ReadsWhatOursWrites) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const std::pair<int64_t, Options> cases[] = {
      {1, {.Bitrate = 32'000}}, {2, {.Bitrate = 128'000}}, {2, {.Quality = 5}}};
  for (const auto& [channels, options] : cases) {
    std::vector<float> samples(30'000 * channels);
    for (size_t i = 0; i < samples.size(); i++)
      samples[i] = float(0.4 * std::sin(double(i * i) / 2e6) + 0.1 * std::sin(double(i) / 3));
    SampleStream source(44100, channels, samples);
    Bytes file = *Encoded("mp3", source, options);
    const std::vector<float> ours = ReadAll(**Open("mp3", file), 1 << 20).samples;

    const std::string_view name = "zoruduzo";
    const auto at = std::search(file.begin(), file.end(), name.begin(), name.end());
    ASSERT_NE(at, file.end());
    std::ranges::copy(std::string_view("LAME"), at);
    const std::vector<float> theirs = FFmpegReads(".mp3", file);
    ASSERT_EQ(theirs.size(), samples.size());
    for (size_t i = 0; i < theirs.size(); i++) ASSERT_NEAR(theirs[i], ours[i], 2.0 / 32768) << i;
  }
}

}  // namespace
}  // namespace zoruduzo::mp3
