// The core draws into plain memory, at any time and from any of its tasks. Once a frame the
// host asks for the rectangles that have changed and copies just those, straight into the
// locked part of a streaming texture: there is no buffer in between.
//
// Asking and copying are separate calls, and the core may give a framebuffer a new size in
// between. Each size has its own generation, which goes with every copy; when it is over,
// nothing of it counts any more and the next frame copies the whole surface.
//
// The core leaves what it likes in the alpha of an opaque framebuffer, but a texture with
// alpha 0 would show nothing. The alpha is forced piece by piece, while the rows just copied
// are still in the cache.

#include "native/render/framebuffer_store.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "native/geometry.h"
#include "native/render/pixels.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

constexpr uint32_t kPieceBytes = 64 << 10;

bool Placed(const GameFramebufferInfoV1& a, const GameFramebufferInfoV1& b) {
  return a.flags == b.flags && a.layer == b.layer && a.dest_x == b.dest_x && a.dest_y == b.dest_y &&
         a.dest_width == b.dest_width && a.dest_height == b.dest_height;
}

bool SamePixels(const GameFramebufferInfoV1& a, const GameFramebufferInfoV1& b) {
  return a.width == b.width && a.height == b.height && a.format == b.format;
}

bool Inside(const GameRectV1& r, const GameFramebufferInfoV1& info) {
  return r.width > 0 && r.height > 0 && r.x >= 0 && r.y >= 0 &&
         int64_t(r.x) + r.width <= info.width && int64_t(r.y) + r.height <= info.height;
}

void MakeOpaque(uint8_t* pixels, int pitch, int width, int rows) {
  for (int y = 0; y < rows; ++y, pixels += pitch) {
    auto* row = reinterpret_cast<uint32_t*>(pixels);
    for (int x = 0; x < width; ++x) row[x] |= 0xff000000;
  }
}

GameStatus CopyOpaque(FramebufferSource& source, uint32_t surface, uint32_t generation,
                      const GameRectV1& rect, uint8_t* dst, int pitch, uint64_t bytes) {
  int rows = int(std::max(1u, kPieceBytes / (uint32_t(rect.width) * 4)));
  for (int y = 0; y < rect.height; y += rows) {
    GameRectV1 piece{rect.x, rect.y + y, rect.width, std::min(rows, rect.height - y)};
    uint64_t offset = uint64_t(pitch) * y;
    GameStatus status =
        source.Copy(surface, generation, &piece, dst + offset, pitch, bytes - offset);
    if (status != GAME_STATUS_OK) return status;
    MakeOpaque(dst + offset, pitch, piece.width, piece.height);
  }
  return GAME_STATUS_OK;
}

}  // namespace

GameStatus AbiFramebufferSource::Infos(GameFramebufferInfoV1* out, uint32_t capacity,
                                       uint32_t* count) {
  return game_framebuffers_v1(game_, out, capacity, count);
}

GameStatus AbiFramebufferSource::Dirty(uint32_t surface, GameRectV1* out, uint32_t capacity,
                                       uint32_t* count, uint32_t* generation) {
  return game_framebuffer_dirty_v1(game_, surface, out, capacity, count, generation);
}

GameStatus AbiFramebufferSource::Copy(uint32_t surface, uint32_t generation, const GameRectV1* rect,
                                      uint8_t* dst, uint32_t pitch, uint64_t bytes) {
  return game_framebuffer_copy_v1(game_, surface, generation, rect, dst, pitch, bytes);
}

Texture MakeFramebufferTexture(SDL_Renderer* renderer, const GameFramebufferInfoV1& info) {
  const bool blend = info.format == GAME_PIXEL_ARGB8888;
  if (!blend && info.format != GAME_PIXEL_XRGB8888) {
    SDL_SetError("unknown pixel format %u", info.format);
    return nullptr;
  }
  Texture texture(SDL_CreateTexture(renderer, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING,
                                    int(info.width), int(info.height)));
  if (texture)
    SDL_SetTextureBlendMode(texture.get(), blend ? SDL_BLENDMODE_BLEND : SDL_BLENDMODE_NONE);
  return texture;
}

GameStatus CopyToTexture(FramebufferSource& source, const GameFramebufferInfoV1& info,
                         uint32_t generation, const GameRectV1& rect, SDL_Texture* texture) {
  SDL_Rect part{rect.x, rect.y, rect.width, rect.height};
  void* locked;
  int pitch;
  if (!SDL_LockTexture(texture, &part, &locked, &pitch)) {
    SdlFailed("SDL_LockTexture");
    return GAME_STATUS_INTERNAL_ERROR;
  }
  auto* pixels = static_cast<uint8_t*>(locked);
  uint64_t bytes = uint64_t(pitch) * (rect.height - 1) + uint64_t(rect.width) * 4;
  GameStatus status =
      info.format == GAME_PIXEL_ARGB8888
          ? source.Copy(info.surface_id, generation, &rect, pixels, pitch, bytes)
          : CopyOpaque(source, info.surface_id, generation, rect, pixels, pitch, bytes);
  // Locked memory may hold anything, and all of it goes into the texture.
  for (int y = 0; status != GAME_STATUS_OK && y < rect.height; ++y)
    std::memset(pixels + size_t(pitch) * y, 0, size_t(rect.width) * 4);
  SDL_UnlockTexture(texture);
  return status;
}

bool FramebufferStore::Sync(FramebufferSource& source, bool& ok) {
  ok = true;
  uint32_t count = 0;
  GameStatus status = source.Infos(nullptr, 0, &count);
  if (status == GAME_STATUS_OK || status == GAME_STATUS_BUFFER_TOO_SMALL) {
    infos_.resize(count);
    status = count ? source.Infos(infos_.data(), count, &count) : GAME_STATUS_OK;
    if (status == GAME_STATUS_BUFFER_TOO_SMALL) return false;  // there are more now
  }
  ok = status == GAME_STATUS_OK;
  if (!ok) return false;
  infos_.resize(count);

  bool changed = false;
  for (const GameFramebufferInfoV1& info : infos_) {
    Change change = SyncSurface(source, info);
    ok = change != Change::kFailed;
    if (!ok) return false;
    changed |= change == Change::kSeen;
  }

  size_t gone = std::erase_if(surfaces_, [&](const auto& surface) {
    return std::ranges::find(infos_, surface.first, &GameFramebufferInfoV1::surface_id) ==
           infos_.end();
  });
  return changed || gone;
}

FramebufferStore::Change FramebufferStore::SyncSurface(FramebufferSource& source,
                                                       const GameFramebufferInfoV1& info) {
  if (info.struct_size != sizeof info || !info.surface_id) return Change::kFailed;
  Surface& surface = surfaces_[info.surface_id];
  bool changed = !Placed(info, surface.info);
  bool renew = !SamePixels(info, surface.info);
  surface.info = info;
  if (renew) {
    changed |= surface.texture != nullptr;
    surface.texture.reset();
    surface.refused = false;
  }

  if (!info.width || !info.height || surface.refused)
    return changed ? Change::kSeen : Change::kNone;
  if (!surface.texture) {
    surface.texture = MakeFramebufferTexture(renderer_, info);
    surface.reload = changed = true;
    if (!surface.texture) {
      fmt::print(stderr, "SDL_CreateTexture(framebuffer {}) failed: {}\n", info.surface_id,
                 SDL_GetError());
      surface.refused = true;
      return Change::kSeen;
    }
  }
  SDL_SetTextureScaleMode(surface.texture.get(), info.flags & GAME_FRAMEBUFFER_LINEAR
                                                     ? SDL_SCALEMODE_LINEAR
                                                     : SDL_SCALEMODE_NEAREST);

  if (!info.dirty_count && !surface.reload) return changed ? Change::kSeen : Change::kNone;
  Change copied = Copy(source, surface);
  return copied == Change::kNone && changed ? Change::kSeen : copied;
}

FramebufferStore::Change FramebufferStore::Copy(FramebufferSource& source, Surface& surface) {
  const GameFramebufferInfoV1& info = surface.info;
  uint32_t generation = 0, count = std::max(info.dirty_count, 1u);
  GameStatus status = GAME_STATUS_BUFFER_TOO_SMALL;
  for (int attempt = 0; attempt < 2 && status == GAME_STATUS_BUFFER_TOO_SMALL; ++attempt) {
    rects_.resize(count);
    status =
        source.Dirty(info.surface_id, rects_.data(), uint32_t(rects_.size()), &count, &generation);
  }
  if (status == GAME_STATUS_BUFFER_TOO_SMALL || status == GAME_STATUS_NOT_FOUND)
    return Change::kNone;  // until the next frame
  if (status != GAME_STATUS_OK) return Change::kFailed;
  rects_.resize(count);

  if (generation != info.generation) {
    surface.reload = true;
    return Change::kNone;
  }
  if (surface.reload) rects_.assign(1, {0, 0, int32_t(info.width), int32_t(info.height)});
  Change change = Change::kNone;
  for (const GameRectV1& rect : rects_) {
    if (!Inside(rect, info)) continue;
    status = CopyToTexture(source, info, generation, rect, surface.texture.get());
    if (status == GAME_STATUS_NOT_FOUND) {
      surface.reload = true;
      return change;
    }
    if (status != GAME_STATUS_OK) return Change::kFailed;
    change = Change::kSeen;
    if (observer_) observer_(info, generation, rect);
  }
  surface.reload = false;
  return change;
}

bool FramebufferStore::Draw() {
  std::vector<const Surface*> seen;
  for (const auto& [id, surface] : surfaces_)
    if (surface.texture && surface.info.flags & GAME_FRAMEBUFFER_VISIBLE && id != shown_elsewhere_)
      seen.push_back(&surface);
  if (seen.empty()) return true;
  std::ranges::stable_sort(seen, {}, [](const Surface* surface) { return surface->info.layer; });

  PixelCoordinates in_pixels(renderer_);
  int width = 0, height = 0;
  SDL_GetCurrentRenderOutputSize(renderer_, &width, &height);
  for (const Surface* surface : seen) {
    SDL_FRect place = Place(surface->info, width, height);
    if (SDL_RenderTexture(renderer_, surface->texture.get(), nullptr, &place)) continue;
    return SdlFailed("SDL_RenderTexture(framebuffer)");
  }
  return true;
}

// Where the surface goes in an output of this size.
SDL_FRect FramebufferStore::Place(const GameFramebufferInfoV1& info, int width, int height) const {
  if (!(info.flags & GAME_FRAMEBUFFER_FIT))
    return {info.dest_x, info.dest_y, info.dest_width, info.dest_height};
  if (info.flags & GAME_FRAMEBUFFER_FILL) return {0, 0, float(width), float(height)};
  return FitRect(float(width), float(height), float(info.width), float(info.height),
                 info.dest_width, info.dest_height, info.flags & GAME_FRAMEBUFFER_INTEGER);
}

const GameFramebufferInfoV1* FramebufferStore::Info(uint32_t surface) const {
  auto found = surfaces_.find(surface);
  return found == surfaces_.end() ? nullptr : &found->second.info;
}

void FramebufferStore::ReloadAll() {
  for (auto& [id, surface] : surfaces_) surface.reload = true;
}

void FramebufferStore::Recreate() {
  for (auto& [id, surface] : surfaces_) {
    surface.texture.reset();
    surface.refused = false;
  }
}

}  // namespace game_runtime
