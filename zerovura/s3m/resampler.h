// Brings a card's samples to the output's rate, by a windowed sinc of 16 taps.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace zerovura::s3m {

struct Frame {
  float left = 0, right = 0;
};

constexpr int kTaps = 16, kPhases = 256;
using SincTable = std::array<std::array<float, kTaps>, kPhases + 1>;
const SincTable& sincLUT();

class Resampler {
 public:
  Resampler(double cardRate, double rate)
      : delta_(uint64_t(std::round(cardRate / rate * 4294967296.))), table_(sincLUT()) {}

  template <class Card>
  Frame next(Card& card) {
    frac_ += delta_;
    for (; frac_ >> 32; frac_ -= uint64_t(1) << 32) {
      // The buffers hold everything twice, so that the last samples always lie in a row.
      const Frame f = card.sample();
      left_[at_] = left_[at_ + kTaps] = f.left;
      right_[at_] = right_[at_ + kTaps] = f.right;
      at_ = (at_ + 1) % kTaps;
    }
    const auto phase = uint32_t(frac_ >> 24);
    const float mu = float(frac_ & 0xFFFFFF) / 16777216;
    const auto &a = table_[phase], &b = table_[phase + 1];
    Frame out;
    for (int i = 0; i < kTaps; i++) {
      const float c = a[i] + mu * (b[i] - a[i]);
      out.left += left_[at_ + i] * c;
      out.right += right_[at_ + i] * c;
    }
    return out;
  }

 private:
  uint64_t frac_ = 0;
  const uint64_t delta_;
  const SincTable& table_;
  float left_[2 * kTaps] = {}, right_[2 * kTaps] = {};
  int at_ = 0;
};

}  // namespace zerovura::s3m
