#include "tests/probe/drawings.h"

#include <algorithm>
#include <cstring>

namespace probe {
namespace {

using nlohmann::json;

// A record that begins with `count` floats, from an array that may be shorter or longer.
template <class Record>
Record floats(const json& numbers, size_t count = sizeof(Record) / sizeof(float)) {
  Record record{};
  for (size_t i = 0; i < std::min(numbers.size(), count); ++i) {
    float f = numbers[i];
    std::memcpy(reinterpret_cast<char*>(&record) + i * sizeof f, &f, sizeof f);
  }
  return record;
}

}  // namespace

runtime::GameTexture totexture(const json& t) {
  runtime::GameTexture texture{.ID = t.at("id"),
                               .Width = t.value("width", 0u),
                               .Height = t.value("height", 0u),
                               .Release = t.value("release", false)};
  const json pixels = t.value("pixels", json::array());
  for (size_t i = 0; i < size_t(texture.Width) * texture.Height; ++i)
    for (uint32_t pixel = pixels[i % pixels.size()], byte = 0; byte < 4; ++byte, pixel >>= 8)
      texture.Pixels.push_back(uint8_t(pixel));
  return texture;
}

runtime::SkinnedMesh toskinnedmesh(const json& m) {
  runtime::SkinnedMesh mesh{.ID = m.at("id"), .Release = m.value("release", false)};
  for (const json& v : m.value("vertices", json::array())) {
    auto& vertex = mesh.Vertices.emplace_back(floats<runtime::SkinVertex>(v, 8));
    vertex.Joints[0] = v.at(8);
    vertex.Weights[0] = 1;
    vertex.Tile = v.at(9);
  }
  return mesh;
}

runtime::AudioEvent tosound(const json& s) {
  return {.Kind = runtime::AudioKind(s.at("kind")),
          .SoundID = s.value("sound_id", 0u),
          .LoopID = s.value("loop_id", 0u),
          .Volume = s.value("volume", 1.0f)};
}

namespace {

Drawing rect(const json& n) {
  return [layer = n[0].get<int32_t>(), f = floats<std::array<float, 9>>(n)](auto& frame) {
    return frame.Rect(layer, f[1], f[2], f[3], f[4], f[5], f[6], f[7], f[8]);
  };
}

Drawing sprite(const json& n) {
  return [layer = n[0].get<int32_t>(), texture = n[1].get<uint32_t>(),
          f = floats<std::array<float, 14>>(n)](auto& frame) {
    return frame.Sprite(layer, texture, f[2], f[3], f[4], f[5], f[6], f[7], f[8], f[9], f[10],
                        f[11], f[12], f[13]);
  };
}

Drawing tile(const json& n) {
  return [layer = n[0].get<int32_t>(), texture = n[1].get<uint32_t>(),
          f = floats<std::array<float, 13>>(n)](auto& frame) {
    return frame.Tile(layer, texture, f[2], f[3], f[4], f[5], f[6], f[7], f[8], f[9], f[10], f[11],
                      f[12]);
  };
}

Drawing mesh(const json& m) {
  runtime::RenderTables tables;
  for (const json& v : m.value("vertices", json::array())) {
    struct Corner {
      runtime::Vertex place;
      float depth;
      runtime::VertexAttributes attributes;
    };
    auto corner = floats<Corner>(v);
    tables.Vertices.push_back(corner.place);
    tables.Depths.push_back(corner.depth);
    tables.Attributes.push_back(corner.attributes);
  }
  tables.Indices = m.value("indices", std::vector<uint32_t>());
  for (const json& v : m.value("body", json::array())) {
    tables.BodyVertices.push_back(floats<runtime::BodyVertex>(v, 8));
    tables.BodyVertices.back().Tile = v.at(8);
  }
  if (m.contains("placement")) {
    tables.BodyParams.push_back(floats<runtime::BodyPlacement>(m["placement"]));
    runtime::BodyPlacement& body = tables.BodyParams[0];
    const json colours = m.value("tiles", json::array());
    body.TileCount = uint32_t(colours.size());
    for (size_t i = 0; i < std::min(colours.size(), body.Tiles.size()); ++i)
      body.Tiles[i] = floats<runtime::Vector3>(colours[i]);
  }
  if (m.contains("view")) {
    tables.Views.push_back(floats<runtime::View>(m["view"]));
    tables.Views[0].Perspective = m["view"][0] != 0;
  }
  for (const json& joint : m.value("joints", json::array()))
    tables.Palettes.push_back(floats<runtime::JointMatrix>(joint));

  auto colour = floats<std::array<float, 4>>(m.value("colour", json{1, 1, 1, 1}));
  runtime::RenderCommand command{
      .Kind = runtime::RenderKind(m.at("kind")),
      .Layer = m.value("layer", 0),
      .TextureID = m.value("texture", 0u),
      .R = colour[0],
      .G = colour[1],
      .B = colour[2],
      .A = colour[3],
      .Count = uint32_t(std::max(tables.Vertices.size(), tables.BodyVertices.size())),
      .IndexCount = uint32_t(tables.Indices.size()),
      .Cull = m.value("cull", 0u),
      .Mesh = m.value("skin", 0u),
      .JointCount = uint32_t(tables.Palettes.size())};
  return [command, tables = std::move(tables)](auto& frame) {
    return frame.Geometry(command, tables);
  };
}

}  // namespace

Drawing todrawing(const json& order) {
  constexpr std::pair<const char*, Drawing (*)(const json&)> kinds[] = {
      {"draw", rect}, {"sprite", sprite}, {"tile", tile}, {"mesh", mesh}};
  for (auto [kind, drawing] : kinds)
    if (order.contains(kind)) return drawing(order[kind]);
  return {};
}

}  // namespace probe
