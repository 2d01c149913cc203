// What a game can draw: rectangles, pictures, and geometry with its tables.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "api/include/game_api.h"
#include "base/error.h"

namespace runtime {

using base::Err;

enum RenderKind : uint32_t {
  RenderRect = GAME_RENDER_RECT,
  RenderSprite = GAME_RENDER_SPRITE,
  RenderTile = GAME_RENDER_TILE,
  RenderTriangles = GAME_RENDER_TRIANGLES,
  RenderDepthTriangles = GAME_RENDER_DEPTH_TRIANGLES,
  RenderDepthMesh = GAME_RENDER_DEPTH_MESH,
  RenderDepthMeshIndexed = GAME_RENDER_DEPTH_MESH_INDEXED,
  RenderDepthBodyMesh = GAME_RENDER_DEPTH_BODY_MESH,
  RenderDepthSkinnedMesh = GAME_RENDER_DEPTH_SKINNED_MESH,
};

struct RenderCommand {
  RenderKind Kind{};
  int32_t Layer = 0;
  uint32_t TextureID = 0;
  float X = 0, Y = 0, W = 0, H = 0;                          // destination
  float R = 0, G = 0, B = 0, A = 0;                          // colour
  float SourceX = 0, SourceY = 0, SourceW = 0, SourceH = 0;  // part of the texture
  float Rotation = 0, PivotX = 0, PivotY = 0;
  float OffsetX = 0, OffsetY = 0;
  // Places in the frame's tables.
  uint32_t First = 0, Count = 0;  // vertices, of bodies for RenderDepthBodyMesh
  uint32_t FirstIndex = 0, IndexCount = 0;
  uint32_t Body = 0, View = 0;
  uint32_t Cull = 0;  // 1: leave out what faces away
  uint32_t Mesh = 0;  // the skinned mesh
  uint32_t FirstJoint = 0, JointCount = 0;
};

inline constexpr size_t MaxFrameVertices = 4194304, MaxFrameIndices = 16777216;
inline constexpr size_t MaxPaletteJoints = 72;  // of one command
inline constexpr size_t MaxTileColours = 8;

using Vector3 = std::array<float, 3>;

struct Vertex {
  float X, Y;
};
struct VertexAttributes {
  float R, G, B, A, U, V;
};
struct BodyVertex {
  float X, Y, Z, NX, NY, NZ, U, V;
  uint8_t Tile;
};
struct BodyPlacement {
  float X, Y, Z, Yaw;
  Vector3 Sun;
  float Ambient, Diffuse;
  Vector3 Light, Haze;
  float HazeAmount;
  Vector3 Colour;
  uint32_t TileCount;
  std::array<Vector3, MaxTileColours> Tiles;
};
struct View {
  bool Perspective;
  Vector3 Eye, Forward, Right, Up;
  float Focal, CentreX, CentreY, Near, Far;
};
using JointMatrix = std::array<float, 12>;  // 3 rows of 4

// What the commands of a frame point into. Depths and attributes belong to the vertices
// of the same places.
struct RenderTables {
  std::vector<Vertex> Vertices;
  std::vector<float> Depths;
  std::vector<VertexAttributes> Attributes;
  std::vector<uint32_t> Indices;
  std::vector<BodyVertex> BodyVertices;
  std::vector<BodyPlacement> BodyParams;
  std::vector<View> Views;
  std::vector<JointMatrix> Palettes;
};

// A frame being drawn. A command with a number that is not finite, or that points past
// its tables, is refused and left out.
class RenderWriter {
 public:
  virtual ~RenderWriter() = default;
  virtual Err Rect(int32_t layer, float x, float y, float w, float h, float r, float g, float b,
                   float a) = 0;
  // The part sx, sy, sw, sh of the texture at x, y, w, h, turned around the pivot.
  virtual Err Sprite(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh,
                     float x, float y, float w, float h, float opacity, float rotation,
                     float pivotX, float pivotY) = 0;
  // The area x, y, w, h filled with that part again and again, from an offset.
  virtual Err Tile(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh, float x,
                   float y, float w, float h, float opacity, float offsetX, float offsetY) = 0;
  // Triangles and meshes. The command's places are those in `tables`, which are added to
  // the frame's; indices count from the command's first vertex.
  virtual Err Geometry(RenderCommand command, const RenderTables& tables) = 0;
};

}  // namespace runtime
