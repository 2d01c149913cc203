// Every command of a frame points into the same tables. A game hands over each piece of
// geometry with tables of its own, so its places are moved by what the frame has already.
//
// Depths and attributes run beside the vertices. A frame without them has none; from the
// first piece that has them on, they are as long as the vertices, filled up with zeros.

#include "api/runtime/frame.h"

#include <algorithm>
#include <cmath>

namespace runtime {
namespace {

RenderCommand textured(RenderKind kind, int32_t layer, uint32_t texture, float sx, float sy,
                       float sw, float sh, float x, float y, float w, float h, float opacity) {
  return {.Kind = kind,
          .Layer = layer,
          .TextureID = texture,
          .X = x,
          .Y = y,
          .W = w,
          .H = h,
          .R = 1,
          .G = 1,
          .B = 1,
          .A = opacity,
          .SourceX = sx,
          .SourceY = sy,
          .SourceW = sw,
          .SourceH = sh};
}

bool in(uint64_t first, uint64_t count, size_t size) { return first + count <= size; }

// Whether the command's indices are there, and name vertices that it has.
bool indexed(const RenderCommand& c, const RenderTables& t, uint32_t vertices) {
  if (!in(c.FirstIndex, c.IndexCount, t.Indices.size())) return false;
  auto first = t.Indices.begin() + c.FirstIndex;
  return std::all_of(first, first + c.IndexCount, [=](uint32_t i) { return i < vertices; });
}

// Whether the command names a mesh that was handed over, and brings all of its joints.
bool skinned(const RenderCommand& c, const RenderTables& t, const MeshShapes& shapes) {
  auto mesh = shapes.find(c.Mesh);
  return mesh != shapes.end() && indexed(c, t, mesh->second.vertices) &&
         c.JointCount >= mesh->second.joints && c.JointCount <= MaxPaletteJoints &&
         in(c.FirstJoint, c.JointCount, t.Palettes.size());
}

// Whether the command finds all that its kind needs.
bool complete(const RenderCommand& c, const RenderTables& t, const MeshShapes& shapes) {
  bool vertices = in(c.First, c.Count, t.Vertices.size());
  bool depths = t.Depths.size() == t.Vertices.size();
  bool attributes = t.Attributes.size() == t.Vertices.size();
  bool placed = in(c.Body, 1, t.BodyParams.size()) && in(c.View, 1, t.Views.size()) && c.Cull <= 1;
  switch (c.Kind) {
    case RenderTriangles:
      return vertices;
    case RenderDepthTriangles:
      return vertices && depths;
    case RenderDepthMesh:
      return vertices && depths && attributes;
    case RenderDepthMeshIndexed:
      return vertices && depths && attributes && indexed(c, t, c.Count);
    case RenderDepthBodyMesh:
      return placed && in(c.First, c.Count, t.BodyVertices.size()) && indexed(c, t, c.Count);
    case RenderDepthSkinnedMesh:
      return placed && skinned(c, t, shapes);
    default:
      return false;
  }
}

template <class T>
void append(std::vector<T>& to, const std::vector<T>& from) {
  to.insert(to.end(), from.begin(), from.end());
}

// Appends to a table that runs beside the vertices, of which there were `before` and are
// `now`.
template <class T>
void appendbeside(std::vector<T>& to, const std::vector<T>& from, size_t before, size_t now) {
  if (to.empty() && from.empty()) return;
  to.resize(before);
  append(to, from);
  to.resize(now);
}

}  // namespace

void Frame::Clear() {
  commands_.clear();
  tables_.Vertices.clear();
  tables_.Depths.clear();
  tables_.Attributes.clear();
  tables_.Indices.clear();
  tables_.BodyVertices.clear();
  tables_.BodyParams.clear();
  tables_.Views.clear();
  tables_.Palettes.clear();
}

Err Frame::Rect(int32_t layer, float x, float y, float w, float h, float r, float g, float b,
                float a) {
  return add({.Kind = RenderRect,
              .Layer = layer,
              .X = x,
              .Y = y,
              .W = w,
              .H = h,
              .R = r,
              .G = g,
              .B = b,
              .A = a});
}

Err Frame::Sprite(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh, float x,
                  float y, float w, float h, float opacity, float rotation, float pivotX,
                  float pivotY) {
  RenderCommand sprite =
      textured(RenderSprite, layer, texture, sx, sy, sw, sh, x, y, w, h, opacity);
  sprite.Rotation = rotation;
  sprite.PivotX = pivotX;
  sprite.PivotY = pivotY;
  return add(sprite);
}

Err Frame::Tile(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh, float x,
                float y, float w, float h, float opacity, float offsetX, float offsetY) {
  RenderCommand tile = textured(RenderTile, layer, texture, sx, sy, sw, sh, x, y, w, h, opacity);
  tile.OffsetX = offsetX;
  tile.OffsetY = offsetY;
  return add(tile);
}

Err Frame::Geometry(RenderCommand c, const RenderTables& t) {
  if (!complete(c, t, shapes_)) return base::errorf("render command points past its tables");
  size_t before = tables_.Vertices.size(), now = before + t.Vertices.size();
  if (now > MaxFrameVertices ||
      tables_.BodyVertices.size() + t.BodyVertices.size() > MaxFrameVertices ||
      tables_.Indices.size() + t.Indices.size() > MaxFrameIndices)
    return base::errorf("frame with too much geometry");

  c.First += c.Kind == RenderDepthBodyMesh ? tables_.BodyVertices.size() : before;
  c.FirstIndex += tables_.Indices.size();
  c.Body += tables_.BodyParams.size();
  c.View += tables_.Views.size();
  c.FirstJoint += tables_.Palettes.size();
  if (Err err = add(c)) return err;

  append(tables_.Vertices, t.Vertices);
  appendbeside(tables_.Depths, t.Depths, before, now);
  appendbeside(tables_.Attributes, t.Attributes, before, now);
  append(tables_.Indices, t.Indices);
  append(tables_.BodyVertices, t.BodyVertices);
  append(tables_.BodyParams, t.BodyParams);
  append(tables_.Views, t.Views);
  append(tables_.Palettes, t.Palettes);
  return {};
}

Err Frame::add(const RenderCommand& c) {
  for (float v : {c.X, c.Y, c.W, c.H, c.R, c.G, c.B, c.A, c.SourceX, c.SourceY, c.SourceW,
                  c.SourceH, c.Rotation, c.PivotX, c.PivotY, c.OffsetX, c.OffsetY})
    if (!std::isfinite(v)) return base::errorf("render command with a number that is not finite");
  commands_.push_back(c);
  return {};
}

}  // namespace runtime
