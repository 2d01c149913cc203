// Functions for what this core does not do: meshes, textures, voice and calls. A host
// asks for the capability first, and then does not call them.

#include "api/include/game_api.h"

#define UNSUPPORTED(name, ...) \
  GameStatus name(__VA_ARGS__) { return GAME_STATUS_UNSUPPORTED; }

UNSUPPORTED(game_render_vertices_v1, uint64_t, GameVertexV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_depths_v1, uint64_t, float*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_vertex_attributes_v1, uint64_t, GameVertexAttributesV1*, uint32_t,
            uint32_t*)
UNSUPPORTED(game_render_indices_v1, uint64_t, uint32_t*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_body_vertices_v1, uint64_t, GameBodyVertexV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_body_params_v1, uint64_t, GameBodyParamsV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_views_v1, uint64_t, GameViewV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_palettes_v1, uint64_t, GameJointMatrixV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_body_tiles_v1, uint64_t, GameBodyTilesV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_render_body_vertex_tiles_v1, uint64_t, uint8_t*, uint32_t, uint32_t*)
UNSUPPORTED(game_skinned_meshes_v1, uint64_t, GameSkinnedMeshInfoV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_skinned_mesh_take_v1, uint64_t, uint32_t, GameSkinVertexV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_skinned_mesh_tiles_v1, uint64_t, uint32_t, uint8_t*, uint32_t, uint32_t*)
UNSUPPORTED(game_textures_v1, uint64_t, GameTextureInfoV1*, uint32_t, uint32_t*)
UNSUPPORTED(game_texture_copy_v1, uint64_t, uint32_t, uint8_t*, uint32_t, uint64_t)
UNSUPPORTED(game_voice_host_v1, uint64_t, const GameVoiceHostV1*)
UNSUPPORTED(game_calls_host_v1, uint64_t, const GameCallsHostV1*)
