#include <gtest/gtest.h>

#include "zoruduzo/testdata/ffmpeg_test.h"
#include "zoruduzo/wma/pro_test.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

constexpr int subs(int log2) { return log2 << 3; }
constexpr int kGain = 0x80, kLonger = 2, kShorter = 4, kShortest = 6;

TEST(ProPeer, SoundsLikeFFmpeg) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  struct Case {
    const char* what;
    ProFile::Options options;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"mono", {.channels = 1}},
           {"stereo", {}},
           {"mono, subframes", {.channels = 1, .flags = subs(3)}},
           {"stereo, subframes", {.flags = subs(2), .coefs = 150}},
           {"many subframes", {.flags = subs(5) | kGain, .coefs = 60}},
           {"longer frames", {.flags = subs(4) | kLonger, .coefs = 100}},
           {"48 kHz, 24 bits", {.rate = 48000, .bits = 24, .flags = subs(1)}},
           {"96 kHz", {.rate = 96000, .bits = 24, .flags = subs(3), .coefs = 150}},
           {"22050 Hz", {.rate = 22050, .flags = subs(3) | kShorter, .align = 1000, .coefs = 50}},
           {"8000 Hz, frames of 128", {.rate = 8000, .flags = subs(1) | kShortest, .coefs = 30}},
           {"loud", {.flags = subs(1), .loudness = 45}},
           {"quiet", {.flags = subs(2), .coefs = 150, .loudness = -60}},
       }) {
    ProFile file(c.options);
    file.frames(60);
    const Bytes bytes = file.file();
    auto stream = Open("wma", bytes);
    ASSERT_TRUE(stream) << c.what << ": " << stream.err().text();
    const std::vector<float> ours = ReadAll(**stream, 1 << 24).samples;
    const std::vector<float> theirs = FFmpegReads(".wma", bytes, {"-v", "fatal"});
    // ffmpeg ends with a whole frame.
    EXPECT_NEAR(double(ours.size()), double(theirs.size()), file.s->N * c.options.channels)
        << c.what;
    double worst = 0, peak = 0;
    size_t at = 0;
    for (size_t i = 0; i < std::min(ours.size(), theirs.size()); i++) {
      const double difference = std::abs(double(ours[i]) - theirs[i]);
      if (difference > worst) worst = difference, at = i;
      peak = std::max(peak, std::abs(double(theirs[i])));
    }
    EXPECT_LT(worst, 1e-4) << c.what << ", sample " << at << ", peak " << peak;
  }
}

}  // namespace
}  // namespace zoruduzo::wma
