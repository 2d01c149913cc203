// SDL's events as raw input for the core. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <array>
#include <cstdint>

#include "api/include/game_api.h"
#include "native/input/raw_batch.h"

namespace game_runtime {

// Each adds a record when the event is one of its kind and of this window; then it is true.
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

}  // namespace game_runtime
