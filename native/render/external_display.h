// One framebuffer on another display, in a window of its own.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <vector>

#include "native/render/framebuffer_store.h"

namespace game_runtime {

struct ExternalDisplayInfo {
  uint32_t id = 0;                // SDL's
  int32_t width = 0, height = 0;  // in pixels
  float pixel_density = 1, display_scale = 1;
  bool injected = false;  // played by automation: it gets an ordinary window

  bool operator==(const ExternalDisplayInfo& other) const {
    return id == other.id && width == other.width && height == other.height &&
           pixel_density == other.pixel_density && display_scale == other.display_scale;
  }
};

class ExternalDisplayView {
 public:
  ExternalDisplayView() = default;
  ExternalDisplayView(const ExternalDisplayView&) = delete;
  ~ExternalDisplayView() { Hide(); }

  bool Show(uint32_t surface, const ExternalDisplayInfo& display);
  void Hide();

  // Takes over a rectangle that the store has copied, or the whole surface when it has a new
  // size.
  bool Copy(FramebufferSource& source, const GameFramebufferInfoV1& info, uint32_t generation,
            const GameRectV1& rect);
  bool Render(bool present);
  bool Readback(const SDL_Rect& rect, std::vector<uint8_t>& pixels);

  bool Shown() const { return window_; }
  bool Dirty() const { return dirty_; }  // there is something new to render
  uint32_t Display() const { return display_; }
  uint32_t Surface() const { return surface_; }

 private:
  SDL_Window* window_ = nullptr;
  SDL_Renderer* renderer_ = nullptr;
  Texture texture_;
  uint32_t surface_ = 0, display_ = 0;
  uint32_t width_ = 0, height_ = 0, format_ = 0;  // of the texture
  bool dirty_ = false;
};

}  // namespace game_runtime
