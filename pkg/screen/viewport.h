// The part of the kernel's screen that the window shows, and how a finger moves it.
#pragma once

#include <chrono>
#include <span>

#include "pkg/draw/draw.h"

namespace screen {

using draw::Point;
using draw::Rectangle;

struct Vec {
  double x = 0, y = 0;
  bool operator==(const Vec&) const = default;
};

struct viewport {
  Point size;             // the kernel's screen
  Rectangle win;          // where in the window it is seen
  double f = 0;           // window pixels in a kernel pixel
  double ox = 0, oy = 0;  // the kernel pixel in win's corner; below 0 where the screen is
                          // smaller than the view, and centred

  Vec view() const;                                // what can be seen at once, in kernel pixels
  bool pannable() const;                           // the screen is larger than the view
  void clamp();                                    // keeps the view on the screen
  Vec toplan9(double x, double y) const;           // the kernel pixel under a window pixel
  Vec towindow(double x, double y) const;          // and back
  void show(double px, double py, double margin);  // moves as little as brings it in sight
  void centre(double px, double py);
};

// The offset o of a view, kept within a screen of this size.
double clampaxis(double o, double view, double size);

// A finger at a time.
struct sample {
  double x, y;
  std::chrono::steady_clock::time_point t;
};
Vec velocity(std::span<const sample> samples);  // at the end, in pixels a second

// What is left of a movement after a while, and how far it went.
struct Momentum {
  Vec d, v;
};
Momentum momentumstep(double vx, double vy, std::chrono::duration<double> dt);

}  // namespace screen
