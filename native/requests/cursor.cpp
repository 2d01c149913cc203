// The kernel's cursor has 16x16 pixels of one bit. On a display with small pixels it would be
// hard to see, so it gets a second image of twice the size, from which SDL chooses.

#include "native/requests/cursor.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

constexpr int kMonoSide = 16;
constexpr size_t kMonoBytes = kMonoSide * kMonoSide / 8;
constexpr uint32_t kMaxSide = 256;

Surface Mono16Surface(std::span<const uint8_t> bits, int scale) {
  int side = kMonoSide * scale;
  Surface surface(SDL_CreateSurface(side, side, SDL_PIXELFORMAT_ABGR8888));
  if (surface)
    Mono16ToRGBA(bits.data(), &bits[kMonoBytes], scale, static_cast<uint8_t*>(surface->pixels),
                 surface->pitch);
  return surface;
}

SDL_Cursor* Mono16HiDPICursor(std::span<const uint8_t> bits, int hot_x, int hot_y) {
  Surface small = Mono16Surface(bits, 1), large = Mono16Surface(bits, 2);
  if (!small || !large || !SDL_AddSurfaceAlternateImage(small.get(), large.get())) return nullptr;
  return SDL_CreateColorCursor(small.get(), hot_x, hot_y);
}

// From GAME_CURSOR_TEXT on.
constexpr SDL_SystemCursor kSystemCursors[] = {
    SDL_SYSTEM_CURSOR_TEXT,        SDL_SYSTEM_CURSOR_POINTER,     SDL_SYSTEM_CURSOR_CROSSHAIR,
    SDL_SYSTEM_CURSOR_WAIT,        SDL_SYSTEM_CURSOR_PROGRESS,    SDL_SYSTEM_CURSOR_NOT_ALLOWED,
    SDL_SYSTEM_CURSOR_MOVE,        SDL_SYSTEM_CURSOR_EW_RESIZE,   SDL_SYSTEM_CURSOR_NS_RESIZE,
    SDL_SYSTEM_CURSOR_NWSE_RESIZE, SDL_SYSTEM_CURSOR_NESW_RESIZE,
};

}  // namespace

void Mono16ToRGBA(const uint8_t* image, const uint8_t* mask, int scale, uint8_t* pixels,
                  int pitch) {
  for (int y = 0; y < kMonoSide * scale; ++y, pixels += pitch)
    for (int x = 0; x < kMonoSide * scale; ++x) {
      int column = x / scale, at = y / scale * 2 + column / 8, bit = 0x80 >> column % 8;
      uint8_t grey = image[at] & bit ? 0 : 0xff, alpha = mask[at] & bit ? 0xff : 0;
      std::ranges::copy(std::array{grey, grey, grey, alpha}, pixels + x * 4);
    }
}

void PointerShape::Set(const GameHostRequestV1& request, std::span<const uint8_t> payload,
                       float density) {
  uint32_t w = request.width, h = request.height;
  bool mono = request.format == GAME_CURSOR_FORMAT_MONO16 && w == kMonoSide && h == kMonoSide &&
              payload.size() == 2 * kMonoBytes;
  bool colour = request.format == GAME_CURSOR_FORMAT_RGBA32 && w - 1 < kMaxSide &&
                h - 1 < kMaxSide && payload.size() == size_t(w) * h * 4;
  if (!mono && !colour) {
    fmt::print(stderr, "Ignoring cursor request with format {}, {}x{}\n", request.format, w, h);
    return;
  }

  int hot_x = std::clamp(request.x, 0, int(w) - 1), hot_y = std::clamp(request.y, 0, int(h) - 1);
  SDL_Cursor* cursor = nullptr;
  if (colour) {
    Surface surface(SDL_CreateSurfaceFrom(int(w), int(h), SDL_PIXELFORMAT_ABGR8888,
                                          const_cast<uint8_t*>(payload.data()), int(w) * 4));
    if (surface) cursor = SDL_CreateColorCursor(surface.get(), hot_x, hot_y);
  } else {
    if (density >= 2) cursor = Mono16HiDPICursor(payload, hot_x, hot_y);
    if (!cursor)
      cursor = SDL_CreateCursor(payload.data(), &payload[kMonoBytes], kMonoSide, kMonoSide, hot_x,
                                hot_y);
  }
  if (!cursor) {
    SdlFailed("SDL cursor creation");
    return;
  }
  SDL_SetCursor(cursor);
  custom_.reset(cursor);
}

void PointerShape::SetSystem(int32_t value) {
  SDL_Cursor* cursor = nullptr;
  if (uint32_t at = uint32_t(value) - GAME_CURSOR_TEXT; at < std::size(kSystemCursors)) {
    if (!system_[at]) system_[at].reset(SDL_CreateSystemCursor(kSystemCursors[at]));
    cursor = system_[at].get();
  }
  SDL_SetCursor(cursor ? cursor : SDL_GetDefaultCursor());
  custom_.reset();
}

void PointerShape::Reset() { SetSystem(GAME_CURSOR_DEFAULT); }

}  // namespace game_runtime
