// Triangles with a depth, filled in memory.
//
// What is drawn collects in an image with premultiplied alpha, to be laid over the frame.
// A pixel is drawn when nothing nearer has been: opaque triangles hide what is drawn behind
// them later, translucent ones do not, and within one command they colour a pixel only
// once, so that the seams of a mesh do not show. Triangles with a common edge never both
// have a pixel, nor leave one out. Both windings are drawn; what is not finite, not in the
// image or not between the depths 0 (near) and 1 (far) is left out.
//
// One task draws; for a large mesh it takes others to help.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace game_runtime {

class DepthRaster {
 public:
  struct Corner {
    float x, y;  // in pixels
    float z;
  };
  struct MeshCorner {
    float x, y, z;
    float r, g, b, a;
    float u, v;  // 0 to 1 across the texture
  };
  struct Texture {
    const uint8_t* pixels = nullptr;  // red, green, blue and alpha, rows without gaps; or none
    int width = 0, height = 0;
  };

  // An empty image of this size, with nothing in front of its far end.
  void Begin(int width, int height);
  // Empties the image only: what was drawn still hides what lies behind it.
  void ClearImage();

  bool Dirty() const { return dirty_; }  // whether there is anything in the image
  int Width() const { return width_; }
  int Height() const { return height_; }
  // Red first, rows without gaps.
  const uint32_t* Pixels() const { return image_.data(); }

  // Each three corners are a triangle. Colours and opacity are from 0 to 1.
  void Command(std::span<const Corner> corners, float r, float g, float b, float opacity);
  // Corner colours and texture are multiplied with the command's. An opaque mesh has holes
  // where its alpha is below a half.
  void Mesh(std::span<const MeshCorner> corners, const Texture& texture, float r, float g, float b,
            float opacity);

 private:
  struct Rows {
    int first, end;
  };

  void NextStamp();
  template <class C, class Draw>
  void Triangles(std::span<const C> corners, Draw draw);
  template <class C, class Shade>
  void Fill(Rows rows, const C& c0, const C& c1, const C& c2, Shade shade);
  void Touch();  // there is something in the image
  void Write(size_t pixel, double z, uint32_t colour);
  void Blend(size_t pixel, uint32_t colour);

  int width_ = 0, height_ = 0;
  std::vector<float> depth_;
  std::vector<uint32_t> image_;
  std::vector<uint32_t> stamps_;  // the last translucent command on each pixel
  uint32_t stamp_ = 0;
  std::atomic<bool> dirty_ = false;
};

}  // namespace game_runtime
