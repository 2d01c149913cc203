// What the core draws besides its framebuffers.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>

namespace game_runtime {

// Lets the core render a frame, and draws it in the viewport's coordinates. `command_count`
// gets the number of commands in it.
bool DrawCommands(SDL_Renderer* renderer, uint64_t game, uint32_t* command_count);

}  // namespace game_runtime
