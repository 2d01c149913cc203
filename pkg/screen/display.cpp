// Raw input comes in batches, once a step of the host. What it says of the window is
// kept here; the rest goes on to the kernel's screen, or to an overlay in its place.
//
// Reports of the window come in swarms while a person drags its edge. So they are only
// noted, and the screen is laid out once, when the batch is through.

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "pkg/screen/kscreen.h"

namespace screen {

bool TouchDevice = false;

#ifdef __ANDROID__
static constexpr bool kAndroid = true, kPhone = true;
#else
static constexpr bool kAndroid = false;
#ifdef __ENVIRONMENT_IPHONE_OS_VERSION_MIN_REQUIRED__
static constexpr bool kPhone = true;
#else
static constexpr bool kPhone = false;
#endif
#endif

bool touchdevice() { return kPhone || TouchDevice; }

// Android reports a density of 1 for windows that it scales.
static float windowdensity(float density, float scale) {
  return std::min(kAndroid ? std::max(density, scale) : density, maxdensity);
}

// All that is drawn over the window is as large as this.
static int64_t windowside(uint32_t pixels) { return std::min<int64_t>(pixels, maxpixels); }

// ---- Making ----

static struct {
  std::mutex mu;
  Display* display = nullptr;
} current;

void Use(Display* display) {
  std::lock_guard lock(current.mu);
  current.display = display;
}

Display* Current() {
  std::lock_guard lock(current.mu);
  return current.display;
}

std::unique_ptr<Display> NewDisplay(runtime::Host& host, const runtime::HostConfig& cfg) {
  auto d = std::make_unique<Display>(host);
  d->pixelw = windowside(cfg.PixelWidth);
  d->pixelh = windowside(cfg.PixelHeight);
  d->displaysize = {cfg.DisplayWidth, cfg.DisplayHeight};
  if (float density = windowdensity(cfg.PixelDensity, cfg.DisplayScale); density > 0)
    d->density = density;

  const std::pair<runtime::Framebuffer&, int32_t> hidden[] = {
      {d->chrome, -1}, {d->ring, 2},  {d->pan, 3},    {d->kbd, 3},
      {d->menu, 5},    {d->badge, 2}, {d->banner, 4},
  };
  for (auto& [surface, layer] : hidden) {
    surface.Resize(1, 1);
    surface.SetPlacement(0, layer, 0, 0, 1, 1);
  }
  return d;
}

// ---- What is known of the window ----

Display::Metrics Display::metrics() const {
  std::lock_guard lock(mu);
  return {pixelw, pixelh, density};
}

Point Display::DisplaySize() const {
  std::lock_guard lock(mu);
  return displaysize;
}

Display::Insets Display::insets() const {
  std::lock_guard lock(mu);
  const bool reported = !empty(safe);
  return {reported ? safe : draw::Canonrect({{}, {pixelw, pixelh}}), kbshown, kbframe};
}

Display::Session Display::session() const {
  std::lock_guard lock(mu);
  return current;
}

runtime::Fold Display::Fold() const {
  std::lock_guard lock(mu);
  return fold;
}

bool Display::Overlaid() const {
  std::lock_guard lock(mu);
  return overlay;
}

Point Display::defaultsizefor(float f, float density) const {
  if (f <= 0 || density <= 0) f = density = 1;
  const Point want = windowsize(ScreenFullHD, f, density), have = DisplaySize();
  if (have.X <= 0 || have.Y <= 0) return want;
  const double k =
      std::min({1.0, 0.9 * double(have.X) / double(want.X), 0.9 * double(have.Y) / double(want.Y)});
  auto side = [&](int64_t v) { return std::max<int64_t>(int64_t(double(v) * k), minwindow); };
  return {side(want.X), side(want.Y)};
}

void Display::setwindowsize(Point size) {
  {
    std::lock_guard lock(mu);
    askedsize = size;
    askeduntil = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  }
  host.SetWindowSize(uint32_t(size.X), uint32_t(size.Y));
}

// ---- Raw input ----

bool Display::recordmetrics(const runtime::RawInput& e) {
  if (e.Kind != runtime::RawWindowResized && e.Kind != runtime::RawDisplayScale) return false;
  std::lock_guard lock(mu);
  if (e.Width && e.Height) {
    const int64_t before[] = {pixelw, pixelh};
    pixelw = windowside(e.Width);
    pixelh = windowside(e.Height);
    if (pixelw != before[0] || pixelh != before[1]) askeduntil = {};
  }
  if (e.PixelDensity > 0) density = windowdensity(e.PixelDensity, e.DisplayScale);
  return true;
}

// The host may report a side below zero, so the corners are put in order.
static Rectangle area(const runtime::RawInput& e) {
  const runtime::Rect r = e.Rect();
  return draw::Canonrect(draw::Rect(r.X, r.Y, r.X + r.W, r.Y + r.H));
}

bool Display::recordinsets(const runtime::RawInput& e) {
  std::lock_guard lock(mu);
  switch (e.Kind) {
    case runtime::RawSafeArea:
      safe = area(e);
      return true;
    case runtime::RawSoftKeyboard:
      kbshown = e.Down();
      kbframe = area(e);
      return true;
    case runtime::RawFold:
      fold = e.Fold();
      return true;
    case runtime::RawExternalDisplay:
      std::erase_if(displays, [&](const auto& known) { return known.ID == e.Button; });
      if (e.Down()) displays.push_back(e.ExternalDisplay());
      return true;
    default:
      return false;
  }
}

bool pinchtoggle::event(runtime::PinchPhase phase, float factor) {
  if (phase != runtime::PinchUpdate || !active) *this = {phase != runtime::PinchEnd, false, 1};
  if (phase != runtime::PinchUpdate) return false;
  if (factor > 0 && std::isfinite(factor)) scale *= factor;
  return !toggled && (toggled = std::fabs(scale - 1) > 0.02);
}

void Display::pinch(const runtime::RawInput& e) {
  if (touchdevice()) return;  // the gesture belongs to its system
  bool toggle;
  {
    std::lock_guard lock(mu);
    auto [phase, factor] = e.Pinch();
    toggle = pinchstate.event(phase, factor);
  }
  if (toggle) host.ToggleFullscreen();
}

// Input that is already queued reaches the kernel first.
void Display::close() {
  screen* s = get();
  if (!s || &s->d != this) {
    host.Quit(0);
    return;
  }
  std::lock_guard lock(s->inmu);
  s->q.push([onclose = s->opts.OnClose](Kernel&) {
    if (onclose) return onclose();
    std::fflush(stdout);  // not every file: one that a task reads from is locked
    _exit(0);             // other tasks still run
  });
}

void Display::HandleRawInput(std::span<const runtime::RawInput> events) {
  screen* s = get();
  if (s && &s->d != this) s = nullptr;
  bool relayout = false;

  for (const runtime::RawInput& e : events) {
    if (e.Kind == runtime::RawPinch) {
      pinch(e);
      continue;
    }
    const bool window = recordinsets(e) || recordmetrics(e);
    Overlay* instead;
    {
      std::lock_guard lock(mu);
      instead = overlay;
    }
    if (instead) {
      instead->HandleRawInput(e);
    } else if (window) {
      relayout = true;
    } else if (e.Kind == runtime::RawCloseRequested) {
      close();
    } else if (s) {
      s->handle(e);
    }
  }
  if (relayout) drawbanner();
  if (relayout && s) s->resized();
}

}  // namespace screen
