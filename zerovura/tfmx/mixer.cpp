// The sums are those of the Amiga's registers, which held the fraction above the whole
// part: the carry of the whole samples goes into the fraction, and the fraction's into the
// whole samples.

#include "zerovura/tfmx/mixer.h"

#include <algorithm>

namespace zerovura::tfmx {
namespace {

constexpr int64_t kAhead = 4;  // samples before the chip's voice
constexpr int kShortest = 32;  // words; shorter blocks are silence
constexpr int kSilence = 1208;

}  // namespace

void Mixer::Voice::off() {
  on = false;
  cur_ = loopData_ = {};
  end_ = loopEnd_ = 0;
  loopLen_ = 208;
  pos_ = uint16_t(-16);
  frac_ = 0;
  latch();
}

void Mixer::Voice::latch() {
  if (!on) {
    step_ = 0;
    reset_ = true;
    return;
  }
  if (length < kShortest) {
    loopData_ = {};
    loopEnd_ = loopLen_ = kSilence;
  } else {
    loopData_ = data;
    loopLen_ = (length & 0x3FFF) * 2;
    loopEnd_ = loc + loopLen_;
  }
  if (!reset_) return;
  reset_ = false;
  cur_ = loopData_;
  end_ = loopEnd_;
  pos_ = uint16_t(-loopLen_);
}

int8_t Mixer::Voice::sample() const {
  const int64_t at = end_ + int16_t(pos_);
  return at >= 0 && at < std::ssize(cur_) ? cur_[at] : 0;
}

void Mixer::Voice::advance() {
  const uint32_t t1 = pos_ + (step_ & 0xFFFF);
  const uint32_t t2 = frac_ + (step_ >> 16) + (t1 >> 16);
  pos_ = uint16_t(t1 + (t2 >> 16));
  frac_ = uint16_t(t2);
  if (int16_t(pos_) < 0) return;
  cur_ = loopData_;
  end_ = loopEnd_;
  pos_ -= uint16_t(loopLen_);
}

Mixer::Mixer() {
  for (Voice& v : voices) v.off();
}

void Mixer::start(paula::Paula& chip, int slow, bool first) {
  const int samples = ((slow * 320 + 32000) / 100 + 1) & ~1;
  rate_ = (12500 / (slow + 100)) * 24 / 60. * samples;
  chip.SetPeriodF(3, paula::kClock / rate_);
  if (first) {
    ring_.fill(0);
    mixed_ = 0;
    due_ = 0;
    chip.SetData(3, ring_, 0);
    chip.SetLength(3, std::ssize(ring_) / 2);
    chip.Start(3);
  }
  for (Voice& v : voices) v.latch();
}

void Mixer::jiffy(double ticksPerSecond) {
  for (Voice& v : voices) {
    if (v.period) {
      v.vol_ = std::min(v.volume & 0xFF, 63);
      const double step = paula::kClock / rate_ * 2048 / v.period;
      const uint32_t samples = uint32_t(std::min(step, 65535.)) * 32;
      v.step_ = samples >> 16 | samples << 16;
    }
    v.latch();
  }
  due_ += rate_ / ticksPerSecond;
  for (const auto end = int64_t(due_) + kAhead; mixed_ < end; mixed_++) {
    int sum = 0;
    for (Voice& v : voices) {
      sum += v.sample() * v.vol_ >> 6;
      v.advance();
    }
    ring_[mixed_ % std::ssize(ring_)] = int8_t(std::clamp(sum, -128, 127));
  }
}

}  // namespace zerovura::tfmx
