// Starts the kernel for a test program, and finds what its tests leave behind.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <memory>
#include <thread>

#include "base/enough_test.h"
#include "pkg/kern/kern.h"

namespace kern {

using base::Enough;

// Each test runs as a first process of its own, on the test's task. At the end
// no channel and no block may be left over.
class KernTest : public testing::Test {
 protected:
  KernTest() {
    coresetup();
    Init();
    chans_ = livechans;
    blocks_ = liveblocks;
    proc_ = Procinit0();
  }
  ~KernTest() override {
    Procleave();
    Setproc(nullptr);
    // Processes that the test has started may still be on their way out.
    for (int ms = 0; ms < 5000 && (livechans != chans_ || liveblocks != blocks_); ms++)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_EQ(livechans, chans_);
    EXPECT_EQ(liveblocks, blocks_);
  }

 private:
  int64_t chans_, blocks_;
  std::shared_ptr<Proc> proc_;
};

// A process without groups on a task of its own. Its end waits for fn.
class Task {
 public:
  explicit Task(std::function<void()> fn)
      : proc_(Newproc()), thread_([fn = std::move(fn), p = proc_] {
          Setproc(p.get());
          fn();
          Setproc(nullptr);
        }) {}
  Proc& proc() { return *proc_; }

 private:
  std::shared_ptr<Proc> proc_;
  std::jthread thread_;
};

// The text of the kernel error that body raises; empty when it raises none.
template <class F>
std::string errorof(F&& body) {
  return Waserrorfn(std::forward<F>(body)).text();
}

}  // namespace kern
