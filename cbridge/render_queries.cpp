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

// The geometry kinds keep their places in fields that are named for a sprite; game_api.h
// has the table.
GameRenderCommandV2 command(const RenderCommand& c) {
  GameRenderCommandV2 out{};
  out.struct_size = sizeof out;
  out.kind = c.Kind;
  out.layer = c.Layer;
  out.texture_id = c.TextureID;
  out.r = c.R;
  out.g = c.G;
  out.b = c.B;
  out.opacity = c.A;
  switch (c.Kind) {
    case runtime::RenderTriangles:
    case runtime::RenderDepthTriangles:
      out.texture_id = c.First;
      out.flags = c.Count;
      break;
    case runtime::RenderDepthMesh:
      out.flags = c.Count;
      out.source_x = float(c.First);
      break;
    case runtime::RenderDepthMeshIndexed:
    case runtime::RenderDepthBodyMesh:
      out.flags = c.IndexCount;
      out.source_x = float(c.First);
      out.source_y = float(c.FirstIndex);
      out.source_width = float(c.Count);
      if (c.Kind == runtime::RenderDepthMeshIndexed) break;
      out.source_height = float(c.Body);
      out.x = float(c.View);
      out.y = float(c.Cull);
      break;
    case runtime::RenderDepthSkinnedMesh:
      out.flags = c.IndexCount;
      out.source_x = float(c.Mesh);
      out.source_y = float(c.FirstIndex);
      out.source_width = float(c.FirstJoint);
      out.source_height = float(c.JointCount);
      out.x = float(c.Body);
      out.y = float(c.View);
      out.pivot_x = float(c.Cull);
      break;
    default:
      out.source_x = c.SourceX;
      out.source_y = c.SourceY;
      out.source_width = c.SourceW;
      out.source_height = c.SourceH;
      out.x = c.X;
      out.y = c.Y;
      out.width = c.W;
      out.height = c.H;
      out.rotation = c.Rotation;
      out.pivot_x = c.PivotX;
      out.pivot_y = c.PivotY;
      out.offset_x = c.OffsetX;
      out.offset_y = c.OffsetY;
  }
  return out;
}

// choose: the part of the frame that the host can draw.
template <class Record, class Choose>
GameStatus render(uint64_t game, Record* out, uint32_t capacity, uint32_t* required,
                  Choose&& choose, Record (*convert)(const RenderCommand&)) {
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

GameStatus game_render_commands(uint64_t game, GameRenderCommandV1* out, uint32_t capacity,
                                uint32_t* required) {
  auto rectangles = [](std::span<const RenderCommand> frame) {
    std::vector<RenderCommand> only;
    for (const RenderCommand& c : frame)
      if (c.Kind == runtime::RenderRect) only.push_back(c);
    return only;
  };
  return render(game, out, capacity, required, rectangles, rectangle);
}

GameStatus game_render_commands_v2(uint64_t game, GameRenderCommandV2* out, uint32_t capacity,
                                   uint32_t* required) {
  return render(game, out, capacity, required, std::identity(), command);
}
