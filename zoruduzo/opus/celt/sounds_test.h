// Made-up sounds for the encoders' tests.
#pragma once

#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

namespace zoruduzo::opus {

// Sounds that change their kind every few frames, and differ between the channels.
class Sounds {
 public:
  explicit Sounds(uint32_t seed) : random_(seed) {}

  std::vector<float> next(int n, int c) {
    // The first call draws a kind, as left_ starts at 0. Drawing 11 makes the sound last for this
    // call and 11 more.
    if (left_-- <= 0) {
      kind_ = Kind(random_() % 8);
      left_ = int(random_() % 12);
      // From 0.003 to about 2.96 radians a sample, just under half a turn.
      freq_ = std::exp(float(random_() % 1000) * 0.0069f) * 0.003f;
      level_ = std::exp2(-float(random_() % 12));
      // With -1, 0 or 1 the second channel is inverted, silent or alike, apart from some noise.
      width_ = float(random_() % 3) - 1;
    }
    std::vector<float> pcm(size_t(n * c));
    for (int i = 0; i < n; i++, at_++) {
      const float v = level_ * sample();
      pcm[size_t(i * c)] = v;
      if (c == 2) pcm[size_t(2 * i + 1)] = width_ * v + 0.1f * width_ * level_ * noise();
    }
    return pcm;
  }

 private:
  enum Kind { silence, white, sine, pulses, click, chord, wrong, sweep };

  float noise() { return float(random_()) / 0x1p31f - 1; }
  float sample() {
    // The remainder stays small enough for a float to hold it exactly.
    const float phase = freq_ * float(at_ % 1000000);
    switch (kind_) {
      case silence:
        return 0;
      case white:
        return noise();
      case sine:
        return std::sin(phase);
      case pulses:
        // The period goes from about 2015 samples at the lowest freq_ down to 17.
        return at_ % int(6 / freq_ + 15) == 0 ? 1.5f : 0;
      case click:
        return at_ % 1777 < 3 ? 1 : 0.001f * noise();
      case chord:
        return (std::sin(phase) + std::sin(1.5f * phase) + std::sin(2 * phase)) / 3 +
               0.01f * noise();
      case wrong:
        // Sample 0 is infinite, 97 is NaN and 194 infinite again.
        return at_ % 97 ? 3 * noise() : at_ % 2 ? NAN : INFINITY;
      case sweep:
        return std::sin(phase * float(at_ % 9600) / 9600);
    }
    return 0;
  }

  std::mt19937 random_;
  Kind kind_ = silence;
  int left_ = 0;
  // Runs on across calls, so that waves continue from one frame into the next.
  int64_t at_ = 0;
  float freq_ = 0, level_ = 0, width_ = 0;
};

}  // namespace zoruduzo::opus
