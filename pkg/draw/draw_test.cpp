/*
 * Checks geometry, channel descriptors and integer trigonometry at their edges: rectangles that
 * just touch or just fit, rows that begin left of zero, descriptors with no usable depth. The
 * expected values are exact, so a change in rounding or in a table shows up here.
 */
#include "pkg/draw/draw.h"

#include <gtest/gtest.h>

namespace draw {
namespace {

TEST(Geometry, ClipsOnlyWhatOverlaps) {
  Rectangle r = Rect(0, 0, 10, 10);
  EXPECT_FALSE(Rectclip(&r, Rect(10, 0, 20, 10)));  // they only meet
  EXPECT_EQ(r, Rect(0, 0, 10, 10));
  EXPECT_TRUE(Rectclip(&r, Rect(-5, 3, 7, 30)));
  EXPECT_EQ(r, Rect(0, 3, 7, 10));
  // Empty, but its edges lie within the other's, and Rectclip compares no more than that.
  Rectangle empty = Rect(4, 4, 4, 9);
  EXPECT_TRUE(Rectclip(&empty, Rect(0, 0, 10, 10)));
  EXPECT_EQ(empty, Rect(4, 4, 4, 9));
  EXPECT_EQ(Rect(3, -4, 640, 480).String(), "[3 -4] [640 480]");
}

TEST(Geometry, RefusesRectanglesThatNoImageCanHave) {
  // Pairs straddle the limits: 0x4000 * 0x3FFF stays under 0x10000000, 0x4000 * 0x4000 reaches it.
  // The last one would pass as [0 0] [4 4] if it were cut to 32 bits.
  struct {
    Rectangle r;
    bool bad;
  } cases[] = {
      {Rect(0, 0, 0, 5), true},
      {Rect(5, 5, 4, 9), true},
      {Rect(0, 0, 1, 1), false},
      {Rect(-0x2000000, 0, 0, 1), false},
      {Rect(-0x2000001, 0, 0, 1), true},
      {Rect(0, 0, 0x1FFFFFF, 1), false},
      {Rect(0, 0, 0x2000000, 1), true},
      {Rect(0, 0, 0x4000, 0x3FFF), false},
      {Rect(0, 0, 0x4000, 0x4000), true},
      {Rect(0, 0x10000000, 1, 0x10000001), true},
      {Rect(0, INT32_MIN, 1, INT32_MAX), true},
      {Rect(int64_t(1) << 32, 0, (int64_t(1) << 32) + 4, 4), true},
  };
  for (const auto& c : cases) EXPECT_EQ(Badrect(c.r), c.bad) << c.r.String();
}

TEST(Geometry, CountsPartlyUsedUnitsOfARow) {
  EXPECT_EQ(Wordsperline(Rect(-1, 0, 1, 1), 1), 2);
  EXPECT_EQ(Bytesperline(Rect(3, 0, 17, 1), 1), 3);
  // Shifts round down below zero too: (-1 >> 3) - (-9 >> 3) = -1 + 2 = 1.
  EXPECT_EQ(Bytesperline(Rect(-9, 0, -8, 1), 1), 1);
  EXPECT_EQ(Wordsperline(Rect(1, 0, 3, 1), 24), 3);
  EXPECT_THROW(Bytesperline(Rect(0, 0, 1, 1), 33), Fault);
}

TEST(Geometry, TilesThePlane) {
  // X 1 is one left of 2 and comes in at 8, seven further on; Y 8 is the open end and wraps to 3.
  EXPECT_EQ(Drawrepl(Rect(2, 3, 9, 8), Point{1, 8}), (Point{8, 3}));
  EXPECT_EQ(Drawrepl(Rect(0, 0, 8, 1), Point{-3, -70}), (Point{5, 0}));
}

TEST(Channels, DepthAndName) {
  // The bad ones at the end have no channels, 3 bits, three channels of 1 bit, type 7, an empty
  // lowest channel, and 9 bits.
  struct {
    uint32_t chan;
    int depth;
    const char* name;
  } cases[] = {
      {GREY1, 1, "k1"},
      {GREY8, 8, "k8"},
      {CMAP8, 8, "m8"},
      {RGB15, 16, "x1r5g5b5"},
      {RGB24, 24, "r8g8b8"},
      {RGBA32, 32, "r8g8b8a8"},
      {XRGB32, 32, "x8r8g8b8"},
      {0x3131, 2, "k1k1"},
      {0x2818, 16, "b8g8"},
      {0, 0, ""},
      {0x33, 0, ""},
      {0x313131, 0, ""},
      {0x78, 0, ""},
      {0x3100, 0, ""},
      {0x29, 0, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Chantodepth(c.chan), c.depth) << std::hex << c.chan;
    EXPECT_EQ(Chantostr(c.chan), c.name) << std::hex << c.chan;
  }
}

TEST(Trig, WholeDegrees) {
  EXPECT_EQ(Icossin(90), (Cossin{0, 1024}));
  EXPECT_EQ(Icossin(-90), (Cossin{0, -1024}));
  EXPECT_EQ(Icossin(150), (Cossin{-887, 512}));
  int64_t sum = 0;
  for (int deg = 0; deg <= 90; deg++) sum += Icossin(deg).sin;
  EXPECT_EQ(sum, 59177);
}

TEST(Trig, Directions) {
  EXPECT_EQ(Icossin2(0, -3), (Cossin{0, -1024}));
  EXPECT_EQ(Icossin2(5, 5), (Cossin{724, 724}));
  EXPECT_EQ(Icossin2(-1, 0), (Cossin{-1024, 0}));
  EXPECT_EQ(Icossin2(3, 4), (Cossin{614, 819}));
  // The tangent is 2000 / 7 = 285, half way between entries 28 and 29: the sine is 276 + 9 * 5 /
  // 10 = 280, then takes the sign of y.
  EXPECT_EQ(Icossin2(7, -2), (Cossin{985, -280}));
  EXPECT_EQ(Icossin2(INT32_MIN, 0), (Cossin{-1024, 0}));
  EXPECT_EQ(Icossin2(int64_t(1) << 32, int64_t(1) << 32), (Cossin{724, 724}));
  int64_t sines = 0, cosines = 0;
  for (int y = 0; y <= 100; y++) {
    sines += Icossin2(100, y).sin;
    cosines += Icossin2(100, y).cos;
  }
  EXPECT_EQ(sines, 42777);
  EXPECT_EQ(cosines, 91127);
}

}  // namespace
}  // namespace draw
