// One frame as the core describes it: its commands, and the tables that they point into.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "api/include/game_api.h"

namespace game_runtime {

// Only the tables that some command uses are filled. Vertices, depths and attributes have the
// same length. Places in the commands are as the core gave them, and not yet checked.
struct FrameTables {
  std::vector<GameRenderCommandV2> commands;
  std::vector<GameVertexV1> vertices;
  std::vector<float> depths;
  std::vector<GameVertexAttributesV1> attributes;
  std::vector<uint32_t> indices;
  std::vector<GameBodyVertexV1> body_vertices;
  std::vector<GameBodyParamsV1> body_params;
  std::vector<GameViewV1> views;
  std::vector<GameJointMatrixV1> palettes;
  std::vector<uint8_t> body_vertex_tiles;
  std::vector<GameBodyTilesV1> body_tiles;
};

// Kinds of commands as a set of bits.
constexpr uint32_t KindBit(uint32_t kind) { return kind < 32 ? 1u << kind : 0; }
inline constexpr uint32_t kDepthKinds =
    KindBit(GAME_RENDER_DEPTH_TRIANGLES) | KindBit(GAME_RENDER_DEPTH_MESH) |
    KindBit(GAME_RENDER_DEPTH_MESH_INDEXED) | KindBit(GAME_RENDER_DEPTH_BODY_MESH) |
    KindBit(GAME_RENDER_DEPTH_SKINNED_MESH);

inline bool Unit(float v) { return v >= 0 && v <= 1; }

// Whether a command of geometry has whole triangles, as `flags` counts them, and a colour.
bool ValidGeometry(const GameRenderCommandV2& command);

// The kinds that are among these commands.
uint32_t KindsOf(const std::vector<GameRenderCommandV2>& commands);

// Lets the core render a frame and takes all of it; `core` are the core's capabilities. Says
// what went wrong.
bool FetchFrame(uint64_t game, uint64_t core, FrameTables& frame);

// Meshes with joints stay with the host, from the frame that brought them until the core
// releases them.
struct SkinnedMesh {
  std::vector<GameSkinVertexV1> vertices;
  std::vector<uint8_t> tiles;  // one for each vertex, or none
};
using SkinnedMeshes = std::map<uint32_t, SkinnedMesh>;

// Takes those that wait in the core.
bool TakeSkinnedMeshes(uint64_t game, uint64_t core, SkinnedMeshes& kept);

}  // namespace game_runtime
