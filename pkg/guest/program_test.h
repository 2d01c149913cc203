// Puts the guest programs of tests/guest where a kernel's processes find them.
#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "pkg/kern/dev.h"

namespace guest {

// Makes /boot/NAME, before the kernel starts.
inline void addprogram(const char* name) {
  std::ifstream file(std::string(GUEST_PROGRAMS "/") + name, std::ios::binary);
  auto* bytes = new std::string(std::istreambuf_iterator<char>(file), {});
  kern::addbootfile(name, *bytes, 0555);
}

}  // namespace guest
