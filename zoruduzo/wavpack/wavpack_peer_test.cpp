#include <gtest/gtest.h>

#include "zoruduzo/testdata/ffmpeg_test.h"
#include "zoruduzo/wavpack/wavpack.h"

namespace zoruduzo::wavpack {
namespace {

using namespace testdata;

TEST(WavPackPeer, ReadsWhatOursWrites) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const struct {
    int64_t frames, channels, bits, quality;
  } cases[] = {{1, 1, 16, 0}, {9000, 1, 8, 1}, {9000, 2, 24, 7}, {9000, 3, 16, 9}};
  for (auto& c : cases) {
    std::vector<float> samples(c.frames * c.channels);
    for (size_t i = 0; i < samples.size(); i++) samples[i] = float(int(i * i % 251) - 125) / 128;
    CheckWriting("wv", samples, c.channels, {.Bits = c.bits, .Quality = c.quality});
  }

  std::vector<float> loudest(9000, -1);
  for (size_t i = 0; i < loudest.size(); i += 2) loudest[i] = 8388607 / 8388608.f;
  CheckWriting("wv", loudest, 1, {.Bits = 24, .Quality = 9});
}

}  // namespace
}  // namespace zoruduzo::wavpack
