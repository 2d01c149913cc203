// The renderer scales the core's coordinates to the window. Framebuffers and screenshots are
// not scaled, so for them the scaling is set aside for a moment.

#include "native/render/pixels.h"

#include <cstring>

#include "native/sdl_compat.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

PixelCoordinates::PixelCoordinates(SDL_Renderer* renderer) : renderer_(renderer) {
  SDL_GetRenderLogicalPresentation(renderer, &width_, &height_, &mode_);
  if (mode_ != SDL_LOGICAL_PRESENTATION_DISABLED)
    SDL_SetRenderLogicalPresentation(renderer, 0, 0, SDL_LOGICAL_PRESENTATION_DISABLED);
  FollowPresentation(renderer);
}

PixelCoordinates::~PixelCoordinates() {
  if (mode_ != SDL_LOGICAL_PRESENTATION_DISABLED)
    SDL_SetRenderLogicalPresentation(renderer_, width_, height_, mode_);
  FollowPresentation(renderer_);
}

bool ReadWindowPixels(SDL_Renderer* renderer, const SDL_Rect& rect, std::vector<uint8_t>& pixels) {
  PixelCoordinates in_pixels(renderer);
  Surface read(SDL_RenderReadPixels(renderer, &rect));
  if (!read) return false;
  Surface surface(SDL_ConvertSurface(read.get(), SDL_PIXELFORMAT_XRGB8888));
  if (!surface || surface->w != rect.w || surface->h != rect.h) return false;

  size_t row = size_t(rect.w) * 4;
  pixels.resize(row * rect.h);
  for (int y = 0; y < rect.h; ++y)
    std::memcpy(&pixels[row * y], static_cast<uint8_t*>(surface->pixels) + surface->pitch * y, row);
  return true;
}

}  // namespace game_runtime
