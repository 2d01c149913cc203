// The kernel's screen in the window: as large as the window is, or with a size of its
// own, of which the window then shows a part.

#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

bool screen::pans() const {
  if (vsize == ScreenFit || external.ID) return false;
  return d.tv() || (laidout && laidout->in.chrome);
}

Rectangle screen::kernelrect(const layout& l) {
  if (external.ID) return extkernelrect();
  if (vsize != ScreenFit && (l.in.chrome || d.tv())) return {{}, vsize};
  const float f = factor(l.in.density);
  auto side = [&](int64_t pixels) {
    return std::min(base::saturate<int64_t>(float(pixels) / f), maxsize);
  };
  return draw::Rect(0, 0, side(draw::Dx(l.screen)), side(draw::Dy(l.screen)));
}

struct viewport& screen::viewport() {
  struct viewport& v = view;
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
  pill.viewmoved();
}

std::optional<Vec> screen::warpto(double x, double y) {
  if (external.ID || padmode()) {
    pointer.warp(x, y);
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

}  // namespace screen
