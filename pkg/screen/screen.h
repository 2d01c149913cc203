// The screen: the kernel's software screen as a surface in the host's window, and the
// host's input as the kernel's.
//
// It has two halves. The Display belongs to the host: its surfaces, and what the host
// last said of its window. The application makes it when it learns of its host, and
// gives it all raw input. The kernel's half (kscreen.h) comes later, when a guest program
// first wants to draw: Screeninit makes it on the current Display.
//
//   auto display = NewDisplay(host, config);
//   Use(display.get());
//   display->HandleRawInput(events);   // on the host's thread
//
// pkg/gui joins the kernel to the functions below, so an application calls
// gui::Install(options) and has no use for them.
#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "api/runtime/runtime.h"
#include "base/error.h"
#include "pkg/draw/draw.h"
#include "pkg/kern/hooks.h"

namespace devices {
class Activity;
}

namespace screen {

using base::Err;
using base::Result;
using draw::Point;
using draw::Rectangle;

// ---- Settings ----

enum Mousemode { MouseX11, MouseMac };  // MouseMac: Alt and Command make buttons 2 and 3
enum Macoption { MacoptionNative, MacoptionUpstream };
enum Commandkey { CommandMac, CommandMod4 };
enum TouchButtons { TouchButtonsAuto, TouchButtonsOn, TouchButtonsOff };
enum ExternalMode { ExternalAuto, ExternalOn, ExternalOff };
enum TouchMode { TouchDirect, TouchTrackpad };

// A user's settings, as they are kept from one session to the next.
struct Termsettings {
  double Scale = 1;  // as in Options
  Point Window;      // in window units; none on a touch device or a television
  Point Screen;      // a size of the kernel's screen that differs from the window's; or none
};

struct Options {
  std::string Title;     // empty: from $WM_NAME
  std::string Geometry;  // 800x600+10-20; either part may be missing
  double Scale = 0;      // 0: a kernel pixel is a window pixel; 1: a window unit;
                         // else so many window pixels, 0.1 to 16
  // They keep and forget the user's settings; there may be none. Called by the guest
  // process that asks for it, without any lock.
  std::function<Err(const Termsettings&)> OnSave;
  std::function<Err()> OnReset;
  std::optional<Termsettings> Saved;  // as they were last loaded or saved

  std::optional<Mousemode> Mouse;           // none: MouseX11
  std::optional<enum Macoption> Macoption;  // none: from $PELLAGO_MACOPTION
  std::optional<Commandkey> Command;        // none: from $PELLAGO_COMMAND
  std::function<void()> OnClose;            // the window is to close; none: the program ends
  enum TouchButtons TouchButtons = TouchButtonsAuto;
  Point ScreenSize;  // as Termsettings::Screen
  ExternalMode External = ExternalAuto;
  double TrackpadSpeed = 0;  // 0: the usual one
  enum TouchMode TouchMode = TouchDirect;
};

// Sizes of the kernel's screen: "fit" (the window's, a zero point), "fullhd", "4k" or
// "1280x720".
inline constexpr Point ScreenFit{}, ScreenFullHD{1920, 1080}, Screen4K{3840, 2160};
Result<Point> ParseScreenSize(std::string_view name);
std::string ScreenSizeName(Point size);   // what ParseScreenSize reads
std::string ScreenSizeLabel(Point size);  // for people

// Treats any host as a touch device. Set before the first Display.
extern bool TouchDevice;
bool touchdevice();  // whether this is one

// ---- The host's half ----

enum SurfaceId : uint32_t {
  SurfaceID = 1,  // the kernel's screen
  ChromeID,
  RingID,
  PanID,
  BannerID,
  BadgeID,
  MenuID,
  KbdID,
};

// Takes the raw input in place of the kernel's screen, which then stands still.
struct Overlay {
  virtual ~Overlay() = default;
  virtual void HandleRawInput(const runtime::RawInput& event) = 0;
};

// Two fingers that spread or close by more than 2% switch between full screen and
// window, once a gesture.
struct pinchtoggle {
  bool active = false, toggled = false;
  double scale = 0;

  bool event(runtime::PinchPhase phase, float factor);  // true: switch now
};

// Lives as long as the program. Any task may use its operations.
//
// Lock order, through the whole screen: the kernel's Drawlock, the kernel screen's inmu
// and then its mu, bannermu, and a Display's mu last. Nothing that calls the kernel or
// waits for the host is done under any of them but Drawlock.
struct Display {
  explicit Display(runtime::Host& host) : host(host) {}

  void HandleRawInput(std::span<const runtime::RawInput> events);
  std::span<runtime::Framebuffer* const> Framebuffers() const { return surfaces; }

  struct Metrics {
    int64_t pw, ph;  // the window in pixels
    float density;   // pixels in a window unit, above 0
  };
  Metrics metrics() const;
  Point DisplaySize() const;  // what can be used of the desktop, in window units, or none
  struct Insets {
    Rectangle safe;  // free of cut-outs and bars; never empty for a window with a size
    bool kbshown;    // the host's soft keyboard
    Rectangle kb;
  };
  Insets insets() const;
  runtime::Fold Fold() const;
  bool Overlaid() const;
  bool tv() const { return host.Has(runtime::CapabilityRemote); }
  // Whether the window's size is given, so that the kernel's screen may have another.
  bool ownsize() const { return touchdevice() || tv(); }

  std::string Banner() const;        // the line of text over the screen, or nothing
  void drawbanner();                 // after a change of the text or the window
  void settitle(std::string title);  // the window's
  void setwindowsize(Point size);    // in window units; the host reports it when it is done
  // What is in use, as long as it is, and what is news, for a while; either may be empty.
  // The first joins the window's title, where there is one.
  void setdeviceindicators(std::string badge, std::string flash);
  // Shows both for these devices until the function is called that this returns. `server` is
  // who uses them.
  std::function<void()> WatchDevices(std::shared_ptr<devices::Activity> activity,
                                     std::string server);

  // A session on another machine, which the television's menu offers to end.
  struct Session {
    std::string host;
    std::function<void()> disconnect;  // none: there is nothing to end
  };
  Session session() const;

  // The window, in its units, that shows a screen of 1920 x 1080 with `f` window pixels
  // a kernel pixel, or as much of it as fits the desktop.
  Point defaultsizefor(float f, float density) const;

  runtime::Host& host;
  runtime::Framebuffer fb{SurfaceID, runtime::PixelXRGB8888};
  runtime::Framebuffer chrome{ChromeID, runtime::PixelARGB8888};
  runtime::Framebuffer ring{RingID, runtime::PixelARGB8888};
  runtime::Framebuffer pan{PanID, runtime::PixelARGB8888};
  runtime::Framebuffer banner{BannerID, runtime::PixelARGB8888};
  runtime::Framebuffer badge{BadgeID, runtime::PixelARGB8888};
  runtime::Framebuffer menu{MenuID, runtime::PixelARGB8888};
  runtime::Framebuffer kbd{KbdID, runtime::PixelARGB8888};
  const std::array<runtime::Framebuffer*, 8> surfaces{&chrome, &fb,    &ring, &pan,
                                                      &banner, &badge, &menu, &kbd};

  std::mutex bannermu;                 // held while the banner is drawn
  mutable std::mutex mu;               // guards the rest
  std::string bannertext, devicetext;  // the banner shows the first one that there is
  std::string basetitle, devicebadge;  // what the window's title is made of
  Session current;
  Overlay* overlay = nullptr;
  int64_t pixelw = 0, pixelh = 0;
  float density = 1;
  // What setwindowsize asked for, and until when the window may still be on its way to it: one
  // that is maximised never goes.
  Point askedsize;
  std::chrono::steady_clock::time_point askeduntil;
  Point displaysize;
  Rectangle safe;  // empty: the whole window
  bool kbshown = false;
  Rectangle kbframe;
  runtime::Fold fold;
  std::vector<runtime::ExternalDisplay> displays;  // connected, in the order of their reports
  pinchtoggle pinchstate;

 private:
  void showtitle();
  void pinch(const runtime::RawInput& event);
  bool recordinsets(const runtime::RawInput& event);  // false: it was none of them
  bool recordmetrics(const runtime::RawInput& event);
  void close();
};

std::unique_ptr<Display> NewDisplay(runtime::Host& host, const runtime::HostConfig& config);
void Use(Display* display);  // for the kernel's screen to come
Display* Current();          // null before the first Use

// ---- The kernel's half, for pkg/gui ----

// The kernel's input. Called by one task only, in the order of the events.
struct Kernel {
  virtual ~Kernel() = default;
  virtual void Absmousetrack(int x, int y, int buttons, uint32_t msec) = 0;
  virtual void Kbdkey(int32_t rune, bool down) = 0;
  virtual void Mousetrack(int dx, int dy, int buttons, uint32_t msec) = 0;
  virtual void Screenresize(Rectangle r) = 0;
};

struct Screenformat {
  Rectangle r;
  uint32_t chan;
};
inline constexpr base::ErrorValue ErrNoDisplay{
    "screen: no window: this pellago runs without a host, and the terminal needs the "
    "application's host runtime to show one"};
// Opens the window on the current Display, once in a process, and says what software
// screen the kernel shall make. `kernel` must stay.
Result<Screenformat> Screeninit(Kernel& kernel, Options options);
// Changes the options of a screen that is there.
void Reconfigure(const Options& options);

// The kernel's hooks of the same names. Without a screen they do nothing, or answer as
// the kernel itself would.
Err Screensize(Rectangle r, uint32_t chan, const kern::Pixels& pixels);  // takes the pixels over
void Flushmemscreen(Rectangle r);                                        // under Drawlock
void Setcursor(const kern::Cursorinfo& cursor);
void Mouseset(Point p);
std::string Clipread();  // waits for the host, two seconds at most
Err Clipwrite(std::string_view text);
uint32_t Getcolor(uint32_t i);  // 0xRRGGBB
void Setcolor(uint32_t i, uint32_t rgb);
std::string Termctlread();
Err Termctlwrite(std::string_view message);

}  // namespace screen
