// The master volume is a table that makes the sum of all channels steeper. What leaves it at
// one end comes back at the other, as it did.

#include "zerovura/s3m/sb.h"

#include <algorithm>

namespace zerovura::s3m {
namespace {

constexpr int kMiddle = 1024;

// What the card's clock gives for the tracker's setting of it.
double cardRate(bool stereo) { return 1000000. / (256 - (stereo ? 210 : 233)); }

}  // namespace

SBPro::SBPro(std::span<Channel> channels, int mastermul, double rate)
    : channels_(channels.first(16)),
      stereo_(mastermul & 0x80),
      resampler_(cardRate(stereo_), rate) {
  const int master = std::max(mastermul & 0x7F, 16);
  const int width = 32768 / master, first = (2048 - width) >> 1, slope = 65536 / width;
  for (int i = 0; i < 2048; i++) {
    const int at = i - first;
    post_[i] = int8_t(at < 0 ? -128 : at < width ? ((at * slope & 0xFFFF) >> 8) - 128 : 127);
  }
}

void SBPro::samples(std::span<float> stereo) {
  for (auto& sums : sums_) sums.assign(stereo.size() / 2, kMiddle);
  for (Channel& c : channels_) play(c);
  for (size_t i = 0; i < stereo.size(); i++)
    stereo[i] = float(post_[sums_[i % 2][i / 2] & 2047]) / 128;
}

void SBPro::play(Channel& c) {
  if (!c.base) return;
  const std::vector<int8_t>& data = c.base->data;
  const int volume = c.mVol < 64 ? c.mVol * 255 / 63 : 255;
  const bool low = c.channelnum < 8;
  const bool both = !stereo_ || c.amixtype < 0 || c.amixtype > 3;
  const bool swapped = !(c.amixtype & 1);
  const bool left = both || low != swapped, right = both || low == swapped;
  for (size_t i = 0; i < sums_[0].size() && c.mSpeed && c.mPos < c.mEnd; i++) {
    const int v = c.mPos < data.size() ? data[c.mPos] * volume >> 8 : 0;
    if (left) sums_[0][i] += v;
    if (right) sums_[1][i] += v;

    const uint32_t step = c.mSpeed + c.mPoslow;
    c.mPos += step >> 16;
    c.mPoslow = step & 0xFFFF;
    if (c.mPos < c.mEnd) continue;
    if (uint16_t(c.mLoop) == kNoLoop) {
      c.mSpeed = 0;
    } else {
      c.mPos += uint32_t(int32_t(int16_t(c.mLoop - c.mEnd)));
    }
  }
}

}  // namespace zerovura::s3m
