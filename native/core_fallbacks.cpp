// Functions that a core may leave out. A core's own definition takes the place of these weak
// ones; that is decided between object files, so neither side may come from a static archive.

#include "api/include/game_api.h"

#define FALLBACK(name, ...) __attribute__((weak)) GameStatus name(__VA_ARGS__)

namespace {

template <class... Count>
GameStatus Unsupported(Count*... counts) {
  ((counts ? void(*counts = 0) : void()), ...);
  return GAME_STATUS_UNSUPPORTED;
}

}  // namespace

FALLBACK(game_create_v2, const GameConfigV2*, const char*, uint32_t, uint64_t*) {
  return Unsupported();
}
FALLBACK(game_submit_raw_input_v1, uint64_t, const GameRawInputV1*, uint32_t, const uint8_t*,
         uint32_t) {
  return Unsupported();
}
FALLBACK(game_host_requests_v1, uint64_t, GameHostRequestV1*, uint32_t, uint32_t* count, uint8_t*,
         uint32_t, uint32_t* bytes) {
  return Unsupported(count, bytes);
}
FALLBACK(game_framebuffer_dirty_v1, uint64_t, uint32_t, GameRectV1*, uint32_t, uint32_t* count,
         uint32_t*) {
  return Unsupported(count);
}
FALLBACK(game_framebuffer_copy_v1, uint64_t, uint32_t, uint32_t, const GameRectV1*, uint8_t*,
         uint32_t, uint64_t) {
  return Unsupported();
}
FALLBACK(game_texture_copy_v1, uint64_t, uint32_t, uint8_t*, uint32_t, uint64_t) {
  return Unsupported();
}
FALLBACK(game_voice_host_v1, uint64_t, const GameVoiceHostV1*) { return Unsupported(); }
FALLBACK(game_calls_host_v1, uint64_t, const GameCallsHostV1*) { return Unsupported(); }

#define LIST_FALLBACK(name, Record) \
  FALLBACK(name, uint64_t, Record*, uint32_t, uint32_t* count) { return Unsupported(count); }

LIST_FALLBACK(game_framebuffers_v1, GameFramebufferInfoV1)
LIST_FALLBACK(game_textures_v1, GameTextureInfoV1)
LIST_FALLBACK(game_render_vertices_v1, GameVertexV1)
LIST_FALLBACK(game_render_depths_v1, float)
LIST_FALLBACK(game_render_vertex_attributes_v1, GameVertexAttributesV1)
LIST_FALLBACK(game_render_indices_v1, uint32_t)
LIST_FALLBACK(game_render_body_vertices_v1, GameBodyVertexV1)
LIST_FALLBACK(game_render_body_params_v1, GameBodyParamsV1)
LIST_FALLBACK(game_render_views_v1, GameViewV1)
LIST_FALLBACK(game_render_palettes_v1, GameJointMatrixV1)
LIST_FALLBACK(game_render_body_tiles_v1, GameBodyTilesV1)
LIST_FALLBACK(game_render_body_vertex_tiles_v1, uint8_t)
LIST_FALLBACK(game_skinned_meshes_v1, GameSkinnedMeshInfoV1)

#define MESH_FALLBACK(name, Record)                                        \
  FALLBACK(name, uint64_t, uint32_t, Record*, uint32_t, uint32_t* count) { \
    return Unsupported(count);                                             \
  }

MESH_FALLBACK(game_skinned_mesh_take_v1, GameSkinVertexV1)
MESH_FALLBACK(game_skinned_mesh_tiles_v1, uint8_t)
