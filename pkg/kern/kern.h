// The kernel: everything that devices and the guest runtime build on.
//
// Start: coresetup(), then Eve, then Init(), then Procinit0() on the boot task.
#pragma once

#include <atomic>
#include <chrono>
#include <string>
#include <string_view>

#include "pkg/kern/chan.h"
#include "pkg/kern/dev.h"
#include "pkg/kern/error.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/parse.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/proc.h"
#include "pkg/kern/qio.h"
#include "pkg/kern/ref.h"
#include "pkg/kern/sys.h"

namespace kern {

// Fills the kernel's tables; does nothing when they are filled. Hooks that
// somebody has set stay set.
void coresetup();
// Starts the kernel, once: every device's Reset, then every device's Init.
void Init();

// A name that any task may read while another changes it: those it had stay in memory.
class Sharedname {
 public:
  constexpr explicit Sharedname(const char* name) : name_(name) {}
  void operator=(std::string_view name);
  operator std::string_view() const { return name_.load(); }
  operator std::string() const { return name_.load(); }
  friend bool operator==(std::string_view a, const Sharedname& b) { return a == b.name_.load(); }

 private:
  std::atomic<const char*> name_;
};

extern Sharedname Eve;       // the host owner's name; set before Init
extern std::string Sysname;  // the system's name; set before the first guest runs
extern uint32_t Kerndate;    // when the kernel started, in seconds since 1970
extern std::chrono::steady_clock::time_point tick0;  // the origin of the kernel's clocks
inline uint32_t Ticks() {                            // milliseconds since then
  auto since = std::chrono::steady_clock::now() - tick0;
  return uint32_t(std::chrono::duration_cast<std::chrono::milliseconds>(since).count());
}

}  // namespace kern
