// The core describes a frame as a list of commands, which are drawn by layer, and in their
// own order within one. Flat things go straight to SDL. Geometry with a depth collects in
// an image of its own, which is laid over the frame whenever something flat comes on top;
// what was drawn before still hides what lies behind it.
//
// Whatever the list holds is checked before it is drawn: a number that is not finite would
// go wherever the renderer likes. A frame with a fault ends the run.

#include "native/render/render_commands.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>
#include <utility>

#include "base/numbers.h"
#include "native/render/mesh_corners.h"
#include "native/render/pixels.h"
#include "native/sdl_compat.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

constexpr double kLeastTile = 1. / 16;  // of a unit; nobody sees smaller ones

bool Finite(std::initializer_list<float> values) {
  return std::ranges::all_of(values, [](float v) { return std::isfinite(v); });
}

// Prints the line; false.
template <class... T>
bool Trouble(fmt::format_string<T...> format, T&&... args) {
  fmt::print(stderr, "{}\n", fmt::format(format, std::forward<T>(args)...));
  return false;
}

bool ValidFlat(const GameRenderCommandV2& c) {
  return c.struct_size == sizeof c && !c.flags && Finite({c.x, c.y, c.width, c.height}) &&
         c.width >= 0 && c.height >= 0 && Unit(c.opacity);
}

// Triangles with and without a depth: the vertices must be in the table.
bool ValidTriangles(const GameRenderCommandV2& c, const FrameTables& frame) {
  return ValidGeometry(c) && uint64_t(c.texture_id) + c.flags <= frame.vertices.size();
}

// Leaves of an axis of a picture what can be seen from 0 to `visible`: whole pixels of the
// texture, and one more on each side to blend with.
void Cut(float& source, float& pixels, float& place, float& size, double visible) {
  if (pixels == 1) {  // a colour
    const double end = std::clamp<double>(place + size, 0, visible);
    place = float(std::clamp<double>(place, 0, end));
    size = float(end - place);
    return;
  }
  const double scale = double(size) / pixels;
  const double first = std::clamp(std::floor(-place / scale) - 1, 0., double(pixels)),
               end = std::clamp(std::ceil((visible - place) / scale) + 1, first, double(pixels));
  source += float(first);
  pixels = float(end - first);
  place = float(place + first * scale);
  size = float(pixels * scale);
}

// Where the window shows the viewport.
struct Shown {
  explicit Shown(SDL_Renderer* renderer) {
    int width, height;
    SDL_RendererLogicalPresentation mode;
    SDL_GetRenderLogicalPresentation(renderer, &width, &height, &mode);
    SDL_GetRenderLogicalPresentationRect(renderer, &place);
    scale_x = place.w / float(width);
    scale_y = place.h / float(height);
  }
  SDL_FRect place;         // in pixels
  float scale_x, scale_y;  // pixels in a unit
};

// Tiles are many, and asking for the scale takes as long as drawing one, so small ones go without.
bool Large(SDL_Renderer* renderer, const SDL_FRect& place) {
  constexpr float kLarge = 4096, kMostScale = 16;  // in pixels
  if (std::max(place.w, place.h) * kMostScale <= kLarge) return false;
  const Shown shown(renderer);
  return place.w * shown.scale_x > kLarge || place.h * shown.scale_y > kLarge;
}

// Without a graphics card SDL makes the whole picture in memory before it draws a part of it.
bool RenderUpright(SDL_Renderer* renderer, SDL_Texture* texture, SDL_FRect source,
                   SDL_FRect place) {
  if (Large(renderer, place)) {
    SDL_Rect view;
    if (!SDL_GetRenderViewport(renderer, &view)) return false;
    Cut(source.x, source.w, place.x, place.w, view.w);
    Cut(source.y, source.h, place.y, place.h, view.h);
    if (!source.w || !source.h || !place.w || !place.h) return true;
  }
  return SDL_RenderTexture(renderer, texture, &source, &place);
}

// The part of an axis that tiles cover, as seen from 0 to `visible`.
struct TileRow {
  TileRow(double from, double size, double offset, double tile, double visible)
      : start(from - std::fmod(offset, tile)),
        tile(tile),
        seen_from(std::clamp(from, 0., visible)),
        seen_to(std::clamp(from + size, 0., visible)),
        first(base::saturate<int64_t>(std::floor((seen_from - start) / tile))),
        end(base::saturate<int64_t>(std::ceil((seen_to - start) / tile))) {}
  float At(int64_t i) const { return float(start + double(i) * tile); }

  double start, tile, seen_from, seen_to;
  int64_t first, end;  // the tiles to draw
};

}  // namespace

// Only tiles that can be seen are drawn, so that a huge destination costs no more than the
// window; and they are counted, because adding a small tile to a large place may not move it.
bool RenderTiledTexture(SDL_Renderer* renderer, SDL_Texture* texture, const SDL_FRect& source,
                        const SDL_FRect& destination, float offset_x, float offset_y) {
  const double scale = std::min(double(destination.h) / source.h, double(destination.w) / source.w);
  if (!(scale > 0)) return false;
  const double width = source.w * scale, height = source.h * scale;
  if (width < kLeastTile || height < kLeastTile) return true;

  SDL_Rect view, clip;
  const bool clipped = SDL_RenderClipEnabled(renderer);
  if (!SDL_GetRenderViewport(renderer, &view) || !SDL_GetRenderClipRect(renderer, &clip))
    return false;
  const TileRow columns(destination.x, destination.w, offset_x, width, view.w);
  const TileRow rows(destination.y, destination.h, offset_y, height, view.h);
  const int left = int(std::floor(columns.seen_from)), top = int(std::floor(rows.seen_from));
  const SDL_Rect seen{left, top, int(std::ceil(columns.seen_to)) - left,
                      int(std::ceil(rows.seen_to)) - top};
  if (!seen.w || !seen.h) return true;

  bool drawn = SDL_SetRenderClipRect(renderer, &seen);
  for (int64_t row = rows.first; drawn && row < rows.end; ++row)
    for (int64_t column = columns.first; drawn && column < columns.end; ++column) {
      SDL_FRect tile{columns.At(column), rows.At(row), float(width), float(height)};
      drawn = RenderUpright(renderer, texture, source, tile);
    }
  return SDL_SetRenderClipRect(renderer, clipped ? &clip : nullptr) && drawn;
}

bool CommandRenderer::DrawCommands(uint32_t* command_count) {
  if (core_ & GAME_CAPABILITY_DEPTH_SKINNED_MESH && !TakeSkinnedMeshes(game_, core_, meshes_))
    return false;
  if (!FetchFrame(game_, core_, frame_)) return false;
  *command_count = uint32_t(frame_.commands.size());

  FollowPresentation(renderer_);
  const bool depth = KindsOf(frame_.commands) & kDepthKinds;
  if (depth) depth_.Begin();
  std::ranges::stable_sort(frame_.commands, {}, &GameRenderCommandV2::layer);
  for (const GameRenderCommandV2& command : frame_.commands) {
    const bool flat = !(KindBit(command.kind) & kDepthKinds);
    if (depth && flat && !depth_.Flush()) return false;
    if (!Draw(command)) return false;
  }
  return !depth || depth_.Flush();
}

bool CommandRenderer::Draw(const GameRenderCommandV2& command) {
  switch (command.kind) {
    case GAME_RENDER_TRIANGLES:
      return DrawTriangles(command);
    case GAME_RENDER_DEPTH_TRIANGLES:
      return DrawDepthTriangles(command);
    case GAME_RENDER_DEPTH_MESH:
    case GAME_RENDER_DEPTH_MESH_INDEXED:
    case GAME_RENDER_DEPTH_BODY_MESH:
    case GAME_RENDER_DEPTH_SKINNED_MESH:
      return DrawMesh(command);
  }
  if (!ValidFlat(command))
    return Trouble("Tavric bridge returned an invalid or unsupported render command");
  switch (command.kind) {
    case GAME_RENDER_RECT:
      return DrawRect(command);
    case GAME_RENDER_SPRITE:
    case GAME_RENDER_TILE:
      return DrawTexture(command);
  }
  return false;
}

// ---- flat things ----

bool CommandRenderer::DrawTriangles(const GameRenderCommandV2& c) {
  if (!ValidTriangles(c, frame_))
    return Trouble("Tavric bridge returned an invalid triangles command");
  vertices_.clear();
  for (uint32_t i = 0; i < c.flags; ++i) {
    const GameVertexV1& v = frame_.vertices[c.texture_id + i];
    vertices_.push_back({{v.x, v.y}, {c.r, c.g, c.b, c.opacity}, {0, 0}});
  }
  return SDL_RenderGeometry(renderer_, nullptr, vertices_.data(), int(c.flags), nullptr, 0) ||
         SdlFailed("SDL_RenderGeometry");
}

bool CommandRenderer::DrawRect(const GameRenderCommandV2& c) {
  if (!Unit(c.r) || !Unit(c.g) || !Unit(c.b)) return false;
  auto byte = [](float v) { return uint8_t(std::lround(v * 255)); };
  if (!SDL_SetRenderDrawColor(renderer_, byte(c.r), byte(c.g), byte(c.b), byte(c.opacity)))
    return SdlFailed("SDL_SetRenderDrawColor");
  const SDL_FRect rect{c.x, c.y, c.width, c.height};
  return SDL_RenderFillRect(renderer_, &rect) || SdlFailed("SDL_RenderFillRect");
}

bool CommandRenderer::DrawTexture(const GameRenderCommandV2& c) {
  const SDL_FRect source{c.source_x, c.source_y, c.source_width, c.source_height};
  const SDL_FRect destination{c.x, c.y, c.width, c.height};
  const bool sprite = c.kind == GAME_RENDER_SPRITE;
  if (!Finite({source.x, source.y, source.w, source.h}) || source.w <= 0 || source.h <= 0)
    return false;
  auto texture = textures_.Get(c.texture_id);
  if (!texture) return Trouble("Texture load failed: {}", texture.err().text());
  if (!textures_.InBounds(c.texture_id, source))
    return Trouble("Texture {} source rectangle is outside image bounds", c.texture_id);
  if (sprite ? !std::isfinite(c.rotation) || !Unit(c.pivot_x) || !Unit(c.pivot_y)
             : !Finite({c.offset_x, c.offset_y}))
    return false;

  return SDL_SetTextureAlphaModFloat(*texture, c.opacity) &&
         (sprite ? DrawSprite(*texture, source, c)
                 : RenderTiledTexture(renderer_, *texture, source, destination, c.offset_x,
                                      c.offset_y)) &&
         SDL_SetTextureAlphaModFloat(*texture, 1);
}

// Turned by its corners: SDL_RenderTextureRotated would turn it in memory, wherever it lies.
bool CommandRenderer::DrawSprite(SDL_Texture* texture, const SDL_FRect& source,
                                 const GameRenderCommandV2& c) {
  if (std::fmod(c.rotation, 360.f) == 0)
    return RenderUpright(renderer_, texture, source, {c.x, c.y, c.width, c.height});
  const double angle = c.rotation * std::numbers::pi / 180, cosine = std::cos(angle),
               sine = std::sin(angle);
  auto corner = [&](double x, double y) {  // 0 or 1 each
    const double dx = (x - c.pivot_x) * c.width, dy = (y - c.pivot_y) * c.height;
    return SDL_FPoint{float(c.x + c.pivot_x * c.width + dx * cosine - dy * sine),
                      float(c.y + c.pivot_y * c.height + dx * sine + dy * cosine)};
  };
  const SDL_FPoint corners[] = {corner(0, 0), corner(1, 0), corner(0, 1), corner(1, 1)};
  if (SDL_GetRendererName(renderer_) == std::string_view(SDL_SOFTWARE_RENDERER))
    return DrawTurned(c, source, corners);
  return SDL_RenderTextureAffine(renderer_, texture, &source, &corners[0], &corners[1],
                                 &corners[2]);
}

// Without a graphics card SDL would draw it from single pixels, without the last ones, and
// not at all when it is large. So what is seen of it is made here.
bool CommandRenderer::DrawTurned(const GameRenderCommandV2& c, const SDL_FRect& source,
                                 std::span<const SDL_FPoint, 4> at) {
  auto pixels = textures_.CPUPixels(c.texture_id);
  if (!pixels) return Trouble("Texture load failed: {}", pixels.err().text());
  const DepthRaster::Texture texture{(*pixels)->bytes.data(), (*pixels)->width, (*pixels)->height};

  const auto [view, scale_x, scale_y] = Shown(renderer_);
  auto seen = [](std::initializer_list<float> places, float scale, float end) {
    const auto [first, last] = std::minmax(places);
    return std::pair(std::floor(std::clamp(first * scale, 0.f, end)),
                     std::ceil(std::clamp(last * scale, 0.f, end)));
  };
  const auto [left, right] = seen({at[0].x, at[1].x, at[2].x, at[3].x}, scale_x, view.w);
  const auto [top, bottom] = seen({at[0].y, at[1].y, at[2].y, at[3].y}, scale_y, view.h);
  if (!(left < right && top < bottom)) return true;

  auto corner = [&](int i) {
    const float x = at[i].x * scale_x - left, y = at[i].y * scale_y - top;
    const float u = (source.x + float(i % 2) * source.w) / float(texture.width),
                v = (source.y + float(i / 2) * source.h) / float(texture.height);
    return DepthRaster::MeshCorner{x, y, 0, 1, 1, 1, 1, u, v};
  };
  const auto mesh = {corner(0), corner(1), corner(2), corner(1), corner(3), corner(2)};
  const float translucent = std::nextafter(1.f, 0.f);  // an opaque mesh has no soft edges
  turned_.Begin(int(right - left), int(bottom - top));
  turned_.Mesh(mesh, texture, 1, 1, 1, std::min(c.opacity, translucent));

  Texture image(SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_ABGR8888, SDL_TEXTUREACCESS_STATIC,
                                  turned_.Width(), turned_.Height()));
  const PixelCoordinates in_pixels(renderer_);
  const SDL_FRect place{std::floor(view.x) + left, std::floor(view.y) + top, right - left,
                        bottom - top};
  return image && SDL_UpdateTexture(image.get(), nullptr, turned_.Pixels(), turned_.Width() * 4) &&
         SDL_SetTextureBlendMode(image.get(), SDL_BLENDMODE_BLEND_PREMULTIPLIED) &&
         SDL_RenderTexture(renderer_, image.get(), nullptr, &place);
}

// ---- geometry with a depth ----

bool CommandRenderer::DrawDepthTriangles(const GameRenderCommandV2& c) {
  if (!ValidTriangles(c, frame_))
    return Trouble("Tavric bridge returned an invalid depth triangles command");
  corners_.clear();
  for (uint32_t i = 0; i < c.flags; ++i) {
    const GameVertexV1& v = frame_.vertices[c.texture_id + i];
    corners_.push_back(
        {v.x * depth_.Scale(), v.y * depth_.Scale(), frame_.depths[c.texture_id + i]});
  }
  depth_.raster().Command(corners_, c.r, c.g, c.b, c.opacity);
  return true;
}

bool CommandRenderer::DrawMesh(const GameRenderCommandV2& c) {
  if (Err err = MeshCorners(c, frame_, meshes_, depth_.Scale(), mesh_corners_))
    return Trouble("{}", err.text());
  DepthRaster::Texture texture;
  if (c.texture_id) {
    auto pixels = textures_.CPUPixels(c.texture_id);
    if (!pixels) return Trouble("Depth mesh texture: {}", pixels.err().text());
    texture = {(*pixels)->bytes.data(), (*pixels)->width, (*pixels)->height};
  }
  depth_.raster().Mesh(mesh_corners_, texture, c.r, c.g, c.b, c.opacity);
  return true;
}

}  // namespace game_runtime
