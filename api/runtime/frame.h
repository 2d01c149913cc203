// A frame as the game draws it and the bridge reads it: commands, and the tables that
// they point into. Not thread-safe.
#pragma once

#include <vector>

#include "api/runtime/meshes.h"
#include "api/runtime/render.h"

namespace runtime {

class Frame : public RenderWriter {
 public:
  // shapes: of the skinned meshes that can be drawn; they outlive the frame.
  explicit Frame(const MeshShapes& shapes) : shapes_(shapes) {}

  const std::vector<RenderCommand>& Commands() const { return commands_; }
  const RenderTables& Tables() const { return tables_; }
  void Clear();  // keeps the storage for the next drawing

  Err Rect(int32_t layer, float x, float y, float w, float h, float r, float g, float b,
           float a) override;
  Err Sprite(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh, float x,
             float y, float w, float h, float opacity, float rotation, float pivotX,
             float pivotY) override;
  Err Tile(int32_t layer, uint32_t texture, float sx, float sy, float sw, float sh, float x,
           float y, float w, float h, float opacity, float offsetX, float offsetY) override;
  Err Geometry(RenderCommand command, const RenderTables& tables) override;

 private:
  Err add(const RenderCommand& command);

  const MeshShapes& shapes_;
  std::vector<RenderCommand> commands_;
  RenderTables tables_;
};

}  // namespace runtime
