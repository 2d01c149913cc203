// The pointer that the screen draws itself, where the host has none: on an external display, on
// a television, and where fingers push it along as on a trackpad.
//
// Its picture is only in the host's surface, never in the kernel's pixels. So copying those again
// takes it away.
//
// The screen's inmu guards it, and every method expects that to be held; flushed() expects mu.
#pragma once

#include <map>

#include "pkg/kern/hooks.h"
#include "pkg/screen/event.h"
#include "pkg/screen/viewport.h"

namespace screen {

struct screen;

class softpointer {
 public:
  explicit softpointer(screen& s) : s_(s) {}

  bool wanted() const;            // the host has none where the kernel's screen is
  Vec at() const { return at_; }  // in kernel pixels
  double speed() const;           // beside a finger's, as it is set, or the usual one

  void setpicture(const kern::Cursorinfo& picture);
  void place(Vec to) { at_ = to; }
  void draw();                    // where it is now, or no more
  void warp(double x, double y);  // as the kernel wants it, kept on the screen and in sight
  void move(const Event& event);  // to where the event is
  void follow();                  // keeps it in sight

  void mouse(Event& event);  // moves it from the window to the external display
  void touch(Event& event);  // and from the trackpad to the pointer's place

  void begin();              // in the middle, when fingers first push it along
  void restart();            // they are to begin anew
  void leave();              // the display that it was on
  void resized(bool moved);  // the kernel's screen, or `moved` to another display

  void flushed(Rectangle r);  // paints it again where pixels have been copied

 private:
  // Where a finger on the trackpad began, and the pointer with it; in window pixels.
  struct anchor {
    Vec finger, pointer;
  };

  Vec kept(double x, double y) const;  // on the screen
  void paint();                        // under mu

  screen& s_;
  Vec at_;
  bool begun_ = false;
  std::map<uint32_t, anchor> fingers_;  // by slot
  kern::Cursorinfo picture_ = kern::Arrow;
  Rectangle drawn_;         // what it covers on the screen, or empty; under mu
  kern::Cursorinfo shown_;  // its picture there; under mu
};

}  // namespace screen
