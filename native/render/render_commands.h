// What the core draws besides its framebuffers: rectangles, pictures and meshes.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <span>
#include <vector>

#include "native/render/depth_pass.h"
#include "native/render/depth_raster.h"
#include "native/render/frame_tables.h"
#include "native/render/texture_store.h"

namespace game_runtime {

// Fills the destination with copies of the source, which keep its proportions and are as
// large as fit in. The offset moves them to the left and up. False when SDL cannot, or the
// destination has no size.
bool RenderTiledTexture(SDL_Renderer* renderer, SDL_Texture* texture, const SDL_FRect& source,
                        const SDL_FRect& destination, float offset_x, float offset_y);

// Main thread only. The store must outlive it.
class CommandRenderer {
 public:
  // `core` are the core's capabilities.
  CommandRenderer(SDL_Renderer* renderer, uint64_t game, uint64_t core, TextureStore& textures)
      : renderer_(renderer), game_(game), core_(core), textures_(textures), depth_(renderer) {}

  // Lets the core render a frame, and draws it in the viewport's coordinates. `command_count`
  // gets the number of commands in it. False when there is something wrong with it.
  bool DrawCommands(uint32_t* command_count);

  void Recreate() { depth_.Recreate(); }  // the renderer has lost its textures

 private:
  bool Draw(const GameRenderCommandV2& command);
  bool DrawTriangles(const GameRenderCommandV2& command);
  bool DrawRect(const GameRenderCommandV2& command);
  bool DrawTexture(const GameRenderCommandV2& command);
  bool DrawSprite(SDL_Texture* texture, const SDL_FRect& source, const GameRenderCommandV2& c);
  bool DrawTurned(const GameRenderCommandV2& c, const SDL_FRect& source,
                  std::span<const SDL_FPoint, 4> corners);
  bool DrawDepthTriangles(const GameRenderCommandV2& command);
  bool DrawMesh(const GameRenderCommandV2& command);

  SDL_Renderer* renderer_;
  uint64_t game_, core_;
  TextureStore& textures_;
  DepthPass depth_;
  DepthRaster turned_;
  SkinnedMeshes meshes_;
  FrameTables frame_;  // this and the lists below are kept for their memory
  std::vector<SDL_Vertex> vertices_;
  std::vector<DepthRaster::Corner> corners_;
  std::vector<DepthRaster::MeshCorner> mesh_corners_;
};

}  // namespace game_runtime
