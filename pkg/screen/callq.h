// The queue of calls into the kernel's input.
//
// Input comes from the host's thread and from timers, under the screen's locks; the
// kernel may make its callers wait. So everything goes through this queue, and one task
// of its own makes the calls, in order.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <vector>

#include "pkg/screen/screen.h"

namespace screen {

// Any task may push, under any lock but the queue's own. As a Kernel it queues the calls.
class callq final : public Kernel {
 public:
  explicit callq(Kernel& kernel) : k_(kernel) {}

  void push(std::function<void(Kernel&)> call);
  void run();   // the task's body: returns after stop()
  void stop();  // what is still queued is dropped

  void Absmousetrack(int x, int y, int buttons, uint32_t msec) override;
  void Kbdkey(int32_t rune, bool down) override;
  void Mousetrack(int dx, int dy, int buttons, uint32_t msec) override;
  void Screenresize(Rectangle r) override;

 private:
  Kernel& k_;
  std::mutex mu_;  // guards the rest
  std::condition_variable cond_;
  std::vector<std::function<void(Kernel&)>> q_;
  bool done_ = false;
};

}  // namespace screen
