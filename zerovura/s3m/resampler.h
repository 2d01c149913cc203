// Brings a card's samples to the output's rate, by a windowed sinc of 16 taps.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace zerovura::s3m {

class Resampler {
 public:
  Resampler(double cardRate, double rate);

  // Fills stereo frames. The card makes the samples that they need, and none ahead.
  template <class Card>
  void render(Card& card, std::span<float> frames) {
    while (!frames.empty()) {
      const std::span<float> part = frames.first(2 * std::min(frames.size() / 2, most_));
      const size_t samples = (frac_ + part.size() / 2 * delta_) >> 32;
      card.samples(std::span(samples_).subspan(2 * kTaps, 2 * samples));
      convert(part);
      frames = frames.subspan(part.size());
    }
  }

 private:
  static constexpr int kTaps = 16;

  void convert(std::span<float> frames);

  uint64_t frac_ = 0;
  const uint64_t delta_;        // samples of a frame, with 32 bits behind them
  size_t most_;                 // frames whose samples there is room for
  std::vector<float> samples_;  // in stereo: the last ones, and then new ones
};

}  // namespace zerovura::s3m
