// A core for tests of the host's drawing: it says what it is told to, right or wrong. Include
// it in one source of a program that has no other core.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "api/include/game_api.h"
#include "native/render/frame_tables.h"

namespace game_runtime {

// Answers the core's C interface from one global object, core, which a test fills and inspects.
// The functions below ignore the game handle and read that object directly, most of the lists
// through the shared List(). Some calls change it: taking a mesh removes it, reading an asset uses
// up its bytes, and the sound calls leave a trace and consume prepared failures. A test that wants
// the same answers twice has to fill those fields again.
struct FakeCore {
  FrameTables frame;
  int growing = 0;                                 // so many times asking for the commands adds one
  std::map<uint32_t, SkinnedMesh> skinned_meshes;  // without vertices: released
  std::vector<GameTextureInfoV1> textures;         // their bytes are all 0x80
  std::map<uint32_t, std::vector<uint8_t>> assets;
  GameAssetInfoV1 asset_info{};  // added to the right one
  uint32_t open_assets = 0;
  std::string sound;            // what its player was asked for
  std::vector<uint32_t> fails;  // and how it answers, if not well, from the first call on
};
inline FakeCore core;

// The count is written before the capacity is checked, so a caller can ask with a null buffer
// first. Three records and capacity 0 give count 3 and BUFFER_TOO_SMALL with nothing copied; an
// empty list is OK at once.
template <class Record>
GameStatus List(const std::vector<Record>& list, Record* out, uint32_t capacity, uint32_t* count) {
  *count = uint32_t(list.size());
  if (capacity < list.size()) return GAME_STATUS_BUFFER_TOO_SMALL;
  std::ranges::copy(list, out);
  return GAME_STATUS_OK;
}

}  // namespace game_runtime

// The last parameter is a path inside core, so frame.vertices becomes core.frame.vertices. Record
// must be the element type of that vector, or List() cannot deduce its template parameter.
#define LIST(name, Record, list)                                               \
  GameStatus name(uint64_t, Record* out, uint32_t capacity, uint32_t* count) { \
    return game_runtime::List(game_runtime::core.list, out, capacity, count);  \
  }
LIST(game_render_vertices_v1, GameVertexV1, frame.vertices)
LIST(game_render_depths_v1, float, frame.depths)
LIST(game_render_vertex_attributes_v1, GameVertexAttributesV1, frame.attributes)
LIST(game_render_indices_v1, uint32_t, frame.indices)
LIST(game_render_body_vertices_v1, GameBodyVertexV1, frame.body_vertices)
LIST(game_render_body_params_v1, GameBodyParamsV1, frame.body_params)
LIST(game_render_views_v1, GameViewV1, frame.views)
LIST(game_render_palettes_v1, GameJointMatrixV1, frame.palettes)
LIST(game_render_body_tiles_v1, GameBodyTilesV1, frame.body_tiles)
LIST(game_render_body_vertex_tiles_v1, uint8_t, frame.body_vertex_tiles)
LIST(game_textures_v1, GameTextureInfoV1, textures)
#undef LIST

GameStatus game_render_commands_v2(uint64_t, GameRenderCommandV2* out, uint32_t capacity,
                                   uint32_t* count) {
  auto& core = game_runtime::core;
  // Makes the list grow between a caller's query and its copy. With growing at 2 and one command,
  // the query counts 2, the copy with room for 2 finds 3 and fails, and a third call with room for
  // 3 succeeds. The list must not be empty, as its last command is the one repeated.
  if (core.growing && core.growing--) core.frame.commands.push_back(core.frame.commands.back());
  return game_runtime::List(core.frame.commands, out, capacity, count);
}

GameStatus game_skinned_meshes_v1(uint64_t, GameSkinnedMeshInfoV1* out, uint32_t capacity,
                                  uint32_t* count) {
  std::vector<GameSkinnedMeshInfoV1> infos;
  // The infos come in the order of the ids, as the map is sorted. The third field is 1 for a mesh
  // without vertices.
  for (const auto& [id, mesh] : game_runtime::core.skinned_meshes)
    infos.push_back({id, uint32_t(mesh.vertices.size()), mesh.vertices.empty(), 0});
  return game_runtime::List(infos, out, capacity, count);
}
GameStatus game_skinned_mesh_tiles_v1(uint64_t, uint32_t id, uint8_t* out, uint32_t capacity,
                                      uint32_t* count) {
  // The id must exist; at() throws for an unknown one.
  return game_runtime::List(game_runtime::core.skinned_meshes.at(id).tiles, out, capacity, count);
}
GameStatus game_skinned_mesh_take_v1(uint64_t, uint32_t id, GameSkinVertexV1* out,
                                     uint32_t capacity, uint32_t* count) {
  // The mesh leaves the map before the capacity is checked, so it is gone even after
  // BUFFER_TOO_SMALL. The caller has to know the count from game_skinned_meshes_v1() beforehand,
  // and the id must exist.
  auto taken = game_runtime::core.skinned_meshes.extract(id);
  return game_runtime::List(taken.mapped().vertices, out, capacity, count);
}

GameStatus game_texture_copy_v1(uint64_t, uint32_t, uint8_t* pixels, uint32_t, uint64_t capacity) {
  // Fills exactly the capacity, without regard to the other arguments.
  std::fill_n(pixels, capacity, 0x80);
  return GAME_STATUS_OK;
}

GameStatus game_asset_open_v1(uint64_t, uint32_t id, GameAssetInfoV1* info, uint64_t* asset) {
  auto& core = game_runtime::core;
  if (!core.assets.contains(id)) return GAME_STATUS_NOT_FOUND;
  // With asset_info left at zero the answer is true. A test bends it by setting a field: a size of
  // 2 makes an asset of 10 bytes claim 12, though reading ends after 10. The flags are passed on
  // as they are.
  info->asset_id = id + core.asset_info.asset_id;
  info->size = core.assets[id].size() + core.asset_info.size;
  info->flags = core.asset_info.flags;
  // Counts only successful opens, so that a test can see whether each was closed. The handle is
  // simply the id.
  ++core.open_assets;
  *asset = id;
  return GAME_STATUS_OK;
}
// What has been read is gone.
GameStatus game_asset_read_v1(uint64_t, uint64_t asset, uint8_t* buffer, uint32_t capacity,
                              uint32_t* bytes_read) {
  std::vector<uint8_t>& rest = game_runtime::core.assets[uint32_t(asset)];
  *bytes_read = uint32_t(std::min<size_t>(rest.size(), capacity));
  std::copy_n(rest.begin(), *bytes_read, buffer);
  // The next read goes on from the new front. Five bytes read with a capacity of 4 come as 4, then
  // 1, then 0, each time with OK. An asset opened again shows only the size that is left.
  rest.erase(rest.begin(), rest.begin() + *bytes_read);
  return GAME_STATUS_OK;
}
GameStatus game_asset_close_v1(uint64_t, uint64_t) {
  // The counter is unsigned, so one close too many does not end at 0 but at 4294967295.
  --game_runtime::core.open_assets;
  return GAME_STATUS_OK;
}

namespace game_runtime {
// Each call adds its word, so sound shows the order of calls, such as "start suspend resume ".
// Each also uses up the front entry of fails; GAME_STATUS_OK as an entry lets one call pass before
// a later one fails.
inline GameStatus AskPlayer(const char* what) {
  core.sound += what;
  if (core.fails.empty()) return GAME_STATUS_OK;
  const uint32_t status = core.fails.front();
  core.fails.erase(core.fails.begin());
  return status;
}
}  // namespace game_runtime
GameStatus game_audio_service_initialize_v1(uint64_t, const char*, uint32_t) {
  return game_runtime::AskPlayer("start ");
}
GameStatus game_audio_service_suspend_v1(uint64_t, uint32_t suspend) {
  return game_runtime::AskPlayer(suspend ? "suspend " : "resume ");
}
GameStatus game_audio_service_reopen_v1(uint64_t) { return game_runtime::AskPlayer("reopen "); }

// There is never an error text, and a required length of 0 says so.
GameStatus game_last_error(uint64_t, char*, uint32_t, uint32_t* required) {
  *required = 0;
  return GAME_STATUS_OK;
}

// These are never called.
uint32_t game_abi_version() { return GAME_ABI_VERSION; }
uint32_t game_abi_struct_size(uint32_t) { return 0; }
uint64_t game_abi_capabilities() { return 0; }
// The definitions satisfy the linker. A test that reaches one after all gets an internal error
// instead of a false success.
#define UNUSED(name, ...) \
  GameStatus name(__VA_ARGS__) { return GAME_STATUS_INTERNAL_ERROR; }
UNUSED(game_create, const GameConfigV1*, uint64_t*)
UNUSED(game_destroy, uint64_t)
UNUSED(game_submit_input, uint64_t, const GameInputV1*, uint32_t)
UNUSED(game_lifecycle, uint64_t, const GameLifecycleV1*)
UNUSED(game_update, uint64_t)
UNUSED(game_audio_events_v1, uint64_t, GameAudioEventV1*, uint32_t, uint32_t*)
#undef UNUSED
