/*
 * Checks affine warps pixel by pixel against colours worked out separately. Random images in many
 * formats are warped and compared, as RGBA, with what a plain calculation predicts. Smaller tests
 * use fixed numbers for smoothing, rounding, the operators accepted and the unused bits of a
 * pixel.
 */
#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

constexpr int One = 1 << 13;

class Warps : public Drawing {
 protected:
  Image noise(const Rectangle& r, uint32_t ch) {
    Image i = make(r, ch);
    for (uint8_t& b : i->Data->Bdata) b = random();
    return i;
  }
  uint32_t colourat(const Memimage* i, Point p) { return imgtorgba(i, pixelbits(i, p)); }

  // At one bit per pixel both -3 and 18 fall inside a byte, so rows begin and end in partly used
  // bytes.
  static constexpr Rectangle kRect = Rect(-3, 2, 18, 17);
  // The last format has no entry in the warp's table and so takes the loops that get the layout
  // from the image.
  static constexpr uint32_t kFormats[] = {GREY1,  GREY2,  GREY4,  GREY8, CMAP8,  RGB15,
                                          RGB16,  BGR15,  RGB24,  BGR24, RGBA32, ARGB32,
                                          ABGR32, XRGB32, XBGR32, 0x3848 /* k8a8 */};
};

// The factors are source steps per destination pixel: One / 2 enlarges twofold.
constexpr Warp scaled(int32_t x, int32_t y, int flags = 0) {
  return {{{x, 0, 0}, {0, y, 0}, {0, 0, One}}, flags};
}

TEST_F(Warps, ConvertBetweenAllFormats) {
  for (uint32_t from : kFormats) {
    for (uint32_t to : kFormats) {
      Image src = noise(kRect, from), dst = noise(kRect, to);
      // Without WFidentity even this matrix goes through the pixel loops instead of Memimagedraw.
      Memaffinewarp(dst.get(), ZP, kRect, src.get(), src->R, ZP, scaled(One, One), false, S);
      for (int64_t y = kRect.Min.Y; y < kRect.Max.Y; y++) {
        for (int64_t x = kRect.Min.X; x < kRect.Max.X; x++) {
          uint32_t colour = colourat(src.get(), {x, y});
          ASSERT_EQ(colourat(dst.get(), {x, y}), imgtorgba(dst.get(), rgbatoimg(dst.get(), colour)))
              << Chantostr(from) << " to " << Chantostr(to) << " at " << x << "," << y;
        }
      }
    }
  }
}

// A pixel as the definition has it, one at a time.
TEST_F(Warps, TakeEachPixelFromItsPlaceInTheSource) {
  for (int round = 0; round < 600; round++) {
    const uint32_t ch = kFormats[from(0, std::size(kFormats) - 1)];
    Image src = noise(Rect(-5, -5, 9, 6), round % 3 ? RGBA32 : XRGB32), dst = noise(kRect, ch);
    Image before = make(kRect, ch);
    std::ranges::copy(dst->Data->Bdata, before->Data->Bdata.begin());
    if (from(0, 1)) src->Flags |= Frepl;
    if (from(0, 3) == 0) src->Clipr = Rect(-2, -4, 5, 5);
    // Column -3 and rows 15 and 16 are always clipped off and must keep their old pixels.
    dst->Clipr = Rect(-2, 2, from(3, 18), 15);
    const Point dp0 = {from(-9, 9), from(-9, 9)}, sp0 = {from(-9, 9), from(-9, 9)};
    Warp w = {};
    // The third row is random too, as the warp reads only the first two.
    for (auto& row : w.M)
      for (int32_t& m : row) m = from(-2 * One, 2 * One);
    // An enlargement along the axes is the same whether its flag is set or not.
    if (round % 2) {
      w.M[0][1] = w.M[1][0] = 0;
      w.M[0][0] = from(1, One);
      w.M[1][1] = from(1, One);
      w.Flags = from(0, 1) ? WFintupscale : 0;
    }
    const Drawop op = from(0, 1) ? S : SoverD;
    Memaffinewarp(dst.get(), dp0, kRect, src.get(), src->R, sp0, w, false, op);

    for (int64_t y = kRect.Min.Y; y < kRect.Max.Y; y++) {
      for (int64_t x = kRect.Min.X; x < kRect.Max.X; x++) {
        const uint32_t old = colourat(before.get(), {x, y});
        uint32_t want = old;
        if (Ptinrect({x, y}, dst->Clipr)) {
          // From centres, a step of one pixel adds exactly m despite the rounding: m = 3 gives 1,
          // 4, 7. So this agrees with the warp, which adds steps. The products can exceed 32 bits.
          int64_t u = (x - dp0.X) * One + One / 2, v = (y - dp0.Y) * One + One / 2;
          auto at = [&](const int32_t* m) {
            return ((u * m[0] >> 13) + (v * m[1] >> 13) + m[2]) >> 13;
          };
          Point p = sp0 + Point{at(w.M[0]), at(w.M[1])};
          if (src->Flags & Frepl) p = Drawrepl(src->Clipr, p);
          // Outside an unrepeated source the colour is 0: S writes it, while a blend leaves the
          // old pixel.
          uint32_t c = Ptinrect(p, src->Clipr) ? colourat(src.get(), p) : 0, alpha = c & 255;
          const bool blends = op == SoverD && src->Flags & Falpha;
          if (blends) c = calc42(alpha, c, 255 - alpha, old);
          if (!blends || alpha > 0) want = imgtorgba(dst.get(), rgbatoimg(dst.get(), c));
        }
        ASSERT_EQ(colourat(dst.get(), {x, y}), want) << Chantostr(ch) << " at " << x << "," << y;
      }
    }
  }
}

TEST_F(Warps, BlendFourPixelsWhenSmooth) {
  Image src = make(Rect(0, 0, 2, 2), GREY8), dst = make(Rect(0, 0, 2, 1), GREY8);
  const uint8_t grey[] = {100, 200, 0, 51};
  // Rows are padded to four bytes, so the greys go to bytes 0, 1, 4 and 5.
  for (int k = 0; k < 4; k++) src->Data->Bdata[k / 2 * 4 + k % 2] = grey[k];
  Memaffinewarp(dst.get(), ZP, dst->R, src.get(), src->R, ZP, scaled(One, One), true, S);
  // Centres lie halfway between source pixels: 100 and 200 give 150, 0 and 51 give 25, and those
  // give 87, rounded down each time.
  EXPECT_EQ(pixelbits(dst.get(), {0, 0}) & 255, (150 + 25) / 2);
  EXPECT_EQ(pixelbits(dst.get(), {1, 0}) & 255, (100 + 25) / 2);  // black beyond the edge
}

TEST_F(Warps, MoveByWholePixels) {
  // The offset is added to the centre, 3.5 pixels or 28672, before rounding down: 4095 stays in
  // pixel 3, 4096 reaches 4 and -4097 falls to 2.
  struct {
    int32_t offset;
    int64_t pixels;
  } cases[] = {{12288, 2}, {4095, 0}, {4096, 1}, {-4096, 0}, {-4097, -1}};
  for (const auto& c : cases) {
    Image src = noise(Rect(0, 0, 9, 1), GREY8), dst = make(Rect(0, 0, 9, 1), GREY8);
    Warp w = scaled(0, 0, WFidentity);
    w.M[0][2] = c.offset;
    Memaffinewarp(dst.get(), ZP, Rect(3, 0, 4, 1), src.get(), src->R, ZP, w, true, S);
    EXPECT_EQ(pixelbits(dst.get(), {3, 0}), pixelbits(src.get(), {3 + c.pixels, 0})) << c.offset;
  }
}

TEST_F(Warps, KnowTwoOperators) {
  Image src = make(kRect, XRGB32, DWhite);
  for (int op = -1; op <= Ncomp + 3; op++) {
    Image dst = make(kRect, XRGB32);
    Memaffinewarp(dst.get(), ZP, kRect, src.get(), src->R, ZP, scaled(One, One), false, Drawop(op));
    EXPECT_EQ(isset(dst.get(), 0, 5), op == S || op == SoverD) << op;
  }
  Image dst = make(kRect, XRGB32, 0x12345678);
  // This is the first pixel's unused byte, which a store must keep while the colour turns white.
  dst->Data->Bdata[3] = 0x9A;
  Memaffinewarp(dst.get(), ZP, kRect, src.get(), src->R, ZP, scaled(One, One), false, S);
  EXPECT_EQ(pixelbits(dst.get(), kRect.Min), 0x9AFFFFFF);
}

}  // namespace
}  // namespace memdraw
