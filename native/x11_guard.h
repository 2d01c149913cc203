// SDL trusts the other programs at an X11 server, and would fall with them.
#pragma once

#include <SDL3/SDL.h>

namespace game_runtime {

// To be called when the window has its renderer, for which SDL may make it anew; elsewhere than on
// X11 nothing happens.
void GuardAgainstOtherPrograms(SDL_Window* window);

}  // namespace game_runtime
