// PNG pictures for an SDL that cannot read them.

#include "native/sdl_compat.h"

#if !SDL_VERSION_ATLEAST(3, 4, 0)

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_NO_STDIO
#include <stb/stb_image.h>

#include <cstring>

namespace game_runtime {

SDL_Surface* LoadPNG(std::span<const uint8_t> png) {
  int w, h, channels;
  // stb_image takes the length as an int, so larger input is refused before the cast. Whatever the
  // file holds, four channels come out.
  stbi_uc* pixels = png.size() > INT_MAX ? nullptr
                                         : stbi_load_from_memory(png.data(), int(png.size()), &w,
                                                                 &h, &channels, STBI_rgb_alpha);
  if (!pixels) {
    SDL_SetError("not a PNG picture");
    return nullptr;
  }
  SDL_Surface* surface = SDL_CreateSurface(w, h, SDL_PIXELFORMAT_ABGR8888);
  // Copied row by row, because the surface's pitch may exceed the 4 * w bytes of a row. Without a
  // surface the loop is skipped, the pixels are still freed and null is returned.
  for (int y = 0; surface && y < h; ++y)
    std::memcpy(static_cast<uint8_t*>(surface->pixels) + size_t(surface->pitch) * y,
                pixels + size_t(w) * 4 * y, size_t(w) * 4);
  stbi_image_free(pixels);
  return surface;
}

}  // namespace game_runtime

#endif
