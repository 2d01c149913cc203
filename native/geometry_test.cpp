#include "native/geometry.h"

#include <gtest/gtest.h>

#include <array>

namespace game_runtime {

namespace {

using Rect = std::array<float, 4>;
Rect rect(const SDL_FRect& r) { return {r.x, r.y, r.w, r.h}; }

TEST(Geometry, FramebuffersFitTheWindow) {
  struct Case {
    float areaw, areah, destw, desth;
    bool integer;
    Rect want;
  };
  for (const Case& c : {
           Case{1600, 900, 0, 0, true, {160, 128, 1280, 644}},
           Case{1600, 900, 0, 0, false, {0, 47.5, 1600, 805}},
           Case{1500, 800, 0, 0, true, {110, 78, 1280, 644}},
           Case{320, 161, 0, 0, true, {0, 0, 320, 161}},  // smaller than it is
           Case{1600, 900, 320, 322, false, {352.79504f, 0, 894.40991f, 900}},
           Case{0, 900, 0, 0, false, {}},
       })
    EXPECT_EQ(rect(FitRect(c.areaw, c.areah, 640, 322, c.destw, c.desth, c.integer)), c.want);
  EXPECT_EQ(rect(FitRect(100, 50, 300, 300)), (Rect{0, 75, 300, 150}));
}

TEST(Geometry, ViewportFollowsTheWindowsShape) {
  struct Case {
    int w, h;
    VirtualSize want;
  };
  for (const Case& c :
       {Case{1280, 322, {1280, 322}}, Case{3000, 100, {2560, 322}}, Case{640, 1000, {640, 1000}},
        Case{0, 5, {640, 322}}, Case{1280, 644, {640, 322}}, Case{2147483647, 1, {2560, 322}}})
    EXPECT_EQ(FitSize(c.w, c.h), c.want) << c.w << 'x' << c.h;
}

}  // namespace
}  // namespace game_runtime
