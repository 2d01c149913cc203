// The core puts places in its tables, and how many entries count from there, into fields
// that are floats for other commands. They may hold anything: each must be a whole number,
// is cut to 32 bits, and then compared with the length of its table.
//
// Places in the world may be large, and what matters is small beside them, so bodies are
// placed and seen in doubles. There is no clipping: a triangle with a corner nearer than the
// camera sees is left out, and what is too far away the depth test leaves out.

#include "native/render/mesh_corners.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/numbers.h"

namespace game_runtime {
namespace {

using Corners = std::vector<DepthRaster::MeshCorner>;

// `places` are the fields that hold places and counts.
bool Valid(const GameRenderCommandV2& c, std::initializer_list<float> places) {
  // Refuses -1, 3.5, NaN and infinity. The finite test is needed because infinity equals its own
  // floor. A huge whole number passes here and is left to Place() and Inside().
  return ValidGeometry(c) && std::ranges::all_of(places, [](float v) {
           return std::isfinite(v) && v >= 0 && v == std::floor(v);
         });
}

// Cut to 32 bits but returned in 64, so that two of them can be added without wrapping round.
uint64_t Place(float field) { return base::saturate<uint32_t>(field); }

// Must hold before a table is indexed or made into a span. With both numbers from 32 bits the sum
// cannot overflow. An empty range may begin right at the end of the table, but not beyond it.
template <class Record>
bool Inside(const std::vector<Record>& table, uint64_t first, uint64_t count = 1) {
  return first + count <= table.size();
}

// ---- meshes that are flat already ----

Err FlatCorners(const GameRenderCommandV2& c, const FrameTables& frame, float scale, Corners& out) {
  const bool indexed = c.kind == GAME_RENDER_DEPTH_MESH_INDEXED;
  // Without indices two of the fields have no meaning, and 0 takes their place so that they cannot
  // fail the check.
  if (!Valid(c, {c.source_x, indexed ? c.source_y : 0, indexed ? c.source_width : 0}))
    return Err("Tavric bridge returned an invalid depth mesh command");
  const uint64_t first = Place(c.source_x), first_index = Place(c.source_y);
  // `flags` is the number of corners to put out: indices when there are any, otherwise the
  // vertices themselves.
  const uint64_t vertices = indexed ? Place(c.source_width) : c.flags;
  if (!Inside(frame.vertices, first, vertices) ||
      (indexed && !Inside(frame.indices, first_index, c.flags)))
    return Err("Tavric bridge returned a depth mesh past the frame's vertices");

  out.reserve(c.flags);
  for (uint32_t i = 0; i < c.flags; ++i) {
    const uint64_t index = indexed ? frame.indices[first_index + i] : i;
    // Indices count from the command's first vertex, not from the start of the table. With first
    // 100 and 4 vertices, index 3 means entry 103 and index 4 is refused, even if entry 104
    // exists.
    if (index >= vertices)
      return Err("Tavric bridge returned an index past its depth mesh's vertices");
    const uint64_t v = first + index;
    // One place serves `vertices`, `attributes` and `depths`, so the three tables must go in step.
    const GameVertexAttributesV1& a = frame.attributes[v];
    // Only x and y are scaled; the depth does not depend on the size of the picture.
    out.push_back({frame.vertices[v].x * scale, frame.vertices[v].y * scale, frame.depths[v], a.r,
                   a.g, a.b, a.a, a.u, a.v});
  }
  return {};
}

// ---- bodies ----

struct Vec {
  double x, y, z;
};
Vec ToVec(const float (&v)[3]) { return {v[0], v[1], v[2]}; }
Vec operator-(Vec a, Vec b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
double Dot(Vec a, Vec b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Vec Cross(Vec a, Vec b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// What a command draws, all within the tables.
struct Body {
  // Spans and references own nothing: the frame's tables, and the vertices if they were made for
  // this command, must outlive the Body.
  std::span<const GameBodyVertexV1> vertices;
  std::span<const uint32_t> indices;
  const GameBodyParamsV1& params;
  const GameViewV1& view;
  bool cull;
  std::span<const uint8_t> vertex_tiles;   // one for each vertex, or none
  const GameBodyTilesV1* tiles = nullptr;  // their colours
};

// `world` is set for every vertex; `corner` may be used only when `visible` is true.
struct Seen {
  Vec world;
  DepthRaster::MeshCorner corner;
  bool visible;
};

constexpr float kWhite[3] = {1, 1, 1};

// White stands for no tile, since Light() multiplies by it. `tiles` must be set whenever
// `vertex_tiles` is not empty.
const float* TileColour(const Body& body, size_t vertex) {
  if (body.vertex_tiles.empty()) return kWhite;
  const uint8_t tile = body.vertex_tiles[vertex];
  // No more than eight colours are looked up, even if `count` claims more; a tile past them is
  // white.
  return tile < std::min(body.tiles->count, 8u) ? body.tiles->rgb[tile] : kWhite;
}

// Where the view has the point; false when it is too near.
bool Project(Vec point, const GameViewV1& view, float scale, DepthRaster::MeshCorner& corner) {
  const Vec from_eye = point - ToVec(view.eye);
  // Measured along the view's direction, not straight to the point, so a plane facing the camera
  // has one depth.
  const double distance = Dot(from_eye, ToVec(view.forward));
  double size = view.focal, depth;
  if (view.perspective) {
    // Has to come before the division; with a positive `near` it also keeps out points behind the
    // eye.
    if (distance < view.near) return false;
    size /= distance;
    // 0 at `near` and 1 at `far`, in step with 1 / distance, which runs evenly across a flat
    // triangle on the screen. With near 1, far 100 and distance 2 it is 0.5 / 0.99, about 0.505.
    depth = (1 / double(view.near) - 1 / distance) / (1 / double(view.near) - 1 / double(view.far));
  } else {
    // Without perspective points behind the eye count too: -far gives 0, the eye's own plane 0.5
    // and far 1.
    depth = 0.5 + distance / (2 * double(view.far));
  }
  corner.x = float((view.centre_x + size * Dot(from_eye, ToVec(view.right))) * scale);
  // Subtracted, because y grows downwards in the picture.
  corner.y = float((view.centre_y - size * Dot(from_eye, ToVec(view.up))) * scale);
  corner.z = float(depth);
  return true;
}

void Light(Vec normal, const GameBodyParamsV1& p, const float* tile,
           DepthRaster::MeshCorner& corner) {
  // A normal turned away from `sun` gets 0 rather than less, so that only the ambient part is
  // left.
  const double light = std::max(0.0, Dot(normal, ToVec(p.sun))) * p.diffuse + p.ambient;
  auto channel = [&](int k) {
    double lit = p.light[k] * light;
    // Moves the light towards the haze: 0.4 with haze 0.8 and an amount of 0.5 becomes 0.6. Tile
    // and body colour are multiplied in afterwards, so they tint the haze as well.
    lit += p.haze_amount * (p.haze[k] - lit);
    return float(std::clamp(tile[k] * p.colour[k] * lit, 0.0, 1.0));
  };
  corner.r = channel(0);
  corner.g = channel(1);
  corner.b = channel(2);
  corner.a = 1;
}

// Works out each vertex once, however many triangles share it. The result keeps the order of the
// vertices, so the body's indices fit it unchanged.
std::vector<Seen> Look(const Body& body, float scale) {
  const GameBodyParamsV1& p = body.params;
  const double cosine = std::cos(p.yaw), sine = std::sin(p.yaw);
  // Turns about the y axis: a quarter turn takes (0, 0, 1) to (1, 0, 0). Normals are turned too,
  // but not moved.
  auto turn = [&](double x, double y, double z) {
    return Vec{x * cosine + z * sine, y, z * cosine - x * sine};
  };
  std::vector<Seen> seen(body.vertices.size());
  for (size_t i = 0; i < seen.size(); ++i) {
    const GameBodyVertexV1& v = body.vertices[i];
    const Vec turned = turn(v.x, v.y, v.z);
    seen[i].world = {p.x + turned.x, p.y + turned.y, p.z + turned.z};
    seen[i].visible = Project(seen[i].world, body.view, scale, seen[i].corner);
    if (!seen[i].visible) continue;
    Light(turn(v.nx, v.ny, v.nz), p, TileColour(body, i), seen[i].corner);
    seen[i].corner.u = v.u;
    seen[i].corner.v = v.v;
  }
  return seen;
}

Err BodyCornersFrom(const Body& body, float scale, Corners& out) {
  const std::vector<Seen> seen = Look(body, scale);
  const Vec eye = ToVec(body.view.eye), forward = ToVec(body.view.forward);
  // Decided in the world, by the order of the corners. Seen from the origin along +z, (0,0,5),
  // (1,0,5), (0,1,5) has the normal (0,0,1) and the product 5, so it faces away; with the last two
  // swapped it is -5 and stays. Without perspective all lines of sight run along `forward`. A
  // product of 0, edge-on or without area, is left out as well.
  auto faces_away = [&](const Seen& a, const Seen& b, const Seen& c) {
    const Vec normal = Cross(b.world - a.world, c.world - a.world);
    return Dot(normal, body.view.perspective ? a.world - eye : forward) >= 0;
  };

  out.reserve(body.indices.size());
  // One or two indices left over at the end are ignored. Adding to k, rather than subtracting from
  // the size, keeps an empty list from wrapping round.
  for (size_t k = 0; k + 2 < body.indices.size(); k += 3) {
    auto triangle = body.indices.subspan(k, 3);
    // Checked before the corners are looked up, and so also for triangles that would not be drawn.
    if (std::ranges::max(triangle) >= seen.size())
      return Err("Tavric bridge returned an index past its body mesh's vertices");
    const Seen &a = seen[triangle[0]], &b = seen[triangle[1]], &c = seen[triangle[2]];
    if (!a.visible || !b.visible || !c.visible || (body.cull && faces_away(a, b, c))) continue;
    for (const Seen* corner : {&a, &b, &c}) out.push_back(corner->corner);
  }
  return {};
}

Err BodyCorners(const GameRenderCommandV2& c, const FrameTables& frame, float scale, Corners& out) {
  if (!Valid(c, {c.source_x, c.source_y, c.source_width, c.source_height, c.x, c.y}))
    return Err("Tavric bridge returned an invalid body mesh command");
  const uint64_t first = Place(c.source_x), count = Place(c.source_width);
  const uint64_t first_index = Place(c.source_y), placement = Place(c.source_height);
  const uint64_t view = Place(c.x);
  // `flags` is already a whole number and needs only this check. The spans and references below
  // rely on all four.
  if (!Inside(frame.body_vertices, first, count) || !Inside(frame.indices, first_index, c.flags) ||
      !Inside(frame.body_params, placement) || !Inside(frame.views, view))
    return Err("Tavric bridge returned a body mesh past its tables");

  Body body{.vertices = std::span(frame.body_vertices).subspan(first, count),
            .indices = std::span(frame.indices).subspan(first_index, c.flags),
            .params = frame.body_params[placement],
            .view = frame.views[view],
            .cull = c.y > 0.5f};
  // Tiles count only when their tables match the vertices and placements one for one; otherwise
  // the body is drawn untinted, without an error.
  if (frame.body_vertex_tiles.size() == frame.body_vertices.size() &&
      frame.body_tiles.size() == frame.body_params.size()) {
    body.vertex_tiles = std::span(frame.body_vertex_tiles).subspan(first, count);
    body.tiles = &frame.body_tiles[placement];
  }
  return BodyCornersFrom(body, scale, out);
}

// ---- bodies with joints ----

Err SkinnedCorners(const GameRenderCommandV2& c, const FrameTables& frame,
                   const SkinnedMeshes& meshes, float scale, Corners& out) {
  if (!Valid(c, {c.source_x, c.source_y, c.source_width, c.source_height, c.x, c.y, c.pivot_x}))
    return Err("Tavric bridge returned an invalid skinned mesh command");
  // The mesh is named by an id, not by a place in a table, and all its vertices are used; the
  // indices count from its first.
  auto mesh = meshes.find(uint32_t(Place(c.source_x)));
  if (mesh == meshes.end()) return Err("Tavric bridge drew a skinned mesh the host does not keep");
  const uint64_t first_index = Place(c.source_y), first_joint = Place(c.source_width);
  // The view is in `y` here and culling in `pivot_x`, one field further on than for a body without
  // joints.
  const uint64_t joints = Place(c.source_height), placement = Place(c.x), view = Place(c.y);
  if (!Inside(frame.indices, first_index, c.flags) ||
      !Inside(frame.palettes, first_joint, joints) || !Inside(frame.body_params, placement) ||
      !Inside(frame.views, view))
    return Err("Tavric bridge returned a skinned mesh past its tables");

  // Lives until the corners are made, since the Body below only points to it.
  std::vector<GameBodyVertexV1> vertices;
  SkinVertices(mesh->second.vertices, std::span(frame.palettes).subspan(first_joint, joints),
               vertices);
  Body body{.vertices = vertices,
            .indices = std::span(frame.indices).subspan(first_index, c.flags),
            .params = frame.body_params[placement],
            .view = frame.views[view],
            .cull = c.pivot_x > 0.5f};
  if (frame.body_tiles.size() == frame.body_params.size()) {
    body.vertex_tiles = mesh->second.tiles;
    body.tiles = &frame.body_tiles[placement];
  }
  return BodyCornersFrom(body, scale, out);
}

}  // namespace

// Gives one vertex for each it is given, in the same order, so indices made for the mesh stay
// valid.
void SkinVertices(std::span<const GameSkinVertexV1> vertices,
                  std::span<const GameJointMatrixV1> joints, std::vector<GameBodyVertexV1>& out) {
  out.clear();
  out.reserve(vertices.size());
  for (const GameSkinVertexV1& v : vertices) {
    // The blended matrix has three rows of four, beginning at 0, 4 and 8; the fourth number of a
    // row is the shift.
    double sum = 0, m[12] = {};
    for (float weight : v.weights) sum += weight;
    // Avoids dividing by 0 when a vertex has no weights.
    if (sum <= 0) sum = 1;
    for (int slot = 0; slot < 4; ++slot) {
      // A joint outside the palette is passed over, and its share is not handed to the others.
      if (v.weights[slot] == 0 || v.joints[slot] >= joints.size()) continue;
      // Weights need not add up to 1: 2 and 2 give each joint a half.
      const double share = v.weights[slot] / sum;
      for (int i = 0; i < 12; ++i) m[i] += joints[v.joints[slot]].m[i] * share;
    }

    auto moved = [&](int row) {
      return m[row] * v.x + m[row + 1] * v.y + m[row + 2] * v.z + m[row + 3];
    };
    auto turned = [&](int row) { return m[row] * v.nx + m[row + 1] * v.ny + m[row + 2] * v.nz; };
    const Vec normal{turned(0), turned(4), turned(8)};
    double length = std::sqrt(Dot(normal, normal));
    // Blending can shorten a normal, even to nothing. A zero normal then stays zero and gets only
    // ambient light.
    if (!(length > 0)) length = 1;
    out.push_back({float(moved(0)), float(moved(4)), float(moved(8)), float(normal.x / length),
                   float(normal.y / length), float(normal.z / length), v.u, v.v});
  }
}

// `out` is emptied first, so a caller can use it again for its memory. After an error it may hold
// the corners made before the bad index, so the result must be looked at first.
Err MeshCorners(const GameRenderCommandV2& command, const FrameTables& frame,
                const SkinnedMeshes& meshes, float scale, Corners& out) {
  out.clear();
  switch (command.kind) {
    case GAME_RENDER_DEPTH_MESH:
    case GAME_RENDER_DEPTH_MESH_INDEXED:
      return FlatCorners(command, frame, scale, out);
    case GAME_RENDER_DEPTH_BODY_MESH:
      return BodyCorners(command, frame, scale, out);
    case GAME_RENDER_DEPTH_SKINNED_MESH:
      return SkinnedCorners(command, frame, meshes, scale, out);
    default:
      return Err("not a depth mesh command");
  }
}

}  // namespace game_runtime
