// From a bare kernel to a Plan 9 terminal: the root, the devices in their places,
// and the environment that the first shell expects.
#pragma once

#include <memory>
#include <string>

#include "base/error.h"
#include "pkg/fs9p/tree.h"

namespace guest {

// Adds what guest processes bring to the kernel: the process device, their parents'
// numbers and the boot script "#//boot/bootrc". After kern::coresetup(), before
// kern::Init().
void coresetup();

struct Config {
  // The root: a host folder, or a tree that never changes.
  std::string Root;
  std::shared_ptr<fs9p::Tree> FS;
  // Host folders for /usr and /tmp; may be empty.
  std::string Usr, Tmp;
  std::string User;
  std::string Home;      // as guests see it; empty: "/"
  std::string Sysname;   // empty: "Morvane"
  bool Display = false;  // whether guests get the screen, the mouse and the keyboard
};

// Runs on the first kernel process, which gets the name space and a new
// environment. On an error the work already done stays.
base::Err Boot(const Config& cfg);

}  // namespace guest
