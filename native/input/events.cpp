// A record has everything that SDL knows of an event, in the window's pixels: SDL counts in
// window units, of which a dense display has fewer than pixels.
//
// Text that is not UTF-8 would make the core refuse the whole batch, so it is mended here.

#include "native/input/events.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/text.h"
#include "native/geometry.h"
#include "native/input/injection.h"
#include "native/sdl_compat.h"

namespace game_runtime {
namespace {

bool Ours(const SDL_Event& event, SDL_Window* window) {
  return SDL_GetWindowFromEvent(&event) == window;
}

// Touches come from a screen, which need not know our window.
bool OursOrNobodys(SDL_WindowID id, SDL_Window* window) {
  return id == 0 || id == SDL_GetWindowID(window);
}

// A button that went down in our window may come up when no window has the mouse any more.
bool ComesUpNowhere(const SDL_Event& event) {
  return event.type == SDL_EVENT_MOUSE_BUTTON_UP && !event.button.windowID;
}

uint32_t Flag(bool on, uint32_t flag) { return on ? flag : 0; }

void AttachText(RawInputBatch& batch, GameRawInputV1& record, const char* text) {
  std::string clean = base::cleanutf8(text ? text : "");
  batch.AttachPayload(record, base::bytesof(clean));
}

void TranslateKey(const SDL_KeyboardEvent& key, GameRawInputV1& record) {
  constexpr SDL_Keymod kShifts = SDL_KMOD_SHIFT | SDL_KMOD_CAPS | SDL_KMOD_MODE;
  record.flags = Flag(key.down, GAME_RAW_FLAG_DOWN) | Flag(key.repeat, GAME_RAW_FLAG_REPEAT);
  record.keycode = key.key;
  record.scancode = key.scancode;
  record.modifiers = key.mod;
  record.shifted_keycode = SDL_GetKeyFromScancode(key.scancode, key.mod & kShifts, false);
}

void TranslateWheel(const SDL_MouseWheelEvent& wheel, GameRawInputV1& record) {
  int turn = wheel.direction == SDL_MOUSEWHEEL_FLIPPED ? -1 : 1;
  SDL_Point steps = WholeWheelSteps(wheel);
  record.wheel_x = wheel.x * float(turn);
  record.wheel_y = wheel.y * float(turn);
  record.wheel_integer_x = steps.x * turn;
  record.wheel_integer_y = steps.y * turn;
}

void TranslateMouse(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch) {
  float x, y;
  uint32_t kind, state = SDL_GetMouseState(nullptr, nullptr);
  switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION:
      kind = GAME_RAW_MOUSE_MOTION;
      x = event.motion.x;
      y = event.motion.y;
      state = event.motion.state;
      break;
    case SDL_EVENT_MOUSE_WHEEL:
      kind = GAME_RAW_MOUSE_WHEEL;
      x = event.wheel.mouse_x;
      y = event.wheel.mouse_y;
      break;
    default:
      kind = GAME_RAW_MOUSE_BUTTON;
      x = event.button.x;
      y = event.button.y;
  }
  GameRawInputV1& record = batch.Add(kind, event.common.timestamp);
  record.x = x * PixelDensity(window);
  record.y = y * PixelDensity(window);
  record.button_state = state;
  record.modifiers = SDL_GetModState();
  if (kind == GAME_RAW_MOUSE_WHEEL) TranslateWheel(event.wheel, record);
  if (kind == GAME_RAW_MOUSE_BUTTON) {
    record.flags = Flag(event.button.down, GAME_RAW_FLAG_DOWN);
    record.button = event.button.button;
  }
}

bool TranslateUnbounded(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch) {
  if (!Ours(event, window) && !ComesUpNowhere(event)) return false;
  auto add = [&](uint32_t kind) -> GameRawInputV1& {
    return batch.Add(kind, event.common.timestamp);
  };
  switch (event.type) {
    case SDL_EVENT_WINDOW_RESIZED:
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      WindowMetrics(window, add(GAME_RAW_WINDOW_RESIZED));
      return true;
    case SDL_EVENT_WINDOW_DISPLAY_SCALE_CHANGED:
      WindowMetrics(window, add(GAME_RAW_DISPLAY_SCALE));
      return true;
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      add(GAME_RAW_FOCUS).flags =
          Flag(event.type == SDL_EVENT_WINDOW_FOCUS_GAINED, GAME_RAW_FLAG_DOWN);
      return true;
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      add(GAME_RAW_CLOSE_REQUESTED);
      return true;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      TranslateKey(event.key, add(GAME_RAW_KEY));
      return true;
    case SDL_EVENT_TEXT_INPUT: {
      if (!event.text.text || !*event.text.text) return false;
      GameRawInputV1& record = add(GAME_RAW_TEXT);
      record.modifiers = SDL_GetModState();
      AttachText(batch, record, event.text.text);
      return true;
    }
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
    case SDL_EVENT_MOUSE_WHEEL:
      TranslateMouse(event, window, batch);
      return true;
    default:
      return false;
  }
}

bool IsTouchscreen(SDL_TouchID touch) {
  return touch == kInjectedTouchID || SDL_GetTouchDeviceType(touch) == SDL_TOUCH_DEVICE_DIRECT;
}

uint64_t TimeOf(const SDL_Event& event) {
  return event.common.timestamp ? event.common.timestamp : SDL_GetTicksNS();
}

}  // namespace

bool TranslateRawEvent(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch) {
  if (!TranslateUnbounded(event, window, batch)) return false;
  batch.Bound();
  return true;
}

void MarkTouchMouse(const SDL_Event& event, RawInputBatch& batch) {
  SDL_MouseID mouse =
      event.type == SDL_EVENT_MOUSE_MOTION  ? event.motion.which
      : event.type == SDL_EVENT_MOUSE_WHEEL ? event.wheel.which
      : event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP
          ? event.button.which
          : 0;
  if (mouse != SDL_TOUCH_MOUSEID || batch.records().empty()) return;
  // Bounding the batch may have dropped the record just made.
  GameRawInputV1& last = batch.records().back();
  if (last.kind >= GAME_RAW_MOUSE_MOTION && last.kind <= GAME_RAW_MOUSE_WHEEL)
    last.flags |= GAME_RAW_FLAG_TOUCH_MOUSE;
}

uint32_t TouchTracker::Slot(uint64_t touch, uint64_t finger) const {
  auto found = std::ranges::find_if(fingers_, [&](const Finger& f) {
    return f.active && f.touch == touch && f.finger == finger;
  });
  return found == fingers_.end() ? 0 : uint32_t(found - fingers_.begin()) + 1;
}

uint32_t TouchTracker::Down(uint64_t touch, uint64_t finger) {
  auto free = std::ranges::find(fingers_, false, &Finger::active);
  if (Slot(touch, finger) || free == fingers_.end()) return 0;
  *free = {touch, finger, true};
  return uint32_t(free - fingers_.begin()) + 1;
}

void TouchTracker::Up(uint32_t slot) {
  if (slot - 1 < fingers_.size()) fingers_[slot - 1] = {};
}

uint32_t TouchTracker::State() const {
  uint32_t state = 0;
  for (size_t i = 0; i < fingers_.size(); ++i) state |= uint32_t(fingers_[i].active) << i;
  return state;
}

bool TranslateTouchEvent(const SDL_Event& event, SDL_Window* window, TouchTracker& tracker,
                         RawInputBatch& batch) {
  if (event.type < SDL_EVENT_FINGER_DOWN || event.type > SDL_EVENT_FINGER_CANCELED) return false;
  const SDL_TouchFingerEvent& finger = event.tfinger;
  if (!window || !OursOrNobodys(finger.windowID, window) || !IsTouchscreen(finger.touchID))
    return false;

  bool down = event.type == SDL_EVENT_FINGER_DOWN, moves = event.type == SDL_EVENT_FINGER_MOTION;
  uint32_t slot = down ? tracker.Down(finger.touchID, finger.fingerID)
                       : tracker.Slot(finger.touchID, finger.fingerID);
  if (!slot) return false;
  if (!down && !moves) tracker.Up(slot);

  int width = 0, height = 0;
  SDL_GetWindowSizeInPixels(window, &width, &height);
  GameRawInputV1& record = batch.Add(GAME_RAW_TOUCH, finger.timestamp);
  record.flags = Flag(down, GAME_RAW_FLAG_DOWN) | Flag(moves, GAME_RAW_FLAG_TOUCH_MOTION) |
                 Flag(event.type == SDL_EVENT_FINGER_CANCELED, GAME_RAW_FLAG_CANCELLED);
  record.button = slot;
  record.button_state = tracker.State();
  record.x = finger.x * float(width);
  record.y = finger.y * float(height);
  record.modifiers = SDL_GetModState();
  batch.Bound();
  return true;
}

bool TranslateTextEditing(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch) {
  if (event.type != SDL_EVENT_TEXT_EDITING || !Ours(event, window)) return false;
  GameRawInputV1& record = batch.Add(GAME_RAW_TEXT_EDITING, TimeOf(event));
  record.button = uint32_t(std::max(event.edit.start, 0));
  record.width = uint32_t(std::max(event.edit.length, 0));
  record.modifiers = SDL_GetModState();
  AttachText(batch, record, event.edit.text);
  return true;
}

bool TranslatePinch(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch) {
  constexpr float kMaxScale = 1000000;
  std::optional<Pinch> pinch = PinchOf(event);
  if (!pinch || !OursOrNobodys(pinch->window, window)) return false;
  float x, y;
  SDL_GetMouseState(&x, &y);
  GameRawInputV1& record = batch.Add(GAME_RAW_PINCH, TimeOf(event));
  record.flags = pinch->flags;
  record.wheel_y = pinch->scale > 0 && pinch->scale < kMaxScale ? pinch->scale : 1;
  record.x = x * PixelDensity(window);
  record.y = y * PixelDensity(window);
  record.modifiers = SDL_GetModState();
  return true;
}

}  // namespace game_runtime
