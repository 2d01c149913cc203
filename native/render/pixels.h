// The window's own pixels, whatever coordinates the core draws in.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <vector>

namespace game_runtime {

// While it lives, the renderer's coordinates are the pixels of its output.
class PixelCoordinates {
 public:
  explicit PixelCoordinates(SDL_Renderer* renderer);
  ~PixelCoordinates();
  PixelCoordinates(const PixelCoordinates&) = delete;

 private:
  SDL_Renderer* renderer_;
  int width_ = 0, height_ = 0;
  SDL_RendererLogicalPresentation mode_ = SDL_LOGICAL_PRESENTATION_DISABLED;
};

// What has been drawn: rows without gaps of 4 bytes a pixel, blue first, the last without
// meaning. False when the rectangle is not wholly there.
bool ReadWindowPixels(SDL_Renderer* renderer, const SDL_Rect& rect, std::vector<uint8_t>& pixels);

// The pixels of a surface that has 4 bytes for each: rows without gaps.
std::vector<uint8_t> PackedPixels(const SDL_Surface& surface);

}  // namespace game_runtime
