// SDL's events as coarse input: a main action, a second one, a few keys, and a pointer in the
// core's viewport. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <optional>
#include <vector>

#include "api/include/game_api.h"

namespace game_runtime {

struct DesktopInputState {
  bool space = false, right = false, button = false, finger = false;  // held down
  uint64_t first_finger = 0;
  bool primary = false;  // as last reported
  std::vector<uint64_t> extra_fingers;
  bool pause_enabled = false;
};

using Input = std::optional<GameInputV1>;

// Each gives the record to append, if any. The pointer comes before the mouse button and the
// finger, which change the state. x and y are viewport coordinates. Each record takes the next
// sequence number of the run.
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

GameInputV1 WriteAction(uint32_t code, bool down, uint64_t& sequence);

// Appends a record, or puts it in the place of the last one when that is of the same sort:
// then the list has the newest values and the oldest sequence number.
template <class SameSort>
void AppendLatest(std::vector<GameInputV1>& list, GameInputV1 record, SameSort same_sort) {
  if (list.empty() || !same_sort(list.back())) {
    list.push_back(record);
    return;
  }
  record.sequence = list.back().sequence;
  list.back() = record;
}
void AppendPointerMotion(std::vector<GameInputV1>& list, const GameInputV1& motion);

}  // namespace game_runtime
