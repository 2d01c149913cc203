// From the core's meshes to triangles on the screen: bodies are placed, lit and seen through
// a camera, and meshes with joints bent before.
#pragma once

#include <vector>

#include "base/error.h"
#include "native/render/depth_raster.h"
#include "native/render/frame_tables.h"

namespace game_runtime {

using base::Err;

// The triangles of a command of one of the four mesh kinds, with `scale` pixels in a unit of
// the viewport. An error when the command makes no sense, or points past its tables.
Err MeshCorners(const GameRenderCommandV2& command, const FrameTables& frame,
                const SkinnedMeshes& meshes, float scale,
                std::vector<DepthRaster::MeshCorner>& out);

// The vertices as the joints move them. Joints that are not there do not count.
void SkinVertices(std::span<const GameSkinVertexV1> vertices,
                  std::span<const GameJointMatrixV1> joints, std::vector<GameBodyVertexV1>& out);

}  // namespace game_runtime
