// The kernel's screen on an external display: the device becomes the trackpad that moves its
// pointer.

#include <algorithm>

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
  if (target == external) return false;
  const uint32_t old = std::exchange(external, target).ID;
  if (old == target.ID) return true;
  pointer.leave();
  d.host.SetSurfaceDisplay(SurfaceID, target.ID);
  return true;
}

Rectangle screen::extkernelrect() {
  if (vsize != ScreenFit) return {{}, vsize};
  const runtime::ExternalDisplay& e = external;
  const float f = factor(e.PixelDensity > 0 ? e.PixelDensity : 1);
  auto side = [f](int64_t pixels) { return std::min(int64_t(float(pixels) / f), maxsize); };
  return draw::Rect(0, 0, side(e.Width), side(e.Height));
}

// ---- The device meanwhile ----

void drawtrackpad(painter& p, const layout& l) {
  const float d = l.in.density;
  const Rectangle r = draw::Insetrect(l.screen, topixels(8, d));
  if (empty(r)) return;
  const auto radius = float(topixels(14, d)), line = float(topixels(1, d));
  p.roundrect(r, radius, colourpal.trackpadFill);
  p.roundframe(r, radius, line, colourpal.trackpadEdge);
  p.label(r, "Trackpad: the screen is on the external display", int(topixels(15, d)),
          colourpal.trackpadLabel);
}

}  // namespace screen
