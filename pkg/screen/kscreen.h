// The kernel's half of the screen: one record that all of this folder works on.
//
// Input, layout and looks are guarded by inmu, the kernel's pixels by mu; whoever takes
// both takes inmu first (screen.h has the whole order). A method that takes a lock says
// so; the others expect inmu to be held, unless they say mu.
#pragma once

#include <map>

#include "pkg/screen/callq.h"
#include "pkg/screen/convert.h"
#include "pkg/screen/input.h"
#include "pkg/screen/island.h"
#include "pkg/screen/keybar.h"
#include "pkg/screen/layout.h"
#include "pkg/screen/painter.h"
#include "pkg/screen/panel.h"
#include "pkg/screen/pill.h"
#include "pkg/screen/pointer.h"
#include "pkg/screen/size.h"
#include "pkg/screen/television.h"
#include "pkg/screen/timers.h"
#include "pkg/screen/touch.h"
#include "pkg/screen/viewport.h"

namespace screen {

// A finger that went down on the chrome.
struct chromefinger {
  button b;
  Time down;
  island is;  // of a ctlIsland
};

// The buttons around the kernel's screen, and the fingers on them.
struct chrome {
  std::map<uint32_t, chromefinger> fingers;  // by slot
  bool kbwant = false;                       // the soft keyboard was asked for
  uint8_t held = 0;                          // bit b: a finger on a selector holds mouse button b
  RGBA img;                                  // as they were last drawn
  bool ringon = false;
};

// The kernel's software screen. It holds the pixels, so they stay while they are shown.
struct softscreen {
  Rectangle r;
  uint32_t ch = 0;
  kern::Pixels pixels = {};
};

struct screen {
  screen(Display& display, Kernel& kernel, Options options);

  Display& d;
  callq q;

  std::mutex inmu;  // guards these
  Options opts;     // as they are now: termctl changes Scale and Saved
  struct input in;
  Point vsize;                        // of the kernel's screen, when not the window's
  Rectangle asked;                    // the size that the kernel was last asked for
  runtime::ExternalDisplay external;  // shows the kernel's screen; ID 0: none does
  std::optional<layout> laidout;      // none until first needed: use curlayout()
  std::optional<bool> landscape;      // the shape of the window, once it has a size
  struct viewport view;               // use viewport()
  struct chrome ch;
  touchmachine touch{[this](float x, float y) { return selectorhit(x, y); }};
  keybar keys{*this};
  softpointer pointer{*this};
  panpill pill{*this};
  television tv{*this};
  Timer ring{inmu}, touchtimer{inmu};  // the ring grows, and gestures become something

  std::mutex mu;  // guards these
  softscreen fb;
  Palette pal;
  Rectangle fbr;  // the kernel's screen as the window wants it, from (0, 0) on
  panel greys{*this};

  // ---- kscreen.cpp: start and size ----
  Err open();                                // the window, once
  void reconfigure(const Options& options);  // takes both
  float factor(float density) const;     // window pixels in a kernel pixel, by the scale setting
  float fbscale();                       // the same as it is shown
  Point virtualsize(Point asked) const;  // a television's is never the window's
  Rectangle kernelsize();                // takes mu: fbr
  void resized();                        // takes inmu: lays out anew
  void place();                          // takes inmu: the kernel's surface and the chrome

  // ---- flush.cpp: pixels ----
  Err setpixels(Rectangle r, uint32_t chan, const kern::Pixels& pixels);  // takes both
  void flush(Rectangle r);                                                // takes mu
  void copylocked(Rectangle r);                                           // under mu

  // ---- hooks.cpp ----
  void setcursor(const kern::Cursorinfo& cursor);  // takes inmu

  // ---- dispatch.cpp ----
  void handle(const runtime::RawInput& record);  // takes inmu
  void toscreen(Event& event);                   // window pixels to the kernel screen's

  // ---- termctl.cpp; both take inmu ----
  std::string termctlread();
  Err termctlwrite(std::string_view message);

  // ---- layout.cpp ----
  struct layoutin layoutin();
  bool haschrome() const;  // a touch device with buttons on its screen
  const layout& curlayout();
  void relayoutlocked();
  void placescreen(const layout& l);

  // ---- pan.cpp: the view ----
  bool pans() const;  // the kernel's screen has a size of its own, and the window a view of it
  Rectangle kernelrect(const layout& l);  // the size that the kernel's screen should have
  struct viewport& viewport();            // as it is now
  void setoffset(double ox, double oy);
  // Brings a kernel pixel in sight, and says to which window pixel the host's pointer
  // goes; none when the screen draws the pointer itself, and has moved it.
  std::optional<Vec> warpto(double x, double y);

  // ---- chrome.cpp: buttons on the screen, and the ring around a finger held still ----
  void drawchrome(bool all);                      // all of it, or just the buttons
  void touchinput(const Event& event, Time now);  // to the chrome, the pill or gesture()
  uint8_t selectorhit(float x, float y);          // the mouse button that is chosen there, or 0
  void setkeyboard(bool on);                      // asks for the host's soft keyboard
  void updatering(Time now);                      // after all that gestures do
  void drawring(Vec at, float frac);              // `at` is a window pixel
  void hidering();
  bool chromedown(const Event& event, Time now);  // true: the finger is the chrome's
  void chromeup(const chromefinger& finger, bool cancelled, Time now);

  // ---- trackpad.cpp: fingers as a mouse ----
  // A finger that nothing else took. In trackpad mode its position is the pointer's.
  void gesture(const Event& event, Time now);
  void touchevents(std::vector<Event> events, Time now);  // of the gestures, to the kernel
  bool padmode() const;  // fingers move the pointer as on a trackpad

  // ---- external.cpp ----
  bool extupdate(bool chrome);  // finds the external display; true: it changed
  Rectangle extkernelrect();    // the kernel's screen on it
};

// The ring's picture; `frac` of it is full.
RGBA renderring(float frac, float density);
// What a device shows whose screen is elsewhere.
void drawtrackpad(painter& p, const layout& l);

// The process's screen; null until Screeninit has made it. It is never given up.
screen* get();

}  // namespace screen
