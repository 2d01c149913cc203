// The tables of a frame, and the meshes and textures that wait, as a host fetches them.

#include "cbridge/game_test.h"

namespace cbridge {
namespace {

constexpr uint64_t kNone = kAll & ~(GAME_CAPABILITY_GEOMETRY | UINT64_C(0x3F) << 38);

struct Geometry : Bridge {
  // Draws one piece with two elements in every table, each made of growing numbers.
  void draw() {
    player->draw = [](runtime::RenderWriter& frame) {
      auto fill = [](auto& table) {
        table.resize(2);
        float* f = reinterpret_cast<float*>(table.data());
        for (size_t i = 0; i < sizeof table[0] * 2 / sizeof *f; ++i) f[i] = float(i + 1);
      };
      runtime::RenderTables tables;
      fill(tables.Vertices);
      fill(tables.Depths);
      fill(tables.Attributes);
      fill(tables.BodyVertices);
      fill(tables.BodyParams);
      fill(tables.Views);
      fill(tables.Palettes);
      tables.Indices = {1, 0};
      for (auto& v : tables.BodyVertices) v.Tile = 7;
      for (auto& body : tables.BodyParams) body.TileCount = 12;
      tables.Views[0].Perspective = true;
      tables.Views[1].Perspective = false;
      Err err = frame.Geometry({.Kind = runtime::RenderTriangles, .Count = 2}, tables);
      EXPECT_EQ(err.text(), "");
      return err;
    };
    GameRenderCommandV2 command;
    ASSERT_EQ(game_render_commands_v2(game, &command, 1, &need), GAME_STATUS_OK);
  }

  // Fetches a table in all the ways that a host may try.
  template <class Record>
  std::array<Record, 2> fetch(GameStatus (*query)(uint64_t, Record*, uint32_t, uint32_t*),
                              const std::string& what) {
    std::array<Record, 2> out{};
    EXPECT_EQ(query(game, out.data(), 1, &need), GAME_STATUS_BUFFER_TOO_SMALL);
    EXPECT_EQ(need, 2u);
    EXPECT_EQ(lasterror(), what + " buffer too small");
    EXPECT_EQ(query(game, nullptr, 2, &need), GAME_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(lasterror(), "null " + what + " buffer");
    EXPECT_EQ(query(game, out.data(), 2, nullptr), GAME_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(query(game, out.data(), 2, &need), GAME_STATUS_OK);
    EXPECT_EQ(lasterror(), "");
    return out;
  }
};

TEST_F(Geometry, TablesKeepTheirOrder) {
  EXPECT_EQ(game_render_vertices_v1(game, nullptr, 0, &need), GAME_STATUS_OK);
  EXPECT_EQ(need, 0u) << "nothing is drawn yet";
  draw();
  EXPECT_EQ(fetch(game_render_vertices_v1, "vertex")[1].y, 4);
  EXPECT_EQ(fetch(game_render_depths_v1, "depth")[1], 2);
  EXPECT_EQ(fetch(game_render_vertex_attributes_v1, "vertex attribute")[1].v, 12);
  EXPECT_EQ(fetch(game_render_indices_v1, "index")[0], 1u);
  EXPECT_EQ(fetch(game_render_body_vertices_v1, "body vertex")[1].v, 9 + 8);
  EXPECT_EQ(fetch(game_render_body_vertex_tiles_v1, "vertex tile")[1], 7);
  EXPECT_EQ(fetch(game_render_palettes_v1, "palette")[1].m[11], 24);

  auto bodies = fetch(game_render_body_params_v1, "body placement");
  EXPECT_EQ(bodies[0].yaw, 4);
  EXPECT_EQ(bodies[0].haze_amount, 16);
  EXPECT_EQ(bodies[0].colour[2], 19);
  EXPECT_EQ(bodies[0].reserved, 0) << "the count of tiles is no part of this";
  auto tiles = fetch(game_render_body_tiles_v1, "tile colour");
  EXPECT_EQ(tiles[0].count, 8u);
  EXPECT_EQ(tiles[0].rgb[7][2], 44);
  auto views = fetch(game_render_views_v1, "view");
  EXPECT_EQ(views[0].perspective, 1u);
  EXPECT_EQ(views[1].perspective, 0u);
  EXPECT_EQ(views[0].eye[0], 2);
  EXPECT_EQ(views[0].far, 18);
  EXPECT_EQ(views[0].reserved[0], 0);
}

TEST_F(Geometry, EachTableNeedsItsCapability) {
  start(kNone | GAME_CAPABILITY_DEPTH_MESH);
  draw();
  EXPECT_EQ(fetch(game_render_depths_v1, "depth")[0], 1) << "one of two is enough";
  start(kNone);
  auto refused = [&](auto query) {
    EXPECT_EQ(query(game, nullptr, 0, &need), GAME_STATUS_UNSUPPORTED);
    return lasterror();
  };
  EXPECT_EQ(refused(game_render_vertices_v1), "bridge draws no triangles");
  EXPECT_EQ(refused(game_render_depths_v1), "bridge draws no depth-tested triangles");
  EXPECT_EQ(refused(game_render_vertex_attributes_v1), "bridge draws no depth meshes");
  EXPECT_EQ(refused(game_render_indices_v1), "bridge draws no indexed depth meshes");
  EXPECT_EQ(refused(game_render_body_vertices_v1), "bridge draws no body meshes");
  EXPECT_EQ(refused(game_render_body_params_v1), "bridge draws no body meshes");
  EXPECT_EQ(refused(game_render_views_v1), "bridge draws no body meshes");
  EXPECT_EQ(refused(game_render_palettes_v1), "bridge draws no skinned meshes");
  EXPECT_EQ(refused(game_skinned_meshes_v1), "bridge draws no skinned meshes");
  EXPECT_EQ(refused(game_render_body_tiles_v1), "bridge draws no tile colours");
  EXPECT_EQ(refused(game_render_body_vertex_tiles_v1), "bridge draws no tile colours");
  start(kNone | GAME_CAPABILITY_DEPTH_SKINNED_MESH);
  EXPECT_EQ(game_skinned_mesh_tiles_v1(game, 3, nullptr, 0, &need), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(lasterror(), "bridge draws no tile colours on skinned meshes");
}

TEST_F(Geometry, SkinnedMeshesWaitUntilTaken) {
  runtime::SkinVertex vertex{.V = 8, .Joints = {1, 2, 3, 4}, .Weights = {0, 0, 0, 0.25}, .Tile = 5};
  player->skinnedmeshes = {{.ID = 3, .Vertices = {{}, vertex}}, {.ID = 4, .Release = true}};
  ASSERT_EQ(game_update(game), GAME_STATUS_OK);
  GameSkinnedMeshInfoV1 infos[2];
  ASSERT_EQ(game_skinned_meshes_v1(game, infos, 2, &need), GAME_STATUS_OK);
  EXPECT_EQ(infos[0].vertex_count, 2u);
  EXPECT_EQ(infos[1].id, 4u);
  EXPECT_EQ(infos[1].release, 1u);

  GameSkinVertexV1 vertices[2];
  uint8_t tiles[2];
  EXPECT_EQ(game_skinned_mesh_tiles_v1(game, 3, tiles, 2, &need), GAME_STATUS_OK);
  EXPECT_EQ(tiles[1], 5);
  EXPECT_EQ(game_skinned_mesh_take_v1(game, 3, vertices, 1, &need), GAME_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(game_skinned_mesh_take_v1(game, 3, vertices, 2, &need), GAME_STATUS_OK);
  EXPECT_EQ(vertices[1].v, 8);
  EXPECT_EQ(vertices[1].joints[3], 4);
  EXPECT_EQ(vertices[1].weights[3], 0.25);
  EXPECT_EQ(game_skinned_mesh_take_v1(game, 3, vertices, 2, &need), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(lasterror(), "no such pending skinned mesh");
  EXPECT_EQ(game_skinned_mesh_take_v1(game, 4, nullptr, 0, &need), GAME_STATUS_OK);
  EXPECT_EQ(game_skinned_meshes_v1(game, nullptr, 0, &need), GAME_STATUS_OK);
}

TEST_F(Geometry, TexturesWaitUntilCopied) {
  player->textures = {{.ID = 7, .Width = 2, .Height = 2}, {.ID = 8, .Release = true}};
  for (uint8_t i = 1; i <= 16; ++i) player->textures[0].Pixels.push_back(i);
  ASSERT_EQ(game_update(game), GAME_STATUS_OK);
  GameTextureInfoV1 infos[2];
  ASSERT_EQ(game_textures_v1(game, infos, 2, &need), GAME_STATUS_OK);
  EXPECT_EQ(infos[0].format, GAME_PIXEL_ABGR8888);
  EXPECT_EQ(infos[0].height, 2u);
  EXPECT_EQ(infos[1].flags, GAME_TEXTURE_RELEASE);
  EXPECT_EQ(infos[1].format, 0u);

  std::vector<uint8_t> pixels(20);
  for (auto [pitch, capacity] : {std::pair(12u, 19u), {7u, 20u}}) {
    EXPECT_EQ(game_texture_copy_v1(game, 7, pixels.data(), pitch, capacity),
              GAME_STATUS_INVALID_ARGUMENT);
    EXPECT_EQ(lasterror(), fmt::format("texture 7 needs pitch >= 8 and {} bytes", 8 + pitch));
  }
  EXPECT_EQ(game_texture_copy_v1(game, 7, nullptr, 12, 20), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(game_texture_copy_v1(game, 7, pixels.data(), 12, 20), GAME_STATUS_OK);
  EXPECT_EQ(pixels, (std::vector<uint8_t>{1, 2, 3, 4,  5,  6,  7,  8,  0,  0,
                                          0, 0, 9, 10, 11, 12, 13, 14, 15, 16}));
  EXPECT_EQ(game_texture_copy_v1(game, 7, pixels.data(), 12, 20), GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(lasterror(), "texture 7 is not waiting");
  EXPECT_EQ(game_texture_copy_v1(game, 8, nullptr, 0, 0), GAME_STATUS_OK);
  EXPECT_EQ(game_textures_v1(game, nullptr, 0, &need), GAME_STATUS_OK);
  start(kAll & ~GAME_CAPABILITY_GAME_TEXTURES);
  EXPECT_EQ(game_textures_v1(game, nullptr, 0, &need), GAME_STATUS_UNSUPPORTED);
}

}  // namespace
}  // namespace cbridge
