// What it means to close the window: the end, or a question to the core.
#pragma once

#include <SDL3/SDL.h>

namespace game_runtime {

enum class CloseAction { kNothing, kAskCore, kQuit };
CloseAction CloseActionFor(const SDL_Event& event, bool bridge_decides_close);

// When the core decides, SDL must not end the program with its last window.
void ConfigureCloseHandling(bool bridge_decides_close);

// Asks to close the window as its button does, with all that follows from it.
bool PushCloseRequest(SDL_Window* window);

}  // namespace game_runtime
