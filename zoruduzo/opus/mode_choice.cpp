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
bool hasHighBand(const Blocks& sound, int channels) {
  auto mono = [channels](const float* x) {
    return channels == 2 ? (double(x[0]) + x[1]) / 2 : double(*x);
  };
  double all = 0, high = 0;
  for (const auto& block : sound)
    for (size_t i = 0; i < block.size(); i += size_t(channels))
      all += mono(&block[i]) * mono(&block[i]);
  if (all == 0) return false;
  HighPass filter;
  for (const auto& block : sound) {
    for (size_t i = 0; i < block.size(); i += size_t(channels)) {
      const double y = filter(mono(&block[i]));
      high += y * y;
    }
    if (high >= 0.03 * 0.03 * all) return true;  // whatever follows
  }
  return false;
}

double stereoWidth(const Blocks& sound, int channels) {
  double side = 0, mid = 0;
  for (const auto& block : sound)
    for (size_t i = 0; channels == 2 && i < block.size(); i += 2) {
      const double m = double(block[i]) + block[i + 1], s = double(block[i]) - block[i + 1];
      side += s * s;
      mid += m * m;
    }
  return mid == 0 ? 0 : std::sqrt(side / mid);
}

// Whether somebody's voice is turned round in one of the channels. At low rates a hybrid packet has
// no side of its own: it is made of the mid, up to twice as loud, and such a voice has hardly any.
bool hasOpposites(const Blocks& sound, int channels) {
  constexpr int piece = 4800;  // 100 ms
  double all = 0, opposite = 0, side = 0, mid = 0;
  int n = 0;
  for (const auto& block : sound)
    for (size_t i = 0; channels == 2 && i < block.size(); i += 2) {
      const double m = double(block[i]) + block[i + 1], s = double(block[i]) - block[i + 1];
      side += s * s;
      mid += m * m;
      if (++n < piece) continue;
      all += side + mid;
      if (side > 2 * 2 * mid) opposite += side;
      side = mid = n = 0;
    }
  return opposite > 0.05 * all;
}

}  // namespace

Mode chooseMode(const Blocks& sound, int channels, int64_t bitrate) {
  if (!hasHighBand(sound, channels)) return bitrate > 48000 ? Mode::CELT : Mode::SILK;
  if (bitrate < 20000) return Mode::SILK;
  if (bitrate <= 32000) return hasOpposites(sound, channels) ? Mode::SILK : Mode::hybrid;
  return bitrate > 56000 || stereoWidth(sound, channels) >= 0.215 ? Mode::CELT : Mode::hybrid;
}

}  // namespace zoruduzo::opus
