// The kernel's screen on an external display: there the host has no pointer, so the
// screen draws one itself, over its pixels on their way to the host. The device becomes
// the trackpad that moves it. Trackpad mode uses the same pointer on the device's own
// screen.
//
// The pointer's picture is only in the host's surface, never in the kernel's pixels. So
// copying those again takes it away.

#include <algorithm>
#include <cmath>

#include "pkg/screen/kscreen.h"

namespace screen {

using draw::Dx;
using draw::Dy;

// ---- Which display ----

// Only the first one counts, so that the screen does not jump from one to another.
static runtime::ExternalDisplay exttarget(Display& d, ExternalMode mode, bool chrome) {
  if (!d.host.Has(runtime::CapabilityExternalDisplay)) return {};
  if (mode == ExternalOff || (mode == ExternalAuto && !chrome)) return {};
  std::lock_guard lock(d.mu);
  if (d.displays.empty() || d.displays[0].Width <= 0 || d.displays[0].Height <= 0) return {};
  return d.displays[0];
}

bool screen::extupdate(bool chrome) {
  const runtime::ExternalDisplay target = exttarget(d, opts.External, chrome);
  if (target == ch.ext.disp) return false;
  const uint32_t old = std::exchange(ch.ext.disp, target).ID;
  if (old == target.ID) return true;
  ch.ext.anchors.clear();
  {
    std::lock_guard lock(mu);
    copylocked(std::exchange(ch.ext.drawn, {}));
  }
  d.host.SetSurfaceDisplay(SurfaceID, target.ID);
  return true;
}

Rectangle screen::extkernelrect() {
  if (ch.vsize != ScreenFit) return {{}, ch.vsize};
  const runtime::ExternalDisplay& e = ch.ext.disp;
  const float f = factor(e.PixelDensity > 0 ? e.PixelDensity : 1);
  auto side = [f](int64_t pixels) { return std::min(int64_t(float(pixels) / f), maxsize); };
  return draw::Rect(0, 0, side(e.Width), side(e.Height));
}

// ---- Where the pointer goes ----

Vec screen::extclamp(double x, double y) {
  const Rectangle r = kernelsize();
  auto axis = [](double v, int64_t from, int64_t to) {
    return std::max(double(from), std::min(v, double(to - 1)));
  };
  return {axis(x, r.Min.X, r.Max.X), axis(y, r.Min.Y, r.Max.Y)};
}

// The whole screen for the device's whole window.
void screen::extmouse(Event& e) {
  const Rectangle s = curlayout().screen, r = kernelsize();
  const Vec at =
      extclamp(double(Dx(r)) * (e.X - double(s.Min.X)) / double(std::max<int64_t>(1, Dx(s))),
               double(Dy(r)) * (e.Y - double(s.Min.Y)) / double(std::max<int64_t>(1, Dy(s))));
  const float f = fbscale();
  e.X = float(at.x) * f;
  e.Y = float(at.y) * f;
}

double screen::trackpadspeed() const { return opts.TrackpadSpeed > 0 ? opts.TrackpadSpeed : 1.5; }

void screen::exttouch(Event& e) {
  const float f = fbscale();
  const double speed = trackpadspeed() * double(Dx(kernelsize())) * f /
                       double(std::max<int64_t>(1, Dx(curlayout().screen)));

  auto [at, fresh] = ch.ext.anchors.try_emplace(e.Slot);
  extanchor& a = at->second;
  if (fresh || e.Phase == runtime::TouchDown)
    a = {{e.X, e.Y}, {ch.ext.ptr.x * f, ch.ext.ptr.y * f}};

  const Vec want{a.ptr.x + (e.X - a.finger.x) * speed, a.ptr.y + (e.Y - a.finger.y) * speed};
  const Vec kept = extclamp(want.x / f, want.y / f), got{kept.x * f, kept.y * f};
  // The way beyond an edge is forgotten, so that the way back begins at once.
  a.ptr = {a.ptr.x + got.x - want.x, a.ptr.y + got.y - want.y};
  e.X = float(got.x);
  e.Y = float(got.y);
  if (e.Phase == runtime::TouchUp || e.Phase == runtime::TouchCancel) ch.ext.anchors.erase(at);
}

void screen::extpointer(const Event& e) {
  if (e.Type == EventMouseWheel) return;
  const float f = fbscale();
  const Vec to{e.X / f, e.Y / f};
  bool drawn;
  {
    std::lock_guard lock(mu);
    drawn = Dx(ch.ext.drawn) > 0;
  }
  if (drawn && to == ch.ext.ptr) return;
  ch.ext.ptr = to;
  extcursor();
}

// ---- The pointer's picture ----

bool screen::swcursor() { return ch.ext.disp.ID || d.tv() || padmode(); }

void screen::extcursor() {
  if (padmode() && !ch.padon) {
    padstart();
    if (ch.padon) return;  // it has drawn the pointer
  }
  const bool own = swcursor();
  const kern::Cursorinfo& c = ch.ext.cursor;
  const Point at =
      Point{int64_t(std::floor(ch.ext.ptr.x)), int64_t(std::floor(ch.ext.ptr.y))} + c.Offset;

  std::lock_guard lock(mu);
  copylocked(std::exchange(ch.ext.drawn, {}));
  if (!own) return;
  ch.ext.drawn = {at, at + Point{16, 16}};
  ch.ext.drawc = c;
  paintcursorlocked();
}

void screen::paintcursorlocked() {
  if (Dx(ch.ext.drawn) <= 0) return;
  const auto [w, h] = d.fb.Size();
  const Point at = ch.ext.drawn.Min - fb.r.Min;
  Rectangle r{at, at + Point{16, 16}};
  if (!draw::Rectclip(&r, draw::Rect(0, 0, w, h))) return;
  d.fb.Update({r.Min.X, r.Min.Y, Dx(r), Dy(r)}, [&](std::span<uint8_t> pixels, size_t stride) {
    for (int64_t y = r.Min.Y; y < r.Max.Y; y++) {
      for (int64_t x = r.Min.X; x < r.Max.X; x++) {
        const Point p = Point{x, y} - at;
        const size_t i = size_t(2 * p.Y + p.X / 8);
        const int bit = 0x80 >> p.X % 8;
        const bool black = ch.ext.drawc.Set[i] & bit;
        if (!black && !(ch.ext.drawc.Clr[i] & bit)) continue;
        uint8_t* to = &pixels[size_t(y) * stride + size_t(4 * x)];
        std::fill_n(to, 3, black ? 0 : 255);
        to[3] = 255;
      }
    }
  });
}

// ---- The device meanwhile ----

void drawtrackpad(painter& p, const layout& l) {
  const float d = l.in.density;
  const Rectangle r = draw::Insetrect(l.screen, topixels(8, d));
  if (Dx(r) <= 0 || Dy(r) <= 0) return;
  const auto radius = float(topixels(14, d)), line = float(topixels(1, d));
  p.roundrect(r, radius, colourpal.trackpadFill);
  p.roundframe(r, radius, line, colourpal.trackpadEdge);
  p.label(r, "Trackpad: the screen is on the external display", int(topixels(15, d)),
          colourpal.trackpadLabel);
}

}  // namespace screen
