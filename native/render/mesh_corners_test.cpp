#include "native/render/mesh_corners.h"

#include <gtest/gtest.h>

#include <cmath>

#include "native/render/core_test.h"

namespace game_runtime {
namespace {

using Corners = std::vector<DepthRaster::MeshCorner>;

GameRenderCommandV2 command(uint32_t kind) {
  return {.struct_size = sizeof(GameRenderCommandV2),
          .kind = kind,
          .flags = 3,
          .source_width = 3,
          .r = 1,
          .g = 1,
          .b = 1,
          .opacity = 1};
}

class MeshCornersTest : public testing::Test {
 protected:
  void SetUp() override {
    frame.vertices = {{0, 0}, {1, 0}, {2, 0}, {3, 0}};
    frame.depths = {0, 0.1f, 0.2f, 0.3f};
    frame.attributes.resize(4);
    frame.indices = {2, 1, 0, 0, 1, 3};
    // A triangle that turns clockwise for an eye that looks along z.
    frame.body_vertices = {
        {0, 0, 10, 0, 0, -1, 0, 0}, {1, 0, 10, 0, 0, -1, 1, 0}, {0, -1, 10, 0, 0, -1, 0, 1}};
    frame.body_params = {{.sun = {0, 0, -1},
                          .ambient = 0.25,
                          .diffuse = 0.5,
                          .light = {1, 1, 1},
                          .colour = {1, 1, 0.5}}};
    frame.views = {{.perspective = 1,
                    .forward = {0, 0, 1},
                    .right = {1, 0, 0},
                    .up = {0, 1, 0},
                    .focal = 100,
                    .centre_x = 50,
                    .centre_y = 40,
                    .near = 1,
                    .far = 100}};
    meshes[3].vertices.resize(3);
    frame.palettes.resize(2);
  }
  std::string corners(const GameRenderCommandV2& c) {
    return MeshCorners(c, frame, meshes, 2, out).text();
  }

  FrameTables frame;
  SkinnedMeshes meshes;
  Corners out;
};

TEST_F(MeshCornersTest, FlatMeshesComeFromTheTables) {
  GameRenderCommandV2 c = command(GAME_RENDER_DEPTH_MESH);
  c.source_x = 1;
  ASSERT_EQ(corners(c), "");
  EXPECT_EQ(out[2].x, 6);
  EXPECT_EQ(out[2].z, 0.3f);
  c = command(GAME_RENDER_DEPTH_MESH_INDEXED);
  c.source_x = 1;
  ASSERT_EQ(corners(c), "");
  EXPECT_EQ(out[0].x, 6) << "indices count from the first vertex";
  EXPECT_EQ(out[2].x, 2);
}

TEST_F(MeshCornersTest, RefusesWhatMakesNoSense) {
  using C = GameRenderCommandV2;
  constexpr uint32_t kMesh = GAME_RENDER_DEPTH_MESH, kIndexed = GAME_RENDER_DEPTH_MESH_INDEXED,
                     kBody = GAME_RENDER_DEPTH_BODY_MESH, kSkinned = GAME_RENDER_DEPTH_SKINNED_MESH;
  const std::string invalid = "Tavric bridge returned an invalid ";
  const std::string flat = "Tavric bridge returned a depth mesh past the frame's vertices";
  const std::string body = "Tavric bridge returned a body mesh past its tables";
  const std::string skinned = "Tavric bridge returned a skinned mesh past its tables";
  struct Case {
    const char* what;
    uint32_t kind;
    void (*change)(C&);
    std::string want;
  };
  for (const Case& test : {
           Case{"size", kMesh, [](C& c) { c.struct_size = 84; }, invalid + "depth mesh command"},
           Case{"flags", kMesh, [](C& c) { c.flags = 4; }, invalid + "depth mesh command"},
           Case{"no colour", kMesh, [](C& c) { c.r = NAN; }, invalid + "depth mesh command"},
           Case{"half", kMesh, [](C& c) { c.source_x = 0.5; }, invalid + "depth mesh command"},
           Case{"vertices behind the last", kMesh, [](C& c) { c.source_x = 2; }, flat},
           Case{"vertices far behind", kMesh, [](C& c) { c.source_x = 3e38f; }, flat},
           Case{"indices behind the last", kIndexed, [](C& c) { c.source_y = 4; }, flat},
           Case{"an index behind the last", kIndexed, [](C& c) { c.source_width = 2; },
                "Tavric bridge returned an index past its depth mesh's vertices"},
           Case{"half a view", kBody, [](C& c) { c.y = 0.7f; }, invalid + "body mesh command"},
           Case{"a body's vertices", kBody, [](C& c) { c.source_x = 3e38f; }, body},
           Case{"a body's indices", kBody, [](C& c) { c.source_height = 1; }, body},
           Case{"a body without parameters", kBody, [](C& c) { c.x = 1; }, body},
           Case{"a body's index", kBody, [](C& c) { c.source_y = 3; },
                "Tavric bridge returned an index past its body mesh's vertices"},
           Case{"pivot", kSkinned, [](C& c) { c.pivot_x = -1; }, invalid + "skinned mesh command"},
           Case{"an unknown mesh", kSkinned, [](C& c) { c.source_x = 4; },
                "Tavric bridge drew a skinned mesh the host does not keep"},
           Case{"joints behind the last", kSkinned, [](C& c) { c.source_width = 2; }, skinned},
           Case{"many joints", kSkinned, [](C& c) { c.source_height = 3e38f; }, skinned},
       }) {
    C c = command(test.kind);
    if (test.kind == kSkinned) {
      c.source_x = 3;
      c.source_width = 0;
      c.source_height = 1;
    }
    ASSERT_EQ(corners(c), "");
    test.change(c);
    EXPECT_EQ(corners(c), test.want) << test.what;
  }
}

TEST_F(MeshCornersTest, BodiesArePlacedSeenAndLit) {
  const GameRenderCommandV2 c = command(GAME_RENDER_DEPTH_BODY_MESH);
  ASSERT_EQ(corners(c), "");
  ASSERT_EQ(out.size(), 3u);
  const DepthRaster::MeshCorner& first = out[1];  // the vertex at 1, 0, 10
  EXPECT_FLOAT_EQ(first.x, (50 + 100 / 10.f) * 2);
  EXPECT_FLOAT_EQ(first.y, 80);
  EXPECT_FLOAT_EQ(first.z, (1 - 0.1f) / (1 - 0.01f));
  EXPECT_FLOAT_EQ(first.r, 0.75);
  EXPECT_FLOAT_EQ(first.b, 0.375);

  // A quarter turn brings x to -z.
  frame.body_params[0] = {.x = 5,
                          .z = 21,
                          .yaw = 1.5707964f,
                          .haze = {1, 0, 0},
                          .haze_amount = 0.5,
                          .colour = {1, 1, 1}};
  frame.views[0].perspective = 0;
  ASSERT_EQ(corners(c), "");
  EXPECT_NEAR(out[1].x, (50 + 100 * 15) * 2, 0.01);
  EXPECT_NEAR(out[1].z, 0.5 + 20 / 200., 1e-6);
  EXPECT_FLOAT_EQ(out[1].r, 0.5);
}

TEST_F(MeshCornersTest, TheNearestThatIsSeenHasDepthZero) {
  const GameRenderCommandV2 c = command(GAME_RENDER_DEPTH_BODY_MESH);
  frame.views[0].near = 10;
  ASSERT_EQ(corners(c), "");
  EXPECT_EQ(out.at(0).z, 0);
  frame.body_vertices[1].z = 9.99f;
  ASSERT_EQ(corners(c), "");
  EXPECT_TRUE(out.empty()) << "with one corner too near the whole triangle goes";
}

TEST_F(MeshCornersTest, CullingLeavesOutWhatFacesAway) {
  GameRenderCommandV2 c = command(GAME_RENDER_DEPTH_BODY_MESH);
  for (uint32_t perspective : {0, 1}) {
    frame.views[0].perspective = perspective;
    size_t seen = 0;
    for (const std::vector<uint32_t>& indices : {std::vector<uint32_t>{0, 1, 2}, {0, 2, 1}}) {
      frame.indices = indices;
      c.y = 0;
      ASSERT_EQ(corners(c), "");
      EXPECT_EQ(out.size(), 3u);
      c.y = 1;
      ASSERT_EQ(corners(c), "");
      seen += out.size();
      EXPECT_EQ(out.empty(), indices[1] == 2) << perspective;
    }
    EXPECT_EQ(seen, 3u);
  }
}

TEST_F(MeshCornersTest, TilesColourVertices) {
  frame.body_vertex_tiles = {1, 2, 9};
  frame.body_tiles = {{.count = 2, .rgb = {{}, {0, 1, 1}, {0, 0, 0}}}};
  const GameRenderCommandV2 c = command(GAME_RENDER_DEPTH_BODY_MESH);
  frame.indices = {0, 1, 2};
  ASSERT_EQ(corners(c), "");
  EXPECT_EQ(out[0].r, 0);
  EXPECT_EQ(out[1].r, 0.75) << "not among the colours in use";
  EXPECT_EQ(out[2].r, 0.75);
  frame.body_vertex_tiles.pop_back();
  ASSERT_EQ(corners(c), "");
  EXPECT_EQ(out[0].r, 0.75) << "an incomplete table does not count";
}

TEST(SkinVertices, JointsShareAVertex) {
  const GameJointMatrixV1 joints[] = {{{1, 0, 0, 10, 0, 1, 0, 0, 0, 0, 1, 0}},
                                      {{2, 0, 0, 0, 0, 2, 0, 20, 0, 0, 2, 0}}};
  const GameSkinVertexV1 vertices[] = {
      {.x = 1, .y = 1, .z = 1, .nz = 1, .joints = {0, 1, 7}, .weights = {1, 1, 5}},
      {.x = 1, .nz = 1, .joints = {1}, .weights = {3}},
      {.x = 1, .nz = 1}};
  std::vector<GameBodyVertexV1> out;
  SkinVertices(vertices, joints, out);
  ASSERT_EQ(out.size(), 3u);
  EXPECT_FLOAT_EQ(out[0].x, (11 + 2) / 7.f) << "a joint that is not there takes its share along";
  EXPECT_FLOAT_EQ(out[0].y, (1 + 22) / 7.f);
  EXPECT_FLOAT_EQ(out[0].nz, 1);
  EXPECT_FLOAT_EQ(out[1].x, 2);
  EXPECT_FLOAT_EQ(out[1].y, 20);
  EXPECT_EQ(out[2].x, 0) << "without weights";
}

}  // namespace
}  // namespace game_runtime
