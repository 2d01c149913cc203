// Where islands are, and how they and the pill look.
//
// A display that has a cut-out in its upper edge gets the island there; the others get a
// small handle in whatever inset has room. A cover screen has a tile among its buttons,
// which is a map by itself.
//
// Sizes are points. px() rounds them to pixels; layout-like lengths use pt(), which
// rounds the same for all that is not negative, in single precision.

#include "pkg/screen/island.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/words.h"
#include "pkg/screen/size.h"

namespace screen {

using draw::Dx;
using draw::Dy;
using draw::Insetrect;
using draw::Rect;

namespace {

constexpr float kHandleLen = 36, kHandleThick = 5;
constexpr float kTrackGap = 4, kTrackLen = 110, kTrackThick = 3;
constexpr float kTargetLen = 140;
constexpr float kPillW = 360, kPillH = 215, kSideW = 230, kSideH = 142, kPillGap = 6;

int64_t nearest(double v) { return std::llround(v); }
float radius(const Rectangle& r) { return float(std::min(Dx(r), Dy(r))) / 2; }

// ---- Cut-outs ----

struct cutout {
  int64_t x, y, w, h;  // in points; x below 0: centred
  islandkind kind = islandIsland;
};

// "x,y,w,h"
std::optional<cutout> parsecutout(std::string_view text) {
  int32_t v[4];
  for (int i = 0; i < 4; i++) {
    const size_t comma = text.find(',');
    const std::optional<int32_t> field = decimal(base::trim(text.substr(0, comma)));
    if (!field || (comma == text.npos) != (i == 3)) return {};
    v[i] = *field;
    text.remove_prefix(comma + 1);  // 0 after the last
  }
  if (v[2] <= 0 || v[3] <= 0) return {};
  return cutout{v[0], v[1], v[2], v[3]};
}

// By the safe area's top, unless somebody knows better.
std::optional<cutout> portraitcutout(int64_t top) {
  if (const char* set = std::getenv("PELLAGO_ISLAND")) {
    if (set == std::string_view("none")) return {};
    if (const std::optional<cutout> given = parsecutout(set)) return given;
  }
  if (model() == "iPhone19,4") return {};
  if (top >= 54) return cutout{-1, 11, 126, 37};
  if (top >= 44) return cutout{-1, 0, 209, 30, islandNotch};
  return {};
}

// ---- Places ----

struct Finder {
  const layout& l;
  const layoutin& in = l.in;

  int64_t px(float v) const { return nearest(double(v) * in.density); }
  int64_t pt(float v) const { return in.pt(v); }

  std::vector<island> find() const;
  std::optional<island> edge() const;  // above or below the screen
  std::optional<island> side(islandside side, int64_t x0,
                             int64_t width) const;  // in the inset from x0 on
  Rectangle sidepill(islandside side, int64_t x0, int64_t x1, int64_t top) const;
};

std::optional<island> Finder::edge() const {
  const int64_t mid = in.pw / 2, top = in.safe.Min.Y;
  auto across = [&](int64_t y, float length, float height) {
    return Rect(mid - px(length) / 2, y, mid + px(length) / 2, y + px(height));
  };
  const int64_t low = l.screen.Max.Y;
  const int64_t end =
      empty(l.bar) ? std::max(in.ph, low) : low + pt(20);  // of the band below the screen
  island is;

  const std::optional<cutout> c =
      in.ph >= in.pw ? portraitcutout(nearest(double(top) / in.density)) : std::nullopt;
  if (c) {
    const int64_t x = c->x < 0 ? mid - px(float(c->w)) / 2 : px(float(c->x));
    is.kind = c->kind;
    is.r = Rect(x, px(float(c->y)), x + px(float(c->w)), px(float(c->y + c->h)));
  } else {
    is.kind = islandHandle;
    int64_t cy = top / 2 - px(kTrackGap);
    if (top < pt(12)) {
      const int64_t begin = std::min(in.ph, low);
      if (end - begin < pt(12)) return {};
      is.side = sideBottom;
      cy = (end + begin) / 2;
    }
    is.r = across(cy - px(kHandleThick) / 2, kHandleLen, kHandleThick);
  }
  is.track = across(is.r.Max.Y + px(kTrackGap), kTrackLen, kTrackThick);

  const bool below = is.side == sideBottom;
  is.target = across(0, kTargetLen, 0);
  is.target.Min.Y = below ? std::min(in.ph, low) : 0;
  is.target.Max.Y = below ? end : std::max(top, is.track.Max.Y + px(kTrackGap));

  const int64_t half = std::min(Dx(l.screen) - 2 * px(kPillGap), px(kPillW)) / 2;
  const int64_t y = below ? low - px(kPillH) - px(kPillGap) : l.screen.Min.Y + px(kPillGap);
  is.pill = Rect(mid - half, y, mid + half, y + px(kPillH));
  if (half <= 0 || !draw::Rectclip(&is.pill, Rect(0, 0, in.pw, in.ph))) is.pill = {};
  return is;
}

// Beside the inset from x0 to x1.
Rectangle Finder::sidepill(islandside side, int64_t x0, int64_t x1, int64_t top) const {
  const int64_t x = side == sideLeft ? x1 + px(kPillGap) : x0 - px(kPillGap) - px(kSideW);
  return Rect(x, top, x + px(kSideW), top + px(kSideH));
}

std::optional<island> Finder::side(islandside side, int64_t x0, int64_t width) const {
  const int64_t x1 = x0 + width, mid = in.ph / 2;
  if (in.cover) {
    const Rectangle tile = covertile(l, x0, width);
    if (empty(tile)) return {};
    const int64_t h = pt(6) / 2, top = (tile.Min.Y + tile.Max.Y) / 2 - px(kSideH) / 2;
    return island{islandTile,
                  side,
                  tile,
                  Rect(x0, tile.Min.Y - h, x1, tile.Max.Y + h),
                  tile,
                  sidepill(side, x0, x1, std::max<int64_t>(0, std::min(in.ph - px(kSideH), top)))};
  }
  auto along = [&](int64_t x, float length, float thick) {
    return Rect(x, mid - px(length) / 2, x + px(thick), mid + px(length) / 2);
  };
  island is{islandHandle, side};
  is.r = along(x0 + width / 2 - px(kHandleThick) / 2, kHandleLen, kHandleThick);
  is.track = along(
      side == sideLeft ? is.r.Max.X + px(kTrackGap) : is.r.Min.X - px(kTrackGap) - px(kTrackThick),
      kTrackLen, kTrackThick);
  is.target = Rect(x0, mid - px(kTargetLen) / 2, x1, mid + px(kTargetLen) / 2);
  is.pill = sidepill(side, x0, x1, mid - px(kSideH) / 2);
  return is;
}

std::vector<island> Finder::find() const {
  const int64_t left = in.safe.Min.X, right = in.pw - in.safe.Max.X, least = pt(44);
  std::vector<island> all;
  auto add = [&](const std::optional<island>& is) {
    if (is) all.push_back(*is);
  };
  if (in.safe.Min.Y >= least || (left < least && right < least)) {
    add(edge());
    return all;
  }
  if (left >= least) add(side(sideLeft, 0, left));
  if (!all.empty() && in.cover) return all;  // one tile is enough
  if (right >= least) add(side(sideRight, in.pw - right, right));
  return all;
}

// ---- Maps ----

// The largest rectangle of these proportions within r, in its middle.
Rectangle fitin(const Rectangle& r, Point size) {
  if (empty(r) || size.X <= 0 || size.Y <= 0) return {};
  int64_t w = Dx(r), h = size.Y * w / size.X;
  if (h > Dy(r)) {
    h = Dy(r);
    w = size.X * h / size.Y;
  }
  const Point at = r.Min + Point{(Dx(r) - w) / 2, (Dy(r) - h) / 2};
  return {at, at + Point{w, h}};
}

// Lays the thumbnail over r, faintly.
void drawthumb(RGBA& dst, const Rectangle& r, const RGBA& thumb) {
  Rectangle in = r;
  if (!thumb.w || !draw::Rectclip(&in, dst.bounds())) return;
  for (int64_t y = in.Min.Y; y < in.Max.Y; y++) {
    const colour* from = thumb.row((y - r.Min.Y) * thumb.h / Dy(r));
    for (int64_t x = in.Min.X; x < in.Max.X; x++) {
      const colour over = from[(x - r.Min.X) * thumb.w / Dx(r)];
      colour& c = dst.row(y)[x];
      auto mix = [](int a, int b) { return uint8_t((7 * a + 3 * b) / 10); };
      c = {mix(c.r, over.r), mix(c.g, over.g), mix(c.b, over.b), c.a};
    }
  }
}

// Lays `top` over what is opaque in `pill`, with this opacity.
void fadein(RGBA& pill, const RGBA& top, float opacity) {
  for (size_t i = 0; i < pill.px.size(); i++) {
    colour& p = pill.px[i];
    const colour s = top.px[i];
    const float k = opacity * float(p.a) / 255, rest = 1 - k * float(s.a) / 255;
    auto mix = [&](uint8_t under, uint8_t over) {
      return uint8_t(std::min(float(under) * rest + float(over) * k, 255.0f));
    };
    p = {mix(p.r, s.r), mix(p.g, s.g), mix(p.b, s.b), p.a};
  }
}

}  // namespace

std::vector<island> islands(const layout& l) {
  if (!l.in.chrome || l.in.pw <= 0) return {};
  return Finder{l}.find();
}

Rectangle covertile(const layout& l, int64_t x0, int64_t w) {
  const layoutin& in = l.in;
  auto pt = [&](float v) { return in.pt(v); };
  int64_t b = std::max(pt(44), std::min(pt(52), w - pt(12))), top = in.ph;
  for (const button& other : l.buttons) {
    if (other.c == ctlBarKey || empty(other.r) ||
        !draw::RectXrect(other.r, Rect(x0, 0, x0 + w, in.ph)))
      continue;
    top = std::min(top, other.r.Min.Y);
    b = Dx(other.r);
  }
  const int64_t h = 3 * b / 4;
  int64_t cy = in.ph / 2;
  if (top < cy + h / 2 + pt(6)) cy = (top + pt(32)) / 2;
  const Point at{x0 + (w - b) / 2, cy - h / 2};
  if (at.Y < pt(32) || at.Y + h + pt(6) > top) return {};
  return {at, at + Point{b, h}};
}

Rectangle pillmap(const island& is, Point size, float d) {
  const int64_t m = nearest(14 * double(d));
  return fitin(Insetrect(is.pill, m), size);
}

Rectangle mapview(const Rectangle& m, const viewport& v) {
  if (v.size.X <= 0 || v.size.Y <= 0) return {};
  const double sx = double(Dx(m)) / double(v.size.X), sy = double(Dy(m)) / double(v.size.Y);
  const Vec view = v.view();
  return Rect(m.Min.X + nearest(std::max(0.0, v.ox) * sx),
              m.Min.Y + nearest(std::max(0.0, v.oy) * sy),
              m.Min.X + nearest(std::min(double(v.size.X), view.x + v.ox) * sx),
              m.Min.Y + nearest(std::min(double(v.size.Y), view.y + v.oy) * sy));
}

// ---- Looks ----

void drawsliver(painter& p, const island& is, const viewport& v, float d) {
  if (is.kind == islandTile) return drawtile(p, is, v, d);
  if (is.kind == islandHandle) p.roundrect(is.r, radius(is.r), colourpal.handle);
  if (!v.pannable()) return;
  p.roundrect(is.track, radius(is.track), colourpal.sliverTrack);

  Rectangle part = mapview(is.track, v);
  if (is.side == sideLeft || is.side == sideRight) {
    part.Min.X = is.track.Min.X;
    part.Max = {is.track.Max.X, std::max(part.Max.Y, part.Min.Y + Dx(is.track))};
  } else {
    part.Min.Y = is.track.Min.Y;
    part.Max = {std::max(part.Max.X, part.Min.X + Dy(is.track)), is.track.Max.Y};
  }
  p.roundrect(part, radius(part), colourpal.sliver);
}

void drawtile(painter& p, const island& is, const viewport& v, float d) {
  p.rect(is.r, colourpal.strip);
  p.roundrect(is.r, 9 * d, colourpal.face);
  const Rectangle edge = fitin(Insetrect(is.r, topixels(5, d)), v.size);
  if (empty(edge)) return;
  const Rectangle map = Insetrect(edge, topixels(1, d));
  p.roundrect(edge, 2 * d, colourpal.mapEdge);
  p.roundrect(map, 1.5f * d, colourpal.mapFill);
  if (!v.pannable()) return;
  Rectangle part = mapview(edge, v);
  if (!draw::Rectclip(&part, map)) return;
  p.rect(part, colourpal.viewFill);
  p.roundframe(part, 1.5f * d, std::max(1.0f, 1.5f * d), colourpal.viewEdge);
}

// The shape grows out of the island; when it is nearly open, the map appears.
RGBA renderpill(const island& is, float t, const viewport& v, const RGBA& thumb, float d) {
  const float e = 1 - std::pow(1 - t, 3.0f);
  auto grow = [e](int64_t from, int64_t to) { return from + nearest(float(to - from) * e); };
  const Rectangle shape = Rect(grow(is.r.Min.X, is.pill.Min.X), grow(is.r.Min.Y, is.pill.Min.Y),
                               grow(is.r.Max.X, is.pill.Max.X), grow(is.r.Max.Y, is.pill.Max.Y));
  RGBA img(Dx(is.pill), Dy(is.pill));
  const float q = radius(is.r);
  painter(img).roundrect(shape - is.pill.Min, q + e * (16 * d - q), colourpal.pill);
  constexpr float mapfrom = 0.6f;
  if (t < mapfrom) return img;

  RGBA top(img.w, img.h);
  painter p(top);
  const Rectangle map = pillmap(is, v.size, d) - is.pill.Min, view = mapview(map, v);
  const int64_t line = nearest(2 * d);
  p.roundrect(map, 6 * d, colourpal.mapEdge);
  p.roundrect(Insetrect(map, line), 4 * d, colourpal.mapFill);
  drawthumb(top, Insetrect(map, line), thumb);
  p.roundrect(Insetrect(view, line), d, colourpal.viewFill);
  p.roundframe(view, 3 * d, 2 * d, colourpal.viewEdge);
  fadein(img, top, (t - mapfrom) / (1 - mapfrom));
  return img;
}

// About nine samples make a pixel.
RGBA thumbnail(std::span<const uint8_t> px, int64_t sw, int64_t sh, int64_t w, int64_t h) {
  RGBA img(std::max<int64_t>(w, 1), std::max<int64_t>(h, 1));
  if (sw <= 0 || sh <= 0 || std::ssize(px) < 4 * sw * sh) return img;
  struct Block {
    int64_t from, to, step;
  };
  auto block = [](int64_t at, int64_t from, int64_t to) {
    const int64_t begin = from * at / to, end = std::max(from * (at + 1) / to, begin + 1);
    return Block{begin, end, std::max<int64_t>(1, (end - begin) / 3)};
  };
  for (int64_t y = 0; y < img.h; y++) {
    const Block rows = block(y, sh, img.h);
    for (int64_t x = 0; x < img.w; x++) {
      const Block columns = block(x, sw, img.w);
      uint32_t r = 0, g = 0, b = 0, n = 0;
      for (int64_t sy = rows.from; sy < rows.to; sy += rows.step) {
        for (int64_t sx = columns.from; sx < columns.to; sx += columns.step, n++) {
          const uint8_t* p = &px[size_t(4 * (sy * sw + sx))];
          b += p[0];
          g += p[1];
          r += p[2];
        }
      }
      img.row(y)[x] = {uint8_t(r / n), uint8_t(g / n), uint8_t(b / n), 255};
    }
  }
  return img;
}

}  // namespace screen
