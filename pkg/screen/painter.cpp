// Shapes are outlines that FreeType fills with smooth edges; letters are outlines too. It
// hands out runs of pixels with their coverage, which go straight into the image, so
// nothing is drawn on the side and a small shape costs little.
//
// Outlines that run in opposite directions cancel: that is how a frame gets its hole.
//
// FreeType keeps state in its library and in every font, so one lock is held around all
// that it does.

#include "pkg/screen/painter.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_SIZES_H

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <type_traits>

#include "base/text.h"

std::span<const uint8_t> inter_semibold();

namespace screen {

using draw::Dx;
using draw::Dy;

namespace {

// ---- Pixels ----

constexpr uint8_t scale(int v, int by) {
  const int x = v * by + 128;
  return uint8_t((x + (x >> 8)) >> 8);  // v * by / 255, rounded
}

constexpr colour scale(colour c, int by) {
  return {scale(c.r, by), scale(c.g, by), scale(c.b, by), scale(c.a, by)};
}

void over(colour* d, int64_t n, colour c) {
  if (c.a == 255) {
    std::fill_n(d, n, c);
    return;
  }
  const int rest = 255 - c.a;
  for (colour* end = d + n; d < end; d++) {
    const colour under = scale(*d, rest);
    *d = {uint8_t(c.r + under.r), uint8_t(c.g + under.g), uint8_t(c.b + under.b),
          uint8_t(c.a + under.a)};
  }
}

// ---- FreeType ----

std::mutex facemu;

// Expects facemu to be held, as does all that uses its result.
FT_Library library() {
  static const FT_Library made = [] {
    FT_Library lib;
    return FT_Init_FreeType(&lib) ? std::abort(), nullptr : lib;
  }();
  return made;
}

void fill(FT_Outline& outline, RGBA& dst, colour c) {
  struct Target {
    RGBA& dst;
    colour c;
  } target{dst, c};
  FT_Raster_Params params{};
  params.flags = FT_RASTER_FLAG_AA | FT_RASTER_FLAG_DIRECT | FT_RASTER_FLAG_CLIP;
  params.clip_box = {0, 0, FT_Pos(dst.w), FT_Pos(dst.h)};
  params.user = &target;
  params.gray_spans = [](int y, int count, const FT_Span* spans, void* user) {
    const Target& t = *static_cast<Target*>(user);
    for (const FT_Span& s : std::span(spans, size_t(count)))
      over(t.dst.row(y) + s.x, s.len, scale(t.c, s.coverage));
  };
  FT_Outline_Render(library(), &outline, &params);
}

// ---- Shapes ----

class Path {
 public:
  void move(float x, float y) {
    if (!points_.empty()) close();
    add(x, y, FT_CURVE_TAG_ON);
  }
  void line(float x, float y) { add(x, y, FT_CURVE_TAG_ON); }
  void cubic(float x1, float y1, float x2, float y2, float x, float y) {
    add(x1, y1, FT_CURVE_TAG_CUBIC);
    add(x2, y2, FT_CURVE_TAG_CUBIC);
    add(x, y, FT_CURVE_TAG_ON);
  }
  void roundrect(float x0, float y0, float x1, float y1, float r, bool reverse);

  void fill(RGBA& dst, colour c) {
    if (points_.empty()) return;
    close();
    FT_Outline outline{Index(ends_.size()), Index(points_.size()), points_.data(),
                       tags_.data(),        ends_.data(),          0};
    std::lock_guard lock(facemu);
    screen::fill(outline, dst, c);
  }

 private:
  // FreeType has changed their signs.
  using Tag = std::remove_pointer_t<decltype(FT_Outline::tags)>;
  using Index = std::remove_pointer_t<decltype(FT_Outline::contours)>;

  void add(float x, float y, Tag tag) {
    points_.push_back({std::lround(x * 64), std::lround(y * 64)});
    tags_.push_back(tag);
  }
  void close() { ends_.push_back(Index(points_.size() - 1)); }

  std::vector<FT_Vector> points_;
  std::vector<Tag> tags_;
  std::vector<Index> ends_;
};

void Path::roundrect(float x0, float y0, float x1, float y1, float r, bool reverse) {
  if (x0 >= x1 || y0 >= y1) return;
  r = std::min({r, (x1 - x0) / 2, (y1 - y0) / 2});
  const float k = 0.4477f * r;  // from the corner to a curve's control points

  // Each corner from its end on the clockwise way in to that on the way out.
  struct Corner {
    float x, y, inx, iny, outx, outy;  // the corner, and the ways there and on from it
  };
  const Corner corners[] = {
      {x1, y0, -1, 0, 0, 1}, {x1, y1, 0, -1, -1, 0}, {x0, y1, 1, 0, 0, -1}, {x0, y0, 0, 1, 1, 0}};
  move(x0 + r, y0);
  for (int i = 0; i < 4; i++) {
    Corner c = corners[reverse ? 3 - i : i];
    if (reverse) {
      std::swap(c.inx, c.outx);
      std::swap(c.iny, c.outy);
    }
    line(c.x + c.inx * r, c.y + c.iny * r);
    cubic(c.x + c.inx * k, c.y + c.iny * k, c.x + c.outx * k, c.y + c.outy * k, c.x + c.outx * r,
          c.y + c.outy * r);
  }
}

// ---- Letters ----

// The font in this size. Expects facemu to be held.
FT_Face face(int size) {
  static const FT_Face made = [] {
    FT_Face f;
    const std::span<const uint8_t> font = inter_semibold();
    if (int err = FT_New_Memory_Face(library(), font.data(), FT_Long(font.size()), 0, &f)) {
      fmt::print(stderr, "screen: embedded font: error {}\n", err);
      std::abort();
    }
    return f;
  }();
  static auto& sizes = *new std::map<int, FT_Size>;

  auto [at, fresh] = sizes.try_emplace(size);
  if (fresh) FT_New_Size(made, &at->second);
  FT_Activate_Size(at->second);
  if (fresh) FT_Set_Char_Size(made, 0, size * 64, 72, 72);
  return made;
}

// Calls glyph(slot, x) for each letter, with its place in 64ths of a pixel, and returns
// where the next one would be.
template <class F>
int64_t letters(FT_Face f, std::string_view s, F&& glyph) {
  int64_t x = 0;
  while (!s.empty()) {
    const base::Decoded d = base::decoderune(s);
    s.remove_prefix(size_t(d.length));
    if (FT_Load_Char(f, FT_ULong(d.rune), FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP)) continue;
    glyph(*f->glyph, x);
    x += f->glyph->metrics.horiAdvance;
  }
  return x;
}

int64_t measure(FT_Face f, std::string_view s) {
  return letters(f, s, [](FT_GlyphSlotRec&, int64_t) {});
}

}  // namespace

// ---- Images ----

void RGBA::clear(Rectangle r, colour c) {
  if (!draw::Rectclip(&r, bounds())) return;
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++) std::fill_n(row(y) + r.Min.X, Dx(r), c);
}

// A pixel as surfaces have it: blue first, and its colour whole.
static std::array<uint8_t, 4> straight(colour c) {
  const int a = c.a == 0 ? 255 : c.a;
  auto whole = [a](int v) { return uint8_t(std::min((v * 255 + a / 2) / a, 255)); };
  return {whole(c.b), whole(c.g), whole(c.r), c.a};
}

void copyrgba(runtime::Framebuffer& to, const RGBA& img, Rectangle r) {
  const auto [w, h] = to.Size();
  if (!draw::Rectclip(&r, img.bounds()) || !draw::Rectclip(&r, draw::Rect(0, 0, w, h))) return;
  to.Update({r.Min.X, r.Min.Y, Dx(r), Dy(r)}, [&](std::span<uint8_t> pixels, size_t stride) {
    colour last;  // most pixels are like the one before
    std::array<uint8_t, 4> pixel = straight(last);
    for (int64_t y = r.Min.Y; y < r.Max.Y; y++) {
      uint8_t* p = &pixels[size_t(y) * stride + size_t(4 * r.Min.X)];
      for (const colour& c : std::span(img.row(y) + r.Min.X, size_t(Dx(r)))) {
        if (c != last) pixel = straight(last = c);
        std::memcpy(p, pixel.data(), 4);
        p += 4;
      }
    }
  });
}

void show(runtime::Framebuffer& surface, const RGBA& img, int32_t layer, float x, float y,
          uint32_t flags) {
  surface.Resize(img.w, img.h);
  copyrgba(surface, img, img.bounds());
  surface.SetPlacement(flags, layer, x, y, float(img.w), float(img.h));
}

void hide(runtime::Framebuffer& surface, int32_t layer) {
  surface.SetPlacement(0, layer, 0, 0, 1, 1);
}

// ---- The painter ----

void painter::rect(Rectangle r, colour c) {
  if (!draw::Rectclip(&r, dst_.bounds())) return;
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++) over(dst_.row(y) + r.Min.X, Dx(r), c);
}

void painter::roundrect(const Rectangle& r, float rad, colour c) { roundframe(r, rad, 0, c); }

void painter::roundframe(const Rectangle& r, float rad, float w, colour c) {
  const float x0 = float(r.Min.X), y0 = float(r.Min.Y), x1 = float(r.Max.X), y1 = float(r.Max.Y);
  Path path;
  path.roundrect(x0, y0, x1, y1, rad, false);
  if (w > 0) path.roundrect(x0 + w, y0 + w, x1 - w, y1 - w, std::max(rad - w, 0.0f), true);
  path.fill(dst_, c);
}

void painter::disc(float cx, float cy, float rad, colour c) {
  auto up = [](float v) { return int64_t(std::ceil(v)); };
  roundrect(draw::Rect(int64_t(cx - rad), int64_t(cy - rad), up(cx + rad), up(cy + rad)), rad, c);
}

void painter::arc(float cx, float cy, float rad, float w, float a0, float a1, colour c) {
  if (a0 >= a1) return;
  const float outer = rad + w / 2, inner = rad - w / 2;
  const int n = std::max(8, int((a1 - a0) * outer * 0.5f));
  Path path;
  auto point = [&](int i, float r, auto&& to) {
    const float a = a0 + float(i) * (a1 - a0) / float(n);
    to(cx + r * std::sin(a), cy - r * std::cos(a));
  };
  auto line = [&](float x, float y) { path.line(x, y); };
  for (int i = 0; i <= n; i++) point(i, outer, line);
  for (int i = n; i >= 0; i--) point(i, inner, line);
  path.fill(dst_, c);
}

void painter::label(const Rectangle& r, std::string_view s, int size, colour c) {
  std::lock_guard lock(facemu);
  const FT_Face f = face(size);
  const int64_t ascent = FT_MulFix(f->ascender, f->size->metrics.y_scale);
  const int64_t descent = -FT_MulFix(f->descender, f->size->metrics.y_scale);
  const int64_t x0 = (Dx(r) * 64 - measure(f, s)) / 2 + r.Min.X * 64;
  const int64_t y0 = ascent + (Dy(r) * 64 - ascent - descent) / 2 + r.Min.Y * 64;

  letters(f, s, [&](FT_GlyphSlotRec& glyph, int64_t x) {
    constexpr FT_Matrix flip{1 << 16, 0, 0, -(1 << 16)};  // a font's y grows upwards
    FT_Outline_Transform(&glyph.outline, &flip);
    FT_Outline_Translate(&glyph.outline, x0 + x, y0);
    fill(glyph.outline, dst_, c);
  });
}

int textwidth(std::string_view s, int size) {
  std::lock_guard lock(facemu);
  return int((measure(face(size), s) + 63) / 64);
}

int labelfits(std::string_view s, int want, int64_t width) {
  while (want > 6 && textwidth(s, want) > width) want--;
  return std::max(want, 6);
}

}  // namespace screen
