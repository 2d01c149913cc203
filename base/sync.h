// Signals between tasks: a one-shot event, an answer that one task waits for,
// and a token that goes round in the order of asking.
//
// None of them is bound to the task that took it: another may release it. Each
// must outlive the tasks that use it.
#pragma once

#include <semaphore.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

namespace base {

// Happens once and stays so.
class Event {
 public:
  void set() {
    std::lock_guard lock(mu_);
    set_ = true;
    cond_.notify_all();
  }
  bool isset() const {
    std::lock_guard lock(mu_);
    return set_;
  }
  void wait() {
    std::unique_lock lock(mu_);
    cond_.wait(lock, [&] { return set_; });
  }
  // False when the time ran out.
  bool waitfor(std::chrono::nanoseconds time) {
    std::unique_lock lock(mu_);
    return cond_.wait_for(lock, time, [&] { return set_; });
  }

 private:
  mutable std::mutex mu_;
  std::condition_variable cond_;
  bool set_ = false;
};

// One value for one waiting task. Answer, time-out and closing may race: the
// first one counts, and the others learn that they came late.
template <class T>
class Answer {
 public:
  enum class End { answered, timeout, closed };

  // False when nobody waits for the value any more; the value is then unused.
  bool put(T& value) {
    std::lock_guard lock(mu_);
    if (end_) return false;
    value_ = std::move(value);
    end_ = End::answered;
    cond_.notify_all();
    return true;
  }
  void close() {
    std::lock_guard lock(mu_);
    if (end_) return;
    end_ = End::closed;
    cond_.notify_all();
  }
  // Waits once. The value is there when the end is `answered`.
  std::pair<End, std::optional<T>> wait(std::chrono::nanoseconds time) {
    std::unique_lock lock(mu_);
    if (!cond_.wait_for(lock, time, [&] { return end_.has_value(); })) end_ = End::timeout;
    return {*end_, std::move(value_)};
  }

 private:
  std::mutex mu_;
  std::condition_variable cond_;
  std::optional<End> end_;
  std::optional<T> value_;
};

// Whether other tasks run while the caller does: on a single processor none can.
bool othersrun();

// Waits a moment for here() to become true: the host takes longer to wake a task than most answers
// take to come. False: the caller sleeps until it is, which may be at once. Each moment in vain
// makes the next ones of this task at this place rarer, so that they cost little on a busy machine.
template <class F>
bool soon(F&& here) {
  using std::chrono::steady_clock;
  constexpr std::chrono::microseconds kMoment(50), kInterrupted(5);
  constexpr int kRarest = 63;
  static constinit thread_local int atonce = 0;  // how many times more the task sleeps at once
  static constinit thread_local int vain = 0;    // how many times it will after the next in vain
  if (!othersrun()) return false;
  if (here()) return true;
  if (atonce > 0) return atonce--, false;
  const auto start = steady_clock::now();
  for (auto last = start, now = start; now - start < kMoment; last = now) {
    if (here()) return vain /= 2, true;
    now = steady_clock::now();
    if (now - last > kInterrupted) break;  // whom it waits for may need this processor
  }
  atonce = vain;
  vain = std::min(2 * vain + 1, kRarest);
  return false;
}

// Wakeups for one task, kept until it waits. Who gives one does not touch it afterwards.
// A std::binary_semaphore would yield before it sleeps: beside a busy program, who yields goes on
// some milliseconds later.
class Wakeups {
 public:
  Wakeups() { sem_init(&given_, 0, 0); }
  ~Wakeups() { sem_destroy(&given_); }
  Wakeups(const Wakeups&) = delete;
  void give() { sem_post(&given_); }
  void take() {
    if (soon([&] { return sem_trywait(&given_) == 0; })) return;
    while (sem_wait(&given_) < 0) continue;  // a signal came
  }

 private:
  sem_t given_;
};

// One owner at a time, first come, first served. Taking and giving cost one
// atomic step each while nobody waits.
class Token {
 public:
  void take() {
    if (!trytake()) takeslow();
  }
  bool trytake() {
    int free = kFree;
    return state_.compare_exchange_strong(free, kTaken, std::memory_order_acquire);
  }
  void give() {
    int taken = kTaken;
    if (!state_.compare_exchange_strong(taken, kFree, std::memory_order_release)) giveslow();
  }
  // Whether another task waits, so that the owner may give way.
  bool wanted() const { return state_.load(std::memory_order_relaxed) == kWanted; }

  // A place in the queue, for tasks that wait in a way of their own.
  class Turn {
   public:
    // The token is yours. Called by the task that gives it, under the token's
    // lock: it only passes the news on.
    virtual void come() = 0;

   private:
    friend Token;
    Turn* next_ = nullptr;
  };
  // Queues up; false when the token was free, and is now the caller's.
  bool enqueue(Turn& turn);
  // Leaves the queue; false when the turn has come before. Either way nobody
  // uses the turn any more.
  bool leave(Turn& turn);

 private:
  enum { kFree, kTaken, kWanted };  // kWanted: taken, and tasks wait
  void takeslow();
  void giveslow();

  std::atomic<int> state_ = kFree;
  std::mutex mu_;
  Turn* first_ = nullptr;  // under mu_; there is one only while kWanted
};

}  // namespace base
