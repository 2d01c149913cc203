// Draws of all kinds are compared with a model that looks at one pixel at a time and
// knows neither rows nor fast paths.

#include <cstring>
#include <functional>

#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

// Writes the low bytes of v as the pixel at p, relying on the lowest byte coming first in memory.
// Below 8 bits a pixel shares its byte with others, so the byte is read, the pixel's own bits are
// cleared and v is put in their place. v must not be wider than the pixel, or it would spill into
// the neighbour on its left.
void setpixel(Memimage* i, Point p, uint32_t v) {
  int size = (i->Depth + 7) / 8;
  uint8_t* b = i->Data->bytes(Byteaddr(i, p), size);
  if (i->Depth < 8) {
    // Pixels fill a byte from the top bit down. With two bits each, X = 5 starts at bit 10 & 7 = 2
    // from the top, which makes the shift 8 - 2 - 2 = 4. The & also serves negative X: at one bit,
    // X = -1 gives 7 and so shift 0.
    int shift = 8 - i->Depth - (p.X * i->Depth & 7);
    v = (*b & ~(((1 << i->Depth) - 1) << shift)) | v << shift;
  }
  std::memcpy(b, &v, size);
}

// Drawrepl brings p into R first, so a tiling image answers for any point. Clip rectangles play no
// part here; gives looks at them.
uint32_t colourat(const Memimage* i, Point p) {
  return imgtorgba(i, pixelbits(i, Drawrepl(i->R, p)));
}

// Copies the whole store byte for byte, which needs both stores to have one layout. So i must have
// a store of its own and not be a view into a larger one.
Image copyof(const Memimage* i) {
  Image copy = make(i->R, i->Chan);
  copy->Clipr = i->Clipr;
  copy->Flags = i->Flags;
  std::ranges::copy(i->Data->Bdata, copy->Data->Bdata.begin());
  return copy;
}

int grey(uint32_t rgba) { return greylevel(rgba >> 24, rgba >> 16 & 255, rgba >> 8 & 255); }

// The colour that op gives one pixel: everything is worked out exactly and rounded
// where the engine rounds.
uint32_t composite(uint32_t s, int ma, uint32_t d, int op) {
  // Divides by 255 and rounds to the nearest whole number: 127 gives 509 / 510 = 0 and 128 gives
  // 511 / 510 = 1.
  auto over255 = [](int v) { return (2 * v + 255) / 510; };
  int sa = over255((s & 255) * ma), da = d & 255;
  // The operator's bits choose how much of source and destination remains, each depending on the
  // alpha of the other. With both source bits set fs is 255 whatever da is.
  int fs = (op & SoutD ? 255 - da : 0) + (op & SinD ? da : 0);
  int fd = (op & DoutS ? 255 - sa : 0) + (op & DinS ? sa : 0);
  // The mask weakens the source directly, but the destination only by way of sa. So under a mask
  // of 0 the operator S, which keeps nothing of the destination, gives 0 and not the old pixel.
  fs = over255(fs * ma);
  uint32_t out = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    // Both products are added before the one rounding; rounding each alone could be off by one.
    // Alpha goes through the same sum as the colours, since they are already multiplied by it.
    out |= over255(fs * (s >> shift & 255) + fd * (d >> shift & 255)) << shift;
  }
  return out;
}

struct Draw {
  Memimage* dst;
  Rectangle r;
  Memimage* src;
  Point p0;
  Memimage* mask;
  Point p1;
  int op;
};

// Whether a source or mask has a pixel at p at all. Where it has none, the draw must leave the
// destination as it was, even with operators that would clear it.
bool gives(const Memimage* i, Point p) {
  return Ptinrect(p, i->Clipr) && (i->Flags & Frepl || Ptinrect(p, i->R));
}

// Compares the destination after a draw with what each pixel should be.
void expectdrawn(const Draw& w, const Memimage* before, const Memimage* src) {
  const Memimage* mask = w.mask ? w.mask : Memopaque;
  // Goes over the whole destination and not just w.r, so that a pixel changed outside the
  // rectangle is noticed too.
  for (int64_t y = w.dst->R.Min.Y; y < w.dst->R.Max.Y; y++) {
    for (int64_t x = w.dst->R.Min.X; x < w.dst->R.Max.X; x++) {
      // p0 and p1 are the points that fall on r.Min, even if r.Min is itself cut off. With r.Min.X
      // = -10 and p0.X = 3, the pixel at X = 0 takes source column 13.
      Point p{x, y}, sp = w.p0 + (p - w.r.Min), mp = w.p1 + (p - w.r.Min);
      uint32_t want = colourat(before, p);
      if (Ptinrect(p, w.r) && Ptinrect(p, w.dst->Clipr) && gives(src, sp) && gives(mask, mp)) {
        uint32_t s = colourat(src, sp), m = colourat(mask, mp);
        // On a grey destination the source loses its colour before it is composed, not after. The
        // product puts the level into the three colour bytes: 0x4C becomes 0x4C4C4C00, and alpha
        // stays.
        if (w.dst->Flags & Fgrey) s = (s & 255) | grey(s) * 0x01010100u;
        want = composite(s, mask->Flags & Falpha ? m & 255 : grey(m), want, w.op);
        // There and back through the destination's format, because the pixel read later has lost
        // whatever that format can't hold.
        want = imgtorgba(w.dst, rgbatoimg(w.dst, want));
      }
      ASSERT_EQ(colourat(w.dst, p), want)
          << Chantostr(src->Chan) << " through " << Chantostr(mask->Chan) << " on "
          << Chantostr(w.dst->Chan) << " op " << w.op << " at " << p.String() << " of "
          << w.r.String();
    }
  }
}

const uint32_t formats[] = {GREY1, GREY2,  GREY4,  GREY8,  CMAP8,  RGB15,  RGB16,  RGB24, BGR24,
                            BGR15, RGBA32, ARGB32, XRGB32, ABGR32, XBGR32, 0x3848, 0x5848};

class Draws : public Drawing {
 protected:
  bool sometimes() { return from(0, 2) == 0; }
  Point point(int min, int max) { return {from(min, max), from(min, max)}; }
  uint32_t format() { return formats[from(0, std::size(formats) - 1)]; }

  // A colour already multiplied by its alpha: no channel exceeds a, and alpha 0 gives plain 0. A
  // larger channel could make the sum in composite pass 255 and run into the next channel.
  uint32_t colour() {
    uint32_t a = sometimes() ? 255 * from(0, 1) : from(0, 255), rgba = a;
    for (int shift = 8; shift < 32; shift += 8) rgba |= from(0, a) << shift;
    return rgba;
  }

  void noise(Memimage* i) {
    for (int64_t y = i->R.Min.Y; y < i->R.Max.Y; y++) {
      for (int64_t x = i->R.Min.X; x < i->R.Max.X; x++) {
        uint32_t rgba = colour();
        // A colour map has no darker shades to go with less alpha, except for black.
        if (i->Nbits[CMap] && (rgba & 255) != 255) rgba &= 255;
        setpixel(i, {x, y}, rgbatoimg(i, rgba));
      }
    }
  }

  // A source or a mask; some of one pixel, some that tile, some with a narrow clip rectangle.
  Image picture(uint32_t ch) {
    Point min = point(-10, 10), size = sometimes() ? Point{1, 1} : point(1, 40);
    Image i = make({min, min + size}, ch);
    noise(i.get());
    // A picture of one pixel always tiles. A tiling one gets the clip rectangle of Memopaque,
    // since its own would confine it to a single tile.
    if (sometimes() || i->Flags & Fsimple) {
      i->Flags |= Frepl;
      i->Clipr = Memopaque->Clipr;
    }
    // Small pictures can lose all their points here: 5 by 5, inset by 3, leaves nothing, and then
    // the draw must change nothing.
    if (sometimes()) i->Clipr = Insetrect(i->Clipr, from(0, 3));
    return i;
  }
};

TEST_F(Draws, EqualTheModelInAllFormatsAndOperators) {
  // An ASSERT inside expectdrawn ends only that function, so the loop has to ask for itself
  // whether to stop.
  for (int round = 0; round < 20000 && !HasFatalFailure(); round++) {
    uint32_t ch = format();
    Image dst = make(Rect(-5, -5, from(0, 35), 10), ch);
    noise(dst.get());
    if (sometimes()) dst->Clipr = Insetrect(dst->R, from(0, 2));
    Image src = picture(sometimes() ? ch : format());
    Image mask = sometimes() ? nullptr : picture(sometimes() ? GREY1 : format());
    Image before = copyof(dst.get());

    Point min = point(-10, 10), p0 = point(-15, 15), p1 = sometimes() ? p0 : point(-15, 15);
    int op = sometimes() ? SoverD : from(0, Ncomp - 1);
    // The rectangle may be empty or reach beyond the destination on any side, so clipping is put
    // to the test along with the pixels.
    Draw w{dst.get(), {min, min + point(0, 40)}, src.get(), p0, mask.get(), p1, op};
    Memimagedraw(w.dst, w.r, w.src, w.p0, w.mask, w.p1, Drawop(w.op));
    expectdrawn(w, before.get(), src.get());
  }
}

// Tries each start and end within the first 17 pixels. From 3 to 17 at one bit, a fill takes part
// of the first byte, all of the second and one bit of the third; the pixels around it must stay 0.
TEST_F(Draws, OneBitFillsChangeTheirBitsAndNoMore) {
  for (uint32_t ch : {GREY1, GREY2, GREY4}) {
    for (int x0 = 0; x0 < 17; x0++) {
      for (int x1 = x0 + 1; x1 <= 17; x1++) {
        Image i = make(Rect(0, 0, 40, 1), ch);
        Memimagedraw(i.get(), Rect(x0, 0, x1, 1), Memwhite, ZP, nullptr, ZP, S);
        for (int x = 0; x < 40; x++) {
          ASSERT_EQ(pixelbits(i.get(), {x, 0}) != 0, x0 <= x && x < x1) << x0 << ' ' << x1;
        }
      }
    }
  }
}

TEST_F(Draws, AnImageCanBeDrawnOnItself) {
  Image stripes = make(Rect(0, 0, 2, 1), GREY1);
  setpixel(stripes.get(), ZP, 1);
  stripes->Flags |= Frepl;
  stripes->Clipr = Memopaque->Clipr;
  // The wide one is drawn in several strips.
  for (const Rectangle& r : {Rect(0, 0, 30, 20), Rect(0, 0, 10000, 3)}) {
    for (uint32_t ch : {GREY1, CMAP8, RGB24, XRGB32, ARGB32}) {
      for (Memimage* mask : {Memopaque, stripes.get()}) {
        // The moves go both ways along each axis and diagonally, because the order in which pixels
        // can be copied without reading one already overwritten depends on the direction.
        for (Point move :
             {Point{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {2, 1}, {-2, 1}, {3, -1}, {-3, -1}}) {
          Image i = make(r, ch);
          noise(i.get());
          Image before = copyof(i.get());
          Draw w{i.get(), r + move, i.get(), ZP, mask, ZP, SoverD};
          Memimagedraw(w.dst, w.r, w.src, w.p0, w.mask, w.p1, SoverD);
          // The model takes its source from the copy: by now w.src, being the destination, holds
          // the new pixels.
          expectdrawn(w, before.get(), before.get());
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

TEST_F(Draws, TilesStartAtAnyPoint) {
  Image tile = make(Rect(0, 0, 7, 5), XRGB32), dst = make(Rect(0, 0, 300, 40), XRGB32);
  noise(tile.get());
  tile->Flags |= Frepl;
  tile->Clipr = Memopaque->Clipr;
  Memimagedraw(dst.get(), dst->R, tile.get(), {-3, -9}, nullptr, ZP, S);
  for (int y = 0; y < 40; y++) {
    for (int x = 0; x < 300; x++) {
      // The source point (-3, -9) falls on the destination's corner. Modulo the tile's 7 by 5 that
      // is (4, 1), hence the sums, which also avoid the remainder of a negative number.
      ASSERT_EQ(colourat(dst.get(), {x, y}), colourat(tile.get(), {(x + 4) % 7, (y + 1) % 5}));
    }
  }
}

// Descriptors, clip rectangles and points as a hostile program may choose them, on a
// window: an image over the middle of a screen's pixels.
TEST_F(Draws, StayInsideTheImageWhateverTheyAreAsked) {
  // Numbers near 0 meet the edges of the small images; those near a power of two from 2^24 to
  // 2^31, of either sign, strain the arithmetic.
  auto coordinate = [&] {
    int64_t near = from(-70, 70), edge = int64_t(1) << from(24, 31);
    return sometimes() ? near + (sometimes() ? -edge : edge) : near;
  };
  auto rectangle = [&] {
    return Canonrect(Rect(coordinate(), coordinate(), coordinate(), coordinate()));
  };
  // Makes up descriptors of one to four channels until the allocation accepts one, so unusual but
  // valid formats turn up as well.
  auto any = [&](const Rectangle& r) {
    for (;;) {
      uint32_t ch = 0;
      for (int n = from(1, 4); n > 0; n--) ch = ch << 8 | from(0, 6) << 4 | from(1, 8);
      if (auto i = Allocmemimage(r, ch)) return std::move(*i);
    }
  };
  for (int round = 0; round < 20000; round++) {
    Image screen = any(Rect(0, 0, 64, 12));
    Memfillcolor(screen.get(), 0x55AA66FF);
    Image before = copyof(screen.get());
    // The window starts at column 21, which for pixels of one bit is inside a byte. A draw that
    // wrote whole bytes at its edge would change the screen beside it.
    Image window = std::move(*Sharememimage(screen.get(), Rect(21, 3, 43, 9)));
    Image src = any(Rect(-3, -3, from(-2, 40), 5)), mask = any(Rect(0, 0, from(1, 40), from(1, 9)));
    for (Memimage* i : {window.get(), src.get(), mask.get()}) {
      if (sometimes()) i->Clipr = rectangle();
      if (sometimes()) i->Flags |= Frepl;
    }
    Point p0 = {coordinate(), coordinate()}, p1 = {coordinate(), coordinate()};
    // The operators include one below and one above the valid range.
    Memimagedraw(window.get(), rectangle(), sometimes() ? window.get() : src.get(), p0, mask.get(),
                 p1, Drawop(from(-1, Ncomp)));
    for (int y = 0; y < 12; y++) {
      for (int x = 0; x < 64; x++) {
        if (Ptinrect({x, y}, window->R)) continue;
        ASSERT_EQ(pixelbits(screen.get(), {x, y}), pixelbits(before.get(), {x, y}))
            << Chantostr(screen->Chan) << ' ' << x << ' ' << y;
      }
    }
  }
}

// Each of these would go on for minutes or days.
TEST_F(Draws, EndWhenTheirAllowanceIsUsedUp) {
  Image wide = make(Rect(0, 0, 2000, 2000), XRGB32), high = make(Rect(0, 0, 1, 1 << 24), GREY8);
  std::vector<Point> zigzag;
  for (int k = 0; k < 60000; k++) zigzag.push_back({k % 2 * 2000, k % 2 * (1 << 24) + k % 7});
  const std::pair<const char*, std::function<void()>> draws[] = {
      {"a high polygon", [&] { Memfillpoly(high.get(), zigzag, 1, Memwhite, ZP, S); }},
      {"thick lines",
       [&] { Mempoly(wide.get(), zigzag, Enddisc, Enddisc, 5000, Memwhite, ZP, S); }},
      {"ellipses",
       [&] {
         // No pixel of these ellipses is in the image, yet each row must cost something, or a
         // million of them would never use up the allowance.
         for (int k = 0; k < 1000000; k++)
           Memellipse(wide.get(), {-9000000, 0}, 16000, 16000, 100, Memwhite, ZP, S);
       }},
  };
  for (auto& [what, draw] : draws) {
    Allowance = 1 << 26;
    EXPECT_THROW(draw(), Fault) << what;
    // Once it is used up the allowance stays at 0, so the next draw fails as well, however modest
    // it is.
    EXPECT_THROW(Memimagedraw(wide.get(), wide->R, Memwhite, ZP, nullptr, ZP, S), Fault) << what;
    Allowance = Unlimited;
  }
  Memimagedraw(wide.get(), wide->R, Memwhite, ZP, nullptr, ZP, S);
}

TEST_F(Draws, DoNothingForAnUnknownOperatorOrWindowsWithoutLayers) {
  Image i = make(Rect(0, 0, 4, 4), XRGB32);
  for (int op : {-1, 12, 255}) {
    Memimagedraw(i.get(), i->R, Memwhite, ZP, nullptr, ZP, Drawop(op));
    EXPECT_EQ(pixelbits(i.get(), {1, 1}), 0u) << op;
  }
  i->Layer = std::make_unique<Memlayer>();
  // An image with a layer is refused as the destination. With the same image as the mask too, the
  // call returns quietly and draws nothing.
  EXPECT_THROW(memdrawnolayer(i.get(), i->R, Memwhite, ZP, nullptr, ZP, SoverD), Fault);
  memdrawnolayer(i.get(), i->R, Memwhite, ZP, i.get(), ZP, SoverD);  // a window as the mask
  EXPECT_EQ(pixelbits(i.get(), {1, 1}), 0u);
}

}  // namespace
}  // namespace memdraw
