// Puts the guest programs of tests/guest where a kernel's processes find them.
#pragma once

#include <fstream>
#include <iterator>
#include <list>
#include <string>

#include "pkg/kern/dev.h"

namespace guest {

// Makes /boot/NAME, before the kernel starts.
inline void addprogram(const char* name) {
  static auto& files = *new std::list<std::string>;  // the kernel reads them for ever
  std::ifstream file(std::string(GUEST_PROGRAMS "/") + name, std::ios::binary);
  std::istreambuf_iterator<char> from(file), end;
  kern::addbootfile(name, files.emplace_back(from, end), 0555);
}

}  // namespace guest
