// Where everything goes in the window: the kernel's screen and, on a touch device, the
// buttons around it. Pure geometry, in window pixels.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "api/runtime/raw_input.h"
#include "pkg/draw/draw.h"

namespace screen {

using draw::Point;
using draw::Rectangle;

// So many points in pixels, of which there are `density` in a point.
constexpr int64_t topixels(float points, float density) { return int64_t(points * density + 0.5f); }

struct layoutin {
  int64_t pw = 0, ph = 0;  // the window
  float density = 1;       // pixels in a point
  Rectangle safe;          // free of cut-outs and bars
  bool keyboard = false;   // the host's soft keyboard is shown, at kb
  Rectangle kb;
  runtime::Fold fold;
  bool isvirtual = false;  // the kernel's screen has a size of its own
  bool cover = false;      // a phone's small outer screen
  bool chrome = false;     // with buttons
  int page = 0;            // of the key bar

  int64_t pt(float points) const { return topixels(points, density); }
};

// What a button, or a finger on one, does.
enum ctl : uint8_t {
  ctlNone,
  ctlButton1,
  ctlButton2,
  ctlButton3,
  ctlKeyboard,
  ctlBarKey,
  ctlIsland,
};

struct barkey {
  std::string_view label;
  uint32_t key = 0;   // SDL3's code, or
  uint16_t mod = 0;   // a modifier that it latches, or
  bool page = false;  // it turns to the next page
};

struct button {
  ctl c = ctlNone;
  Rectangle r;
  barkey key = {};  // of a ctlBarKey
};

struct layout {
  layoutin in;
  Rectangle screen;  // where the kernel's screen is shown
  std::vector<button> buttons;
  Rectangle bar;  // of keys above the soft keyboard; or empty
};

layout computelayout(layoutin in);

std::string_view model();  // the device's identifier, where it has one

inline constexpr int kBarPages = 5;
// Adds the key bar's keys to `out`, and as many of `extra` as fit; returns the others.
std::vector<ctl> barlayout(const layoutin& in, const Rectangle& bar, std::vector<ctl> extra,
                           std::vector<button>& out);

}  // namespace screen
