// What to draw: the host asks once a frame.
//
// Every call makes the game render, the counting call too, so the host copies the frame
// after the one it counted. Without a step in between the two are the same.

#include <functional>

#include "cbridge/frame.h"

namespace cbridge {
namespace {

using runtime::RenderCommand;

GameRenderCommandV1 rectangle(const RenderCommand& c) {
  return {sizeof(GameRenderCommandV1), c.Kind, c.Layer, 0, c.X, c.Y, c.W, c.H, c.R, c.G, c.B, c.A};
}

GameRenderCommandV2 command(const RenderCommand& c) {
  return {.struct_size = sizeof(GameRenderCommandV2),
          .kind = c.Kind,
          .layer = c.Layer,
          .texture_id = c.TextureID,
          .flags = 0,
          .source_x = c.SourceX,
          .source_y = c.SourceY,
          .source_width = c.SourceW,
          .source_height = c.SourceH,
          .x = c.X,
          .y = c.Y,
          .width = c.W,
          .height = c.H,
          .r = c.R,
          .g = c.G,
          .b = c.B,
          .opacity = c.A,
          .rotation = c.Rotation,
          .pivot_x = c.PivotX,
          .pivot_y = c.PivotY,
          .offset_x = c.OffsetX,
          .offset_y = c.OffsetY};
}

// choose: the part of the frame that the host can draw.
template <class Record, class Choose>
GameStatus render(uint64_t game, Record* out, uint32_t capacity, uint32_t* required, Choose&& choose,
                  Record (*convert)(const RenderCommand&)) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) {
    auto frame = entry.instance->Render();
    if (!frame) return outcome(frame.err());
    return give(choose(*frame), out, capacity, required, "render command buffer too small",
                "null render buffer with nonzero command count", convert);
  });
}

}  // namespace
}  // namespace cbridge

using namespace cbridge;

GameStatus game_render_commands(uint64_t game, GameRenderCommandV1* out, uint32_t capacity, uint32_t* required) {
  auto rectangles = [](std::span<const RenderCommand> frame) {
    std::vector<RenderCommand> only;
    for (const RenderCommand& c : frame)
      if (c.Kind == runtime::RenderRect) only.push_back(c);
    return only;
  };
  return render(game, out, capacity, required, rectangles, rectangle);
}

GameStatus game_render_commands_v2(uint64_t game, GameRenderCommandV2* out, uint32_t capacity, uint32_t* required) {
  return render(game, out, capacity, required, std::identity(), command);
}
