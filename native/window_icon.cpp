#include "native/window_icon.h"

#include <algorithm>

#include "native/sdl_compat.h"

namespace game_runtime {

constexpr int kWindowIconPixels = 256;  // what desktops can still take

Surface LoadWindowIcon(std::span<const uint8_t> png) {
  if (png.empty()) return nullptr;
  Surface icon(LoadPNG(png));
  if (!icon) return nullptr;
  int longer = std::max(icon->w, icon->h);
  if (longer <= kWindowIconPixels) return icon;
  auto side = [&](int pixels) { return std::max(1, pixels * kWindowIconPixels / longer); };
  return Surface(SDL_ScaleSurface(icon.get(), side(icon->w), side(icon->h), SDL_SCALEMODE_LINEAR));
}

bool SetWindowIcon(SDL_Window* window, std::span<const uint8_t> png) {
  Surface icon = LoadWindowIcon(png);
  return icon && SDL_SetWindowIcon(window, icon.get());
}

}  // namespace game_runtime
