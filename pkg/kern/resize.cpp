// A new size for the screen.
//
// The host asks as often as it likes, for instance while a person drags a window's
// edge. A kernel process applies the latest request, at most one a second: it makes
// the software screen anew, draws the kernel's text window on it, and gives it to
// the draw device, whose clients learn of it through the mouse.

#include <thread>

#include "pkg/kern/hooks.h"
#include "pkg/memdraw/memdraw.h"

namespace kern {

static struct {
  Rectangle r;  // under Drawlock
  std::atomic<bool> asked = false;
  Rendez place;
} wanted;

void Screenresize(Rectangle r) {
  std::lock_guard lock(Drawlock);
  wanted.r = r;
  wanted.asked = true;
  Wakeup(wanted.place);
}

// Drawlock is held.
static void resize(Rectangle r) {
  if (!Gscreen || draw::Badrect(r) || r == Gscreen->Clipr) return;
  Softscreensize(r, Gscreen->Chan);
  if (!draw::Rectclip(&r, Gscreen->R) || r == Gscreen->Clipr) return;
  Gscreen->Clipr = r;
  screenwin();
  initscreenimage();
}

void resizeproc() {
  for (;;) {
    Sleep(wanted.place, [] { return wanted.asked.load(); });
    {
      std::lock_guard lock(Drawlock);
      wanted.asked = false;
      resize(wanted.r);
    }
    std::this_thread::sleep_for(std::chrono::seconds(1));
  }
}

}  // namespace kern
