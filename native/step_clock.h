// Cuts the time that passes into steps of 1/60 s.
//
// After a stall only the last five steps are made up for; the rest of the time is lost to
// the game. Counting in sixtieths of a nanosecond makes a step a whole number, so none is
// ever missed by rounding.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>

namespace game_runtime {

class StepClock {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr int kMaxCatchUpTicks = 5;

  explicit StepClock(Clock::time_point now) : last_(now) {}

  // Forgets the time since the last frame, and what was left of it.
  void Restart(Clock::time_point now) {
    last_ = now;
    rest_ = 0;
  }

  // Begins a frame.
  void Advance(Clock::time_point now) {
    std::chrono::nanoseconds elapsed = now - last_;
    last_ = now;
    rest_ += std::clamp<int64_t>(elapsed.count() * 60, 0, kMaxCatchUpTicks * kFixedStep);
    steps_ = 0;
  }

  // Whether this frame has another step to make.
  bool Step() {
    if (rest_ < kFixedStep || steps_ == kMaxCatchUpTicks) return false;
    rest_ -= kFixedStep;
    ++steps_;
    return true;
  }

  int Steps() const { return steps_; }

  // The time to the next step, in milliseconds that do not end before it.
  uint32_t Wait() const {
    constexpr int64_t kMillisecond = 60'000'000;
    return uint32_t((std::max<int64_t>(kFixedStep - rest_, 0) + kMillisecond - 1) / kMillisecond);
  }

 private:
  static constexpr int64_t kFixedStep = 1'000'000'000;

  Clock::time_point last_;
  int64_t rest_ = 0;
  int steps_ = 0;
};

}  // namespace game_runtime
