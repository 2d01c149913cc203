// Starts the kernel for a test program, and finds what its tests leave behind.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "pkg/kern/kern.h"

namespace kern {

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
    EXPECT_EQ(livechans, chans_);
    EXPECT_EQ(liveblocks, blocks_);
  }

 private:
  int64_t chans_, blocks_;
  std::shared_ptr<Proc> proc_;
};

// The text of the kernel error that body raises; empty when it raises none.
template <class F>
std::string errorof(F&& body) {
  return Waserrorfn(std::forward<F>(body)).text();
}

}  // namespace kern
