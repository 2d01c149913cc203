// The image has the resolution of the window's pixels, though the core thinks in units of
// its viewport; only when the window is smaller than the viewport it has a pixel a unit.
// It seldom fills its last column and row, so just the part that belongs to the viewport is
// drawn: pixels then fall on pixels, and nothing is blurred.

#include "native/render/depth_pass.h"

#include <algorithm>
#include <cmath>

#include "native/sdl_failure.h"

namespace game_runtime {

void DepthPass::Begin() {
  int output_width = 0, output_height = 0, width = 0, height = 0;
  SDL_GetCurrentRenderOutputSize(renderer_, &output_width, &output_height);
  SDL_RendererLogicalPresentation mode;
  if (!SDL_GetRenderLogicalPresentation(renderer_, &width, &height, &mode) || width <= 0 ||
      height <= 0) {
    width = output_width;
    height = output_height;
  }
  width_ = float(std::max(1, width));
  height_ = float(std::max(1, height));
  scale_ = std::max(1.f, std::min(float(output_width) / width_, float(output_height) / height_));

  int image_width = int(std::ceil(width_ * scale_)),
      image_height = int(std::ceil(height_ * scale_));
  if (image_width != raster_.Width() || image_height != raster_.Height()) texture_.reset();
  raster_.Begin(image_width, image_height);
}

bool DepthPass::Flush() {
  if (!raster_.Dirty()) return true;
  if (!texture_) {
    texture_.reset(SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_ABGR8888,
                                     SDL_TEXTUREACCESS_STREAMING, raster_.Width(),
                                     raster_.Height()));
    if (!texture_) return SdlFailed("SDL_CreateTexture (depth pass)");
    SDL_SetTextureBlendMode(texture_.get(), SDL_BLENDMODE_BLEND_PREMULTIPLIED);
    SDL_SetTextureScaleMode(texture_.get(), SDL_SCALEMODE_LINEAR);
  }

  if (SDL_UpdateTexture(texture_.get(), nullptr, raster_.Pixels(), raster_.Width() * 4)) {
    SDL_FRect part{0, 0, width_ * scale_, height_ * scale_}, viewport{0, 0, width_, height_};
    if (!SDL_RenderTexture(renderer_, texture_.get(), &part, &viewport))
      return SdlFailed("SDL_RenderTexture (depth pass)");
  } else {
    SdlFailed("SDL_UpdateTexture (depth pass)");  // the frame goes on without it
    texture_.reset();
  }
  raster_.ClearImage();
  return true;
}

}  // namespace game_runtime
