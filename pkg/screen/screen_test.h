// A screen without a window: the host is a queue of requests, the kernel a list of calls.
#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "base/sync.h"
#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Rect;

constexpr uint64_t kDesktop = runtime::CapabilityRawInput | runtime::CapabilityWindowControl |
                              runtime::CapabilityCursor | runtime::CapabilityClipboard |
                              runtime::CapabilityFramebuffer | runtime::CapabilityPinch;
constexpr uint64_t kPhone =
    kDesktop | runtime::CapabilityTouchInput | runtime::CapabilityExternalDisplay;

struct Calls final : Kernel {
  void Absmousetrack(int x, int y, int buttons, uint32_t msec) override {
    add("mouse {} {} {} {}", x, y, buttons, msec);
  }
  void Kbdkey(int32_t rune, bool down) override { add("key {:x} {}", rune, down ? "down" : "up"); }
  void Mousetrack(int dx, int dy, int buttons, uint32_t msec) override {
    add("move {} {} {} {}", dx, dy, buttons, msec);
  }
  void Screenresize(Rectangle r) override { add("resize {}", r.String()); }

  template <class... A>
  void add(fmt::format_string<A...> format, A&&... args) {
    list.push_back(fmt::format(format, std::forward<A>(args)...));
  }
  std::vector<std::string> list;
};

// Lets time pass for a machine: Tick is called at each Deadline, and made gets what it gives.
template <class Machine, class Made>
void pass(Machine& m, Time& now, Time::duration time, Made made) {
  const Time end = now + time;
  while (m.Deadline() && *m.Deadline() <= end) {
    now = *m.Deadline();
    made(m.Tick(now));
  }
  now = end;
}

// What the host was asked for since the last time, with the numbers of each request.
inline std::vector<std::string> requests(runtime::Host& host) {
  std::vector<std::string> all;
  for (const runtime::HostRequest& r : host.Take(1000, 1 << 20).requests) {
    switch (r.Kind) {
      case runtime::HostSetTitle:
        all.push_back("title " + r.Payload);
        break;
      case runtime::HostSetWindowSize:
        all.push_back(fmt::format("size {} {}", r.Width, r.Height));
        break;
      case runtime::HostSetWindowPosition:
        all.push_back(fmt::format("position {} {}", r.X, r.Y));
        break;
      case runtime::HostWarpMouse:
        all.push_back(fmt::format("warp {} {}", r.X, r.Y));
        break;
      case runtime::HostQuit:
        all.push_back(fmt::format("quit {}", r.Value));
        break;
      case runtime::HostSetFullscreen:
        all.push_back("fullscreen");
        break;
      default:
        break;
    }
  }
  return all;
}

// A window of 800 x 600 units with two pixels each, on a desktop of 1600 x 900.
inline runtime::HostConfig window() {
  return {.PixelWidth = 1600,
          .PixelHeight = 1200,
          .PixelDensity = 2,
          .DisplayWidth = 1600,
          .DisplayHeight = 900};
}

class ScreenTest : public testing::Test {
 protected:
  explicit ScreenTest(Options options = {.Scale = 1}, uint64_t caps = kDesktop)
      : host(caps), display(NewDisplay(host, window())), s(*display, kernel, std::move(options)) {
    s.fbr = s.asked = Rect(0, 0, 800, 600);
  }
  ~ScreenTest() override {
    s.q.stop();
    task_.join();
  }

  // The kernel's calls since the last time.
  std::vector<std::string> calls() {
    base::Event done;
    std::vector<std::string> list;
    s.q.push([&](Kernel&) {
      list.swap(kernel.list);
      done.set();
    });
    done.wait();
    return list;
  }

  void touch(runtime::TouchPhase phase, double x, double y, uint32_t slot = 1) {
    std::lock_guard lock(s.inmu);
    s.touchinput({.Type = EventTouch, .X = float(x), .Y = float(y), .Phase = phase, .Slot = slot},
                 now);
  }

  runtime::Host host;
  std::unique_ptr<Display> display;
  Calls kernel;
  screen s;
  Time now = std::chrono::steady_clock::now();

 private:
  std::thread task_{[this] { s.q.run(); }};
};

using List = std::vector<std::string>;

}  // namespace screen
