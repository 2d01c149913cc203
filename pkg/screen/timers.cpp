// A call that has begun cannot be taken back: it may wait for the lock while its owner
// stops the timer and arms it for something else. So each arming has a number, and a call
// acts only while its own is the last.

#include "pkg/screen/timers.h"

#include <utility>

#include "base/sync.h"

namespace screen {

void Timer::arm(std::chrono::nanoseconds time, std::function<void(Time now)> call) {
  stop();
  id_ = base::after(time, [this, mine = generation_, call = std::move(call)] { fire(mine, call); });
}

void Timer::stop() {
  generation_++;
  if (id_) base::cancel(std::exchange(id_, 0));
}

void Timer::fire(uint64_t generation, const std::function<void(Time now)>& call) {
  std::lock_guard lock(mu_);
  if (generation != generation_) return;
  id_ = 0;
  call(std::chrono::steady_clock::now());
}

Timer::~Timer() {
  if (!generation_) return;
  {
    std::lock_guard lock(mu_);
    stop();
  }
  // Calls are made one after another, so this one finds the others over.
  base::Event over;
  base::after({}, [&] { over.set(); });
  over.wait();
}

}  // namespace screen
