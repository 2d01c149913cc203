// Timers of the screen: their calls run under the screen's lock for input, as input does.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>

#include "base/timer.h"

namespace screen {

using Time = std::chrono::steady_clock::time_point;

// The time as events have it, in nanoseconds.
inline uint64_t timestamp(Time t) {
  return uint64_t(std::chrono::nanoseconds(t.time_since_epoch()).count());
}

// One call at a time waits in it. All operations expect `mu` to be held, which the call
// finds held too; it may arm the timer again. Once stopped or armed anew, a call that was
// already on its way does nothing.
class Timer {
 public:
  explicit Timer(std::mutex& mu) : mu_(mu) {}
  ~Timer();  // without mu: waits for a call that runs

  void arm(std::chrono::nanoseconds time, std::function<void(Time now)> call);
  void stop();
  bool armed() const { return id_ != 0; }

 private:
  void fire(uint64_t generation, const std::function<void(Time now)>& call);

  std::mutex& mu_;  // guards the rest
  base::TimerId id_ = 0;
  uint64_t generation_ = 0;
};

}  // namespace screen
