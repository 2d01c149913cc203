// A keyboard on the television's screen, worked by a highlight that the remote moves. It
// has two pages of five rows.
//
// Its Shift is its own; its Ctrl and Alt are the screen's, which work on keys from
// everywhere.
#pragma once

#include <span>
#include <string_view>

#include "api/runtime/raw_input.h"
#include "pkg/screen/painter.h"
#include "pkg/screen/sticky.h"
#include "pkg/screen/timers.h"

namespace screen {

struct tvkey {
  std::string_view label;
  std::string_view text = {}, shift = {};  // what it types, and with Shift; or
  uint32_t key = 0;                        // SDL3's code, or
  uint16_t mod = 0;                        // a modifier, or
  int page = 0;                            // the page that it shows, from 1 on
  int w = 2;                               // in units of its row
};

// What a press is to do. Shift and the pages have had their effect, so there it is nothing.
struct tvkeyact {
  std::string_view text = {};
  uint32_t key = 0;
  uint16_t mod = 0;
  bool twice = false;  // the same modifier was pressed shortly before
};

struct tvkeyboard {
  int page = 0, row = 2, col = 1;  // the highlighted key, at first the a
  sticky shift = stickyOff;
  uint16_t lastkind = 0;  // the last modifier, and when it was pressed
  Time lastmod;

  std::span<const tvkey> keys(int row) const;  // of this page
  const tvkey& key() const { return keys(row)[size_t(col)]; }

  tvkeyact press(Time now);
  void move(runtime::RemoteButton arrow);  // other buttons move nothing
};

RGBA renderkbd(const tvkeyboard& k, sticky ctrl, sticky alt, int64_t w, int64_t h, float density);

}  // namespace screen
