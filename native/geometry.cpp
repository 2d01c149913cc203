#include "native/geometry.h"

#include <algorithm>
#include <cmath>

namespace game_runtime {

float PixelDensity(SDL_Window* window) {
  float density = window ? SDL_GetWindowPixelDensity(window) : 0;
  return density > 0 ? density : 1;
}

float DisplayScale(SDL_Window* window) {
  float scale = window ? SDL_GetWindowDisplayScale(window) : 0;
  return scale > 0 ? scale : 1;
}

void WindowMetrics(SDL_Window* window, GameRawInputV1& record) {
  int w = 0, h = 0;
  if (window) SDL_GetWindowSizeInPixels(window, &w, &h);
  record.width = uint32_t(std::max(w, 0));
  record.height = uint32_t(std::max(h, 0));
  record.pixel_density = PixelDensity(window);
  record.display_scale = DisplayScale(window);
}

SDL_FRect FitRect(float contentw, float contenth, float areaw, float areah) {
  return FitRect(areaw, areah, contentw, contenth, 0, 0, false);
}

SDL_FRect FitRect(float areaw, float areah, float width, float height, float destw, float desth,
                  bool integer) {
  bool dest = destw > 0 && desth > 0;
  float w = dest ? destw : width, h = dest ? desth : height;
  if (!(w > 0 && h > 0 && areaw > 0 && areah > 0)) return {};
  float scale = std::min(areaw / w, areah / h);
  if (integer && width > 0)
    if (float pixels = std::floor(scale * w / width); pixels >= 1) scale = pixels * width / w;
  w *= scale;
  h *= scale;
  return {(areaw - w) / 2, (areah - h) / 2, w, h};
}

VirtualSize FitSize(int w, int h) {
  constexpr VirtualSize kDefault;
  if (w <= 0 || h <= 0) return kDefault;
  auto side = [](double pixels) { return uint32_t(std::lround(std::min(pixels, 2560.0))); };
  if (int64_t(kDefault.h) * w >= int64_t(kDefault.w) * h)
    return {side(double(kDefault.h) * w / h), kDefault.h};
  return {kDefault.w, side(double(kDefault.w) * h / w)};
}

}  // namespace game_runtime
