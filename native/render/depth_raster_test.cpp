#include "native/render/depth_raster.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <limits>
#include <random>

namespace game_runtime {
namespace {

using Corner = DepthRaster::Corner;
using MeshCorner = DepthRaster::MeshCorner;

constexpr int kSide = 64;
constexpr float kInf = std::numeric_limits<float>::infinity(), kNan = NAN;

class DepthRasterTest : public testing::Test {
 protected:
  void SetUp() override { raster.Begin(kSide, kSide); }

  uint32_t at(int x, int y) const { return raster.Pixels()[y * kSide + x]; }
  // The whole image in one colour.
  void fill(float z, uint32_t rgb, float opacity = 1) {
    const float s = kSide;
    const Corner corners[] = {{0, 0, z}, {2 * s, 0, z}, {0, 2 * s, z}};
    raster.Command(corners, float(rgb & 255) / 255, float(rgb >> 8 & 255) / 255,
                   float(rgb >> 16 & 255) / 255, opacity);
  }
  // A square with a texture; its colour is the corners' and the command's.
  void square(const DepthRaster::Texture& texture, float side, float uv = 1, float opacity = 1) {
    const MeshCorner a{0, 0, 0, 1, 1, 1, 1, 0, 0}, b{side, 0, 0, 1, 1, 1, 1, uv, 0},
        c{0, side, 0, 1, 1, 1, 1, 0, uv}, d{side, side, 0, 1, 1, 1, 1, uv, uv};
    raster.Mesh(std::array{a, b, c, b, d, c}, texture, 1, 1, 1, opacity);
  }

  DepthRaster raster;
};

// The corners lie on a grid of sixteenths, so many edges run through the middle of pixels.
TEST_F(DepthRasterTest, TrianglesOfAnAreaHaveEachPixelOnce) {
  struct Point {
    int x, y;
  };
  using Triangle = std::array<Point, 3>;
  auto side = [](Point a, Point b, Point p) {
    return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
  };
  std::mt19937 random(7);
  for (int round = 0; round < 50; ++round) {
    auto between = [&](int low, int high) {
      return std::uniform_int_distribution(low, high)(random);
    };
    const int left = between(0, 300), top = between(0, 300);
    const int right = between(500, 1024), bottom = between(500, 1024);
    std::vector<Triangle> triangles = {
        {Point{left, top}, Point{right, top}, Point{left, bottom}},
        {Point{right, top}, Point{right, bottom}, Point{left, bottom}}};
    // Points split the triangle that they lie in.
    for (int i = 0; i < 200; ++i) {
      const Point p{between(left, right), between(top, bottom)};
      for (Triangle& t : triangles) {
        auto [a, b, c] = t;
        if (side(a, b, p) <= 0 || side(b, c, p) <= 0 || side(c, a, p) <= 0) continue;
        t = {a, b, p};
        triangles.push_back({b, c, p});
        triangles.push_back({c, a, p});
        break;
      }
    }

    raster.Begin(kSide, kSide);
    for (Triangle& t : triangles) {
      std::shuffle(t.begin(), t.end(), random);  // either winding
      std::array<Corner, 3> corners;
      for (int i = 0; i < 3; ++i) corners[i] = {float(t[i].x) / 16, float(t[i].y) / 16, 0.5};
      raster.Command(corners, 1, 1, 1, 0.5);
    }
    for (int y = 0; y < kSide; ++y)
      for (int x = 0; x < kSide; ++x) {
        const int px = x * 16 + 8, py = y * 16 + 8;
        const bool inside = px >= left && px < right && py >= top && py < bottom;
        ASSERT_EQ(at(x, y), inside ? 0x80808080 : 0) << x << " " << y << " round " << round;
      }
  }
}

TEST_F(DepthRasterTest, WhatIsNearerHides) {
  fill(0.5, 0x0000ff);
  fill(0.6f, 0x00ff00);
  EXPECT_EQ(at(5, 5), 0xff0000ff);
  fill(0.5, 0xff0000);
  EXPECT_EQ(at(5, 5), 0xffff0000) << "at the same depth the later one is seen";

  fill(0.2f, 0xffffff, 0.5);
  EXPECT_EQ(at(5, 5), 0xffff8080);
  fill(0.4f, 0x00ff00);
  EXPECT_EQ(at(5, 5), 0xff00ff00) << "a translucent thing hides nothing";

  raster.ClearImage();
  EXPECT_FALSE(raster.Dirty());
  fill(0.6f, 0xffffff);
  EXPECT_FALSE(raster.Dirty()) << "still hidden";
}

TEST_F(DepthRasterTest, ATranslucentCommandColoursAPixelOnce) {
  const Corner t[] = {{0, 0, 0}, {64, 0, 0}, {0, 64, 0}, {0, 0, 0}, {64, 0, 0}, {0, 64, 0}};
  raster.Command(t, 1, 1, 1, 0.5);
  EXPECT_EQ(at(5, 5), 0x80808080);
  raster.Command(std::span(t).first(3), 1, 1, 1, 0.5);
  EXPECT_EQ(at(5, 5), 0xc0c0c0c0);
}

TEST_F(DepthRasterTest, ATextureAsLargeAsItsPlaceIsCopied) {
  std::vector<uint8_t> pixels(kSide * kSide * 4);
  for (size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = i % 4 == 3 ? 255 : uint8_t(i * 7 + i / 256);
  square({pixels.data(), kSide, kSide}, kSide);
  EXPECT_EQ(memcmp(raster.Pixels(), pixels.data(), pixels.size()), 0);
}

// A large mesh is drawn by several tasks at once.
TEST_F(DepthRasterTest, AMeshLooksLikeItsTrianglesOneByOne) {
  std::mt19937 random(5);
  std::uniform_real_distribution<float> place(-5, kSide + 5), unit(0, 1);
  std::vector<MeshCorner> corners(3 * 5000);
  for (MeshCorner& c : corners)
    c = {place(random), place(random), unit(random), unit(random), unit(random), unit(random), 1};
  raster.Mesh(corners, {}, 1, 1, 1, 1);
  const std::vector<uint32_t> together(raster.Pixels(), raster.Pixels() + kSide * kSide);
  raster.Begin(kSide, kSide);
  for (size_t i = 0; i < corners.size(); i += 3)
    raster.Mesh(std::span(corners).subspan(i, 3), {}, 1, 1, 1, 1);
  EXPECT_EQ(memcmp(raster.Pixels(), together.data(), together.size() * 4), 0);
}

TEST_F(DepthRasterTest, HolesAndGlass) {
  for (auto [alpha, opacity, want] : {std::tuple{127, 1.f, 0u},
                                      {128, 1.f, 0xff0000ffu},
                                      {102, 0.5f, 0x33000033u},
                                      {0, 0.5f, 0u}}) {
    const uint8_t pixel[] = {255, 0, 0, uint8_t(alpha)};
    raster.Begin(kSide, kSide);
    square({pixel, 1, 1}, kSide, 1, opacity);
    EXPECT_EQ(at(9, 9), want) << alpha;
  }
}

TEST_F(DepthRasterTest, NumbersFromAnywhere) {
  const uint8_t pixels[] = {1, 1, 1, 255, 9, 9, 9, 255};
  for (float uv : {1e30f, 3e38f, -3e38f, kInf, kNan}) square({pixels, 2, 1}, kSide, uv);
  EXPECT_EQ(at(0, 0), 0xff010101);

  raster.Begin(kSide, kSide);
  for (float bad : {kInf, -kInf, kNan})
    for (const Corner& c : {Corner{bad, 9, 0}, Corner{9, bad, 0}, Corner{50, 50, bad}})
      raster.Command(std::array{Corner{0, 0, 0}, Corner{60, 0, 0}, c}, 1, 1, 1, 1);
  EXPECT_FALSE(raster.Dirty());
  raster.Command(std::array{Corner{-3e38f, -1, 0}, Corner{3e38f, -1, 0}, Corner{0, 3e38f, 0}}, 1, 1,
                 1, 1);
  for (int i : {0, 31, 63}) EXPECT_EQ(at(i, 63 - i), 0xffffffff);

  raster.Begin(-5, 7);
  fill(0, 0xffffff);
  EXPECT_FALSE(raster.Dirty());
}

}  // namespace
}  // namespace game_runtime
