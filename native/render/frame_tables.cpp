// Every list of the core is asked for twice: how long it is, and then for itself. The
// commands come first, because asking for them makes the core render, each time anew; when
// it comes to more commands the second time, it is asked again. The other lists are those of
// the last frame rendered.

#include "native/render/frame_tables.h"

#include <fmt/format.h>

#include <new>
#include <string>

#include "native/abi_check.h"

namespace game_runtime {
namespace {

template <class Record>
using Query = GameStatus (*)(uint64_t game, Record* out, uint32_t capacity, uint32_t* required);

// `name` is the function's for messages, with {} for which of the two calls failed; `what`
// are the records.
template <class Record>
bool Fetch(uint64_t game, Query<Record> query, const char* name, const std::string& what,
           std::vector<Record>& list) {
  auto check = [&](GameStatus status, const char* call) {
    return status == GAME_STATUS_OK ||
           CheckStatus(game, status, fmt::format(fmt::runtime(name), call).c_str());
  };
  list.clear();
  uint32_t count = 0;
  GameStatus status = query(game, nullptr, 0, &count);
  if (status != GAME_STATUS_BUFFER_TOO_SMALL) return check(status, "query");
  for (int tries = 3; tries && status == GAME_STATUS_BUFFER_TOO_SMALL; --tries) {
    try {
      list.resize(count);
    } catch (const std::bad_alloc&) {
      fmt::print(stderr, "Could not allocate {} {}\n", count, what);
      return false;
    }
    status = query(game, list.data(), count, &count);
  }
  if (!check(status, "copy")) return false;
  list.resize(count);
  return true;
}

}  // namespace

bool ValidGeometry(const GameRenderCommandV2& c) {
  return c.struct_size == sizeof c && c.flags > 0 && c.flags % 3 == 0 && Unit(c.r) && Unit(c.g) &&
         Unit(c.b) && Unit(c.opacity);
}

uint32_t KindsOf(const std::vector<GameRenderCommandV2>& commands) {
  uint32_t kinds = 0;
  for (const GameRenderCommandV2& command : commands) kinds |= KindBit(command.kind);
  return kinds;
}

bool FetchFrame(uint64_t game, uint64_t core, FrameTables& frame) {
  if (!Fetch(game, game_render_commands_v2, "game_render_commands({})", "Tavric render commands",
             frame.commands))
    return false;

  constexpr uint32_t kMeshes =
      KindBit(GAME_RENDER_DEPTH_MESH) | KindBit(GAME_RENDER_DEPTH_MESH_INDEXED);
  constexpr uint32_t kWithDepths = kMeshes | KindBit(GAME_RENDER_DEPTH_TRIANGLES);
  constexpr uint32_t kSkinned = KindBit(GAME_RENDER_DEPTH_SKINNED_MESH);
  constexpr uint32_t kBodies = kSkinned | KindBit(GAME_RENDER_DEPTH_BODY_MESH);
  const uint32_t tiled = core & GAME_CAPABILITY_TILE_COLOURS ? kBodies : 0;

  const uint32_t kinds = KindsOf(frame.commands);
  auto table = [&]<class Record>(uint32_t users, Query<Record> query, const char* name,
                                 const char* what, std::vector<Record>& list) {
    if (kinds & users)
      return Fetch(game, query, name, what ? what : fmt::format("for {}", name), list);
    list.clear();
    return true;
  };
  // Such a table has an entry for each vertex.
  auto complete = [&](uint32_t users, const char* what, size_t entries) {
    if (!(kinds & users) || entries == frame.vertices.size()) return true;
    fmt::print(stderr, "Tavric bridge returned {} {} for {} vertices\n", entries, what,
               frame.vertices.size());
    return false;
  };

  return table(kWithDepths | KindBit(GAME_RENDER_TRIANGLES), game_render_vertices_v1,
               "game_render_vertices_v1({})", "vertices", frame.vertices) &&
         table(kWithDepths, game_render_depths_v1, "game_render_depths_v1({})", "depths",
               frame.depths) &&
         complete(kWithDepths, "depths", frame.depths.size()) &&
         table(kMeshes, game_render_vertex_attributes_v1, "game_render_vertex_attributes_v1({})",
               "vertex attributes", frame.attributes) &&
         complete(kMeshes, "vertex attributes", frame.attributes.size()) &&
         table(kBodies | KindBit(GAME_RENDER_DEPTH_MESH_INDEXED), game_render_indices_v1,
               "game_render_indices_v1({})", "indices", frame.indices) &&
         table(kBodies, game_render_body_vertices_v1, "game_render_body_vertices_v1", nullptr,
               frame.body_vertices) &&
         table(kBodies, game_render_body_params_v1, "game_render_body_params_v1", nullptr,
               frame.body_params) &&
         table(kBodies, game_render_views_v1, "game_render_views_v1", nullptr, frame.views) &&
         table(kSkinned, game_render_palettes_v1, "game_render_palettes_v1", nullptr,
               frame.palettes) &&
         table(tiled, game_render_body_vertex_tiles_v1, "game_render_body_vertex_tiles_v1", nullptr,
               frame.body_vertex_tiles) &&
         table(tiled, game_render_body_tiles_v1, "game_render_body_tiles_v1", nullptr,
               frame.body_tiles);
}

bool TakeSkinnedMeshes(uint64_t game, uint64_t core, SkinnedMeshes& kept) {
  uint32_t count = 0;
  GameStatus status = game_skinned_meshes_v1(game, nullptr, 0, &count);
  if ((status != GAME_STATUS_OK && status != GAME_STATUS_BUFFER_TOO_SMALL) || !count) return true;
  std::vector<GameSkinnedMeshInfoV1> infos(count);
  if (!CheckStatus(game, game_skinned_meshes_v1(game, infos.data(), count, &count),
                   "game_skinned_meshes_v1(copy)"))
    return false;

  for (const GameSkinnedMeshInfoV1& info : infos) {
    SkinnedMesh mesh;
    uint32_t required = 0;
    // The tiles go first: a mesh that has been taken has none any more.
    if (core & GAME_CAPABILITY_TILE_COLOURS && !info.release && info.vertex_count) {
      mesh.tiles.resize(info.vertex_count);
      if (!CheckStatus(game,
                       game_skinned_mesh_tiles_v1(game, info.id, mesh.tiles.data(),
                                                  info.vertex_count, &required),
                       "game_skinned_mesh_tiles_v1"))
        return false;
    }
    mesh.vertices.resize(info.vertex_count);
    if (!CheckStatus(game,
                     game_skinned_mesh_take_v1(game, info.id, mesh.vertices.data(),
                                               info.vertex_count, &required),
                     "game_skinned_mesh_take_v1"))
      return false;
    if (info.release)
      kept.erase(info.id);
    else
      kept[info.id] = std::move(mesh);
  }
  return true;
}

}  // namespace game_runtime
