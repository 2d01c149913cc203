/*
 * Reports SDL's latest error in this thread, so call it right after the failure.
 */
#include "native/sdl_failure.h"

#include <SDL3/SDL.h>
#include <fmt/format.h>

namespace game_runtime {

bool SdlFailed(const char* what) {
  fmt::print(stderr, "{} failed: {}\n", what, SDL_GetError());
  return false;
}

}  // namespace game_runtime
