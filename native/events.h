// SDL's events as records for the core, and back again.
//
// One event may become two things: raw input, which has all that happened in window pixels,
// and coarse input, which knows a main action, a second one and a pointer in the viewport.
// Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "api/include/game_api.h"
#include "native/raw_batch.h"

namespace game_runtime {

// ---- raw input: each adds a record when the event is one of its kind and of this window ----

bool TranslateRawEvent(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch);
// Marks the record just made when SDL made the mouse event from a touch.
void MarkTouchMouse(const SDL_Event& event, RawInputBatch& batch);

// Fingers on a touch screen, numbered from 1 in the order they come down.
class TouchTracker {
 public:
  uint32_t Down(uint64_t touch, uint64_t finger);        // 0: already down, or one too many
  uint32_t Slot(uint64_t touch, uint64_t finger) const;  // 0: not down
  void Up(uint32_t slot);
  uint32_t State() const;  // bit n - 1: finger n is down

 private:
  struct Finger {
    uint64_t touch = 0, finger = 0;
    bool active = false;
  };
  std::array<Finger, GAME_TOUCH_MAX_FINGERS> fingers_;
};

bool TranslateTouchEvent(const SDL_Event& event, SDL_Window* window, TouchTracker& tracker,
                         RawInputBatch& batch);
bool TranslateTextEditing(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch);
bool TranslatePinch(const SDL_Event& event, SDL_Window* window, RawInputBatch& batch);

// ---- coarse input: each gives the record to append, if any ----

struct DesktopInputState {
  bool space = false, right = false, button = false, finger = false;  // held down
  uint64_t first_finger = 0;
  bool primary = false;  // as last reported
  std::vector<uint64_t> extra_fingers;
  bool pause_enabled = false;
};

using Input = std::optional<GameInputV1>;

// The pointer comes before the mouse button and the finger, which change the state.
// x and y are viewport coordinates. Each record takes the next sequence number.
Input TranslateKeyboardEvent(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state);
Input TranslatePointerEvent(const SDL_Event& event, float x, float y, uint64_t& sequence,
                            const DesktopInputState& state);
Input TranslatePointerMotion(const SDL_Event& event, float x, float y, uint64_t& sequence,
                             const DesktopInputState& state);
Input TranslateMouseButtonEvent(const SDL_Event& event, uint64_t& sequence,
                                DesktopInputState& state);
Input TranslateFingerEvent(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state);
Input TranslateSecondFinger(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state);
Input TranslateGamepadStart(const SDL_Event& event, uint64_t& sequence, bool pause_enabled);

// Lets go of all that is held.
Input CancelDesktopInput(uint64_t& sequence, DesktopInputState& state);
Input CancelSecondFinger(uint64_t& sequence, DesktopInputState& state);

// Moves in a row become one, with the newest place and the oldest sequence number.
void AppendPointerMotion(std::vector<GameInputV1>& list, const GameInputV1& motion);

// ---- back again ----

// The event that would have made this record; none for a record that no event makes. The
// text is not copied and must outlive the event.
std::optional<SDL_Event> MakeSdlEvent(const GameRawInputV1& record, const char* text,
                                      SDL_Window* window);

}  // namespace game_runtime
