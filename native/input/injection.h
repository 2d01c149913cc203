// Raw input as SDL's events, for tests that play a user.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <optional>

#include "api/include/game_api.h"

namespace game_runtime {

inline constexpr uint64_t kInjectedTouchID = 0x67726A74;  // a touch screen that only tests have

// The event that would have made this record; none for a record that no event makes. The
// text is not copied and must outlive the event.
std::optional<SDL_Event> MakeSdlEvent(const GameRawInputV1& record, const char* text,
                                      SDL_Window* window);

}  // namespace game_runtime
