// Sizes and positions as people write them.
#pragma once

#include <optional>

#include "pkg/screen/screen.h"

namespace screen {

std::optional<int32_t> decimal(std::string_view text);  // with or without a sign
std::optional<Point> parsepair(std::string_view text);  // "800x600", whatever the sizes

// The kernel's screen: what a person may ask for. A small window makes it smaller.
inline constexpr int64_t minw = 320, minh = 200, maxsize = 8192;
constexpr bool screensize(Point p) {
  return minw <= p.X && p.X <= maxsize && minh <= p.Y && p.Y <= maxsize;
}

// The window, in its units. Far larger ones end the program on some systems.
inline constexpr int64_t minwindow = 64, maxwindow = 16384;
// What is believed of a host's window: pixels to a side, and in a unit.
inline constexpr int64_t maxpixels = 16384;
inline constexpr float maxdensity = 16;
// The one that shows a kernel screen with f window pixels a kernel pixel.
Point windowsize(Point kernel, float f, float density);

// A window: "800x600+10-20". A side of 0, and a missing one, have the usual size.
struct Geometry {
  Point size;
  std::optional<Point> position;
};
Result<Geometry> parsegeometry(std::string_view text);

}  // namespace screen
