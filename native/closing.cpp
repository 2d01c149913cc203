// SDL makes a quit event of its own when the last window is closed. A core that decides for
// itself whether to close must be spared that event, and a close request that automation
// sends must bring it about where a hand would have.

#include "native/closing.h"

#include "native/sdl_ptr.h"

namespace game_runtime {
namespace {

// Whether SDL ends the program when this window is closed.
bool QuitFollowsClose(SDL_Window* window) {
  if (!window || SDL_GetWindowParent(window)) return false;
  Allocated<SDL_Window*> windows(SDL_GetWindows(nullptr));
  int top = 0;
  for (SDL_Window** w = windows.get(); w && *w; ++w) top += !SDL_GetWindowParent(*w);
  return top <= 1 && SDL_GetHintBoolean(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, true);
}

}  // namespace

CloseAction CloseActionFor(const SDL_Event& event, bool bridge_decides_close) {
  switch (event.type) {
    case SDL_EVENT_QUIT:
      return CloseAction::kQuit;
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      return bridge_decides_close ? CloseAction::kAskCore : CloseAction::kQuit;
    default:
      return CloseAction::kNothing;
  }
}

void ConfigureCloseHandling(bool bridge_decides_close) {
  if (bridge_decides_close)
    SDL_SetHintWithPriority(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0", SDL_HINT_OVERRIDE);
}

bool PushCloseRequest(SDL_Window* window) {
  SDL_Event event{};
  event.window.type = SDL_EVENT_WINDOW_CLOSE_REQUESTED;
  event.window.timestamp = SDL_GetTicksNS();
  event.window.windowID = SDL_GetWindowID(window);
  if (!SDL_PushEvent(&event)) return false;
  if (!QuitFollowsClose(window)) return true;
  SDL_Event quit{};
  quit.quit = {.type = SDL_EVENT_QUIT, .timestamp = event.window.timestamp};
  return SDL_PushEvent(&quit);
}

}  // namespace game_runtime
