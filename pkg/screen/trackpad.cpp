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
    touch.px = float(pointer.at().x * f);
    touch.py = float(pointer.at().y * f);
  }
  touchevents(touch.Touch(e, now), now);
}

void screen::touchevents(std::vector<Event> events, Time now) {
  const float scale = fbscale();
  for (Event& e : events) {
    tracetouch("gesture", e, true);
    e.Timestamp = timestamp(now);
    if (external.ID || padmode()) {
      pointer.move(e);
      pointer.follow();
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
  return opts.TouchMode == TouchTrackpad && haschrome() && !external.ID;
}

}  // namespace screen
