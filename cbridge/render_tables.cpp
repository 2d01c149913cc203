// The tables that the commands of the last frame point into.
//
// Asking changes nothing: the tables stay as they are until the game renders again. The
// runtime's elements begin with the fields of the host's records, in the same order, so
// most are handed over by copying their first bytes.

#include <cstring>

#include "cbridge/frame.h"

namespace cbridge {
namespace {

using runtime::BodyPlacement;
using runtime::BodyVertex;
using runtime::RenderTables;

// The asserts compare offsets and sizes only. Two fields of equal size that change places on one
// side would still compile, so their order has to be kept by hand.
static_assert(offsetof(BodyVertex, Tile) == sizeof(GameBodyVertexV1));
static_assert(offsetof(BodyPlacement, TileCount) == offsetof(GameBodyParamsV1, reserved));
// Lets game_render_body_tiles_v1 copy all the colours in one go.
static_assert(sizeof(BodyPlacement::Tiles) == sizeof(GameBodyTilesV1::rgb));
static_assert(offsetof(runtime::View, Eye) == offsetof(GameViewV1, eye) &&
              sizeof(runtime::View) == offsetof(GameViewV1, reserved));

// Copies the first kBytes of an element into a record. Pass fewer than the whole record when its
// tail has no counterpart in the element; those bytes stay zero.
template <class Record, size_t kBytes = sizeof(Record)>
struct Begin {
  template <class Element>
  Record operator()(const Element& element) const {
    // Keeps the copy from reading past the end of the element.
    static_assert(kBytes <= sizeof element);
    Record record{};
    std::memcpy(&record, &element, kBytes);
    return record;
  }
};

struct Query {
  uint64_t capabilities;  // the core needs one of them
  // The first text goes with GAME_STATUS_UNSUPPORTED, the other two are handed to give for a
  // buffer that does not do.
  std::string_view without, toosmall, null;
};

// The way all queries here take: check the pointer, find the game, check the capability, then hand
// one vector to give. The member pointer picks the vector, and Record follows from the type of
// out.
template <class Record, class Element, class Convert = Begin<Record>>
GameStatus table(uint64_t game, Record* out, uint32_t capacity, uint32_t* required,
                 std::vector<Element> RenderTables::*elements, const Query& query,
                 Convert convert = {}) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return ongame(game, [&](Entry& entry) -> Outcome {
    // One common bit is enough, unlike in withmeshes in uploads.cpp, which wants all of them.
    if (!(entry.caps & query.capabilities))
      return {GAME_STATUS_UNSUPPORTED, std::string(query.without)};
    return give(entry.instance->Tables().*elements, out, capacity, required, query.toosmall,
                query.null, convert);
  });
}

}  // namespace
}  // namespace cbridge

using namespace cbridge;

GameStatus game_render_vertices_v1(uint64_t game, GameVertexV1* out, uint32_t capacity,
                                   uint32_t* required) {
  return table(game, out, capacity, required, &RenderTables::Vertices,
               {GAME_CAPABILITY_GEOMETRY, "bridge draws no triangles", "vertex buffer too small",
                "null vertex buffer"});
}

GameStatus game_render_depths_v1(uint64_t game, float* out, uint32_t capacity, uint32_t* required) {
  // Two kinds of geometry use the depths, so a core that has just one of the capabilities may be
  // asked too.
  return table(
      game, out, capacity, required, &RenderTables::Depths,
      {GAME_CAPABILITY_DEPTH_GEOMETRY | GAME_CAPABILITY_DEPTH_MESH,
       "bridge draws no depth-tested triangles", "depth buffer too small", "null depth buffer"});
}

GameStatus game_render_vertex_attributes_v1(uint64_t game, GameVertexAttributesV1* out,
                                            uint32_t capacity, uint32_t* required) {
  return table(game, out, capacity, required, &RenderTables::Attributes,
               {GAME_CAPABILITY_DEPTH_MESH, "bridge draws no depth meshes",
                "vertex attribute buffer too small", "null vertex attribute buffer"});
}

GameStatus game_render_indices_v1(uint64_t game, uint32_t* out, uint32_t capacity,
                                  uint32_t* required) {
  // Element and record are the same type here, so Begin copies each index whole.
  return table(game, out, capacity, required, &RenderTables::Indices,
               {GAME_CAPABILITY_DEPTH_MESH_INDEXED, "bridge draws no indexed depth meshes",
                "index buffer too small", "null index buffer"});
}

GameStatus game_render_body_vertices_v1(uint64_t game, GameBodyVertexV1* out, uint32_t capacity,
                                        uint32_t* required) {
  return table(game, out, capacity, required, &RenderTables::BodyVertices,
               {GAME_CAPABILITY_DEPTH_BODY_MESH, "bridge draws no body meshes",
                "body vertex buffer too small", "null body vertex buffer"});
}

GameStatus game_render_body_params_v1(uint64_t game, GameBodyParamsV1* out, uint32_t capacity,
                                      uint32_t* required) {
  // The copy ends before reserved, which stays zero. With the default size the bytes from
  // TileCount on would end up in it; the host gets the tiles through game_render_body_tiles_v1.
  return table(game, out, capacity, required, &RenderTables::BodyParams,
               {GAME_CAPABILITY_DEPTH_BODY_MESH, "bridge draws no body meshes",
                "body placement buffer too small", "null body placement buffer"},
               Begin<GameBodyParamsV1, offsetof(GameBodyParamsV1, reserved)>());
}

GameStatus game_render_views_v1(uint64_t game, GameViewV1* out, uint32_t capacity,
                                uint32_t* required) {
  auto view = [](const runtime::View& v) {
    // All of the runtime's view is copied, and it ends where reserved begins, so that stays zero.
    GameViewV1 record = Begin<GameViewV1, sizeof v>()(v);
    // The asserts check where eye lies and where the view ends, but not the place of this field,
    // so it is set by name. It has to come after the copy, which replaces the whole record.
    record.perspective = v.Perspective;
    return record;
  };
  return table(game, out, capacity, required, &RenderTables::Views,
               {GAME_CAPABILITY_DEPTH_BODY_MESH, "bridge draws no body meshes",
                "view buffer too small", "null view buffer"},
               view);
}

GameStatus game_render_palettes_v1(uint64_t game, GameJointMatrixV1* out, uint32_t capacity,
                                   uint32_t* required) {
  return table(game, out, capacity, required, &RenderTables::Palettes,
               {GAME_CAPABILITY_DEPTH_SKINNED_MESH, "bridge draws no skinned meshes",
                "palette buffer too small", "null palette buffer"});
}

GameStatus game_render_body_tiles_v1(uint64_t game, GameBodyTilesV1* out, uint32_t capacity,
                                     uint32_t* required) {
  // The record starts without values, so both of its fields have to be set here.
  auto tiles = [](const BodyPlacement& body) {
    GameBodyTilesV1 record;
    // The count is limited to the places there are, so a host that loops up to it stays within
    // rgb.
    record.count = std::min<uint32_t>(body.TileCount, body.Tiles.size());
    // Copies all places, also those beyond the count.
    std::memcpy(record.rgb, &body.Tiles, sizeof record.rgb);
    return record;
  };
  // Goes over the same vector as game_render_body_params_v1, so there is one record for each
  // placement, also for one with no tiles.
  return table(game, out, capacity, required, &RenderTables::BodyParams,
               {GAME_CAPABILITY_TILE_COLOURS, "bridge draws no tile colours",
                "tile colour buffer too small", "null tile colour buffer"},
               tiles);
}

GameStatus game_render_body_vertex_tiles_v1(uint64_t game, uint8_t* out, uint32_t capacity,
                                            uint32_t* required) {
  // The same vector as in game_render_body_vertices_v1, one byte for each vertex: this is the
  // field that the vertex record leaves out.
  return table(game, out, capacity, required, &RenderTables::BodyVertices,
               {GAME_CAPABILITY_TILE_COLOURS, "bridge draws no tile colours",
                "vertex tile buffer too small", "null vertex tile buffer"},
               [](const BodyVertex& v) { return v.Tile; });
}
