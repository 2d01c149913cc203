// A television: its remote control works the menu, or else the keyboard, or else the
// pointer. What it does to the kernel's screen goes through `screen`.
//
// The screen's inmu guards it, and every method expects that to be held.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "api/runtime/raw_input.h"
#include "pkg/screen/remote.h"
#include "pkg/screen/size.h"
#include "pkg/screen/timers.h"
#include "pkg/screen/tvkeyboard.h"
#include "pkg/screen/tvmenu.h"
#include "pkg/screen/viewport.h"

namespace screen {

struct screen;

class television {
 public:
  explicit television(screen& s);

  void input(const runtime::RemoteEvent& event, Time now);
  void actions(const std::vector<remoteaction>& todo, Time now);  // of the remote control
  void warp(double x, double y);  // the kernel has moved the pointer
  Rectangle area() const;         // the safe area's part above the keyboard

  std::optional<remotemachine> rm;  // since the first use of the remote control
  std::optional<tvmenu> menu;       // while they are open
  std::optional<tvkeyboard> keyboard;
  int64_t keyboardtop = 0;  // its upper edge, 0 without it

 private:
  Rectangle safe() const;
  std::vector<runtime::RemoteButton> swipes(const runtime::RemoteEvent& event, double unit);

  remotemachine& remote();
  void act(const remoteaction& action, Time now);
  void showpointer(double x, double y);
  void drawbadge();

  void openkeyboard();
  void closekeyboard();
  void makeroom(int64_t top);
  Rectangle keyboardrect() const;
  void drawkeyboard();
  void keyboardinput(const runtime::RemoteEvent& event, Time now);
  void presskey(Time now);  // the highlighted one

  void openmenu();
  void drawmenu();   // soon, on the queue's task:
  void paintmenu();  // takes inmu
  void menuinput(const runtime::RemoteEvent& event);
  void menuact(tvaction action);

  screen& s_;
  bool menuchanged_ = false;  // and is to be painted
  std::optional<Vec> swipe_;  // where the remote's finger was when it last moved a highlight
  Timer timer_;               // for what held buttons become
};

// The number of the mouse button that the pointer presses, or holds.
RGBA renderbadge(uint8_t button, bool latched, float density);

}  // namespace screen
