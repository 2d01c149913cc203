#include "pkg/screen/event.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>

#include "base/text.h"

namespace screen {

std::optional<Event> FromRaw(const runtime::RawInput& r) {
  Event e{.Timestamp = r.TimestampNS,
          .Mod = uint16_t(r.Modifiers),
          .X = r.X,
          .Y = r.Y,
          .FromTouch = (r.Flags & runtime::RawFlagTouchMouse) != 0};
  switch (r.Kind) {
    case runtime::RawKey:
      e.Type = r.Down() ? EventKeyDown : EventKeyUp;
      e.Key = r.Keycode;
      e.ShiftKey = r.ShiftedKeycode;
      e.Down = r.Down();
      e.Repeat = r.Repeat();
      return e;
    case runtime::RawText:
      e.Type = EventTextInput;
      e.Text = r.Payload;
      return e;
    case runtime::RawMouseMotion:
      e.Type = EventMouseMotion;
      return e;
    case runtime::RawMouseButton:
      e.Type = r.Down() ? EventMouseButtonDown : EventMouseButtonUp;
      e.Button = uint8_t(r.Button);
      e.Down = r.Down();
      return e;
    case runtime::RawMouseWheel:
      e.Type = EventMouseWheel;
      e.WheelY = r.WheelY;
      e.IWheelY = r.WheelIntegerY;
      return e;
    case runtime::RawFocus:
      e.Type = r.Down() ? EventWindowFocusGained : EventWindowFocusLost;
      return e;
    case runtime::RawTouch:
      e.Type = EventTouch;
      e.Phase = r.TouchPhase();
      e.Slot = r.Button;
      return e;
    case runtime::RawTextEditing:
      e.Type = EventTextEditing;
      e.Text = r.Payload;
      e.Start = r.Button;
      e.Length = r.Width;
      return e;
    default:
      return {};
  }
}

bool kbdtrace() {
  static const bool on = [] {
    const char* set = std::getenv("PELLAGO_DEBUG_KBD");
    return set && *set;
  }();
  return on;
}

void traceevent(const Event& e) {
  if (!kbdtrace()) return;
  switch (e.Type) {
    case EventKeyDown:
    case EventKeyUp:
      fmt::print(stderr, "kbd: host key {} key={:#x} shiftkey={:#x} mod={:#06x} repeat={}\n",
                 e.Down ? "down" : "up", e.Key, e.ShiftKey, e.Mod, e.Repeat);
      break;
    case EventTextInput:
      fmt::print(stderr, "kbd: host text {} mod={:#06x}\n", base::quote(e.Text), e.Mod);
      break;
    case EventTextEditing:
      fmt::print(stderr, "kbd: host pre-edit {} cursor={} selected={}\n", base::quote(e.Text),
                 e.Start, e.Length);
      break;
    default:
      break;
  }
}

}  // namespace screen
