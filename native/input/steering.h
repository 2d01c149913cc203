// Steering: held keys and the sticks of gamepads as one direction and one boost.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <span>
#include <vector>

#include "api/include/game_api.h"

namespace game_runtime {

struct SteeringState {
  uint32_t held = 0;   // steering keys, a bit each
  float x = 0, y = 0;  // as last reported
  bool boost = false;
  bool pause_enabled = false;
};

// One gamepad in this frame.
struct PadReading {
  float x = 0, y = 0;  // the left stick, outside its dead zone
  float trigger = 0;   // 0 to 1
  bool button = false;
};

struct Steering {
  float x = 0, y = 0;  // a length of at most 1; y grows downwards
  bool boost = false;
};

// Takes the key when it steers; it has then no other meaning.
bool TranslateSteeringKey(const SDL_Event& event, SteeringState& state);

PadReading ReadPad(int16_t x, int16_t y, int16_t trigger, bool button);
Steering CombineSteering(uint32_t held, std::span<const PadReading> pads);

// Appends what has changed since the last report. An axis record right behind another
// replaces it, but for its sequence number.
void ReportSteering(const Steering& now, SteeringState& state, std::vector<GameInputV1>& list,
                    uint64_t& sequence);

}  // namespace game_runtime
