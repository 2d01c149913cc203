// SDL's textures belong to one window, so the second window has a texture of its own, which
// is fed the same rectangles as the first.

#include "native/render/external_display.h"

#include <utility>

#include "native/geometry.h"
#include "native/render/pixels.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

SDL_Window* MakeWindow(const ExternalDisplayInfo& display) {
  SDL_PropertiesID wanted = SDL_CreateProperties();
  if (!wanted) return nullptr;
  float density = display.pixel_density > 0 ? display.pixel_density : 1;
  SDL_SetStringProperty(wanted, SDL_PROP_WINDOW_CREATE_TITLE_STRING, "external display");
  SDL_SetNumberProperty(wanted, SDL_PROP_WINDOW_CREATE_WIDTH_NUMBER, int(display.width / density));
  SDL_SetNumberProperty(wanted, SDL_PROP_WINDOW_CREATE_HEIGHT_NUMBER,
                        int(display.height / density));
  SDL_SetBooleanProperty(wanted, SDL_PROP_WINDOW_CREATE_HIGH_PIXEL_DENSITY_BOOLEAN, true);
  if (!display.injected) {
    Sint64 there = SDL_WINDOWPOS_CENTERED_DISPLAY(display.id);
    SDL_SetNumberProperty(wanted, SDL_PROP_WINDOW_CREATE_X_NUMBER, there);
    SDL_SetNumberProperty(wanted, SDL_PROP_WINDOW_CREATE_Y_NUMBER, there);
    SDL_SetBooleanProperty(wanted, SDL_PROP_WINDOW_CREATE_FULLSCREEN_BOOLEAN, true);
    SDL_SetBooleanProperty(wanted, SDL_PROP_WINDOW_CREATE_BORDERLESS_BOOLEAN, true);
  }
  SDL_Window* window = SDL_CreateWindowWithProperties(wanted);
  if (!window) SdlFailed("External display window");
  SDL_DestroyProperties(wanted);
  return window;
}

}  // namespace

bool ExternalDisplayView::Show(uint32_t surface, const ExternalDisplayInfo& display) {
  Hide();
  window_ = MakeWindow(display);
  if (!window_) return false;
  renderer_ = SDL_CreateRenderer(window_, nullptr);
  if (!renderer_) {
    SdlFailed("External display renderer");
    Hide();
    return false;
  }
  surface_ = surface;
  display_ = display.id;
  return true;
}

void ExternalDisplayView::Hide() {
  texture_.reset();
  if (renderer_) SDL_DestroyRenderer(std::exchange(renderer_, nullptr));
  if (window_) SDL_DestroyWindow(std::exchange(window_, nullptr));
  surface_ = display_ = width_ = height_ = 0;
}

bool ExternalDisplayView::Copy(FramebufferSource& source, const GameFramebufferInfoV1& info,
                               uint32_t generation, const GameRectV1& rect) {
  if (!renderer_ || info.surface_id != surface_ || !info.width || !info.height) return false;
  GameRectV1 part = rect;
  if (!texture_ || width_ != info.width || height_ != info.height || format_ != info.format) {
    texture_ = MakeFramebufferTexture(renderer_, info);
    if (!texture_) return false;
    SDL_SetTextureScaleMode(texture_.get(), SDL_SCALEMODE_LINEAR);
    width_ = info.width;
    height_ = info.height;
    format_ = info.format;
    part = {0, 0, int32_t(info.width), int32_t(info.height)};
  }
  GameStatus status = CopyToTexture(source, info, generation, part, texture_.get());
  dirty_ = true;
  return status == GAME_STATUS_OK;
}

bool ExternalDisplayView::Render(bool present) {
  if (!renderer_) return false;
  SDL_SetRenderDrawColor(renderer_, 0, 0, 0, 255);
  SDL_RenderClear(renderer_);
  if (texture_) {
    int width = 0, height = 0;
    SDL_GetRenderOutputSize(renderer_, &width, &height);
    SDL_FRect place = FitRect(float(width_), float(height_), float(width), float(height));
    if (!SDL_RenderTexture(renderer_, texture_.get(), nullptr, &place)) return false;
  }
  if (present) SDL_RenderPresent(renderer_);
  dirty_ = false;
  return true;
}

bool ExternalDisplayView::Readback(const SDL_Rect& rect, std::vector<uint8_t>& pixels) {
  return Render(false) && ReadWindowPixels(renderer_, rect, pixels);
}

}  // namespace game_runtime
