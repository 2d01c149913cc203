// A steep filter leaves only what is above 8 kHz, and its level in relation to the whole tells
// whether that matters. Speech over a telephone has nothing there, and then SILK alone does it.

#include "zoruduzo/opus/mode_choice.h"

#include <cmath>
#include <numbers>

namespace zoruduzo::opus {
namespace {

// A Butterworth high-pass of the 8th order.
class HighPass {
 public:
  HighPass() {
    const double k = std::tan(std::numbers::pi * 8000 / 48000);
    for (int i = 0; i < 4; i++) {
      const double q = 2 * k * std::cos((2 * i + 1) * std::numbers::pi / 16);
      Section& s = sections_[i];
      s.b = 1 / (1 + q + k * k);
      s.a1 = 2 * (k * k - 1) * s.b;
      s.a2 = (1 - q + k * k) * s.b;
    }
  }
  double operator()(double x) {
    for (Section& s : sections_) {
      const double out = s.b * x + s.z1;
      s.z1 = -2 * s.b * x - s.a1 * out + s.z2;
      s.z2 = s.b * x - s.a2 * out;
      x = out;
    }
    return x;
  }

 private:
  struct Section {
    double b, a1, a2, z1 = 0, z2 = 0;
  } sections_[4];
};

// Whether what is above 8 kHz has 3 % of the level.
bool hasHighBand(std::span<const float> pcm, int channels) {
  auto mono = [&](size_t i) {
    return channels == 2 ? (double(pcm[i]) + pcm[i + 1]) / 2 : double(pcm[i]);
  };
  double all = 0, high = 0;
  for (size_t i = 0; i < pcm.size(); i += size_t(channels)) all += mono(i) * mono(i);
  // Where there is much, a part of the sound is enough to know.
  const double least = 0.03 * 0.03 * all;
  HighPass filter;
  for (size_t i = 0; i < pcm.size() && high < least; i += size_t(channels)) {
    const double y = filter(mono(i));
    high += y * y;
  }
  return all > 0 && high >= least;
}

double stereoWidth(std::span<const float> pcm, int channels) {
  double side = 0, mid = 0;
  for (size_t i = 0; channels == 2 && i < pcm.size(); i += 2) {
    const double m = double(pcm[i]) + pcm[i + 1], s = double(pcm[i]) - pcm[i + 1];
    side += s * s;
    mid += m * m;
  }
  return mid == 0 ? 0 : std::sqrt(side / mid);
}

}  // namespace

Mode chooseMode(std::span<const float> pcm, int channels, int64_t bitrate) {
  if (!hasHighBand(pcm, channels)) return bitrate > 48000 ? Mode::CELT : Mode::SILK;
  if (bitrate < 20000) return Mode::SILK;
  if (bitrate <= 32000) return Mode::hybrid;
  return bitrate > 56000 || stereoWidth(pcm, channels) >= 0.215 ? Mode::CELT : Mode::hybrid;
}

}  // namespace zoruduzo::opus
