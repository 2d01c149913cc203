/*
 * Checks how images are laid out, shared and refused, and how colours become pixels and back.
 * Stores are examined directly through Bdata, Width and Zero, while colours are written with
 * Memfillcolor and read with pixelbits. Access beyond a store has to end in a Fault, whereas an
 * image that can't be made is reported as an error text.
 */
#include "base/bytes.h"
#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

using Images = Drawing;

// Columns -1 and 0 are in different words, so two pixels of one bit already need a width of 2. The
// sizes include the spare word: three rows of 2 words in the last case make 24 + 4 = 28 bytes.
TEST_F(Images, AreLaidOutInWords) {
  struct {
    Rectangle r;
    uint32_t ch;
    int64_t width, zero;
    size_t size;
  } cases[] = {
      {Rect(0, 0, 4, 1), GREY1, 1, 0, 8},
      {Rect(-1, 0, 1, 1), GREY1, 2, 1, 12},
      {Rect(-1, 0, 1, 1), XRGB32, 2, 4, 12},
      {Rect(3, 2, 5, 5), RGB24, 2, -(2 * 8 + 9), 28},
  };
  for (const auto& c : cases) {
    auto i = make(c.r, c.ch);
    EXPECT_EQ(i->Width, c.width) << c.r.String();
    EXPECT_EQ(i->Zero, c.zero) << c.r.String();
    EXPECT_EQ(i->Data->Bdata.size(), c.size) << c.r.String();
    EXPECT_EQ(Byteaddr(i.get(), c.r.Min), 0) << c.r.String();
  }
}

TEST_F(Images, SayWhyTheyCannotBe) {
  struct {
    Rectangle r;
    uint32_t ch;
    const char* why;
  } cases[] = {
      {Rect(0, 0, 9, 9), 0x33, "bad channel descriptor 00000033"},
      {Rect(0, 0, 9, 9), 0x0808, "bad channel string"},
      {Rect(4, 0, 4, 9), GREY8, "bad rectangle [4 0] [4 9]"},
      {Rect(0, 0, 8192, 8193), XRGB32,
       "image memory allocation failed: [0 0] [8192 8193] depth 32 is over 268435456 bytes"},
  };
  for (const auto& c : cases) EXPECT_EQ(Allocmemimage(c.r, c.ch).err().text(), c.why);
  // Exactly at the limit: 8192 * 8192 * 4 is 268435456 bytes. One more row is refused above.
  EXPECT_TRUE(Allocmemimage(Rect(0, 0, 8192, 8192), XRGB32));
  // The same channel twice is allowed here because its bits are ignored.
  EXPECT_TRUE(Allocmemimage(Rect(0, 0, 2, 2), 0x6868));
}

TEST_F(Images, KeepAStoreAsLongAsOneLooksAtIt) {
  auto a = make(Rect(0, 0, 2, 2), XRGB32);
  std::weak_ptr<Memdata> store = a->Data;
  auto b = Allocmemimaged(Rect(0, 0, 2, 1), XRGB32, a->Data);
  Memfillcolor(a.get(), 0x112233FF);
  a.reset();
  EXPECT_EQ(pixelbits(b->get(), {1, 0}), 0x112233u);
  b->reset();
  // The weak pointer doesn't keep the store alive itself, so it shows that the second image was
  // the last owner.
  EXPECT_TRUE(store.expired());
}

TEST_F(Images, RefusePixelsBeyondTheStore) {
  auto a = make(Rect(0, 0, 8, 8), XRGB32);
  // Making an image that claims ten times the rows of its store succeeds; only reaching for pixels
  // that aren't there fails, be it as destination or as source.
  auto b = Allocmemimaged(Rect(0, 0, 8, 80), XRGB32, a->Data);
  EXPECT_THROW(Memfillcolor(b->get(), DWhite), Fault);
  EXPECT_THROW(pixelbits(a.get(), {0, -1}), Fault);
  EXPECT_THROW(Memimagedraw(b->get(), (*b)->R, Memwhite, ZP, nullptr, ZP, SoverD), Fault);
  EXPECT_THROW(Memimagedraw(a.get(), a->R, b->get(), {0, 40}, nullptr, ZP, SatopD), Fault);
}

TEST_F(Images, PixelsAndColours) {
  struct {
    uint32_t ch, rgba, bits, back;
  } cases[] = {
      {GREY1, 0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF},  {GREY1, 0x7F7F7FFF, 0, 0x000000FF},
      {GREY2, 0x909090FF, 0xAAAAAAAA, 0xAAAAAAFF},  {GREY8, 0xFF0000FF, 0x4C4C4C4C, 0x4C4C4CFF},
      {CMAP8, 0x111111FF, 0x11111111, 0x111111FF},  {RGB16, 0xFF0000FF, 0xF800F800, 0xFF0000FF},
      {RGB24, 0x123456FF, 0x56123456, 0x123456FF},  {XRGB32, 0x12345678, 0x00123456, 0x123456FF},
      {RGBA32, 0x12345678, 0x12345678, 0x12345678}, {ABGR32, 0x12345678, 0x78563412, 0x12345678},
  };
  for (const auto& c : cases) {
    auto i = make(Rect(-3, -2, 5, 7), c.ch);
    Memfillcolor(i.get(), c.rgba);
    // This second fill must leave the first one's colour in place.
    Memfillcolor(i.get(), DNofill);
    for (Point p : {Point{-3, -2}, Point{-1, 0}, Point{4, 6}}) {
      // The bits come back repeated to 32, whatever the depth. Formats without alpha lose it:
      // XRGB32 drops the 0x78, and the way back gives 0xFF.
      EXPECT_EQ(pixelbits(i.get(), p), c.bits) << Chantostr(c.ch) << p.String();
    }
    EXPECT_EQ(imgtorgba(i.get(), c.bits), c.back) << Chantostr(c.ch);
  }
}

TEST_F(Images, SubBytePixelsGoFromTheTopBitDown) {
  auto i = make(Rect(-8, 0, 8, 1), GREY1);
  i->Data->Bdata[0] = 0x01;
  i->Data->Bdata[1] = 0x80;
  for (int x = -8; x < 8; x++) {
    // Column -1 is the lowest bit of the first byte and column 0 the top bit of the second, so the
    // two set bits are neighbours.
    EXPECT_EQ(pixelbits(i.get(), {x, 0}), x == -1 || x == 0 ? 0xFFFFFFFF : 0) << x;
  }
}

TEST_F(Images, HeaderNumbers) {
  auto number = [](std::string_view s) { return memdraw::atoi(base::bytesof(s)); };
  EXPECT_EQ(number("   -12ab"), -12);
  EXPECT_EQ(number("\t+2048        16"), 2048);
  EXPECT_EQ(number("+"), 0);
  EXPECT_EQ(number(""), 0);
  // Too large for 64 bits: the value sticks at the maximum, of which an int keeps the low half,
  // all ones.
  EXPECT_EQ(number("99999999999999999999"), -1);
}

}  // namespace
}  // namespace memdraw
