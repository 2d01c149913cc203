// A television's remote control as a mouse. Its touch surface and its arrows move a
// pointer. Select clicks, or when it is held takes the button down until the next click,
// to drag; play/pause chooses which of the three buttons that is. Menu goes back, or when
// it is held opens a menu.
//
// It knows neither a clock nor a screen. Who drives it gives it the time, does the actions
// that it returns, and calls Tick at its Deadline.
#pragma once

#include <optional>
#include <vector>

#include "api/runtime/raw_input.h"
#include "pkg/screen/timers.h"

namespace screen {

enum remoteactkind : uint8_t {
  raMove = 1,  // the pointer is at x, y
  raDown,      // the mouse button goes down there
  raUp,
  raBadge,  // another button is chosen, or it is held down now, or no more
  raRing,   // a button is being held at x, y; `frac` of the time has passed, below 0 hides it
  raBack,
  raMenu,
};

struct remoteaction {
  remoteactkind kind;
  double x = 0, y = 0;  // in pixels of the kernel's screen
  uint8_t button = 0;
  bool latched = false;
  double frac = 0;
};

class remotemachine {
 public:
  // The screen's size in pixels, and how many of them a step on the touch surface is.
  remotemachine(double w, double h, double gain);
  void resize(double w, double h, double gain);  // keeps the pointer inside

  std::vector<remoteaction> Remote(const runtime::RemoteEvent& event, Time now);
  std::vector<remoteaction> Tick(Time now);
  std::optional<Time> Deadline() const;
  void warp(double x, double y);  // without an action

  double x() const { return x_; }
  double y() const { return y_; }
  uint8_t active() const { return active_; }  // the mouse button that select presses
  bool latched() const { return latched_; }   // it is held down

 private:
  bool deciding() const { return sel_ && !sellatch_ && !latched_; }  // to click or to latch
  void select(bool down, Time now);
  void menu(bool down, Time now);
  void arrow(runtime::RemoteButton button, bool down, Time now);
  void touch(const runtime::RemoteEvent& event);
  void moveto(double x, double y);
  void nudge(double step);
  void mouse(remoteactkind kind);
  void badge();
  void release();
  void hidering();

  double w_ = 1, h_ = 1, gain_ = 1;
  double x_ = 0, y_ = 0;
  uint8_t active_ = 1;
  bool latched_ = false;

  bool sel_ = false, sellatch_ = false;  // select is down, and has latched the button
  Time selstart_;
  bool ring_ = false;
  Time ringat_;  // when it was last drawn

  bool touching_ = false;
  float tx_ = 0, ty_ = 0;

  bool back_ = false, backfired_ = false;  // menu is down, and has opened the menu
  Time backstart_;

  std::optional<runtime::RemoteButton> arrow_;  // the one that is held
  Time arrowdown_, arrownext_;

  std::vector<remoteaction> out_;
};

// What an arrow does that has been held for so long: a step, and the time to the next one.
struct remotepace {
  double step;
  std::chrono::nanoseconds every;
};
remotepace remotestep(std::chrono::nanoseconds held);

}  // namespace screen
