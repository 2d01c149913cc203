// Skinned meshes: bodies whose vertices follow a palette of joints. The host keeps them;
// a frame only names one, and gives the joints.
#pragma once

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "base/error.h"

namespace runtime {

using base::Err;

struct SkinVertex {
  float X, Y, Z, NX, NY, NZ, U, V;
  std::array<uint16_t, 4> Joints;  // places in the palette, below MaxPaletteJoints
  std::array<float, 4> Weights;
  uint8_t Tile;  // which tile colour
};

struct SkinnedMesh {
  uint32_t ID = 0;
  std::vector<SkinVertex> Vertices;
  bool Release = false;  // the host is to forget the mesh with this ID
};

Err ValidateSkinnedMesh(const SkinnedMesh& mesh);

// What a frame has to know of a mesh that it draws.
struct MeshShape {
  uint32_t vertices = 0;
  uint32_t joints = 0;  // that the palette must have: one past the highest in use
};
MeshShape ShapeOf(const SkinnedMesh& mesh);

using MeshShapes = std::unordered_map<uint32_t, MeshShape>;  // by mesh ID

}  // namespace runtime
