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

television::television(screen& s) : s_(s), timer_(s.inmu) {}

void television::input(const RemoteEvent& e, Time now) {
  if (!s_.d.tv()) return;
  const bool typing = keyboard && e.Button != RemotePlayPause && e.Button != RemoteMenu;
  if ((menu || typing) && (e.Down || e.Moved)) {
    // The finger is not the pointer's any more, even when the menu closes under it.
    if (e.Button == RemoteTouch) remote().Remote({RemoteTouch, false, false, 0, 0}, now);
    return menu ? menuinput(e) : keyboardinput(e, now);
  }
  if (e.Button == RemoteTouch) swipe_.reset();
  actions(remote().Remote(e, now), now);
}

// The arrows that a finger's way on the touch surface stands for, one each `unit`.
std::vector<RemoteButton> television::swipes(const RemoteEvent& e, double unit) {
  if (e.Down || !swipe_) swipe_ = Vec{e.X, e.Y};
  std::vector<RemoteButton> arrows;
  auto axis = [&](double& from, double to, RemoteButton back, RemoteButton forth) {
    constexpr double most = 100;
    const double steps = std::trunc((to - from) / unit);
    from += steps * unit;
    arrows.insert(arrows.end(), size_t(std::min(std::abs(steps), most)), steps < 0 ? back : forth);
  };
  axis(swipe_->x, e.X, RemoteLeft, RemoteRight);
  axis(swipe_->y, e.Y, RemoteUp, RemoteDown);
  return arrows;
}

// ---- Its screen ----

Rectangle television::safe() const {
  const auto [pw, ph, density] = s_.d.metrics();
  const Rectangle window = draw::Rect(0, 0, pw, ph);
  Rectangle area = s_.d.insets().safe;
  return draw::Rectclip(&area, window) ? area : window;
}

Rectangle television::area() const {
  Rectangle area = safe();
  if (area.Min.Y < keyboardtop && keyboardtop < area.Max.Y)
    area.Max.Y = keyboardtop - std::min<int64_t>((area.Max.Y - keyboardtop) / 8, 16);
  return area;
}

// ---- The pointer ----

remotemachine& television::remote() {
  const Point size = s_.kernelsize().Max;
  const double w = double(size.X), h = double(size.Y);
  const double gain = s_.pointer.speed() * w / double(std::max<int64_t>(1, s_.curlayout().in.pw));
  if (!rm) {
    rm.emplace(w, h, gain);
    s_.pointer.place({rm->x(), rm->y()});
  }
  rm->resize(w, h, gain);
  return *rm;
}

void television::actions(const std::vector<remoteaction>& todo, Time now) {
  for (const remoteaction& a : todo) act(a, now);

  timer_.stop();
  if (const std::optional<Time> next = rm->Deadline())
    timer_.arm(*next - now, [this](Time now) { actions(rm->Tick(now), now); });
}

void television::act(const remoteaction& a, Time now) {
  auto mouse = [&](EventType type) {
    s_.in.mouse({.Type = type,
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
      if (a.frac < 0) return s_.hidering();
      return s_.drawring(s_.viewport().towindow(a.x, a.y), float(a.frac));
    case raBack:
      if (keyboard) return closekeyboard();
      if (std::exchange(s_.ch.kbwant, false)) s_.d.host.SetTextInput(false);
      return;
    case raMenu:
      return openmenu();
  }
}

void television::warp(double x, double y) {
  remote().warp(x, y);
  showpointer(rm->x(), rm->y());
}

void television::showpointer(double x, double y) {
  s_.pointer.place({x, y});
  s_.pointer.draw();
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

void television::drawbadge() {
  if (!s_.d.tv() || !rm || s_.d.Overlaid()) return hide(s_.d.badge, kBadgeLayer);
  const float density = s_.d.metrics().density;
  const Vec at = s_.viewport().towindow(rm->x(), rm->y());
  show(s_.d.badge, renderbadge(rm->active(), rm->latched(), density), kBadgeLayer,
       float(at.x + 14 * density), float(at.y + 14 * density),
       FramebufferVisible | FramebufferLinear);
}

}  // namespace screen
