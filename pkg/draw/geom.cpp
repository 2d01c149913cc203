// Rectangles: clipping, and which of them an image may have.

#include <algorithm>

#include <fmt/format.h>

#include "pkg/draw/draw.h"

namespace draw {

std::string Point::String() const { return fmt::format("[{} {}]", X, Y); }
std::string Rectangle::String() const { return Min.String() + " " + Max.String(); }

Rectangle Canonrect(const Rectangle& r) {
  return Rect(std::min(r.Min.X, r.Max.X), std::min(r.Min.Y, r.Max.Y), std::max(r.Min.X, r.Max.X),
              std::max(r.Min.Y, r.Max.Y));
}

// The limits keep every pixel's address, counted from the row and column 0 at up
// to 32 bits a pixel, within 32 bits.
bool Badrect(const Rectangle& r) {
  for (int64_t v : {r.Min.X, r.Min.Y, r.Max.X, r.Max.Y}) {
    if (v != int32_t(v)) return true;
  }
  int64_t dx = Dx(r), dy = Dy(r);
  if (dx <= 0 || dx > INT32_MAX || dy <= 0 || dy > INT32_MAX || dx * dy > UINT32_MAX) return true;
  for (int64_t x : {r.Min.X, r.Max.X}) {
    if (x < -0x2000000 || x >= 0x2000000) return true;
  }
  for (int64_t y : {r.Min.Y, r.Max.Y}) {
    if (dx * y < -0x10000000 || dx * y >= 0x10000000) return true;
  }
  return false;
}

// Units of 1 << log2 bits.
static int64_t unitsperline(const Rectangle& r, int depth, int log2) {
  if (depth <= 0 || depth > 32) throw Fault{"draw: unitsperline: bad depth"};
  int64_t partial = (1 << log2) - 1;
  return ((r.Max.X * depth + partial) >> log2) - (r.Min.X * depth >> log2);
}

int64_t Wordsperline(const Rectangle& r, int depth) { return unitsperline(r, depth, 5); }
int64_t Bytesperline(const Rectangle& r, int depth) { return unitsperline(r, depth, 3); }

}  // namespace draw
