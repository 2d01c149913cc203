// Sizes of the window, and where pictures go in it.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>

#include "api/include/game_api.h"

namespace game_runtime {

// Coordinates in which the core places its coarse input and its render commands.
struct VirtualSize {
  uint32_t w = 640, h = 322;
  bool operator==(const VirtualSize&) const = default;
};

// Window pixels a window unit, and the size of text that the user wants; 1 when unknown,
// also without a window.
float PixelDensity(SDL_Window* window);
float DisplayScale(SDL_Window* window);

// Fills in width and height in pixels, pixel_density and display_scale.
void WindowMetrics(SDL_Window* window, GameRawInputV1& record);

// The largest rectangle of the content's shape in the middle of the area; all zero when a
// side is not above 0.
SDL_FRect FitRect(float contentw, float contenth, float areaw, float areah);

// The same for a framebuffer of width x height pixels that wants to look like dest, or like
// itself when dest has a side not above 0. With `integer` each of its pixels covers a whole
// number of the area's, unless it must shrink.
SDL_FRect FitRect(float areaw, float areah, float width, float height, float destw, float desth,
                  bool integer);

// The viewport for a window: 640 wide or 322 high, and up to 2560 the other way.
VirtualSize FitSize(int w, int h);

}  // namespace game_runtime
