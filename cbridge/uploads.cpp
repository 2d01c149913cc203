// Textures and skinned meshes on their way to the host.
//
// The host lists what waits, and fetches one thing after the other. Fetching takes it from
// the list, a release too; until then it stays, whatever went wrong.

#include <algorithm>
#include <cstring>

#include "cbridge/frame.h"

namespace cbridge {
namespace {

using runtime::GameTexture;
using runtime::SkinnedMesh;
using runtime::SkinVertex;

// The host's vertex ends where Tile begins, so copying sizeof(GameSkinVertexV1) bytes takes all
// but the tile, which game_skinned_mesh_tiles_v1 delivers.
static_assert(offsetof(SkinVertex, Tile) == sizeof(GameSkinVertexV1));

// Returns a pointer into the waiting list, or null when the id is not there. With equal ids the
// first one counts. The callers are done with the pointer before they take the item.
template <class Item>
const Item* find(std::span<const Item> waiting, uint32_t id) {
  auto at = std::ranges::find(waiting, id, &Item::ID);
  return at == waiting.end() ? nullptr : &*at;
}

// Calls fn with the textures that wait.
template <class F>
GameStatus withtextures(uint64_t game, F&& fn) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    // Checked before the instance is asked for its list, so a core without the capability is never
    // asked.
    if (!(entry.caps & GAME_CAPABILITY_GAME_TEXTURES))
      return {GAME_STATUS_UNSUPPORTED, "bridge makes no textures"};
    auto waiting = entry.instance->PendingTextures();
    return waiting ? fn(entry, *waiting) : outcome(waiting.err());
  });
}

// Calls fn with the skinned meshes that wait, when the core has all the capabilities.
template <class F>
GameStatus withmeshes(uint64_t game, uint64_t capabilities, std::string_view without, F&& fn) {
  return ongame(game, [&](Entry& entry) -> Outcome {
    // All the bits must be there: for the tiles of skinned meshes, a core with
    // GAME_CAPABILITY_DEPTH_SKINNED_MESH but without GAME_CAPABILITY_TILE_COLOURS is refused.
    if ((entry.caps & capabilities) != capabilities)
      return {GAME_STATUS_UNSUPPORTED, std::string(without)};
    auto waiting = entry.instance->PendingSkinnedMeshes();
    return waiting ? fn(entry, *waiting) : outcome(waiting.err());
  });
}

// Shared by the two functions that look for one mesh. The status differs from that of a missing
// texture, which is GAME_STATUS_NOT_FOUND.
Outcome nosuchmesh() { return {GAME_STATUS_INVALID_ARGUMENT, "no such pending skinned mesh"}; }

// A release carries its id and the flag only; size and format stay zero from the initialisation.
GameTextureInfoV1 torecord(const GameTexture& t) {
  GameTextureInfoV1 record{};
  record.struct_size = sizeof record;
  record.texture_id = t.ID;
  if (t.Release) {
    record.flags = GAME_TEXTURE_RELEASE;
  } else {
    record.width = t.Width;
    record.height = t.Height;
    record.format = GAME_PIXEL_ABGR8888;
  }
  return record;
}

Outcome copypixels(const GameTexture& t, uint8_t* pixels, uint64_t pitch, uint64_t capacity) {
  size_t row = size_t(t.Width) * 4;
  // The last row needs no padding after it. With 10 by 3 pixels and a pitch of 64, a row is 40
  // bytes and the buffer needs 40 + 64 * 2 = 168, not 192.
  uint64_t bytes = row + pitch * (t.Height - 1);
  // A pitch shorter than a row would let each row overwrite the end of the one before.
  if (!pixels || pitch < row || capacity < bytes)
    return {GAME_STATUS_INVALID_ARGUMENT,
            fmt::format("texture {} needs pitch >= {} and {} bytes", t.ID, row, bytes)};
  // The source rows lie close together, the target rows a pitch apart; the bytes between them are
  // left as they were.
  for (size_t y = 0; y < t.Height; ++y)
    std::memcpy(pixels + y * pitch, t.Pixels.data() + y * row, row);
  return {};
}

}  // namespace
}  // namespace cbridge

using namespace cbridge;

GameStatus game_textures_v1(uint64_t game, GameTextureInfoV1* out, uint32_t capacity,
                            uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return withtextures(game, [&](Entry&, std::span<const GameTexture> waiting) {
    return give(waiting, out, capacity, required, "texture info buffer too small",
                "null texture info buffer", torecord);
  });
}

GameStatus game_texture_copy_v1(uint64_t game, uint32_t id, uint8_t* pixels, uint32_t pitch,
                                uint64_t capacity) {
  // Comes before the game is looked up and holds for a release too, although that needs no buffer.
  if (capacity > GAME_PIXELS_MAX_BYTES) return GAME_STATUS_INVALID_ARGUMENT;
  return withtextures(game, [&](Entry& entry, std::span<const GameTexture> waiting) -> Outcome {
    const GameTexture* texture = find(waiting, id);
    if (!texture) return {GAME_STATUS_NOT_FOUND, fmt::format("texture {} is not waiting", id)};
    // A release has no pixels to copy, so pixels and pitch are not looked at. When a copy fails,
    // the return here comes before TakeTexture, and the host can try again with a better buffer.
    if (!texture->Release)
      if (Outcome end = copypixels(*texture, pixels, pitch, capacity); end.status) return end;
    return outcome(entry.instance->TakeTexture(id));
  });
}

GameStatus game_skinned_meshes_v1(uint64_t game, GameSkinnedMeshInfoV1* out, uint32_t capacity,
                                  uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  // Hides the function of the same name above, which is for textures. The number of vertices tells
  // the host how large a buffer game_skinned_mesh_take_v1 will need.
  auto torecord = [](const SkinnedMesh& mesh) {
    return GameSkinnedMeshInfoV1{mesh.ID, uint32_t(mesh.Vertices.size()), mesh.Release, 0};
  };
  return withmeshes(game, GAME_CAPABILITY_DEPTH_SKINNED_MESH, "bridge draws no skinned meshes",
                    [&](Entry&, std::span<const SkinnedMesh> waiting) {
                      return give(waiting, out, capacity, required, "skinned mesh list too small",
                                  "null skinned mesh list", torecord);
                    });
}

GameStatus game_skinned_mesh_take_v1(uint64_t game, uint32_t id, GameSkinVertexV1* out,
                                     uint32_t capacity, uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  auto torecord = [](const SkinVertex& vertex) {
    GameSkinVertexV1 record;
    // Fills the whole record, which is why it needs no initial value.
    std::memcpy(&record, &vertex, sizeof record);
    return record;
  };
  return withmeshes(game, GAME_CAPABILITY_DEPTH_SKINNED_MESH, "bridge draws no skinned meshes",
                    [&](Entry& entry, std::span<const SkinnedMesh> waiting) {
                      const SkinnedMesh* mesh = find(waiting, id);
                      if (!mesh) return nosuchmesh();
                      Outcome end = give(mesh->Vertices, out, capacity, required,
                                         "skinned mesh buffer too small",
                                         "null skinned mesh buffer", torecord);
                      // The mesh leaves the list only when its vertices were handed over; after
                      // any other status it still waits.
                      return end.status ? end : outcome(entry.instance->TakeSkinnedMesh(id));
                    });
}

// Has to be called before game_skinned_mesh_take_v1 for the same mesh. Afterwards the mesh is no
// longer in the list, and the answer is nosuchmesh.
GameStatus game_skinned_mesh_tiles_v1(uint64_t game, uint32_t id, uint8_t* out, uint32_t capacity,
                                      uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  return withmeshes(game, GAME_CAPABILITY_DEPTH_SKINNED_MESH | GAME_CAPABILITY_TILE_COLOURS,
                    "bridge draws no tile colours on skinned meshes",
                    [&](Entry&, std::span<const SkinnedMesh> waiting) {
                      const SkinnedMesh* mesh = find(waiting, id);
                      if (!mesh) return nosuchmesh();
                      // One byte for each vertex, from the same vector as the take, so a buffer
                      // for as many elements fits both. Nothing is taken here.
                      return give(mesh->Vertices, out, capacity, required,
                                  "skinned mesh tile buffer too small",
                                  "null skinned mesh tile buffer",
                                  [](const SkinVertex& vertex) { return vertex.Tile; });
                    });
}
