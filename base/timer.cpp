#include "base/timer.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <unordered_map>

#include "base/once.h"
#include "base/task.h"

namespace base {
namespace {

using Clock = std::chrono::steady_clock;

class Timers {
 public:
  Timers() {
    spawn("timers", [this] { run(); }).detach();
  }

  TimerId add(Clock::time_point when, std::function<void()> call) {
    std::lock_guard lock(mu_);
    TimerId id = ++last_;
    auto at = calls_.emplace(std::pair(when, id), std::move(call)).first;
    times_.emplace(id, when);
    if (at == calls_.begin()) changed_.notify_one();
    return id;
  }

  void remove(TimerId id) {
    std::function<void()> call;  // destroyed without the lock
    std::lock_guard lock(mu_);
    auto time = times_.find(id);
    if (time == times_.end()) return;
    auto at = calls_.find({time->second, id});
    call = std::move(at->second);
    calls_.erase(at);
    times_.erase(time);
  }

 private:
  void run() {
    std::unique_lock lock(mu_);
    for (;;) {
      if (calls_.empty()) {
        changed_.wait(lock);
        continue;
      }
      auto first = calls_.begin();
      auto [when, id] = first->first;
      if (Clock::now() < when) {
        changed_.wait_until(lock, when);
        continue;
      }
      auto call = std::move(first->second);
      calls_.erase(first);
      times_.erase(id);
      lock.unlock();
      call();
      call = nullptr;
      lock.lock();
    }
  }

  std::mutex mu_;
  std::condition_variable changed_;
  std::map<std::pair<Clock::time_point, TimerId>, std::function<void()>> calls_;
  std::unordered_map<TimerId, Clock::time_point> times_;
  TimerId last_ = 0;
};

Timers& timers() { return sole<Timers>(); }

}  // namespace

TimerId after(std::chrono::nanoseconds time, std::function<void()> call) {
  // A year is far enough, and keeps the sum in range.
  auto most = std::chrono::hours(24 * 365);
  return timers().add(Clock::now() + (time < most ? time : most), std::move(call));
}

void cancel(TimerId id) { timers().remove(id); }

}  // namespace base
