// Names in the Amiga's files, which are in ISO 8859-1.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/text.h"

namespace zerovura::music {

// The name that the first zero byte ends, or else the last byte. It has no spaces behind it and
// no control characters: none below 32, nor those from 127 up to `last`.
inline std::string latin(std::span<const uint8_t> bytes, int last = 159) {
  std::string name;
  for (uint8_t c : bytes) {
    if (c == 0) break;
    if (c >= 32 && (c < 127 || c > last)) base::appendrune(name, c);
  }
  name.resize(name.find_last_not_of(' ') + 1);
  return name;
}

}  // namespace zerovura::music
