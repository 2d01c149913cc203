// The picture that stands for the window in the desktop's lists.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <span>

#include "native/sdl_ptr.h"

namespace game_runtime {

// A PNG, made smaller when a side has more than 256 pixels; none when it cannot be read.
Surface LoadWindowIcon(std::span<const uint8_t> png);
bool SetWindowIcon(SDL_Window* window, std::span<const uint8_t> png);

}  // namespace game_runtime
