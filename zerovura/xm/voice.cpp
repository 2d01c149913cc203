// The voices, and their mixer. It works in chunks, in which nothing ends and no ramp stops, so
// that its loop only steps, interpolates and adds. Where a damaged sample lacks data, a chunk
// takes the careful way.

#include <algorithm>

#include "zerovura/xm/player.h"
#include "zerovura/xm/tables.h"

namespace zerovura::xm {
namespace {

constexpr uint32_t kAmp = 32;
constexpr uint32_t kStart = 0x8058;  // below the fraction's last bit

}  // namespace

// ---- From channels to voices ----

uint32_t Player::stepOf(uint16_t period) const {
  if (!period) return 0;
  if (!m_.linear) return divFactor_ / period;
  const auto b = uint16_t(9216 - period);
  const auto step = uint32_t(uint64_t(logTab[b % 768]) * mulFactor_ >> 24);
  return step >> ((14 - b / 768) & 31);
}

void Player::updateVolPanFrq() {
  for (size_t i = 0; i < ch_.size(); i++) {
    Channel& c = ch_[i];
    Voice& v = voice(int(i));
    if (c.status & kPanning) v.sPan = c.finalPan;
    if (c.status & kVolume) v.sVol = uint8_t(c.finalVol ? c.finalVol - 1 : 0);
    if (c.status & (kVolume | kPanning)) {
      const int ramp = c.status & kQuick ? quickVolSizeVal_ : speedVal_;
      v.lVol1 = int32_t(v.sVol * kAmp * panningTab[256 - v.sPan] >> 4);
      v.rVol1 = int32_t(v.sVol * kAmp * panningTab[v.sPan] >> 4);
      v.lVolIP = (v.lVol1 - v.lVol2) / ramp;
      v.rVolIP = (v.rVol1 - v.rVol2) / ramp;
      v.volIPLen = ramp;
    }
    if (c.status & kPeriod) v.sFrq = stepOf(c.finalPeriod);
    c.status = 0;
  }
}

// The last sound fades out, and the new one begins in the channel's other voice.
void Player::startVoice(const Channel& c, const Sample& s, int start) {
  const auto channel = int(&c - ch_.data());
  Voice& old = voice(channel);
  old.sType |= Voice::kFading;
  old.sVol = 0;
  old.lVol1 = old.rVol1 = 0;
  old.lVolIP = -old.lVol2 / quickVolSizeVal_;
  old.rVolIP = -old.rVol2 / quickVolSizeVal_;
  old.volIPLen = quickVolSizeVal_;

  second_[channel] ^= 1;
  Voice& v = voice(channel);
  v.sType = Voice::kStopped;
  const int shift = s.shift();
  const bool loops = s.typ & Sample::kLoop;
  const int64_t from = s.repS >> shift, length = s.repL >> shift;
  const int64_t end = loops ? from + length : s.len >> shift;
  if (start >= end) return;
  v.smp = &s;
  v.sType = s.typ & Sample::kLoop;
  v.sRepS = from;
  v.sRepL = length;
  v.sLen = end;
  v.sPos = start;
  v.sPosDec = 0;
}

void Player::mix(std::span<int32_t> stereo) {
  for (Voice& v : voices_) v.mix(stereo);
}

// ---- One voice ----

void Voice::settle() {
  if (sType & kFading) sType = kStopped;
  lVol2 = lVol1;
  rVol2 = rVol1;
  volIPLen = 0;
}

void Voice::mix(std::span<int32_t> stereo) {
  int64_t frames = std::ssize(stereo) / 2;
  if (sType & kStopped) return;
  if (!(lVol1 | rVol1 | lVol2 | rVol2)) return skip(frames);

  int32_t* out = stereo.data();
  sPosDec |= kStart;
  while (frames > 0 && !(sType & kStopped)) {
    int64_t n = chunk(frames);
    const bool ramp = volIPLen;
    if (ramp) {
      n = std::min<int64_t>(n, volIPLen);
      volIPLen -= int32_t(n);
    }
    sPosDec = render(out, n, sPosDec, ramp);
    wrap();
    out += 2 * n;
    frames -= n;
  }
  sPosDec &= 0xFFFF0000;
}

// A voice that is not heard goes on, to be in the right place later.
void Voice::skip(int64_t frames) {
  const uint64_t way = uint64_t(frames) * sFrq + (sPosDec >> 16);
  sPos += int64_t(way >> 16);
  sPosDec = uint32_t(way) << 16;
  wrap();
}

// Behind the end, it is in the next pass of the loop; or it stops.
void Voice::wrap() {
  if (sPos < sLen) return;
  if (!(sType & Sample::kLoop) || sRepL <= 0) {
    sType = kStopped;
    return;
  }
  const int64_t passes = (sPos - sLen) / sRepL + 1;
  sPos -= passes * sRepL;
  if (passes & 1) sType ^= kBackwards;
}

// How many frames there are up to the end.
int64_t Voice::chunk(int64_t frames) const {
  if (!sFrq) return std::min<int64_t>(frames, 65535);
  const int64_t left = std::min<int64_t>(sLen - sPos - 1, 65535);
  return std::min((left << 16 | (65535 - (sPosDec >> 16))) / sFrq + 1, frames);
}

uint32_t Voice::render(int32_t* out, int64_t frames, uint32_t fraction, bool ramp) {
  const bool back = (sType & (Sample::kPingPong | kBackwards)) == (Sample::kPingPong | kBackwards);
  const int64_t mirror = sRepL + 2 * sRepS - 1;
  if (back) fraction ^= 0xFFFF0000;
  const int64_t step = back ? -int64_t(sFrq) : int64_t(sFrq), whole = step >> 16;
  const uint32_t part = (uint32_t(step) << 16) + 8;
  const int32_t leftStep = ramp ? lVolIP : 0, rightStep = ramp ? rVolIP : 0;
  int64_t i = back ? mirror - sPos : sPos, left = lVol2, right = rVol2;

  auto loop = [&](auto&& at) {
    for (int64_t n = 0; n < frames; n++) {
      const int32_t s0 = at(i), s1 = at(i + 1);
      const int64_t v = (s0 + 2 * (int64_t(fraction >> 1) * (s1 - s0) >> 32)) * 4096;
      *out++ += int32_t(v * left >> 32);
      *out++ += int32_t(v * right >> 32);
      const uint32_t next = fraction + part;
      i += whole + (next < fraction);
      fraction = next;
      left += leftStep;
      right += rightStep;
    }
  };
  const std::vector<int16_t>& data = smp->data;
  const int64_t size = std::ssize(data);
  // The last frame may lie one behind the end, or before the start when it goes backwards.
  if (sLen + 1 < size && (!back || sRepS > 0)) {
    loop([p = data.data()](int64_t k) { return p[k]; });
  } else {
    loop([&](int64_t k) { return k >= 0 && k < size ? data[k] : int16_t(0); });
  }

  lVol2 = int32_t(left);
  rVol2 = int32_t(right);
  sPos = back ? mirror - i : i;
  return back ? fraction ^ 0xFFFF0000 : fraction;
}

}  // namespace zerovura::xm
