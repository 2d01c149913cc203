// Who gets which input: keys and text the keyboard's translation, the pointer the
// mouse's, in pixels of the kernel's screen.
//
// All of it runs under inmu, on the host's thread or a timer's. What comes out are calls
// of the kernel's input, which only wait in the queue here.

#include "pkg/screen/kscreen.h"

namespace screen {

void screen::handle(const runtime::RawInput& record) {
  const Time now = std::chrono::steady_clock::now();
  std::lock_guard lock(inmu);
  if (record.Kind == runtime::RawRemote) return tv.input(record.Remote(), now);
  std::optional<Event> made = FromRaw(record);
  if (!made) return;
  Event& e = *made;
  tracetouch("host", e, d.host.Has(runtime::CapabilityTouchInput));
  // Such a host sends the touches themselves too.
  if (e.FromTouch && d.host.Has(runtime::CapabilityTouchInput)) return;

  switch (e.Type) {
    case EventKeyDown:
    case EventKeyUp:
      traceevent(e);
      if (!keys.take(e)) in.key(e);
      break;
    case EventTextInput:
      traceevent(e);
      if (!keys.take(e)) in.text(e);
      break;
    case EventTextEditing:
      traceevent(e);
      in.editing(e);
      break;
    case EventMouseMotion:
    case EventMouseButtonDown:
    case EventMouseButtonUp:
      toscreen(e);
      if (padmode()) {
        pointer.begin();
        pointer.move(e);
      }
      in.mouse(e, 1 / fbscale());
      break;
    case EventMouseWheel:
      toscreen(e);
      in.wheel(e, 1 / fbscale());
      break;
    case EventTouch:
      touchinput(e, now);
      break;
    case EventWindowFocusLost:
      in.focuslost();
      break;
    case EventWindowFocusGained:
      break;
  }
}

void screen::toscreen(Event& e) {
  if (external.ID) return pointer.mouse(e);
  const struct viewport& v = viewport();
  const Vec p = v.toplan9(e.X, e.Y);
  e.X = float(p.x * v.f);
  e.Y = float(p.y * v.f);
}

}  // namespace screen
