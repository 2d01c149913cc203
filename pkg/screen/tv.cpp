// A television: the remote control works the menu, or else the keyboard, or else the
// pointer. The host has no pointer there, so the screen draws it, with a badge beside it
// that tells the mouse button which select presses.
//
// A release goes where its press went: menu and keyboard act on presses only, so all
// releases go to the pointer's machine, and that ignores those whose press it has not seen.

#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using namespace runtime;

static constexpr int32_t kBadgeLayer = 2;

void screen::remoteinput(const RemoteEvent& e, Time now) {
  if (!d.tv()) return;
  const bool typing = tvk && e.Button != RemotePlayPause && e.Button != RemoteMenu;
  if ((tvm || typing) && (e.Down || e.Moved)) {
    // The finger is not the pointer's any more, even when the menu closes under it.
    if (e.Button == RemoteTouch) remote().Remote({RemoteTouch, false, false, 0, 0}, now);
    return tvm ? menuremote(e) : kbdremote(e, now);
  }
  if (e.Button == RemoteTouch) swipe.reset();
  remoteactions(remote().Remote(e, now), now);
}

// The arrows that a finger's way on the touch surface stands for, one each `unit`.
std::vector<RemoteButton> screen::swipes(const RemoteEvent& e, double unit) {
  if (e.Down || !swipe) swipe = Vec{e.X, e.Y};
  std::vector<RemoteButton> arrows;
  auto axis = [&](double& from, double to, RemoteButton back, RemoteButton forth) {
    constexpr double most = 100;
    const double steps = std::trunc((to - from) / unit);
    from += steps * unit;
    arrows.insert(arrows.end(), size_t(std::min(std::abs(steps), most)), steps < 0 ? back : forth);
  };
  axis(swipe->x, e.X, RemoteLeft, RemoteRight);
  axis(swipe->y, e.Y, RemoteUp, RemoteDown);
  return arrows;
}

// ---- The pointer ----

remotemachine& screen::remote() {
  const Point size = kernelsize().Max;
  const double w = double(size.X), h = double(size.Y);
  const double gain = trackpadspeed() * w / double(std::max<int64_t>(1, curlayout().in.pw));
  if (!rm) {
    rm.emplace(w, h, gain);
    ch.ext.ptr = {rm->x(), rm->y()};
  }
  rm->resize(w, h, gain);
  return *rm;
}

void screen::remoteactions(const std::vector<remoteaction>& actions, Time now) {
  for (const remoteaction& a : actions) remoteact(a, now);

  remotetimer.stop();
  if (const std::optional<Time> next = rm->Deadline())
    remotetimer.arm(*next - now, [this](Time now) { remoteactions(rm->Tick(now), now); });
}

void screen::remoteact(const remoteaction& a, Time now) {
  auto mouse = [&](EventType type) {
    in.mouse({.Type = type,
              .Timestamp = timestamp(now),
              .X = float(a.x),
              .Y = float(a.y),
              .Button = a.button},
             1);
    showpointer(a.x, a.y);
  };
  switch (a.kind) {
    case raMove:
      return mouse(EventMouseMotion);
    case raDown:
      return mouse(EventMouseButtonDown);
    case raUp:
      return mouse(EventMouseButtonUp);
    case raBadge:
      return drawbadge();
    case raRing:
      if (a.frac < 0) return hidering();
      return drawring(viewport().towindow(a.x, a.y), float(a.frac));
    case raBack:
      if (tvk) return closetvkbd();
      if (std::exchange(ch.kbwant, false)) d.host.SetTextInput(false);
      return;
    case raMenu:
      return openmenu();
  }
}

void screen::remotewarp(double x, double y) {
  remote().warp(x, y);
  showpointer(rm->x(), rm->y());
}

void screen::showpointer(double x, double y) {
  ch.ext.ptr = {x, y};
  extcursor();
  drawbadge();
}

// ---- The badge ----

RGBA renderbadge(uint8_t button, bool latched, float density) {
  constexpr colour dark{0x12, 0x14, 0x16, 255}, light{0xF6, 0xF7, 0xF5, 255};
  const int64_t side = topixels(22, density);
  RGBA img(side, side);
  painter p(img);
  p.roundrect(img.bounds(), 6 * density, latched ? dark : light);
  if (!latched) p.roundframe(img.bounds(), 6 * density, 2 * density, dark);
  const char number = char('0' + button);
  p.label(img.bounds(), {&number, 1}, int(14 * density), latched ? light : dark);
  return img;
}

void screen::drawbadge() {
  if (!d.tv() || !rm || d.Overlaid()) return hide(d.badge, kBadgeLayer);
  const float density = d.metrics().density;
  const Vec at = viewport().towindow(rm->x(), rm->y());
  show(d.badge, renderbadge(rm->active(), rm->latched(), density), kBadgeLayer,
       float(at.x + 14 * density), float(at.y + 14 * density),
       FramebufferVisible | FramebufferLinear);
}

}  // namespace screen
