// A pixel belongs to a triangle when its centre lies on the inner side of all three edges.
// Which side that is, is the sign of a cross product, and two triangles with a common edge
// must agree about it: so it is always taken from the same end of the edge, whichever way
// round the triangle goes, and is then the same number but for its sign. A centre that lies
// right on the edge belongs to the triangle that has it as a top or a left one.
//
// Along a row each of those numbers only grows or only falls, rounding included, so the
// pixels of a triangle in a row have no gaps. Where they begin and end is first reckoned
// from the slopes of the edges, which may be wrong about a centre on an edge, and then
// settled by the signs; what lies between needs no more tests.
//
// Depth, colour and texture place are mixed from the corners by the areas opposite them.
// The areas are doubles: thin triangles would lose their colours in floats. Colours are
// mixed in floats, four channels at once, from 0 to 255.
//
// The triangles of a large mesh are drawn by several tasks, each in a band of rows of its
// own. Every pixel gets them in their order, so the picture is always the same.

#include "native/render/depth_raster.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <system_error>
#include <thread>

#include "base/task.h"

namespace game_runtime {
namespace {

typedef double Two __attribute__((vector_size(16)));
typedef float Four __attribute__((vector_size(16)));
typedef int32_t Whole __attribute__((vector_size(16)));
typedef uint16_t Halves __attribute__((vector_size(16)));
typedef uint8_t Bytes __attribute__((vector_size(16)));
typedef uint8_t Pixel __attribute__((vector_size(4)));

// The line from a to b, with the inner side to its right as seen on the screen.
struct Edge {
  template <class C>
  Edge(const C& a, const C& b) : dx(double(b.x) - a.x), dy(double(b.y) - a.y) {
    const C& end = a.y < b.y || (a.y == b.y && a.x < b.x) ? a : b;
    x = end.x;
    y = end.y;
    slope = dx / dy;
    const bool top_left = dy < 0 || (dy == 0 && dx > 0);
    least = top_left ? 0 : DBL_MIN;
  }
  double Row(double py) const { return (py - y) * dx; }
  double Side(double row, double px) const { return row - (px - x) * dy; }
  bool Inside(double row, double px) const { return Side(row, px) >= least; }

  // Cuts the part of the row that lies inside, but for rounding.
  void Cut(double py, double& from, double& to) const {
    const double crossing = x + (py - y) * slope;
    if (dy > 0) to = std::min(to, crossing);
    if (dy < 0) from = std::max(from, crossing);
  }

  double x, y, dx, dy;
  double slope;
  double least;  // the side of a pixel inside: 0, or the least number above it
};

Four All(float v) { return Four{v, v, v, v}; }

// Between 0 and `most`; 0 for what is not a number.
Four Clamp(Four v, Four most) {
  v = v > All(0) ? v : All(0);
  return v < most ? v : most;
}

// A pixel from channels of 0 to 255, rounded.
uint32_t Pack(Four channels) {
  Whole whole = __builtin_convertvector(Clamp(channels, All(255)) + 0.5f, Whole);
  return uint32_t(__builtin_convertvector(whole, Pixel));
}

Four Unpack(const uint8_t* pixel) {
  int32_t packed;
  std::memcpy(&packed, pixel, sizeof packed);
  const Bytes bytes = Bytes(Whole{packed});
  const Halves halves = Halves(__builtin_shuffle(
      bytes, Bytes{}, Bytes{0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23}));
  const Whole whole = Whole(__builtin_shuffle(halves, Halves{}, Halves{0, 8, 1, 9, 2, 10, 3, 11}));
  return __builtin_convertvector(whole, Four);
}

// A texture at places in its own pixels, mixed from the four around. Beyond its edges it
// goes on as it ends.
class Sampler {
 public:
  explicit Sampler(const DepthRaster::Texture& texture)
      : pixels_(texture.width > 0 && texture.height > 0 ? texture.pixels : nullptr),
        pitch_(size_t(texture.width) * 4),
        last_{float(texture.width - 1), float(texture.height - 1)} {}

  Four At(Four place) const {
    if (!pixels_) return All(255);
    place = Clamp(place, last_);
    const Whole whole = __builtin_convertvector(place, Whole);
    const Four part = place - __builtin_convertvector(whole, Four);
    const uint8_t* at = pixels_ + size_t(whole[1]) * pitch_ + size_t(whole[0]) * 4;
    // There is nothing beyond the last pixel, and no part of it is wanted.
    const size_t right = part[0] > 0 ? 4 : 0, below = part[1] > 0 ? pitch_ : 0;
    const Four top = Mix(Unpack(at), Unpack(at + right), part[0]);
    const Four bottom = Mix(Unpack(at + below), Unpack(at + below + right), part[0]);
    return Mix(top, bottom, part[1]);
  }

 private:
  static Four Mix(Four a, Four b, float part) { return a + (b - a) * part; }

  const uint8_t* pixels_;
  size_t pitch_;
  Four last_;
};

// A value that changes evenly over a triangle.
struct Gradient {
  Gradient(Four c0, Four c1, Four c2) : start(c0), to1(c1 - c0), to2(c2 - c0) {}
  Four At(float b1, float b2) const { return start + to1 * b1 + to2 * b2; }

  Four start, to1, to2;
};

}  // namespace

void DepthRaster::Begin(int width, int height) {
  width_ = std::max(0, width);
  height_ = std::max(0, height);
  size_t pixels = size_t(width_) * size_t(height_);
  depth_.assign(pixels, 1);
  image_.assign(pixels, 0);
  stamps_.resize(pixels);  // an old stamp never comes again
  dirty_ = false;
}

void DepthRaster::ClearImage() {
  std::ranges::fill(image_, 0);
  dirty_ = false;
}

void DepthRaster::NextStamp() {
  if (++stamp_) return;
  std::ranges::fill(stamps_, 0);
  stamp_ = 1;
}

// Calls draw(rows, c0, c1, c2) for each triangle that reaches into these rows; several times
// for one, and from several tasks, when there are many.
template <class C, class Draw>
void DepthRaster::Triangles(std::span<const C> corners, Draw draw) {
  constexpr size_t kMany = 3 * 4096;  // corners; the tasks cost as much as some hundreds
  constexpr int kBand = 32;
  constexpr unsigned kMostTasks = 8;

  auto band = [&](Rows rows) {
    for (size_t i = 0; i + 2 < corners.size(); i += 3) {
      const C &c0 = corners[i], &c1 = corners[i + 1], &c2 = corners[i + 2];
      const auto [top, bottom] = std::minmax({c0.y, c1.y, c2.y});
      if (top < float(rows.end) && bottom > float(rows.first)) draw(rows, c0, c1, c2);
    }
  };
  if (corners.size() < kMany) return band({0, height_});

  std::atomic<int> next = 0;
  auto work = [&] {
    for (int top; (top = next.fetch_add(kBand)) < height_;)
      band({top, std::min(top + kBand, height_)});
  };
  std::vector<std::thread> helpers;
  helpers.reserve(kMostTasks);
  try {
    while (helpers.size() + 1 < std::min(std::thread::hardware_concurrency(), kMostTasks))
      helpers.push_back(base::spawn("raster", work));
  } catch (const std::system_error&) {
    // Those that there are do it as well.
  }
  work();
  for (std::thread& helper : helpers) helper.join();
}

// Calls shade(pixel, z, b1, b2) for each pixel of the triangle in these rows that nothing
// hides; b1 and b2 are the parts that the second and the third corner have in it.
template <class C, class Shade>
void DepthRaster::Fill(Rows rows, const C& c0, const C& c1, const C& c2, Shade shade) {
  const double area =
      (double(c2.y) - c0.y) * (double(c1.x) - c0.x) - (double(c2.x) - c0.x) * (double(c1.y) - c0.y);
  if (!std::isfinite(area) || area == 0) return;
  auto edge = [&](const C& a, const C& b) { return area > 0 ? Edge(a, b) : Edge(b, a); };
  const Edge e0 = edge(c1, c2), e1 = edge(c2, c0), e2 = edge(c0, c1);
  const double share = 1 / std::abs(area), z1 = double(c1.z) - c0.z, z2 = double(c2.z) - c0.z;

  // The limits come first: a corner may lie anywhere.
  auto first = [](float v, int size) { return int(std::clamp(std::floor(v), 0.f, float(size))); };
  auto last = [](float v, int size) { return int(std::clamp(std::ceil(v), -1.f, size - 1.f)); };
  const auto [left, right] = std::minmax({c0.x, c1.x, c2.x});
  const auto [top, bottom] = std::minmax({c0.y, c1.y, c2.y});
  const int x_first = first(left, width_), x_last = last(right, width_);
  const int y_last = std::min(last(bottom, height_), rows.end - 1);

  for (int y = std::max(first(top, height_), rows.first); y <= y_last; ++y) {
    constexpr double kNear = 1e-6;
    const double py = y + 0.5;
    double from = x_first + 0.5, to = x_last + 0.5;
    for (const Edge* e : {&e0, &e1, &e2}) e->Cut(py, from, to);
    if (from > to + kNear) continue;
    int x = int(from + 0.5 - kNear), end = std::min(int(to - 0.5 + kNear), x_last);

    const double r0 = e0.Row(py), r1 = e1.Row(py), r2 = e2.Row(py);
    auto inside = [&](int at) {
      return e0.Inside(r0, at + 0.5) && e1.Inside(r1, at + 0.5) && e2.Inside(r2, at + 0.5);
    };
    while (x <= end && !inside(x)) ++x;
    while (x < end && !inside(end)) --end;

    for (size_t pixel = size_t(y) * width_ + x; x <= end; ++x, ++pixel) {
      const Two b = Two{e1.Side(r1, x + 0.5), e2.Side(r2, x + 0.5)} * share;
      const double z = c0.z + b[0] * z1 + b[1] * z2;
      if (z >= 0 && float(z) <= depth_[pixel]) shade(pixel, z, float(b[0]), float(b[1]));
    }
  }
}

// All tasks share the flag, so it is written once only.
inline void DepthRaster::Touch() {
  if (!dirty_.load(std::memory_order_relaxed)) dirty_.store(true, std::memory_order_relaxed);
}

void DepthRaster::Write(size_t pixel, double z, uint32_t colour) {
  depth_[pixel] = float(z);
  image_[pixel] = colour;
  Touch();
}

// Lays a colour with premultiplied alpha over the pixel.
void DepthRaster::Blend(size_t pixel, uint32_t colour) {
  const uint32_t through = 255 - (colour >> 24), under = image_[pixel];
  uint32_t mixed = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    uint32_t byte = (colour >> shift & 255) + ((under >> shift & 255) * through + 127) / 255;
    mixed |= std::min(byte, 255u) << shift;
  }
  image_[pixel] = mixed;
  stamps_[pixel] = stamp_;
  Touch();
}

void DepthRaster::Command(std::span<const Corner> corners, float r, float g, float b,
                          float opacity) {
  if (!(opacity > 0)) return;
  NextStamp();
  const uint32_t colour = Pack(Four{r, g, b, 1} * std::min(opacity, 1.f) * 255);
  const bool opaque = opacity >= 1;
  auto shade = [&](size_t pixel, double z, float, float) {
    if (opaque)
      Write(pixel, z, colour);
    else if (stamps_[pixel] != stamp_)
      Blend(pixel, colour);
  };
  Triangles(corners, [&](Rows rows, const Corner& c0, const Corner& c1, const Corner& c2) {
    Fill(rows, c0, c1, c2, shade);
  });
}

void DepthRaster::Mesh(std::span<const MeshCorner> corners, const Texture& texture, float r,
                       float g, float b, float opacity) {
  if (!(opacity > 0)) return;
  NextStamp();
  const Sampler sampler(texture);
  const bool opaque = opacity >= 1;
  auto colour = [tint = Four{r, g, b, opacity}](const MeshCorner& c) {
    return Four{c.r, c.g, c.b, c.a} * tint;
  };
  auto place = [&](const MeshCorner& c) {
    return Four{c.u * texture.width - 0.5f, c.v * texture.height - 0.5f};
  };

  Triangles(corners,
            [&](Rows rows, const MeshCorner& c0, const MeshCorner& c1, const MeshCorner& c2) {
              const Gradient colours(colour(c0), colour(c1), colour(c2));
              const Gradient places(place(c0), place(c1), place(c2));
              Fill(rows, c0, c1, c2, [&](size_t pixel, double z, float b1, float b2) {
                if (!opaque && stamps_[pixel] == stamp_) return;
                Four c = sampler.At(places.At(b1, b2)) * colours.At(b1, b2);
                const float alpha = c[3];
                if (opaque) {
                  if (alpha >= 127.5f) Write(pixel, z, Pack(c) | 0xff000000);
                } else if (alpha > 0) {
                  c *= alpha / 255;
                  c[3] = alpha;
                  Blend(pixel, Pack(c));
                }
              });
            });
}

}  // namespace game_runtime
