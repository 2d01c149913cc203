/*
 * Checks the polygon filler by the pixels it sets. Random polygons are compared pixel by pixel
 * with a winding number that the test counts itself in whole numbers, without the filler's scan.
 * Fixed shapes cover the rest: where the source is anchored, parts that miss all centres, and very
 * large coordinates.
 */
#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

using Polygons = Drawing;

// How often the polygon goes round the centre of a pixel, counted on the ray to the
// left; nothing when the centre lies on an edge. Points have `shift` fractional bits,
// at least one.
std::optional<int> winding(std::span<const Point> vert, int shift, int64_t x, int64_t y) {
  const int64_t half = int64_t(1) << (shift - 1);
  const Point c = {(x << shift) + half, (y << shift) + half};
  int number = 0;
  Point a = vert.back();
  for (Point b : vert) {
    // The sign tells on which side of the line the centre lies. From (0,0) to (0,4) with the
    // centre at (2,1) it is -8: the ray to the left meets this side.
    int64_t side = (b.X - a.X) * (c.Y - a.Y) - (b.Y - a.Y) * (c.X - a.X);
    if (side == 0 && std::min(a.X, b.X) <= c.X && c.X <= std::max(a.X, b.X) &&
        std::min(a.Y, b.Y) <= c.Y && c.Y <= std::max(a.Y, b.Y))
      return {};
    // Only the upper end counts as part of a side, so a corner level with the centre is not
    // counted twice.
    if (a.Y <= c.Y && c.Y < b.Y && side < 0) number++;
    if (b.Y <= c.Y && c.Y < a.Y && side > 0) number--;
    a = b;
  }
  return number;
}

TEST_F(Polygons, FillThePixelsWhoseCentresTheyGoRound) {
  for (int round = 0; round < 4000; round++) {
    const int shift = round % 2 ? 10 : 0, wind = round % 4 < 2 ? ~0 : 1;
    std::vector<Point> vert(from(3, 30)), doubled;
    for (Point& p : vert) p = {from(-8 << shift, 40 << shift), from(-8 << shift, 40 << shift)};
    // Doubling adds a fractional bit, so centres are whole numbers even at shift 0.
    for (Point p : vert) doubled.push_back(p * 2);
    Image i = make(Rect(0, 0, 32, 32), GREY8);
    Memfillpolysc_(i.get(), vert, wind, Memopaque, ZP, false, shift, S);
    for (int64_t y = 0; y < 32; y++) {
      for (int64_t x = 0; x < 32; x++) {
        auto number = winding(doubled, shift + 1, x, y);
        if (!number) continue;
        ASSERT_EQ(isset(i.get(), x, y), (*number & wind) != 0) << x << "," << y;
      }
    }
  }
}

TEST_F(Polygons, TakeTheSourceAtTheirFirstPoint) {
  Image src = make(Rect(0, 0, 8, 8), GREY8), dst = make(Rect(0, 0, 8, 8), GREY8);
  for (int k = 0; k < 64; k++) src->Data->Bdata[k] = k;
  const Point square[] = {{2, 1}, {5, 1}, {5, 3}, {2, 3}};
  // Source (4,5) falls on corner (2,1), so pixel (3,2) takes source (5,6), whose value is 8 * 6 +
  // 5 = 53.
  Memfillpoly(dst.get(), square, ~0, src.get(), {4, 5}, S);
  for (int64_t y = 0; y < 8; y++)
    for (int64_t x = 0; x < 8; x++)
      EXPECT_EQ(dst->Data->Bdata[8 * y + x],
                Ptinrect({x, y}, {square[0], square[2]}) ? 8 * (y + 4) + x + 2 : 0);
}

TEST_F(Polygons, KeepThinPartsOnlyWithDetail) {
  // With 10 fractional bits, centres lie at 512 and 1536, and 1100 to 1300 falls between. The
  // length passes nine centres, from 512 to 8704, so detail gives about nine pixels.
  const Point slivers[][3] = {
      {{1100, 100}, {1200, 9000}, {1300, 100}},  // between the centres of two columns
      {{100, 1100}, {9000, 1200}, {100, 1300}},
  };
  for (const auto& sliver : slivers) {
    for (bool detail : {false, true}) {
      Image i = make(Rect(0, 0, 10, 10), GREY1);
      Memfillpolysc_(i.get(), sliver, ~0, Memopaque, ZP, detail, 10, S);
      int set = 0;
      for (char c : show(i.get())) set += c == '#';
      EXPECT_GE(set, detail ? 8 : 0) << sliver[0].String();
      EXPECT_LE(set, detail ? 10 : 0) << sliver[0].String();
    }
  }
}

TEST_F(Polygons, MayReachToTheEndsOfTheWorld) {
  // Once doubled, the extents reach 2^32 and more, and the filler's products of them outgrow 64
  // bits.
  constexpr int64_t far = int64_t(1) << 31;
  const Point diamond[] = {{-far, 5}, {5, -far}, {far, 5}, {5, far}};
  Image i = make(Rect(0, 0, 3, 2), GREY1);
  Memfillpoly(i.get(), diamond, ~0, Memopaque, diamond[0], S);
  EXPECT_EQ(show(i.get()), "###\n###\n");
  const Point half[] = {{-far, -far}, {far, far}, {-far, far}};
  i = make(Rect(0, 0, 4, 4), GREY1);
  Memfillpoly(i.get(), half, ~0, Memopaque, half[0], S);
  EXPECT_TRUE(isset(i.get(), 0, 3) && isset(i.get(), 2, 3) && !isset(i.get(), 3, 2));
}

}  // namespace
}  // namespace memdraw
