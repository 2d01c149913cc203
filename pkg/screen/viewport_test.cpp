#include "pkg/screen/viewport.h"

#include <gtest/gtest.h>

#include <cmath>

namespace screen {
namespace {

using namespace std::chrono_literals;
using draw::Rect;

TEST(Viewport, StaysOnTheScreenOrCentresIt) {
  EXPECT_EQ(clampaxis(5, 100, 60), -20);
  EXPECT_EQ(clampaxis(5, 101, 60), -20);
  EXPECT_EQ(clampaxis(50, 40, 60), 20);
  EXPECT_EQ(clampaxis(-3, 40, 60), 0);
}

TEST(Viewport, FindsTheKernelPixelUnderAWindowPixel) {
  const viewport v{{1920, 1080}, Rect(100, 50, 900, 650), 2, 300, 200};
  EXPECT_EQ(v.toplan9(100, 50), (Vec{300, 200}));
  EXPECT_EQ(v.toplan9(300, 150), (Vec{400, 250}));
  EXPECT_EQ(v.toplan9(-5000, 150), (Vec{0, 250}));
  EXPECT_EQ(v.toplan9(90000, 90000), (Vec{1919, 1079}));
}

TEST(Viewport, MovesAsLittleAsBringsAPointInSight) {
  viewport v{{1920, 1080}, Rect(0, 0, 400, 40), 1, 100, 100};
  v.show(300, 120, 16);  // it is
  EXPECT_EQ(v.ox, 100);
  EXPECT_EQ(v.oy, 100);
  v.show(600, 95, 16);  // a low view has a margin of a quarter of it
  EXPECT_EQ(v.ox, 600 - 400 + 10);
  EXPECT_EQ(v.oy, 95 - 10);
  v.centre(0, 1000);
  EXPECT_EQ(v.ox, 0);
  EXPECT_EQ(v.oy, 980);
}

TEST(Viewport, AFlungViewGoesTheSameWayWhateverTheSteps) {
  const Momentum once = momentumstep(1000, -500, 325ms);
  EXPECT_NEAR(once.v.x, 1000 / std::exp(1), 1e-9);
  Vec way, v{1000, -500};
  for (int i = 0; i < 25; i++) {
    const Momentum m = momentumstep(v.x, v.y, 13ms);
    way = {way.x + m.d.x, way.y + m.d.y};
    v = m.v;
  }
  EXPECT_NEAR(way.x, once.d.x, 1e-9);
  EXPECT_NEAR(way.y, once.d.y, 1e-9);
  EXPECT_EQ(momentumstep(7, 8, 0ms).d, Vec{});
}

TEST(Viewport, ADragEndsWithTheSpeedOfItsLastTenthOfASecond) {
  const std::chrono::steady_clock::time_point t{};
  const sample drag[] = {{0, 0, t}, {10, 0, t + 50ms}, {20, 5, t + 120ms}, {30, 10, t + 150ms}};
  EXPECT_NEAR(velocity(drag).x, 200, 1e-9);
  EXPECT_NEAR(velocity(drag).y, 100, 1e-9);
  const sample slow[] = {{0, 0, t}, {10, 0, t + 200ms}};
  EXPECT_EQ(velocity(slow), Vec{});
  EXPECT_EQ(velocity({drag, 1}), Vec{});
}

}  // namespace
}  // namespace screen
