#include "native/render/render_commands.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>

#include "native/render/core_test.h"

namespace game_runtime {
namespace {

constexpr uint64_t kSkinned = GAME_CAPABILITY_DEPTH_SKINNED_MESH | GAME_CAPABILITY_TILE_COLOURS;

class RenderCommandsTest : public testing::Test {
 protected:
  using C = GameRenderCommandV2;

  void SetUp() override {
    core = {};
    SDL_SetRenderDrawBlendMode(renderer.get(), SDL_BLENDMODE_BLEND);
    SDL_SetRenderLogicalPresentation(renderer.get(), 400, 200, SDL_LOGICAL_PRESENTATION_LETTERBOX);
    // A picture whose left half is red and whose right half is blue.
    GamePixels pixels{32, 16, {}};
    for (int i = 0; i < 32 * 16; ++i) {
      const bool left = i % 32 < 16;
      for (int byte : {left ? 255 : 0, 0, left ? 0 : 255, 255}) pixels.bytes.push_back(byte);
    }
    ASSERT_FALSE(textures.SetPixels(1, pixels));
  }

  bool draw() {
    SDL_SetRenderDrawColor(renderer.get(), 0, 0, 0, 255);
    SDL_RenderClear(renderer.get());
    return commands.DrawCommands(&count);
  }
  uint32_t pixel(int x, int y) {
    SDL_FlushRenderer(renderer.get());
    const auto* row = static_cast<const uint8_t*>(screen->pixels) + size_t(screen->pitch) * y;
    return reinterpret_cast<const uint32_t*>(row)[x] & 0xffffff;
  }

  static C flat(uint32_t kind, int32_t layer, SDL_FRect place, uint32_t rgb, float opacity = 1) {
    return {.struct_size = sizeof(C),
            .kind = kind,
            .layer = layer,
            .x = place.x,
            .y = place.y,
            .width = place.w,
            .height = place.h,
            .r = float(rgb >> 16) / 255,
            .g = float(rgb >> 8 & 255) / 255,
            .b = float(rgb & 255) / 255,
            .opacity = opacity};
  }
  static C picture(uint32_t kind, SDL_FRect place) {
    C c = flat(kind, 0, place, 0);
    c.texture_id = 1;
    c.source_width = 32;
    c.source_height = 16;
    return c;
  }
  // Adds a triangle over the whole screen, with its vertices.
  static void triangle(uint32_t kind, int32_t layer, float depth, uint32_t rgb) {
    C c = flat(kind, layer, {}, rgb);
    c.flags = 3;
    const uint32_t first = uint32_t(core.frame.vertices.size());
    (kind == GAME_RENDER_DEPTH_MESH ? c.source_x = float(first) : c.texture_id = first);
    core.frame.commands.push_back(c);
    for (GameVertexV1 v : {GameVertexV1{0, 0}, {800, 0}, {0, 800}}) {
      core.frame.vertices.push_back(v);
      core.frame.depths.push_back(depth);
      core.frame.attributes.push_back({1, 1, 1, 1, 0, 0});
    }
  }

  Surface screen{SDL_CreateSurface(400, 200, SDL_PIXELFORMAT_XRGB8888)};
  std::unique_ptr<SDL_Renderer, SdlFree<SDL_DestroyRenderer>> renderer{
      SDL_CreateSoftwareRenderer(screen.get())};
  TextureStore textures{renderer.get()};
  CommandRenderer commands{renderer.get(), 1, kSkinned, textures};
  uint32_t count = 99;
};

TEST_F(RenderCommandsTest, LayersDecideThenTheOrder) {
  EXPECT_TRUE(draw());
  EXPECT_EQ(count, 0u);
  auto rect = [](int layer, uint32_t rgb) {
    return flat(GAME_RENDER_RECT, layer, {0, 0, 9, 9}, rgb);
  };
  core.frame.commands = {rect(2, 0x111111), rect(1, 0x222222), rect(2, 0x333333),
                         rect(0, 0x444444)};
  EXPECT_TRUE(draw());
  EXPECT_EQ(count, 4u);
  EXPECT_EQ(pixel(4, 4), 0x333333);
}

TEST_F(RenderCommandsTest, AFrameMayGrowWhileItIsFetched) {
  core.frame.commands = {flat(GAME_RENDER_RECT, 0, {0, 0, 9, 9}, 0x123456)};
  core.growing = 3;
  EXPECT_TRUE(draw());
  EXPECT_EQ(count, 4u);
}

TEST_F(RenderCommandsTest, FlatThingsLieBetweenMeshesThatHideEachOther) {
  const SDL_FRect left{0, 0, 50, 200};
  for (uint32_t kind : {GAME_RENDER_DEPTH_TRIANGLES, GAME_RENDER_DEPTH_MESH}) {
    SCOPED_TRACE(kind == GAME_RENDER_DEPTH_MESH ? "meshes" : "triangles");
    core = {};
    triangle(kind, 0, 0.5, 0x0000ff);
    core.frame.commands.push_back(flat(GAME_RENDER_RECT, 1, left, 0x00ff00));
    triangle(kind, 2, 0.4f, 0xff0000);
    EXPECT_TRUE(draw());
    EXPECT_EQ(pixel(10, 10), 0xff0000) << "in front of both";
    core.frame.depths[3] = core.frame.depths[4] = core.frame.depths[5] = 0.6f;
    EXPECT_TRUE(draw());
    EXPECT_EQ(pixel(10, 10), 0x00ff00) << "behind the first mesh";
    EXPECT_EQ(pixel(90, 10), 0x0000ff);
  }
}

TEST_F(RenderCommandsTest, TheViewportLiesInTheMiddleAndMeshesHaveTheWindowsPixels) {
  SDL_SetRenderLogicalPresentation(renderer.get(), 200, 50, SDL_LOGICAL_PRESENTATION_LETTERBOX);
  triangle(GAME_RENDER_DEPTH_TRIANGLES, 0, 0.5, 0xffffff);
  core.frame.vertices = {{10.5, 0}, {800, 0}, {10.5, 800}};
  core.frame.commands.push_back(flat(GAME_RENDER_RECT, 1, {0, 0, 5, 50}, 0xff0000));
  EXPECT_TRUE(draw());
  for (auto [x, y, want] : {std::tuple{4, 49, 0u},
                            {4, 50, 0xff0000u},
                            {4, 150, 0u},
                            {30, 49, 0u},
                            {30, 50, 0xffffffu},
                            {21, 50, 0xffffffu},
                            {20, 50, 0u}})
    EXPECT_EQ(pixel(x, y), want) << x << " " << y;
}

TEST_F(RenderCommandsTest, Triangles) {
  triangle(GAME_RENDER_TRIANGLES, 0, 0, 0x00ffff);
  EXPECT_TRUE(draw());
  EXPECT_EQ(pixel(100, 100), 0x00ffff);
}

TEST_F(RenderCommandsTest, SpritesTurnAroundTheirPivot) {
  C c = picture(GAME_RENDER_SPRITE, {100, 50, 64, 32});
  c.rotation = 180;
  core.frame.commands = {c};
  EXPECT_TRUE(draw());
  EXPECT_EQ(pixel(50, 30), 0x0000ff) << "around the corner";
  c.pivot_x = c.pivot_y = 0.5;
  c.opacity = 0.5;
  core.frame.commands = {c};
  EXPECT_TRUE(draw());
  EXPECT_NEAR(pixel(110, 66), 0x80, 1);
  float alpha = 0;
  EXPECT_TRUE(SDL_GetTextureAlphaModFloat(*textures.Get(1), &alpha));
  EXPECT_EQ(alpha, 1);
}

// In a window of another shape, too.
TEST_F(RenderCommandsTest, TurnedSpritesAreWholeAndSmooth) {
  SDL_SetRenderLogicalPresentation(renderer.get(), 200, 50, SDL_LOGICAL_PRESENTATION_LETTERBOX);
  const std::vector<uint8_t> white_red_green_blue{255, 255, 255, 255, 255, 0, 0,   255,
                                                  0,   255, 0,   255, 0,   0, 255, 255};
  ASSERT_FALSE(textures.SetPixels(1, {2, 2, white_red_green_blue}));
  C c = picture(GAME_RENDER_SPRITE, {50, 0, 100, 50});
  c.source_width = c.source_height = 2;
  c.pivot_x = c.pivot_y = 0.5;
  c.rotation = 180;
  core.frame.commands = {c};
  EXPECT_TRUE(draw());
  for (auto [x, y, want] : {std::tuple{100, 50, 0x0000ffu},
                            {299, 50, 0x00ff00u},
                            {100, 149, 0xff0000u},
                            {299, 149, 0xffffffu},
                            {99, 50, 0u},
                            {100, 49, 0u},
                            {300, 149, 0u},
                            {299, 150, 0u}})
    EXPECT_EQ(pixel(x, y), want) << x << ' ' << y;
  for (int shift : {0, 8, 16}) EXPECT_NEAR(pixel(200, 100) >> shift & 255, 128, 2);
}

TEST_F(RenderCommandsTest, SpritesMayLieAnywhere) {
  for (SDL_FRect place : {SDL_FRect{100, 4e9f, 64, 32},
                          {-1e30f, 0, 64, 32},
                          {100, 50, 1e6f, 1},
                          {0, 0, 3e4f, 3e4f}}) {
    C c = picture(GAME_RENDER_SPRITE, place);
    c.rotation = 30;
    core.frame.commands = {c};
    EXPECT_TRUE(draw()) << place.x << ' ' << place.y;
    SDL_FlushRenderer(renderer.get());
  }
  EXPECT_EQ(pixel(100, 150), 0xff0000) << "a part of a large one";
}

// Only what is seen is drawn, or one would take seconds.
TEST_F(RenderCommandsTest, PicturesMayBeMuchLargerThanTheWindow) {
  GamePixels pixels{512, 256, {}};
  for (int i = 0; i < 512 * 256; ++i)
    for (int byte : {i % 512, i / 512, i % 512 / 256, 255}) pixels.bytes.push_back(uint8_t(byte));
  ASSERT_FALSE(textures.SetPixels(1, pixels));
  const clock_t begin = clock();
  for (auto [kind, unit] : {std::pair(GAME_RENDER_SPRITE, 1),
                            {GAME_RENDER_TILE, 1},
                            {GAME_RENDER_SPRITE, 10},
                            {GAME_RENDER_TILE, 10}}) {
    SCOPED_TRACE(kind == GAME_RENDER_SPRITE ? "a sprite" : "tiles");
    SDL_SetRenderLogicalPresentation(renderer.get(), 400 / unit, 200 / unit,
                                     SDL_LOGICAL_PRESENTATION_LETTERBOX);
    auto place = [unit = float(unit)](float x, float y, float w, float h) {  // in pixels
      return SDL_FRect{x / unit, y / unit, w / unit, h / unit};
    };
    C c = picture(kind, place(-20'010, -10'010, 512 * 80, 256 * 80));
    c.source_width = 512;
    c.source_height = 256;
    core.frame.commands = {c};
    EXPECT_TRUE(draw());
    for (int x : {30, 350})
      for (int y : {30, 110})
        EXPECT_EQ(pixel(x, y), unsigned((x + 20'010) / 80 << 16 | (y + 10'010) / 80 << 8));
    c = picture(kind, place(-40'000, 100, 80'000, 80'000));
    c.source_x = 300;
    c.source_width = c.source_height = 1;
    core.frame.commands = {c};
    EXPECT_TRUE(draw());
    EXPECT_EQ(pixel(200, 99), 0u);
    EXPECT_EQ(pixel(399, 100), 0x2c0001u);
  }
  EXPECT_LT(clock() - begin, CLOCKS_PER_SEC / 4);
}

TEST_F(RenderCommandsTest, TilesKeepTheirProportions) {
  C c = picture(GAME_RENDER_TILE, {10, 20, 300, 100});  // tiles of 200 x 100
  core.frame.commands = {c};
  const auto row = [&] {
    std::string colours;
    for (int x : {5, 15, 100, 120, 200, 220, 300, 315})
      colours += pixel(x, 60) == 0xff0000 ? 'r' : pixel(x, 60) == 0x0000ff ? 'b' : '.';
    return colours;
  };
  EXPECT_TRUE(draw());
  EXPECT_EQ(row(), ".rrbbrr.");
  EXPECT_EQ(pixel(100, 19), 0);
  EXPECT_EQ(pixel(100, 120), 0);
  for (float offset : {100.f, -100.f, 300.f}) {
    core.frame.commands[0].offset_x = offset;
    EXPECT_TRUE(draw());
    EXPECT_EQ(row(), ".bbrrbb.") << offset;
  }
  EXPECT_FALSE(SDL_RenderClipEnabled(renderer.get()));
}

TEST_F(RenderCommandsTest, TilesOfAnySizeComeToAnEnd) {
  for (SDL_FRect place : {SDL_FRect{0, 0, 3e38f, 10},
                          {-3e38f, 0, 3e38f, 1},
                          {1e9f, 0, 1e9f, 2},
                          {0, 0, 300, 1e-30f},
                          {-1000, -1000, 3000, 3000}}) {
    core.frame.commands = {picture(GAME_RENDER_TILE, place)};
    EXPECT_TRUE(draw()) << place.w << 'x' << place.h;
  }
  EXPECT_EQ(pixel(399, 199), 0xff0000) << "a part of a large tile";
  core.frame.commands = {picture(GAME_RENDER_TILE, {0, 0, 0, 10})};
  EXPECT_FALSE(draw());
}

TEST_F(RenderCommandsTest, AMeshWithJointsStaysUntilItIsReleased) {
  const GameSkinVertexV1 corner{.joints = {0}, .weights = {1}};
  core.skinned_meshes[3] = {{corner, corner, corner}, {0, 0, 0}};
  auto& vertices = core.skinned_meshes[3].vertices;
  vertices[1].x = vertices[2].y = 800;
  core.frame.indices = {0, 1, 2};
  core.frame.palettes = {{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}}};
  core.frame.body_params = {{.ambient = 1, .light = {1, 1, 1}, .colour = {1, 1, 1}}};
  core.frame.body_tiles = {{.count = 1, .rgb = {{0, 1, 0}}}};
  core.frame.views = {
      {.forward = {0, 0, 1}, .right = {1, 0, 0}, .up = {0, -1, 0}, .focal = 1, .far = 1}};
  C c = flat(GAME_RENDER_DEPTH_SKINNED_MESH, 0, {}, 0xffffff);
  c.flags = 3;
  c.source_x = 3;
  c.source_height = 1;
  core.frame.commands = {c};

  for (int frame = 0; frame < 2; ++frame) {
    EXPECT_TRUE(draw());
    EXPECT_EQ(pixel(50, 50), 0x00ff00);
  }
  core.skinned_meshes[3] = {};
  testing::internal::CaptureStderr();
  EXPECT_FALSE(draw());
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Tavric bridge drew a skinned mesh the host does not keep\n");
}

TEST_F(RenderCommandsTest, AFaultEndsTheFrame) {
  const std::string unsupported =
      "Tavric bridge returned an invalid or unsupported render command\n";
  const std::string outside = "Texture 1 source rectangle is outside image bounds\n";
  const std::string triangles = "Tavric bridge returned an invalid triangles command\n";
  struct Case {
    const char* what;
    uint32_t kind;
    void (*change)(C&);
    std::string want;
  };
  for (const Case& test : {
           Case{"a rectangle with flags", GAME_RENDER_RECT, [](C& c) { c.flags = 1; }, unsupported},
           Case{"no place", GAME_RENDER_RECT, [](C& c) { c.x = NAN; }, unsupported},
           Case{"a negative width", GAME_RENDER_RECT, [](C& c) { c.width = -1; }, unsupported},
           Case{"too much red", GAME_RENDER_RECT, [](C& c) { c.r = 1.5; }, ""},
           Case{"an unknown kind", GAME_RENDER_RECT, [](C& c) { c.kind = 10; }, ""},
           Case{"a part outside", GAME_RENDER_SPRITE, [](C& c) { c.source_x = 1; }, outside},
           Case{"far outside", GAME_RENDER_SPRITE, [](C& c) { c.source_x = 3e38f; }, outside},
           Case{"a sprite without texture", GAME_RENDER_SPRITE, [](C& c) { c.texture_id = 5; },
                "Texture load failed: unknown texture ID 5\n"},
           Case{"a pivot outside", GAME_RENDER_SPRITE, [](C& c) { c.pivot_x = 2; }, ""},
           Case{"an endless offset", GAME_RENDER_TILE, [](C& c) { c.offset_x = INFINITY; }, ""},
           Case{"flags", GAME_RENDER_TRIANGLES, [](C& c) { c.flags = 4; }, triangles},
           Case{"a bad texture", GAME_RENDER_TRIANGLES, [](C& c) { c.texture_id = 1; }, triangles},
           Case{"no texture", GAME_RENDER_DEPTH_TRIANGLES, [](C& c) { c.texture_id = ~0u; },
                "Tavric bridge returned an invalid depth triangles command\n"},
           Case{"a lost depth", GAME_RENDER_DEPTH_TRIANGLES,
                [](C&) { core.frame.depths.pop_back(); },
                "Tavric bridge returned 2 depths for 3 vertices\n"},
           Case{"a lost corner", GAME_RENDER_DEPTH_MESH,
                [](C&) { core.frame.attributes.pop_back(); },
                "Tavric bridge returned 2 vertex attributes for 3 vertices\n"},
           Case{"a mesh without texture", GAME_RENDER_DEPTH_MESH, [](C& c) { c.texture_id = 5; },
                "Depth mesh texture: unknown texture ID 5\n"},
       }) {
    core = {};
    if (test.kind < GAME_RENDER_TRIANGLES)
      core.frame.commands = {picture(test.kind, {0, 0, 10, 10})};
    else
      triangle(test.kind, 0, 0, 0);
    EXPECT_TRUE(draw());
    test.change(core.frame.commands[0]);
    testing::internal::CaptureStderr();
    EXPECT_FALSE(draw());
    EXPECT_EQ(testing::internal::GetCapturedStderr(), test.want) << test.what;
  }
}

}  // namespace
}  // namespace game_runtime
