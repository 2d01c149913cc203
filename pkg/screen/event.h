// Screen events: what the host's raw input says to the screen, with the fields that
// matter there.
#pragma once

#include <optional>
#include <string>

#include "api/runtime/raw_input.h"

namespace screen {

enum EventType : uint8_t {
  EventKeyDown = 1,
  EventKeyUp,
  EventTextInput,
  EventMouseMotion,
  EventMouseButtonDown,
  EventMouseButtonUp,
  EventMouseWheel,
  EventWindowFocusLost,
  EventWindowFocusGained,
  EventTouch,
  EventTextEditing,
};

struct Event {
  EventType Type{};
  uint64_t Timestamp = 0;  // in nanoseconds
  uint32_t Key = 0;        // SDL3's codes and modifiers
  uint32_t ShiftKey = 0;   // what the key gives with Shift; or 0
  uint16_t Mod = 0;
  bool Down = false, Repeat = false;
  float X = 0, Y = 0;  // in window pixels
  uint8_t Button = 0;  // 1 left, 2 middle, 3 right
  float WheelY = 0;
  int32_t IWheelY = 0;  // whole steps; above 0 away from the person
  std::string Text = {};
  int64_t Start = 0, Length = 0;  // of the selection in text that is being composed, in runes
  runtime::TouchPhase Phase = runtime::TouchNone;
  uint32_t Slot = 0;       // the finger
  bool FromTouch = false;  // the host made this pointer event of a touch
};

std::optional<Event> FromRaw(const runtime::RawInput& record);  // none for other kinds

bool kbdtrace();  // $PELLAGO_DEBUG_KBD is set: what becomes of keys is printed to standard error

// Prints a key or text event, with kbdtrace().
void traceevent(const Event& event);

}  // namespace screen
