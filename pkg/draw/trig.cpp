// Sine and cosine in integers, for lines and arcs: the same on every machine, and
// from tables. A direction is looked up by its tangent, in steps of 1/100 with a
// straight line between them, after folding it into the first 45 degrees.

#include <array>
#include <cmath>
#include <numbers>

#include "pkg/draw/draw.h"

namespace draw {

template <size_t n, class Angle>
static std::array<int16_t, n> table(double (*fn)(double), Angle angle) {
  std::array<int16_t, n> t{};
  for (size_t i = 0; i < n; i++) t[i] = int16_t(ICOSSCALE * fn(angle(i)) + 0.5);
  return t;
}

Cossin Icossin(int64_t deg) {
  static const auto sines =
      table<91>(std::sin, [](size_t i) { return double(i) * std::numbers::pi / 180; });
  int d = int(base::floormod(deg, int64_t(360)));
  int sign = 1;
  if (d >= 180) {
    sign = -1;
    d -= 180;
  }
  if (d < 90) return {sign * sines[90 - d], sign * sines[d]};
  return {-sign * sines[d - 90], sign * sines[180 - d]};
}

Cossin Icossin2(int64_t x, int64_t y) {
  static const auto tangent = [](size_t i) { return std::atan(double(i) / 100); };
  static const auto sines = table<102>(std::sin, tangent);
  static const auto cosines = table<102>(std::cos, tangent);
  if (x == 0) return {0, y >= 0 ? ICOSSCALE : -ICOSSCALE};

  int64_t ax = std::abs(x), ay = std::abs(y);
  bool steep = ay > ax;
  int64_t tan = steep ? 1000 * ax / ay : 1000 * ay / ax;
  auto at = [&](const auto& t) {
    int64_t i = tan / 10;
    return t[i] + (t[i + 1] - t[i]) * (tan % 10) / 10;
  };
  int64_t sin = at(steep ? cosines : sines), cos = at(steep ? sines : cosines);
  return {x < 0 ? -cos : cos, y < 0 ? -sin : sin};
}

}  // namespace draw
