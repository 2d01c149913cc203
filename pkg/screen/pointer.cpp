// A finger on a trackpad says how far the pointer goes, not where to. So each finger remembers
// where it began, and the pointer with it; and events leave with the pointer's place, as if the
// finger were there. Gestures then need not know of trackpads.

#include "pkg/screen/pointer.h"

#include <algorithm>
#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Dx;
using draw::Dy;

bool softpointer::wanted() const { return s_.external.ID || s_.d.tv() || s_.padmode(); }

double softpointer::speed() const {
  return s_.opts.TrackpadSpeed > 0 ? s_.opts.TrackpadSpeed : 1.5;
}

// ---- Where it goes ----

Vec softpointer::kept(double x, double y) const {
  const Rectangle r = s_.kernelsize();
  auto axis = [](double v, int64_t from, int64_t to) {
    return std::max(double(from), std::min(v, double(to - 1)));
  };
  return {axis(x, r.Min.X, r.Max.X), axis(y, r.Min.Y, r.Max.Y)};
}

void softpointer::warp(double x, double y) {
  begin();
  at_ = kept(x, y);
  draw();
  follow();
}

void softpointer::move(const Event& e) {
  if (e.Type == EventMouseWheel) return;
  const float f = s_.fbscale();
  const Vec to{e.X / f, e.Y / f};
  bool drawn;
  {
    std::lock_guard lock(s_.mu);
    drawn = !empty(drawn_);
  }
  if (drawn && to == at_) return;
  at_ = to;
  draw();
}

void softpointer::follow() {
  if (!s_.padmode() || !s_.pans()) return;
  struct viewport v = s_.viewport();
  v.show(at_.x, at_.y, 16);
  s_.setoffset(v.ox, v.oy);
}

// The whole screen for the device's whole window.
void softpointer::mouse(Event& e) {
  const Rectangle s = s_.curlayout().screen, r = s_.kernelsize();
  const Vec at =
      kept(double(Dx(r)) * (e.X - double(s.Min.X)) / double(std::max<int64_t>(1, Dx(s))),
           double(Dy(r)) * (e.Y - double(s.Min.Y)) / double(std::max<int64_t>(1, Dy(s))));
  const float f = s_.fbscale();
  e.X = float(at.x) * f;
  e.Y = float(at.y) * f;
}

// ---- Fingers ----

void softpointer::begin() {
  if (begun_ || !s_.padmode()) return;
  const Rectangle r = s_.kernelsize();
  if (empty(r)) return;
  begun_ = true;
  fingers_.clear();
  at_ = {double(r.Min.X + r.Max.X) / 2, double(r.Min.Y + r.Max.Y) / 2};
  draw();
}

void softpointer::restart() {
  begun_ = false;
  if (!wanted()) draw();
}

void softpointer::touch(Event& e) {
  begin();
  if (!s_.external.ID && !s_.padmode()) return;
  const Rectangle window = s_.curlayout().screen;
  const bool down = e.Phase == runtime::TouchDown;
  const bool inside = draw::Ptinrect({int64_t(e.X), int64_t(e.Y)}, window);
  if (!fingers_.contains(e.Slot) && !(down && inside)) return;

  const float f = s_.fbscale();
  const double gain =
      speed() * double(Dx(s_.kernelsize())) * f / double(std::max<int64_t>(1, Dx(window)));
  anchor& a = fingers_[e.Slot];
  if (down) a = {{e.X, e.Y}, {at_.x * f, at_.y * f}};

  const Vec want{a.pointer.x + (e.X - a.finger.x) * gain, a.pointer.y + (e.Y - a.finger.y) * gain};
  const Vec on = kept(want.x / f, want.y / f), got{on.x * f, on.y * f};
  // The way beyond an edge is forgotten, so that the way back begins at once.
  a.pointer = {a.pointer.x + got.x - want.x, a.pointer.y + got.y - want.y};
  e.X = float(got.x);
  e.Y = float(got.y);
  if (e.Phase == runtime::TouchUp || e.Phase == runtime::TouchCancel) fingers_.erase(e.Slot);
}

// ---- Its picture ----

void softpointer::setpicture(const kern::Cursorinfo& picture) {
  picture_ = picture;
  if (wanted()) draw();
}

void softpointer::leave() {
  fingers_.clear();
  std::lock_guard lock(s_.mu);
  s_.copylocked(std::exchange(drawn_, {}));
}

void softpointer::resized(bool moved) {
  if (moved) {
    const Rectangle r = s_.kernelsize();
    if (s_.external.ID) at_ = {double(Dx(r)) / 2, double(Dy(r)) / 2};
    begun_ = false;
  } else if (s_.padmode() && begun_) {
    at_ = kept(at_.x, at_.y);
  } else {
    return;
  }
  draw();
}

void softpointer::draw() {
  if (s_.padmode() && !begun_) {
    begin();
    if (begun_) return;  // it has drawn it
  }
  const bool own = wanted();
  const Point at = Point{int64_t(std::floor(at_.x)), int64_t(std::floor(at_.y))} + picture_.Offset;

  std::lock_guard lock(s_.mu);
  s_.copylocked(std::exchange(drawn_, {}));
  if (!own) return;
  drawn_ = {at, at + Point{16, 16}};
  shown_ = picture_;
  paint();
}

void softpointer::flushed(Rectangle r) {
  if (draw::RectXrect(drawn_, r)) paint();
}

void softpointer::paint() {
  if (empty(drawn_)) return;
  const auto [w, h] = s_.d.fb.Size();
  const Point at = drawn_.Min - s_.fb.r.Min;
  Rectangle r{at, at + Point{16, 16}};
  if (!draw::Rectclip(&r, draw::Rect(0, 0, w, h))) return;
  s_.d.fb.Update({r.Min.X, r.Min.Y, Dx(r), Dy(r)}, [&](std::span<uint8_t> pixels, size_t stride) {
    for (int64_t y = r.Min.Y; y < r.Max.Y; y++) {
      for (int64_t x = r.Min.X; x < r.Max.X; x++) {
        const Point p = Point{x, y} - at;
        const size_t i = size_t(2 * p.Y + p.X / 8);
        const int bit = 0x80 >> p.X % 8;
        const bool black = shown_.Set[i] & bit;
        if (!black && !(shown_.Clr[i] & bit)) continue;
        uint8_t* to = &pixels[size_t(y) * stride + size_t(4 * x)];
        std::fill_n(to, 3, black ? 0 : 255);
        to[3] = 255;
      }
    }
  });
}

}  // namespace screen
