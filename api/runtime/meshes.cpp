/*
 * Checks a skinned mesh before it is used, and reduces it to what a frame must know: how many
 * vertices it has and how many joints its palette needs.
 */
#include "api/runtime/meshes.h"

#include <algorithm>
#include <cmath>

#include "api/runtime/render.h"

namespace runtime {

Err ValidateSkinnedMesh(const SkinnedMesh& mesh) {
  // A release is known by its ID alone.
  if (mesh.Release) return {};
  if (mesh.Vertices.empty() || mesh.Vertices.size() > MaxFrameVertices)
    return base::errorf("invalid skinned mesh: no vertices, or too many");
  for (const SkinVertex& v : mesh.Vertices) {
    for (float f : {v.X, v.Y, v.Z, v.NX, v.NY, v.NZ, v.U, v.V})
      if (!std::isfinite(f)) return base::errorf("invalid skinned mesh: vertex not finite");
    for (size_t i = 0; i < v.Joints.size(); ++i)
      if (!std::isfinite(v.Weights[i]) || v.Weights[i] < 0 || v.Joints[i] >= MaxPaletteJoints)
        return base::errorf("invalid skinned mesh: weight negative or joint past the palette");
  }
  return {};
}

MeshShape ShapeOf(const SkinnedMesh& mesh) {
  MeshShape shape{uint32_t(mesh.Vertices.size()), 0};
  // Joints 3, 71, 9 with weights 0.5, 0, 0.5 give 10, as 71 moves nothing.
  for (const SkinVertex& v : mesh.Vertices)
    for (size_t i = 0; i < v.Joints.size(); ++i)
      if (v.Weights[i] > 0) shape.joints = std::max(shape.joints, v.Joints[i] + 1u);
  return shape;
}

}  // namespace runtime
