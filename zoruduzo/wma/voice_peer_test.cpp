#include <gtest/gtest.h>

#include "zoruduzo/testdata/ffmpeg_test.h"
#include "zoruduzo/wma/voice_test.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

constexpr uint32_t kFilter = 1, kDenoise = 7 << 2, kTilt = 1 << 6, kDC = 9 << 7, kOrder16 = 1 << 12,
                   kOtherPlaces = 1 << 13, kOtherMean = 1 << 14;

// The filter of ffmpeg 7 gives something else than that of version 5, which ours equals.
bool filtersOtherwise() {
  int version = 0;
  FILE* p = popen("ffmpeg -version", "r");
  const bool known = fscanf(p, "ffmpeg version %d", &version) == 1;
  pclose(p);
  return known && version > 5;
}

TEST(VoicePeer, SoundsLikeFFmpeg) {
  if (!HasFFmpeg()) GTEST_SKIP() << "no ffmpeg";
  init();
  const bool skipsFilter = filtersOtherwise();
  std::vector<int> all(17);
  std::iota(all.begin(), all.end(), 0);
  struct Case {
    const char* what;
    VoiceFile file;
    double tolerance = 1e-4;
  };
  for (const Case& c : std::initializer_list<Case>{
           {"noise", {.types = {0, 1}}},
           {"gliding pitches", {.types = {3, 4, 5, 6, 7}}},
           {"pitches of blocks", {.types = {8, 9, 10, 11, 12, 13, 14, 15, 16}}},
           // ffmpeg nearly silences a block whose last pulse finds no place: none is in this one.
           {"trains of pulses", {.types = {2}, .random = std::mt19937_64(2)}},
           {"all", {.types = all}},
           {"sets of three", {.resid = true, .types = all, .random = std::mt19937_64(2)}},
           {"order 16", {.rate = 16000, .flags = kOrder16, .types = all}},
           {"order 16, sets of three, other tables",
            {.rate = 22050,
            .flags = kOrder16 | kOtherPlaces | kOtherMean,
            .resid = true,
            .types = all}},
           {"11025 Hz", {.rate = 11025, .flags = kOtherMean, .types = all}},
           {"the filter", {.flags = kFilter, .types = all}, 2e-3},
           {"the filter, at a rate with codes for no pitch",
            {.rate = 11025, .flags = kFilter, .types = all},
            2e-3},
           {"all of the filter",
            {.rate = 16000, .flags = kFilter | kDenoise | kTilt | kDC | kOrder16, .types = all},
            2e-3},
       }) {
    if (skipsFilter && c.file.flags & kFilter) continue;
    const Bytes file = voiceFile(c.file, 60);
    const std::vector<float> ours = ReadAll(**Open("wma", file), 1 << 20).samples;
    const std::vector<float> theirs = FFmpegReads(".wma", file);
    EXPECT_EQ(ours.size(), 60 * 480) << c.what;
    EXPECT_GE(theirs.size(), 59 * 480) << c.what;
    double worst = 0, peak = 0;
    size_t at = 0;
    for (size_t i = 0; i < std::min(ours.size(), theirs.size()); i++) {
      const double difference = std::abs(double(ours[i]) - std::clamp(theirs[i], -1.f, 1.f));
      if (difference > worst) at = i;
      worst = std::max(worst, difference);
      peak = std::max(peak, std::abs(double(theirs[i])));
    }
    EXPECT_LT(worst, c.tolerance) << c.what << ", sample " << at << ", peak " << peak;
  }
}

}  // namespace
}  // namespace zoruduzo::wma
