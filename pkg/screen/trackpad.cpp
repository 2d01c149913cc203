// What fingers do reaches the kernel as its mouse. Usually that is where the finger is. In
// trackpad mode the screen draws a pointer, fingers push it along, and the view of a larger
// screen follows it.

#include "pkg/screen/kscreen.h"

namespace screen {

void screen::gesture(const Event& e, Time now) {
  touch.density = d.metrics().density;
  touch.pad = padmode();
  if (touch.pad) {
    const float f = fbscale();
    touch.px = float(ch.ext.ptr.x * f);
    touch.py = float(ch.ext.ptr.y * f);
  }
  touchevents(touch.Touch(e, now), now);
}

void screen::touchevents(std::vector<Event> events, Time now) {
  const float scale = fbscale();
  for (Event& e : events) {
    tracetouch("gesture", e, true);
    e.Timestamp = timestamp(now);
    if (ch.ext.disp.ID || padmode()) {
      extpointer(e);
      padfollow();
    } else {
      toscreen(e);
    }
    if (e.Type == EventMouseWheel)
      in.wheel(e, 1 / scale);
    else
      in.mouse(e, 1 / scale);
  }
  if (std::exchange(ch.held, touch.held()) != touch.held()) drawchrome(false);

  touchtimer.stop();
  if (const std::optional<Time> next = touch.Deadline())
    touchtimer.arm(*next - now, [this](Time now) { touchevents(touch.Tick(now), now); });
  updatering(now);
}

// ---- Trackpad mode ----

bool screen::padmode() const {
  return opts.TouchMode == TouchTrackpad && haschrome() && !ch.ext.disp.ID;
}

void screen::padstart() {
  if (ch.padon) return;
  const Rectangle r = kernelsize();
  if (draw::Dx(r) <= 0 || draw::Dy(r) <= 0) return;
  ch.padon = true;
  ch.ext.anchors.clear();
  ch.ext.ptr = {double(r.Min.X + r.Max.X) / 2, double(r.Min.Y + r.Max.Y) / 2};
  extcursor();
}

void screen::padfollow() {
  if (!padmode() || !pans()) return;
  struct viewport v = viewport();
  v.show(ch.ext.ptr.x, ch.ext.ptr.y, 16);
  setoffset(v.ox, v.oy);
}

}  // namespace screen
