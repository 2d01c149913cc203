/*
 * Draws ellipses and arcs into small images and reads the pixels back. Filled shapes are compared
 * with tables of how far each row reaches, outlines with the box they should fill. Drawing with
 * SxorD shows whether a pixel is touched twice, since an opaque pixel drawn over itself that way
 * vanishes; the same trick proves that the pieces of a full turn meet without gap or overlap.
 */
#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

using Ellipses = Drawing;

// The box around the pixels that are set.
Rectangle extent(const Memimage* i) {
  // Starts inside out, so that the first pixel found sets all four sides. If none is set the box
  // stays that way, which is how an empty image is recognised.
  Rectangle box = {i->R.Max, i->R.Min};
  for (int64_t y = i->R.Min.Y; y < i->R.Max.Y; y++)
    for (int64_t x = i->R.Min.X; x < i->R.Max.X; x++)
      if (isset(i, x, y)) Combinerect(&box, Rect(x, y, x + 1, y + 1));
  return box;
}

TEST_F(Ellipses, FilledReachAsFarAsTheyShould) {
  struct {
    int a, b;
    std::vector<int> reach;  // from the top row to the middle one
  } cases[] = {
      {5, 5, {2, 3, 4, 5, 5, 5}},
      {20, 10, {6, 10, 13, 15, 16, 17, 18, 19, 20, 20, 20}},
      {3, 7, {1, 2, 2, 3, 3, 3, 3, 3}},
      {4, 0, {4}},
      {0, 0, {0}},
  };
  const Point c = {30, 20};
  for (const auto& e : cases) {
    Image i = make(Rect(0, 0, 60, 40), GREY1);
    // The sign of a half-axis doesn't count, and a negative thickness of any size means filled:
    // the limit of 16384 applies only upwards.
    Memellipse(i.get(), c, -e.a, e.b, -20000, Memopaque, ZP, S);
    for (int64_t y = 0; y < 40; y++) {
      // Counts rows from the top of the ellipse: with b = 5 and the centre at 20, y = 15 is row 0
      // and y = 20 row 5. Rows beyond it are negative and must be ruled out before reach is
      // indexed.
      int64_t row = e.b - std::abs(y - c.Y);
      for (int64_t x = 0; x < 60; x++)
        ASSERT_EQ(isset(i.get(), x, y), row >= 0 && std::abs(x - c.X) <= e.reach[row])
            << e.a << "," << e.b << " at " << x << "," << y;
    }
  }
}

TEST_F(Ellipses, OutlinesReachHalfTheirThicknessBeyond) {
  for (int round = 0; round < 3000; round++) {
    int a = from(0, 40), b = from(0, 40), t = from(0, 20);
    // A very flat ellipse, sure to take the way of the moving disc: 2 * 1 * (50 - 1) = 98 is more
    // than b * b = 1.
    if (round == 0) a = 50, b = 1, t = 1;
    Image i = make(Rect(-70, -70, 71, 71), GREY1);
    Memellipse(i.get(), ZP, a, b, t, Memopaque, ZP, S);
    ASSERT_EQ(extent(i.get()), Rect(-a - t, -b - t, a + t + 1, b + t + 1))
        << a << "," << b << " thickness " << t;
  }
}

TEST_F(Ellipses, DrawEachPixelOnce) {
  for (int round = 0; round < 300; round++) {
    const int a = from(0, 25), b = from(0, 25), t = from(-1, 12);
    Image opaque = make(Rect(-40, -40, 41, 41), RGBA32), once = make(opaque->R, RGBA32);
    Memellipse(opaque.get(), ZP, a, b, t, Memopaque, ZP, SoverD);
    Memellipse(once.get(), ZP, a, b, t, Memopaque, ZP, SxorD);
    ASSERT_EQ(show(once.get()), show(opaque.get())) << a << "," << b << " thickness " << t;
  }
}

TEST_F(Ellipses, AreNotDrawnBeyondTheirLimit) {
  Image i = make(Rect(-9, -9, 9, 9), GREY1);
  Memellipse(i.get(), ZP, 16385, 5, -1, Memopaque, ZP, S);
  // The limit holds for the size without its sign.
  Memellipse(i.get(), ZP, 5, -16385, 0, Memopaque, ZP, S);
  Memellipse(i.get(), ZP, 5, 5, 16385, Memopaque, ZP, S);
  Memarc(i.get(), ZP, 16385, 5, -1, Memopaque, ZP, 0, 90, S);
  Memarc(i.get(), ZP, 5, 5, -1, Memopaque, ZP, 30, 0, S);
  EXPECT_EQ(extent(i.get()), Rect(9, 9, -9, -9));
}

TEST_F(Ellipses, ArcsMakeUpTheWhole) {
  for (int round = 0; round < 400; round++) {
    const int a = from(0, 30), b = from(0, 30), t = from(-1, 6);
    const Point c = {from(-20, 20), from(-20, 20)};
    Image whole = make(Rect(-30, -30, 31, 31), RGBA32);
    Memellipse(whole.get(), c, a, b, t, Memopaque, ZP, S);

    // Round once from a random angle, forwards or backwards. Drawn twice, a pixel is
    // gone again.
    const int turn = from(0, 1) ? 360 : -360;
    int at = from(-800, 800), left = turn;
    Image pieces = make(whole->R, RGBA32);
    while (left != 0) {
      // The first step stops one degree short of the full turn, because Memarc passes 360 degrees
      // on to Memellipse and no wedge would be tried.
      int step = turn / 360 * from(1, std::abs(left) - (left == turn));
      Memarc(pieces.get(), c, a, b, t, Memopaque, ZP, at, step, SxorD);
      at += step;
      left -= step;
    }
    ASSERT_EQ(show(pieces.get()), show(whole.get())) << a << "," << b << " thickness " << t;
  }
}

TEST_F(Ellipses, ArcsGoCounterclockwise) {
  // Four ways to name the same quarter, from either end and with angles outside one turn. Y grows
  // downwards, so the upper right quarter has negative rows.
  for (auto [alpha, phi] : {std::pair(0, 90), {90, -90}, {360, 90}, {-270, -90}}) {
    Image i = make(Rect(-3, -3, 4, 4), GREY1);
    Memarc(i.get(), ZP, 3, 3, 0, Memopaque, ZP, alpha, phi, S);
    EXPECT_EQ(extent(i.get()), Rect(0, -3, 4, 0)) << show(i.get());
  }
}

}  // namespace
}  // namespace memdraw
