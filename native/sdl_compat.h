// What SDL 3.4 has and the SDL of today's distributions has not, in one place.
#pragma once

#include <SDL3/SDL.h>

#include <cmath>
#include <cstdint>
#include <optional>
#include <span>

#include "api/include/game_api.h"
#include "base/numbers.h"

namespace game_runtime {

struct Pinch {
  uint32_t flags;  // GAME_RAW_FLAG_DOWN: begins, _TOUCH_MOTION: goes on, 0: ends
  float scale;
  SDL_WindowID window;  // 0: of no window
};

// SDL 3.2 leaves the viewport where it was when the presentation or the window changes.
inline void FollowPresentation(SDL_Renderer* renderer) { SDL_SetRenderViewport(renderer, nullptr); }

#if SDL_VERSION_ATLEAST(3, 4, 0)

inline SDL_Point WholeWheelSteps(const SDL_MouseWheelEvent& wheel) {
  return {wheel.integer_x, wheel.integer_y};
}
inline void SetWholeWheelSteps(SDL_MouseWheelEvent& wheel, int x, int y) {
  wheel.integer_x = x;
  wheel.integer_y = y;
}

inline std::optional<Pinch> PinchOf(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_PINCH_BEGIN:
      return Pinch{GAME_RAW_FLAG_DOWN, 1, event.pinch.windowID};
    case SDL_EVENT_PINCH_UPDATE:
      return Pinch{GAME_RAW_FLAG_TOUCH_MOTION, event.pinch.scale, event.pinch.windowID};
    case SDL_EVENT_PINCH_END:
      return Pinch{0, 1, event.pinch.windowID};
    default:
      return {};
  }
}
inline bool SetPinch(SDL_Event& event, const Pinch& pinch) {
  event.type = pinch.flags & GAME_RAW_FLAG_DOWN           ? SDL_EVENT_PINCH_BEGIN
               : pinch.flags & GAME_RAW_FLAG_TOUCH_MOTION ? SDL_EVENT_PINCH_UPDATE
                                                          : SDL_EVENT_PINCH_END;
  event.pinch.scale = event.type == SDL_EVENT_PINCH_UPDATE ? pinch.scale : 0;
  return true;
}

inline SDL_Surface* LoadPNG(std::span<const uint8_t> png) {
  return SDL_LoadPNG_IO(SDL_IOFromConstMem(png.data(), png.size()), true);
}

#else

// Fine wheels send parts of a step: what is short of a whole one waits for the next event.
// Turning back begins anew.
inline SDL_Point WholeWheelSteps(const SDL_MouseWheelEvent& wheel) {
  static float restx, resty;
  auto whole = [](float& rest, float turned) {
    if (turned * rest < 0) rest = 0;
    float steps = std::trunc(rest += turned);
    rest -= steps;
    return base::saturate<int>(steps);
  };
  return {whole(restx, wheel.x), whole(resty, wheel.y)};
}
inline void SetWholeWheelSteps(SDL_MouseWheelEvent&, int, int) {}

// Pinches are not reported.
inline std::optional<Pinch> PinchOf(const SDL_Event&) { return {}; }
inline bool SetPinch(SDL_Event&, const Pinch&) { return false; }

SDL_Surface* LoadPNG(std::span<const uint8_t> png);

#endif

}  // namespace game_runtime
