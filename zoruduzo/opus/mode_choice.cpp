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

double ratio(double part, double all) { return all == 0 ? 0 : std::sqrt(part / all); }

double highBandShare(std::span<const float> pcm, int channels) {
  HighPass filter;
  double high = 0, all = 0;
  for (size_t i = 0; i < pcm.size(); i += size_t(channels)) {
    const double x = channels == 2 ? (double(pcm[i]) + pcm[i + 1]) / 2 : pcm[i], y = filter(x);
    high += y * y;
    all += x * x;
  }
  return ratio(high, all);
}

double stereoWidth(std::span<const float> pcm, int channels) {
  double side = 0, mid = 0;
  for (size_t i = 0; channels == 2 && i < pcm.size(); i += 2) {
    const double m = double(pcm[i]) + pcm[i + 1], s = double(pcm[i]) - pcm[i + 1];
    side += s * s;
    mid += m * m;
  }
  return ratio(side, mid);
}

}  // namespace

Mode chooseMode(std::span<const float> pcm, int channels, int64_t bitrate) {
  if (highBandShare(pcm, channels) < 0.03) return bitrate > 48000 ? Mode::CELT : Mode::SILK;
  if (bitrate < 20000) return Mode::SILK;
  const int most = stereoWidth(pcm, channels) >= 0.215 ? 32000 : 56000;
  return bitrate > most ? Mode::CELT : Mode::hybrid;
}

}  // namespace zoruduzo::opus
