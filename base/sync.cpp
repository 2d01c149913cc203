#include "base/sync.h"

namespace base {

void Token::takeslow() {
  std::binary_semaphore turn(0);
  {
    std::lock_guard lock(mu_);
    // Only here does kTaken become kWanted, and only the owner frees the token.
    for (int state = state_;;) {
      if (state == kWanted) break;
      int next = state == kFree ? kTaken : kWanted;
      if (!state_.compare_exchange_weak(state, next, std::memory_order_acquire)) continue;
      if (next == kTaken) return;
      break;
    }
    waiting_.push_back(&turn);
  }
  turn.acquire();
}

void Token::giveslow() {
  std::binary_semaphore* next;
  {
    std::lock_guard lock(mu_);
    next = waiting_.front();
    waiting_.pop_front();
    if (waiting_.empty()) state_.store(kTaken, std::memory_order_release);
  }
  next->release();
}

}  // namespace base
