// The kernel's screen in the window: as large as the window is, or with a size of its
// own, of which the window then shows a part.
//
// On a touch device that part is moved on the pill, which opens from an island. A finger
// on its map moves the frame there; one beside it pushes the screen itself, and may fling
// it. Lifting the finger closes the pill.

#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using namespace std::chrono_literals;

static constexpr int32_t kPillLayer = 3;
static constexpr auto kFrame = 16ms;
static constexpr double kFlingLeast = 20;  // points a second

bool screen::pans() const {
  if (ch.vsize == ScreenFit || ch.ext.disp.ID) return false;
  return d.tv() || (ch.l && ch.l->in.chrome);
}

Rectangle screen::kernelrect(const layout& l) {
  if (ch.ext.disp.ID) return extkernelrect();
  if (ch.vsize != ScreenFit && (l.in.chrome || d.tv())) return {{}, ch.vsize};
  const float f = factor(l.in.density);
  auto side = [&](int64_t pixels) {
    return std::min(base::saturate<int64_t>(float(pixels) / f), maxsize);
  };
  return draw::Rect(0, 0, side(draw::Dx(l.screen)), side(draw::Dy(l.screen)));
}

struct viewport& screen::viewport() {
  struct viewport& v = ch.vp;
  v.win = curlayout().screen;
  v.f = fbscale();
  if (pans()) {
    std::lock_guard lock(mu);
    v.size = {draw::Dx(fbr), draw::Dy(fbr)};
  } else {
    v.ox = v.oy = 0;
    v.size = {int64_t(std::ceil(double(draw::Dx(v.win)) / v.f)),
              int64_t(std::ceil(double(draw::Dy(v.win)) / v.f))};
  }
  v.clamp();
  return v;
}

void screen::setoffset(double ox, double oy) {
  struct viewport& v = viewport();
  const Vec old{v.ox, v.oy};
  v.ox = ox;
  v.oy = oy;
  v.clamp();
  if (old == Vec{v.ox, v.oy}) return;
  touch.px += float((old.x - v.ox) * v.f);  // the same kernel pixel
  touch.py += float((old.y - v.oy) * v.f);
  placescreen(curlayout());
  drawslivers();
  if (ch.pan.open) drawpill();
}

std::optional<Vec> screen::warpto(double x, double y) {
  if (ch.ext.disp.ID || padmode()) {
    if (!ch.ext.disp.ID) padstart();
    ch.ext.ptr = extclamp(x, y);
    extcursor();
    padfollow();
    return {};
  }
  if (d.tv()) {
    tv.warp(x, y);
    return {};
  }
  struct viewport v = viewport();
  if (pans()) {
    v.show(x, y, 16);
    setoffset(v.ox, v.oy);
  }
  const Vec at = v.towindow(x, y);
  touch.px = float(at.x);
  touch.py = float(at.y);
  return at;
}

// ---- Islands ----

std::optional<island> screen::islandat(float x, float y) {
  if (!pans() || !viewport().pannable()) return {};
  for (const island& is : islands(curlayout()))
    if (draw::Ptinrect({int64_t(x), int64_t(y)}, is.target)) return is;
  return {};
}

void screen::drawslivers() {
  if (ch.img.px.empty() || !pans()) return;
  painter p(ch.img);
  for (const island& is : islands(curlayout())) {
    Rectangle area = is.track;
    if (is.kind == islandHandle) draw::Combinerect(&area, is.r);
    ch.img.clear(area, colourpal.strip);
    drawsliver(p, is, viewport(), ch.l->in.density);
    copyrgba(d.chrome, ch.img, area);
  }
}

// ---- The pill ----

void screen::panopen(const island& is) {
  ch.pan.open = true;
  ch.pan.is = is;
  hidering();
  const Rectangle map = pillmap(is, viewport().size, ch.l->in.density);
  const auto [w, h] = d.fb.Size();
  ch.pan.thumb = thumbnail(d.fb.Read({0, 0, w, h}), w, h, draw::Dx(map), draw::Dy(map));
  animatepill(1);
}

void screen::animatepill(int dir) {
  const Time start = std::chrono::steady_clock::now();
  anim.arm({}, [=, this, t0 = ch.pan.t](Time now) { pillstep(dir, start, t0, now); });
}

void screen::pillstep(int dir, Time start, float t0, Time now) {
  constexpr std::chrono::duration<float> whole = 200ms;
  const float way = lowcolour().On ? 1 : (now - start) / whole;
  float& t = ch.pan.t;
  t = std::clamp(t0 + float(dir) * way, 0.0f, 1.0f);
  drawpill();
  if (dir > 0 ? t < 1 : t > 0)
    anim.arm(kFrame, [=, this](Time now) { pillstep(dir, start, t0, now); });
}

void screen::drawpill() {
  const panstate& pan = ch.pan;
  if (pan.t <= 0 || d.Overlaid()) return hide(d.pan, kPillLayer);
  const RGBA img = renderpill(pan.is, pan.t, viewport(), pan.thumb, ch.l->in.density);
  show(d.pan, img, kPillLayer, float(pan.is.pill.Min.X), float(pan.is.pill.Min.Y));
}

void screen::pantouch(const Event& e, Time now) {
  panstate& pan = ch.pan;
  const struct viewport& v = viewport();
  const float density = ch.l->in.density;
  const Rectangle map = pillmap(pan.is, v.size, density);
  const sample here{e.X, e.Y, now};

  if (e.Phase == runtime::TouchDown) {
    if (pan.finger) return;
    fling.stop();
    pan.finger = e.Slot;
    pan.start = {e.X, e.Y};
    pan.samples = {here};
    const Point at{int64_t(e.X), int64_t(e.Y)};
    pan.box = draw::Ptinrect(at, map);
    pan.moved = pan.box && !draw::Ptinrect(at, mapview(map, v));
    if (!pan.moved) return;
    struct viewport there = v;
    there.centre(double(v.size.X) * (e.X - double(map.Min.X)) / double(draw::Dx(map)),
                 double(v.size.Y) * (e.Y - double(map.Min.Y)) / double(draw::Dy(map)));
    return setoffset(there.ox, there.oy);
  }
  if (pan.finger != e.Slot) return;

  if (e.Phase == runtime::TouchMotion) {
    const double dx = here.x - pan.samples.back().x, dy = here.y - pan.samples.back().y;
    pan.moved |= std::hypot(here.x - pan.start.x, here.y - pan.start.y) > 8 * density;
    if (pan.samples.size() == 16) pan.samples.erase(pan.samples.begin());
    pan.samples.push_back(here);
    if (pan.box)
      setoffset(v.ox + double(v.size.X) * dx / double(draw::Dx(map)),
                v.oy + double(v.size.Y) * dy / double(draw::Dy(map)));
    else
      setoffset(v.ox - dx / v.f, v.oy - dy / v.f);
    return;
  }

  pan.finger.reset();
  if (pan.moved && !pan.box && e.Phase == runtime::TouchUp) {
    const Vec speed = velocity(pan.samples);
    if (std::hypot(speed.x, speed.y) > kFlingLeast * density) startfling({-speed.x, -speed.y}, now);
  }
  pan.open = false;
  animatepill(-1);
}

void screen::startfling(Vec speed, Time now) {
  ch.pan.v = speed;
  ch.pan.flung = now;
  fling.arm(kFrame, [this](Time now) { flingstep(now); });
}

void screen::flingstep(Time now) {
  panstate& pan = ch.pan;
  const Momentum m = momentumstep(pan.v.x, pan.v.y, now - pan.flung);
  const struct viewport& v = viewport();
  const Vec old{v.ox, v.oy};
  setoffset(v.ox + m.d.x / v.f, v.oy + m.d.y / v.f);
  if (old != Vec{v.ox, v.oy} && std::hypot(m.v.x, m.v.y) >= kFlingLeast * ch.l->in.density)
    startfling(m.v, now);
}

}  // namespace screen
