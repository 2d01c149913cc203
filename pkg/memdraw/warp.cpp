// Affine warps: enlarged, turned and slanted pictures.
//
// The centre of each pixel of the destination is taken back into the source, in
// fixed point with 13 fractional bits. The colour there is the nearest pixel's or,
// when smooth, a blend of four. Row by row the colours are gathered first and then
// written in the destination's format. An enlargement along the axes shows each row
// of the source on several rows: those write the same colours again.
//
// Reading and writing are loops made for each usual format, so no pixel asks what it
// is. Colours are taken as they are stored: alpha is not multiplied in or out.

#include <algorithm>
#include <cstring>

#include "pkg/memdraw/colour.h"

namespace memdraw {
namespace {

constexpr int Fraction = 13;
constexpr int64_t One = 1 << Fraction;

// How a pixel lies in memory.
struct Layout {
  uint32_t chan;
  int depth = 0;
  uint32_t used = 0;  // the bits that hold something; a wide pixel's others stay as they are

  constexpr explicit Layout(uint32_t chan) : chan(chan) {
    for (uint32_t c = chan; c; c >>= 8) {
      if (TYPE(c) != CIgnore) used |= ((1u << NBITS(c)) - 1) << depth;
      depth += NBITS(c);
    }
  }
  int shift(int64_t x) const { return depth < 8 ? 8 - depth - (x * depth & 7) : 0; }
  int size() const { return (depth + 7) / 8; }

  uint32_t load(const uint8_t* p, int64_t x) const {
    uint32_t v = 0;
    std::memcpy(&v, p, size());
    return v >> shift(x) & used;
  }
  void store(uint8_t* p, int64_t x, uint32_t v) const {
    const uint32_t mask = used << shift(x);
    if (depth < 8 || used != ~0u >> (32 - depth)) {
      uint32_t old = 0;
      std::memcpy(&old, p, size());
      v = (v << shift(x) & mask) | (old & ~mask);
    }
    std::memcpy(p, &v, size());
  }
};

// The layout for a descriptor that is known here, or else, for 0, the image's own.
template <uint32_t Chan>
Layout layout(const Memimage* i) {
  constexpr Layout known(Chan);
  return Chan ? known : Layout(i->Chan);
}

struct Source {
  const Memimage* i;
  Rectangle r;            // what may be read
  const uint8_t* origin;  // the pixel at r.Min

  explicit Source(const Memimage* i, const Rectangle& r) : i(i), r(r) {
    int64_t first = Byteaddr(i, r.Min), last = Byteaddr(i, r.Max - Point{1, 1});
    origin = i->Data->bytes(first, last + (i->Depth + 7) / 8 - first);
  }

  template <uint32_t Chan>
  uint32_t at(int64_t x, int64_t y) const {
    if (!Ptinrect({x, y}, r)) {
      if (!(i->Flags & Frepl)) return 0;
      x = Drawreplxy(r.Min.X, r.Max.X, x);
      y = Drawreplxy(r.Min.Y, r.Max.Y, y);
    }
    const Layout l = layout<Chan>(i);
    const uint8_t* p =
        origin + 4 * i->Width * (y - r.Min.Y) + (x * l.depth >> 3) - (r.Min.X * l.depth >> 3);
    return tocolour(l.chan, i->Cmap, l.load(p, x));
  }
};

// The colours at q, q + step and so on.
template <uint32_t Chan>
void nearest(const Source& s, Point q, Point step, std::span<uint32_t> colours) {
  for (uint32_t& c : colours) {
    c = s.at<Chan>(q.X >> Fraction, q.Y >> Fraction);
    q += step;
  }
}

// Two of a colour's channels, 32 bits apart, so that both can be blended at once.
uint64_t pair(uint32_t c, int shift) {
  return (c >> shift & 0xFF) | uint64_t(c >> shift & 0xFF00) << 24;
}
uint64_t between(uint64_t a, uint64_t b, int64_t t) {
  return (a * (One - t) + b * t) >> Fraction & 0x000000FF000000FF;
}

template <uint32_t Chan>
void smooth(const Source& s, Point q, Point step, std::span<uint32_t> colours) {
  for (uint32_t& c : colours) {
    const int64_t x = q.X >> Fraction, y = q.Y >> Fraction;
    const int64_t dx = q.X & (One - 1), dy = q.Y & (One - 1);
    const uint32_t c00 = s.at<Chan>(x, y), c01 = s.at<Chan>(x + 1, y);
    const uint32_t c10 = s.at<Chan>(x, y + 1), c11 = s.at<Chan>(x + 1, y + 1);
    c = 0;
    for (int shift : {0, 16}) {
      uint64_t above = between(pair(c00, shift), pair(c01, shift), dx);
      uint64_t below = between(pair(c10, shift), pair(c11, shift), dx);
      uint64_t both = between(above, below, dy);
      c |= uint32_t((both | both >> 24) & 0xFFFF) << shift;
    }
    q += step;
  }
}

// Writes a row that begins at the pixel x, in the byte *row; or blends it in.
template <uint32_t Chan, bool Blend>
void write(const Memimage* i, uint8_t* row, int64_t x, std::span<const uint32_t> colours) {
  const Layout l = layout<Chan>(i);
  const int64_t base = x * l.depth >> 3;
  for (uint32_t c : colours) {
    uint8_t* p = row + (x * l.depth >> 3) - base;
    uint32_t alpha = c & 255;
    if (Blend && alpha < 255)
      c = calc42(alpha, c, 255 - alpha, tocolour(l.chan, i->Cmap, l.load(p, x)));
    if (!Blend || alpha > 0) l.store(p, x, topixel(l.chan, i->Cmap, c));
    x++;
  }
}

struct Format {
  uint32_t chan;
  void (*nearest)(const Source&, Point q, Point step, std::span<uint32_t> colours);
  void (*smooth)(const Source&, Point q, Point step, std::span<uint32_t> colours);
  void (*write)(const Memimage* i, uint8_t* row, int64_t x, std::span<const uint32_t> colours);
  void (*blend)(const Memimage* i, uint8_t* row, int64_t x, std::span<const uint32_t> colours);
};
template <uint32_t Chan>
constexpr Format format = {Chan, nearest<Chan>, smooth<Chan>, write<Chan, false>,
                           write<Chan, true>};
constexpr Format formats[] = {
    format<XRGB32>, format<ARGB32>, format<ABGR32>, format<XBGR32>, format<RGBA32>,
    format<RGB24>,  format<BGR24>,  format<RGB16>,  format<RGB15>,  format<BGR15>,
    format<CMAP8>,  format<GREY8>,  format<GREY4>,  format<GREY2>,  format<GREY1>,
};

const Format& formatof(const Memimage* i) {
  for (const Format& f : formats)
    if (f.chan == i->Chan) return f;
  return format<0>;
}

int32_t low32(int64_t v) { return int32_t(v); }

// How far a destination pixel's centre is from the origin.
Point centre(Point p) { return {low32(p.X * One + One / 2), low32(p.Y * One + One / 2)}; }

}  // namespace

void Memaffinewarp(Memimage* d, Point dp0, Rectangle r, Memimage* s, Rectangle sr, Point sp0,
                   const Warp& w, bool smooth, Drawop op) {
  if (op != S && op != SoverD) return;
  const auto& m = w.M;
  Point q = centre(r.Min - dp0);
  if (w.Flags & WFidentity) {
    q = {low32(q.X + m[0][2]) >> Fraction, low32(q.Y + m[1][2]) >> Fraction};
    const Point offset = sp0 + q - r.Min;
    if (s->Flags & Frepl || Rectclip(&r, sr - offset))
      Memimagedraw(d, r, s, r.Min + offset, nullptr, ZP, op);
    return;
  }

  if (!Rectclip(&r, d->Clipr) || !Rectclip(&r, d->R)) return;
  if (!Rectclip(&sr, s->Clipr) || !Rectclip(&sr, s->R)) return;
  if (empty(r) || empty(sr)) return;
  spend((smooth ? 16 : 4) * Dx(r) * Dy(r));
  Hwdraw({.Dst = d, .R = r, .Src = s});

  q = centre(r.Min - dp0);
  auto coordinate = [&](const int32_t* row) {
    return low32((q.X * row[0] >> Fraction) + (q.Y * row[1] >> Fraction) + row[2]);
  };
  q = sp0 * One + Point{coordinate(m[0]), coordinate(m[1])};
  Point right = {m[0][0], m[1][0]}, down = {m[0][1], m[1][1]};
  if (w.Flags & WFintupscale && !smooth) {
    right = {std::max<int64_t>(right.X, 0), 0};
    down = {0, std::max<int64_t>(down.Y, 0)};
  }
  const bool repeats = !smooth && right.Y == 0 && down.X == 0;

  const Source source(s, sr);
  const Format &from = formatof(s), &to = formatof(d);
  const auto read = smooth ? from.smooth : from.nearest;
  const auto write = op == SoverD && s->Flags & Falpha ? to.blend : to.write;
  std::vector<uint32_t> colours(Dx(r));
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++, q += down) {
    if (!repeats || y == r.Min.Y || q.Y >> Fraction != (q.Y - down.Y) >> Fraction)
      read(source, q, right, colours);
    uint8_t* row = d->Data->bytes(Byteaddr(d, {r.Min.X, y}), Bytesperline(r, d->Depth));
    write(d, row, r.Min.X, colours);
  }
}

}  // namespace memdraw
