// Modifier keys for one finger: tapped once they hold for the next key, tapped twice until
// the next tap.
#pragma once

#include <cstdint>

namespace screen {

enum sticky : uint8_t { stickyOff, stickyArmed, stickyLocked };

// What a tap makes of it. `twice`: it came soon after another.
constexpr sticky aftertap(sticky s, bool twice) {
  if (s == stickyOff) return stickyArmed;
  return s == stickyArmed && twice ? stickyLocked : stickyOff;
}

}  // namespace screen
