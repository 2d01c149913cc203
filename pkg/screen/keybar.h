// Presses the keys that soft keyboards lack, and lends Ctrl and Alt to the next key, wherever
// that comes from.
//
// The screen's inmu guards it, and every method expects that to be held.
#pragma once

#include <map>
#include <vector>

#include "base/text.h"
#include "pkg/screen/event.h"
#include "pkg/screen/layout.h"
#include "pkg/screen/sticky.h"
#include "pkg/screen/timers.h"

namespace screen {

struct screen;

// Ctrl or Alt of the bar: for the next key only, or until it is tapped again.
struct latch {
  sticky state = stickyOff;
  Time tapped;

  void tap(Time now);
};

class keybar {
 public:
  explicit keybar(screen& s);

  void down(const barkey& key, Time now);
  void up(const barkey& key);
  bool take(const Event& event);            // true: Ctrl or Alt used what another keyboard sent
  sticky stateof(const barkey& key) const;  // off for all but those two

  int page = 0;  // of the keys that are shown
  latch ctrl, alt;

 private:
  // Modifiers that went down with a key, and go up with it.
  struct modifiers {
    uint16_t mod = 0;
    std::vector<uint32_t> keys;
  };

  modifiers stuck() const;
  void press(const modifiers& m);
  void release(const modifiers& m);
  modifiers keydown(uint32_t key);
  bool keyup(uint32_t key);
  void repeat(uint32_t key, uint16_t mod, std::chrono::nanoseconds wait);
  void typed(base::Rune rune);
  void used();

  screen& s_;
  std::map<uint32_t, modifiers> pressed_;  // keys that are held, and what went down for them
  Timer repeat_;
};

}  // namespace screen
