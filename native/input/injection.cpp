// Input that a test injects becomes an event of SDL. Translating that event (events.h) gives
// the record it came from, so a test goes through the code that a hand would.

#include "native/input/injection.h"

#include <cmath>

#include "native/geometry.h"
#include "native/sdl_compat.h"

namespace game_runtime {
namespace {

// The part of the window's side that translates back to at least these pixels.
float InjectedFingerCoordinate(float pixels, float side) {
  float part = pixels / side;
  // Rounding in the division may leave side * part just under the pixels, which would be the pixel
  // before when rounded down. Up to four steps to the next larger float make up for it; 400 of 800
  // is exactly 0.5 and needs none. The side must be above zero, as MakeTouchEvent checks.
  for (int i = 0; i < 4 && pixels > side * part; ++i) part = std::nextafter(part, 2.f);
  return part;
}

void MakeMouseEvent(const GameRawInputV1& record, SDL_Window* window, SDL_Event& event) {
  bool down = record.flags & GAME_RAW_FLAG_DOWN;
  // Records count in pixels, SDL's mouse events in window coordinates: with a density of 2, an x
  // of 300 becomes 150.
  float x = record.x / PixelDensity(window), y = record.y / PixelDensity(window);
  // A move or click marked this way is passed over by the translators, just like one that SDL
  // makes from a touch.
  SDL_MouseID mouse = record.flags & GAME_RAW_FLAG_TOUCH_MOUSE ? SDL_TOUCH_MOUSEID : 0;
  if (record.kind == GAME_RAW_MOUSE_MOTION) {
    event.type = SDL_EVENT_MOUSE_MOTION;
    event.motion.which = mouse;
    event.motion.state = record.button_state;
    event.motion.x = x;
    event.motion.y = y;
  } else if (record.kind == GAME_RAW_MOUSE_BUTTON) {
    event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
    event.button.which = mouse;
    event.button.button = uint8_t(record.button);
    event.button.down = down;
    event.button.clicks = 1;
    event.button.x = x;
    event.button.y = y;
  } else {
    // MakeSdlEvent calls this for three kinds only, so what is left is the wheel.
    event.type = SDL_EVENT_MOUSE_WHEEL;
    event.wheel.which = mouse;
    event.wheel.x = record.wheel_x;
    event.wheel.y = record.wheel_y;
    event.wheel.mouse_x = x;
    event.wheel.mouse_y = y;
    SetWholeWheelSteps(event.wheel, record.wheel_integer_x, record.wheel_integer_y);
  }
}

bool MakeTouchEvent(const GameRawInputV1& record, SDL_Window* window, SDL_Event& event) {
  int width = 0, height = 0;
  // Both sides start at zero, so a failed call ends in false as an empty window does.
  SDL_GetWindowSizeInPixels(window, &width, &height);
  if (width <= 0 || height <= 0) return false;
  // The order decides when several flags are set: down wins over motion, motion over cancelled.
  // With none of them the finger is lifted.
  event.type = record.flags & GAME_RAW_FLAG_DOWN           ? SDL_EVENT_FINGER_DOWN
               : record.flags & GAME_RAW_FLAG_TOUCH_MOTION ? SDL_EVENT_FINGER_MOTION
               : record.flags & GAME_RAW_FLAG_CANCELLED    ? SDL_EVENT_FINGER_CANCELED
                                                           : SDL_EVENT_FINGER_UP;
  event.tfinger.touchID = kInjectedTouchID;
  event.tfinger.fingerID = record.button;
  event.tfinger.x = InjectedFingerCoordinate(record.x, float(width));
  event.tfinger.y = InjectedFingerCoordinate(record.y, float(height));
  bool touches = event.type == SDL_EVENT_FINGER_DOWN || event.type == SDL_EVENT_FINGER_MOTION;
  event.tfinger.pressure = touches ? 1 : 0;
  // A finger event has its window ID at another place than key or mouse events, so the one from
  // MakeSdlEvent does not serve here.
  event.tfinger.windowID = SDL_GetWindowID(window);
  return true;
}

}  // namespace

std::optional<SDL_Event> MakeSdlEvent(const GameRawInputV1& record, const char* text,
                                      SDL_Window* window) {
  // Zeroed, so that the fields a branch leaves alone hold zero.
  SDL_Event event{};
  // The time is that of the injection, not of the record.
  event.common.timestamp = SDL_GetTicksNS();
  event.window.windowID = SDL_GetWindowID(window);  // the same place in all that follow
  bool down = record.flags & GAME_RAW_FLAG_DOWN;
  switch (record.kind) {
    case GAME_RAW_KEY:
      event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
      event.key.key = record.keycode;
      event.key.scancode = SDL_Scancode(record.scancode);
      event.key.mod = SDL_Keymod(record.modifiers);
      event.key.down = down;
      event.key.repeat = record.flags & GAME_RAW_FLAG_REPEAT;
      return event;
    case GAME_RAW_TEXT:
      if (!text) return {};
      event.type = SDL_EVENT_TEXT_INPUT;
      event.text.text = text;
      return event;
    case GAME_RAW_TEXT_EDITING:
      event.type = SDL_EVENT_TEXT_EDITING;
      // Unlike typed text, an edit without text is still an event; the literal lives as long as
      // the program, so the pointer stays valid.
      event.edit.text = text ? text : "";
      event.edit.start = int32_t(record.button);
      event.edit.length = int32_t(record.width);
      return event;
    case GAME_RAW_MOUSE_MOTION:
    case GAME_RAW_MOUSE_BUTTON:
    case GAME_RAW_MOUSE_WHEEL:
      MakeMouseEvent(record, window, event);
      return event;
    case GAME_RAW_FOCUS:
      event.type = down ? SDL_EVENT_WINDOW_FOCUS_GAINED : SDL_EVENT_WINDOW_FOCUS_LOST;
      return event;
    case GAME_RAW_CLOSE_REQUESTED:
      event.type = SDL_EVENT_WINDOW_CLOSE_REQUESTED;
      return event;
    case GAME_RAW_SYSTEM_THEME:
      event.type = SDL_EVENT_SYSTEM_THEME_CHANGED;
      // The theme belongs to no window, so the ID set for the others is taken back.
      event.window.windowID = 0;
      return event;
    case GAME_RAW_TOUCH:
      return MakeTouchEvent(record, window, event) ? std::optional(event) : std::nullopt;
    case GAME_RAW_PINCH:
      event.window.windowID = 0;
      return SetPinch(event, {record.flags, record.wheel_y, 0}) ? std::optional(event)
                                                                : std::nullopt;
    default:
      return {};
  }
}

}  // namespace game_runtime
