// The core describes a frame as a list of commands, which are drawn by layer, and in their
// own order within one. Whatever the list holds is checked before it is drawn: a number that
// is not finite would go wherever the renderer likes.

#include "native/render_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "api/include/game_api.h"
#include "native/abi_check.h"

namespace game_runtime {
namespace {

bool Unit(float v) { return v >= 0 && v <= 1; }

bool Valid(const GameRenderCommandV2& c) {
  for (float v : {c.x, c.y, c.width, c.height})
    if (!std::isfinite(v)) return false;
  return c.struct_size == sizeof c && c.kind == GAME_RENDER_RECT && !c.flags && c.width >= 0 &&
         c.height >= 0 && Unit(c.r) && Unit(c.g) && Unit(c.b) && Unit(c.opacity);
}

bool RenderRect(SDL_Renderer* renderer, const GameRenderCommandV2& c) {
  auto byte = [](float v) { return uint8_t(std::lround(v * 255)); };
  SDL_FRect rect{c.x, c.y, c.width, c.height};
  if (SDL_SetRenderDrawColor(renderer, byte(c.r), byte(c.g), byte(c.b), byte(c.opacity)) &&
      SDL_RenderFillRect(renderer, &rect))
    return true;
  fmt::print(stderr, "SDL_RenderFillRect failed: {}\n", SDL_GetError());
  return false;
}

}  // namespace

bool DrawCommands(SDL_Renderer* renderer, uint64_t game, uint32_t* command_count) {
  uint32_t count = 0;
  GameStatus status = game_render_commands_v2(game, nullptr, 0, &count);
  std::vector<GameRenderCommandV2> commands(count);
  // The core renders anew for each call, and may come to another number.
  if (status == GAME_STATUS_BUFFER_TOO_SMALL)
    status = game_render_commands_v2(game, commands.data(), count, &count);
  if (!CheckStatus(game, status, "game_render_commands")) return false;
  commands.resize(count);
  *command_count = count;

  std::ranges::stable_sort(commands, {}, &GameRenderCommandV2::layer);
  for (const GameRenderCommandV2& command : commands) {
    if (!Valid(command)) {
      fmt::print(stderr, "Tavric bridge returned an invalid or unsupported render command\n");
      return false;
    }
    if (!RenderRect(renderer, command)) return false;
  }
  return true;
}

}  // namespace game_runtime
