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
  pixels = PackedPixels(*surface);
  return true;
}

std::vector<uint8_t> PackedPixels(const SDL_Surface& surface) {
  const size_t row = size_t(surface.w) * 4;
  std::vector<uint8_t> pixels(row * size_t(surface.h));
  for (int y = 0; y < surface.h; ++y)
    std::memcpy(&pixels[row * size_t(y)],
                static_cast<const uint8_t*>(surface.pixels) + ptrdiff_t(surface.pitch) * y, row);
  return pixels;
}

}  // namespace game_runtime
