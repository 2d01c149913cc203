// The image of the depth-tested geometry on its way into the frame.
//
// Begin() starts a frame. What raster() then collects, Flush() lays over all that was drawn
// before: once ahead of each flat thing on top of it, and at the end.
#pragma once

#include <SDL3/SDL.h>

#include "native/render/depth_raster.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

class DepthPass {
 public:
  explicit DepthPass(SDL_Renderer* renderer) : renderer_(renderer) {}

  void Begin();
  bool Flush();                          // false when the frame cannot be drawn; it says why
  void Recreate() { texture_.reset(); }  // the texture is gone

  DepthRaster& raster() { return raster_; }
  float Scale() const { return scale_; }  // pixels of the image in a unit of the viewport

 private:
  SDL_Renderer* renderer_;
  DepthRaster raster_;
  Texture texture_;               // of the image's size
  float width_ = 0, height_ = 0;  // of the viewport
  float scale_ = 1;
};

}  // namespace game_runtime
