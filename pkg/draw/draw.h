// The vocabulary of everything that draws: points and rectangles, compositing
// operators, channel descriptors (how a pixel is laid out), the colour map's
// rule, and an integer sine and cosine.
//
// Constants and pure functions, safe from any task. Coordinates are 64 bits
// wide, so sums and differences of guest coordinates, which have 32, never
// overflow. An image's own coordinates fit 32 bits: Badrect sees to that.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>

#include "base/numbers.h"

namespace draw {

// A broken invariant of the engine, or pixels asked for beyond an image's store.
// It stops the draw and nothing else: the draw device tells its client that the
// draw failed. No catch of a std::exception meets it.
struct Fault {
  std::string text;
};

// --- Geometry. Y grows downwards.

struct Point {
  int64_t X = 0, Y = 0;

  std::string String() const;  // "[3 -4]"

  friend constexpr bool operator==(Point, Point) = default;
  friend constexpr Point operator+(Point p, Point q) { return {p.X + q.X, p.Y + q.Y}; }
  friend constexpr Point operator-(Point p, Point q) { return {p.X - q.X, p.Y - q.Y}; }
  friend constexpr Point operator*(Point p, int64_t n) { return {p.X * n, p.Y * n}; }
  constexpr Point& operator+=(Point q) { return *this = *this + q; }
  constexpr Point& operator-=(Point q) { return *this = *this - q; }
};

// The points with Min <= p < Max. Adding a point moves it.
struct Rectangle {
  Point Min, Max;

  std::string String() const;  // "[0 0] [640 480]"

  friend constexpr bool operator==(const Rectangle&, const Rectangle&) = default;
  friend constexpr Rectangle operator+(const Rectangle& r, Point p) {
    return {r.Min + p, r.Max + p};
  }
  friend constexpr Rectangle operator-(const Rectangle& r, Point p) {
    return {r.Min - p, r.Max - p};
  }
  constexpr Rectangle& operator+=(Point p) { return *this = *this + p; }
  constexpr Rectangle& operator-=(Point p) { return *this = *this - p; }
};

inline constexpr Point ZP{};
inline constexpr Rectangle ZR{};

constexpr Rectangle Rect(int64_t x0, int64_t y0, int64_t x1, int64_t y1) {
  return {{x0, y0}, {x1, y1}};
}
constexpr int64_t Dx(const Rectangle& r) { return r.Max.X - r.Min.X; }
constexpr int64_t Dy(const Rectangle& r) { return r.Max.Y - r.Min.Y; }
constexpr bool empty(const Rectangle& r) { return Dx(r) <= 0 || Dy(r) <= 0; }

constexpr bool Ptinrect(Point p, const Rectangle& r) {
  return r.Min.X <= p.X && p.X < r.Max.X && r.Min.Y <= p.Y && p.Y < r.Max.Y;
}
// Whether r lies within s.
constexpr bool Rectinrect(const Rectangle& r, const Rectangle& s) {
  return s.Min.X <= r.Min.X && r.Max.X <= s.Max.X && s.Min.Y <= r.Min.Y && r.Max.Y <= s.Max.Y;
}
// Whether they overlap.
constexpr bool RectXrect(const Rectangle& r, const Rectangle& s) {
  return r.Min.X < s.Max.X && s.Min.X < r.Max.X && r.Min.Y < s.Max.Y && s.Min.Y < r.Max.Y;
}

// n off each side.
constexpr Rectangle Insetrect(const Rectangle& r, int64_t n) {
  return {r.Min + Point{n, n}, r.Max - Point{n, n}};
}
Rectangle Canonrect(const Rectangle& r);  // corners put in order
// r1 becomes the box around both.
constexpr void Combinerect(Rectangle* r1, const Rectangle& r2) {
  *r1 = Rect(std::min(r1->Min.X, r2.Min.X), std::min(r1->Min.Y, r2.Min.Y),
             std::max(r1->Max.X, r2.Max.X), std::max(r1->Max.Y, r2.Max.Y));
}
// Cuts *rp to b; false, and nothing changed, when they don't overlap.
constexpr bool Rectclip(Rectangle* rp, const Rectangle& b) {
  if (!RectXrect(*rp, b)) return false;
  *rp = Rect(std::max(rp->Min.X, b.Min.X), std::max(rp->Min.Y, b.Min.Y),
             std::min(rp->Max.X, b.Max.X), std::min(rp->Max.Y, b.Max.Y));
  return true;
}
// Whether r is no rectangle for an image: empty, or too large or too far out
// for pixel addresses.
bool Badrect(const Rectangle& r);

// Where a point falls in a rectangle that tiles the plane.
constexpr int64_t Drawreplxy(int64_t min, int64_t max, int64_t x) {
  return min <= x && x < max ? x : min + base::floormod(x - min, max - min);
}
constexpr Point Drawrepl(const Rectangle& r, Point p) {
  return {Drawreplxy(r.Min.X, r.Max.X, p.X), Drawreplxy(r.Min.Y, r.Max.Y, p.Y)};
}

// --- Compositing operators: S is the source as the mask lets it through, D the
// destination. An operator is the union of the regions that it keeps.

enum Drawop : int {
  Clear = 0,
  DoutS = 1,  // destination where there is no source
  SoutD = 2,  // source where there is no destination
  SxorD = 3,
  DxorS = SxorD,
  DinS = 4,  // destination where there is source
  D = 5,
  DatopS = 6,
  DoverS = 7,
  SinD = 8,  // source where there is destination
  SatopD = 9,
  S = 10,
  SoverD = 11,  // the usual drawing operator
  Ncomp = 12,   // from here on, and below 0, a draw does nothing
};

// --- Channel descriptors: a byte a channel, type << 4 | bits. The lowest byte
// describes the channel in the lowest bits of the pixel.

enum { CRed, CGreen, CBlue, CGrey, CAlpha, CMap, CIgnore, NChan };

constexpr int TYPE(uint32_t c) { return c >> 4 & 15; }
constexpr int NBITS(uint32_t c) { return c & 15; }

inline constexpr uint32_t GREY1 = 0x31;
inline constexpr uint32_t GREY2 = 0x32;
inline constexpr uint32_t GREY4 = 0x34;
inline constexpr uint32_t GREY8 = 0x38;
inline constexpr uint32_t CMAP8 = 0x58;
inline constexpr uint32_t RGB15 = 0x61051525;
inline constexpr uint32_t RGB16 = 0x51625;
inline constexpr uint32_t RGB24 = 0x81828;
inline constexpr uint32_t RGBA32 = 0x8182848;
inline constexpr uint32_t ARGB32 = 0x48081828;
inline constexpr uint32_t XRGB32 = 0x68081828;
inline constexpr uint32_t BGR15 = 0x61251505;
inline constexpr uint32_t BGR24 = 0x281808;
inline constexpr uint32_t ABGR32 = 0x48281808;
inline constexpr uint32_t XBGR32 = 0x68281808;

// The descriptor of an old image's log2 depth, 0 to 3.
inline constexpr uint32_t Drawld2chan[] = {GREY1, GREY2, GREY4, CMAP8};

int Chantodepth(uint32_t c);        // bits a pixel; 0 for a bad descriptor
std::string Chantostr(uint32_t c);  // "x8r8g8b8"; empty for a bad descriptor

// The words, or bytes, that one row of r takes, with the partly used ones at
// both ends. A depth outside 1 to 32 is a Fault.
int64_t Wordsperline(const Rectangle& r, int depth);
int64_t Bytesperline(const Rectangle& r, int depth);

// --- Colours: r << 24 | g << 16 | b << 8 | a, premultiplied by alpha.

inline constexpr uint32_t DOpaque = 0xFFFFFFFF;
inline constexpr uint32_t DWhite = 0xFFFFFFFF;
inline constexpr uint32_t DTransparent = 0x00000000;
inline constexpr uint32_t DBlack = 0x000000FF;
inline constexpr uint32_t DNofill = 0xFFFFFF00;  // no colour: leave the pixels alone
inline constexpr uint32_t DNotacolor = DNofill;

// The colour 0xRRGGBB of index c, 0 to 255, of the colour map: a cube of 4x4x4
// colours in four shades each, and greys.
constexpr int Cmap2rgb(int c) {
  int r = c >> 6, v = c >> 4 & 3;
  int j = (c - v + r) & 15;
  int g = j >> 2, b = j & 3;
  int den = r > g ? r : g;
  if (b > den) den = b;
  if (den == 0) return v * 0x111111;
  int num = 17 * (4 * den + v);
  return r * num / den << 16 | g * num / den << 8 | b * num / den;
}

// --- Sine and cosine, scaled.

inline constexpr int ICOSSCALE = 1024;

struct Cossin {
  int64_t cos, sin;
  friend constexpr bool operator==(Cossin, Cossin) = default;
};
Cossin Icossin(int64_t deg);            // of whole degrees
Cossin Icossin2(int64_t x, int64_t y);  // of the direction from (0, 0) to (x, y)

// --- Line ends, window refresh, fonts, warps.

// The end of a line: one of these in the bits of Endmask. An arrow's other bits
// hold its measures.
enum { Endsquare = 0, Enddisc = 1, Endarrow = 2, Endmask = 31 };

// How a window gets back what was hidden.
enum { Refbackup = 0, Refnone = 1, Refmesg = 2 };

// A character in a font's strike: its left edge, the rows it uses, how far from
// the pen it begins, and how far the pen moves.
struct Fontchar {
  int X;
  uint8_t Top, Bottom;
  int8_t Left;
  uint8_t Width;
};

// The source position of a destination position (u, v): M * (u, v, 1), with 13
// fractional bits. The last row is not used.
struct Warp {
  int32_t M[3][3];
  int Flags;
};
enum {
  WFintupscale = 1,  // the caller says: an enlargement along the axes
  WFidentity = 2,    // the caller says: nothing but a move
};

}  // namespace draw
