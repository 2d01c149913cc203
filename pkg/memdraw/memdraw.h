// Images in memory and everything that draws on them: compositing, pixel data in
// and out, lines, polygons, ellipses, text and warps.
//
// Who owns what. An image is one record with one owner, a unique_ptr; dropping it
// frees it. It is a view of a pixel store that several images may share: windows
// share their screen's, and the host's screen may go on holding a store that the
// kernel has replaced. A store goes with its last holder. Every Memimage* in an
// argument or a record only borrows.
//
// Nothing here locks. Whoever draws on an image that others can reach serialises
// that; draws on unrelated images may run at once.
//
// What can go wrong. Drawing reports nothing: what clips away, or makes no sense,
// draws nothing. A broken invariant, which only a fault in the program or an image
// described wrongly can cause, is thrown as a Fault before a pixel outside the
// store is touched; std::bad_alloc and std::length_error may come as well. Pixels
// drawn until then stay.
#pragma once

#include <any>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "pkg/draw/draw.h"
#include "pkg/memdraw/defont.h"

namespace memdraw {

using namespace draw;
using base::Err;
using base::Result;

// --- Images (image.cpp).

// The colours of a colour map: red, green, blue of each index, and the index for
// a colour of 4-bit parts at r << 8 | g << 4 | b.
struct Memcmap {
  uint8_t Cmap2rgb[768];
  uint8_t Rgb2cmap[4096];
};
extern const Memcmap& Memdefcmap;  // made by Memimageinit

// A pixel store.
struct Memdata {
  std::span<uint8_t> Bdata;    // the pixels
  std::shared_ptr<void> Base;  // what keeps them in memory; nothing for bytes that always are

  // The n bytes from an offset on; a Fault when they are not all in the store.
  // Pixel loops ask once a row and then run free.
  uint8_t* bytes(int64_t offset, int64_t n) const {
    if (offset < 0 || n < 0 || offset > int64_t(Bdata.size()) - n) [[unlikely]]
      outside();
    return Bdata.data() + offset;
  }

 private:
  [[noreturn]] static void outside();
};

struct Memlayer;

// A rectangle of pixels. A row begins on a 32-bit word. Pixels below 8 bits are
// packed from the top bit of a byte on; wider ones are little-endian integers.
//
// Clipr may be any rectangle: what is drawn is always cut to R as well. Depth, Chan,
// Shift and Nbits belong together; Memsetchan sets them.
struct Memimage {
  Rectangle R;      // coordinates are absolute: R.Min need not be (0, 0)
  Rectangle Clipr;  // where pixels may be drawn, and read as a source or mask
  int Depth = 0;    // bits a pixel: 1, 2, 4, 8, 16, 24 or 32
  uint32_t Chan = 0;
  const Memcmap* Cmap = &Memdefcmap;
  std::shared_ptr<Memdata> Data;
  int64_t Zero = 0;                 // offset in the store of pixel (0, 0), which need not exist
  int64_t Width = 0;                // 32-bit words a row
  std::unique_ptr<Memlayer> Layer;  // only for a window
  uint32_t Flags = 0;
  int Shift[NChan] = {};  // of each type of channel: its lowest bit in a pixel
  int Nbits[NChan] = {};  // and its bits, 0 where the image lacks it
};

// Memimage::Flags.
enum : uint32_t {
  Frepl = 1,    // tiles the plane
  Fsimple = 2,  // one pixel
  Fgrey = 4,    // has a grey channel
  Falpha = 8,   // has an alpha channel
};

// How a window lies on its screen (pkg/memlayer works with these). A window is an
// image over the pixels of the screen's image.
using Refreshfn = void (*)(Memimage* dst, const Rectangle& r, const std::any& value);

struct Memscreen {
  Memimage* Frontmost = nullptr;
  Memimage* Rearmost = nullptr;
  Memimage* Image = nullptr;  // whose pixels the windows share
  Memimage* Fill = nullptr;   // painted where a window was; may be null
};

struct Memlayer {
  Rectangle Screenr;  // the window on the screen
  Point Delta;        // from the window's own coordinates to the screen's
  Memscreen* Screen = nullptr;
  Memimage* Front = nullptr;  // the next window towards the front
  Memimage* Rear = nullptr;
  bool Clear = false;              // wholly visible
  std::unique_ptr<Memimage> Save;  // the hidden parts, in the window's own coordinates
  Refreshfn refreshfn = nullptr;   // repaints instead of Save
  std::any Refreshptr;             // its value
};

inline constexpr int64_t Maxmemimage = 0x10000000;  // bytes an image's rows may take

// The constant images, each one pixel that fills the plane. A null mask is Memopaque.
extern Memimage *Memwhite, *Memblack, *Memopaque, *Memtransparent;

// Makes the constant images and the colour map; needed before any drawing. Later
// calls do nothing.
Err Memimageinit();

// A new image, all zero: black and, with alpha, transparent.
Result<std::unique_ptr<Memimage>> Allocmemimage(const Rectangle& r, uint32_t ch);
// An image over given pixels. That the store has room for r is not checked.
Result<std::unique_ptr<Memimage>> Allocmemimaged(const Rectangle& r, uint32_t ch,
                                                 std::shared_ptr<Memdata> md);
// A second image over the pixels of i, where every point has the same pixel.
Result<std::unique_ptr<Memimage>> Sharememimage(const Memimage* i, const Rectangle& r);
// Describes an image's pixels anew. After an error the image is of no use.
Err Memsetchan(Memimage* i, uint32_t ch);

// Gives every pixel a colour, whatever Clipr is. Below 32 bits a pixel this also
// overwrites the bits beside R in the words at the ends of a row.
void Memfillcolor(Memimage* i, uint32_t val);

constexpr int64_t Byteaddr(const Memimage* i, Point p) {
  return i->Zero + 4 * i->Width * p.Y + (p.X * i->Depth >> 3);
}
constexpr int64_t Wordaddr(const Memimage* i, Point p) { return Byteaddr(i, p) & ~int64_t(3); }

// A pixel's value, repeated to fill 32 bits, and as a colour; a colour as a value.
uint32_t pixelbits(const Memimage* i, Point pt);
uint32_t imgtorgba(const Memimage* i, uint32_t val);
uint32_t rgbatoimg(const Memimage* i, uint32_t rgba);

// The number in a text field of an image or font header, after blanks, up to the
// first other byte.
int atoi(std::span<const uint8_t> b);

// Widens the low n bits of a value to 8 by repeating them: replbit[n][value].
struct Replbit {
  uint8_t bits[9][256];
  constexpr const uint8_t* operator[](int n) const { return bits[n]; }
};
inline constexpr Replbit replbit = [] {
  Replbit t{};
  for (int n = 1; n <= 8; n++) {
    int max = (1 << n) - 1;
    for (int v = 0; v < 256; v++) t.bits[n][v] = (v & max) * (65535 / max) >> 8;
  }
  return t;
}();

constexpr uint8_t greylevel(uint32_t r, uint32_t g, uint32_t b) {
  return (156763 * r + 307758 * g + 59769 * b) >> 19;
}

// --- Limits (image.cpp).

// A few bytes from a guest can ask for days of drawing. Whoever draws for guests gives
// the calling task an allowance first: pixels, and steps that take about as long. The
// draw that uses it up ends as a Fault, as does every later one.
inline constexpr int64_t Unlimited = INT64_MAX;
extern constinit thread_local int64_t Allowance;  // at first Unlimited
[[noreturn]] void overdrawn();
inline void spend(int64_t steps) {
  if ((Allowance -= steps) < 0) [[unlikely]]
    overdrawn();
}

// --- Compositing (draw.cpp, pipeline.cpp).

// Draws src, seen through mask, on r of dst. p0 in src and p1 in mask belong to
// r.Min. A source or mask with Frepl tiles the plane, so its point may lie anywhere.
void Memimagedraw(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
                  Drawop op);

// Cut r to what dst, src and mask all have; false when nothing is left. Moves the
// points along and sets the source and mask rectangles. Drawclip also brings the
// points into a tiling source or mask.
bool Drawclip(Memimage* dst, Rectangle* r, Memimage* src, Point* p0, Memimage* mask, Point* p1,
              Rectangle* sr, Rectangle* mr);
bool Drawclipnorepl(Memimage* dst, Rectangle* r, Memimage* src, Point* p0, Memimage* mask,
                    Point* p1, Rectangle* sr, Rectangle* mr);
// The same for a destination that is only given by its rectangles.
bool Drawclipnorepl_(const Rectangle& dr, const Rectangle& dclipr, Rectangle* r, Memimage* src,
                     Point* p0, Memimage* mask, Point* p1, Rectangle* sr, Rectangle* mr);

// A draw after clipping.
struct Memdrawparam {
  Memimage* Dst = nullptr;
  Rectangle R;
  Memimage* Src = nullptr;
  Rectangle Sr;  // of R's size; may run over the edge of a tiling source
  Memimage* Mask = nullptr;
  Rectangle Mr;
  Drawop Op = Clear;
  uint32_t State = 0;
  uint32_t Mval = 0, Mrgba = 0;             // a mask of one pixel: its bits and its colour
  uint32_t Sval = 0, Srgba = 0, Sdval = 0;  // a source likewise, and as a pixel of Dst
};

// Memdrawparam::State.
enum : uint32_t {
  Simplesrc = 1,   // the source is one tiling pixel
  Simplemask = 2,  // the mask is
  Replsrc = 4,
  Replmask = 8,
  Fullmask = 16,  // the mask is one tiling pixel, all ones
};

// Hook for an accelerated back end: true when it has done the whole draw. Loads and
// warps announce with it what they are about to change, and ignore the answer;
// they set only Dst, R and, for a warp, Src.
extern bool (*Hwdraw)(const Memdrawparam& par);

// The hook that everything that may meet a window draws with: shapes, text and the
// draw device. It refuses windows until pkg/memlayer has set it.
extern void (*Memdraw)(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask,
                       Point p1, Drawop op);
void memdrawnolayer(Memimage* dst, Rectangle r, Memimage* src, Point p0, Memimage* mask, Point p1,
                    Drawop op);

// Each byte of x times a1, plus the same byte of y times a2, over 255, to the
// nearest. A sum above 255, which premultiplied colours never give, spoils its
// neighbour.
constexpr uint32_t calc42(uint32_t a1, uint32_t x, uint32_t a2, uint32_t y) {
  uint32_t a = (x & 0x00FF00FF) * a1 + (y & 0x00FF00FF) * a2;
  uint32_t b = (x >> 8 & 0x00FF00FF) * a1 + (y >> 8 & 0x00FF00FF) * a2;
  uint32_t lo = (a + ((a + 0x800080) >> 8 & 0x00FF00FF) + 0x800080) >> 8 & 0x00FF00FF;
  uint32_t hi = (b + ((b + 0x800080) >> 8 & 0x00FF00FF) + 0x800080) & 0xFF00FF00;
  return lo | hi;
}

// --- Pixel data in and out (load.cpp). For plain images, not windows.

// Rows as the image stores them, each Bytesperline(r, depth) long. The results are
// the bytes used, or written.
Result<int64_t> Loadmemimage(Memimage* i, const Rectangle& r, std::span<const uint8_t> data);
Result<int64_t> Cloadmemimage(Memimage* i, const Rectangle& r, std::span<const uint8_t> data);
Result<int64_t> Unloadmemimage(Memimage* i, const Rectangle& r, std::span<uint8_t> data);

// --- Lines (line.cpp). In all shapes sp is the source point that belongs to the
// shape's first point or centre.

// A line 2 * radius + 1 pixels wide, drawn only inside clipr.
void Memimageline_(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                   Memimage* src, Point sp, Rectangle clipr, Drawop op);
Rectangle Memlinebbox(Point p0, Point p1, int end0, int end1, int64_t radius);
int64_t Memlineendsize(int end);  // how far an end stands out beyond the line's edge

// The hook for lines, like Memdraw.
extern void (*Memline)(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                       Memimage* src, Point sp, Drawop op);
void memlinenolayer(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                    Memimage* src, Point sp, Drawop op);

// --- Polygons (poly.cpp).

// The open line through the points.
void Mempoly(Memimage* dst, std::span<const Point> vert, int end0, int end1, int64_t radius,
             Memimage* src, Point sp, Drawop op);
// The closed polygon, filled where (winding number & w) is not 0: 1 is even-odd, ~0 nonzero.
void Memfillpoly(Memimage* dst, std::span<const Point> vert, int w, Memimage* src, Point sp,
                 Drawop op);
// The same for points with fixshift fractional bits; detail keeps parts thinner than a pixel.
void Memfillpolysc_(Memimage* dst, std::span<const Point> vert, int w, Memimage* src, Point sp,
                    bool detail, int fixshift, Drawop op);

// --- Ellipses and arcs (ellipse.cpp). t < 0 fills; else the outline is 2t + 1 wide.

void Memellipse(Memimage* dst, Point c, int64_t a, int64_t b, int64_t t, Memimage* src, Point sp,
                Drawop op);
// From alpha through phi more degrees, counterclockwise from the X axis.
void Memarc(Memimage* dst, Point c, int64_t a, int64_t b, int64_t t, Memimage* src, Point sp,
            int64_t alpha, int64_t phi, Drawop op);

// --- Text (string.cpp, defont.cpp).

struct Memsubfont {
  std::string Name;
  int16_t N = 0;                   // characters
  uint8_t Height = 0;              // of a line
  int8_t Ascent = 0;               // from its top to the baseline
  int32_t Min = 0;                 // the first character's code
  std::vector<Fontchar> Info;      // N + 1: the last marks where the strike ends
  std::unique_ptr<Memimage> Bits;  // the strike: all characters side by side
};

Result<Memsubfont> Getmemdefont();

// Draws UTF-8 text up to its first zero byte, its top left at p; returns the point after it.
Point Memimagestring(Memimage* b, Point p, Memimage* color, Point cp, const Memsubfont& f,
                     std::string_view cs);
Point Memsubfontwidth(const Memsubfont& f, std::string_view cs);

// --- Warps (warp.cpp).

// Draws the part sr of s through w on r of d. dp0 and sp0 are the origins of the two
// sides. For plain images, with S and SoverD; other operators draw nothing.
void Memaffinewarp(Memimage* d, Point dp0, Rectangle r, Memimage* s, Rectangle sr, Point sp0,
                   const Warp& w, bool smooth, Drawop op);

}  // namespace memdraw
