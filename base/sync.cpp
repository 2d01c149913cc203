#include "base/sync.h"

#include <sched.h>

namespace base {

bool othersrun() {
  static const bool many = [] {
    cpu_set_t processors;
    return sched_getaffinity(0, sizeof processors, &processors) < 0 || CPU_COUNT(&processors) > 1;
  }();
  return many;
}

void Token::takeslow() {
  struct : Turn {
    Wakeups here;
    void come() override { here.give(); }
  } turn;
  if (enqueue(turn)) turn.here.take();
}

bool Token::enqueue(Turn& turn) {
  std::lock_guard lock(mu_);
  // Only here does kTaken become kWanted, and only the owner frees the token.
  for (int state = state_; state != kWanted;) {
    int next = state == kFree ? kTaken : kWanted;
    if (!state_.compare_exchange_weak(state, next, std::memory_order_acquire)) continue;
    if (next == kTaken) return false;
    break;
  }
  Turn** end = &first_;
  while (*end) end = &(*end)->next_;
  *end = &turn;
  return true;
}

bool Token::leave(Turn& turn) {
  std::lock_guard lock(mu_);
  for (Turn** at = &first_; *at; at = &(*at)->next_) {
    if (*at != &turn) continue;
    *at = turn.next_;
    if (!first_) state_ = kTaken;
    return true;
  }
  return false;
}

void Token::giveslow() {
  std::lock_guard lock(mu_);
  Turn* next = first_;
  if (!next) {  // the last one has just left
    state_.store(kFree, std::memory_order_release);
    return;
  }
  first_ = next->next_;
  if (!first_) state_.store(kTaken, std::memory_order_release);
  next->come();
}

}  // namespace base
