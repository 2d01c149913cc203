// Steps of a wave without the false tones that sampled steps have.
//
// A chip's output jumps between two frames. Instead, its wave goes over into the new value as
// a band-limited step does: a Blep holds what is still missing to the raw step.
#pragma once

#include <algorithm>
#include <array>
#include <span>

namespace zerovura::paula {

class Blep {
 public:
  Blep();

  // The wave goes to `value`, `ago` frames before the next one; `ago` is at most 1.
  void Step(float value, float ago);
  // What to add to the raw value of the next `frames` frames. Where there are fewer, the
  // others need nothing.
  std::span<const float> Next(size_t frames) {
    const int count = int(std::min<size_t>(frames, left_));
    left_ -= count;
    at_ += count;
    return {rest_.data() + at_ - count, size_t(count)};
  }
  // The value that it went to last.
  float last() const { return last_; }
  void jump(float value) { last_ = value; }  // to a value without a step

 private:
  static constexpr int kTaps = 16;  // frames that a step needs
  static constexpr int kPhases = 16;
  // The step's rest at frame t + phase / 16, with the taps of a phase side by side.
  typedef float Taps __attribute__((vector_size(kTaps * sizeof(float))));
  using Table = std::array<Taps, kPhases + 1>;
  static const Table& table();

  const Table* table_;
  std::array<float, 8 * kTaps> rest_{};
  int at_ = 0, left_ = 0;
  float last_ = 0;
};

}  // namespace zerovura::paula
