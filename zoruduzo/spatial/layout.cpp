// A speaker's place depends on its company: with speakers at the sides, those at the back
// stand further behind.

#include "zoruduzo/spatial/layout.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/format/format.h"

namespace zoruduzo::spatial {

// By Speaker.
constexpr struct {
  int azimuth, elevation;
} kUsual[] = {
    {30, 0}, {-30, 0}, {0, 0},  {0, 0},   {110, 0}, {-110, 0}, {15, 0},   {-15, 0},  {180, 0},
    {90, 0}, {-90, 0}, {0, 90}, {30, 30}, {0, 30},  {-30, 30}, {110, 30}, {180, 30}, {-110, 30},
};

Layout DefaultLayout(int64_t channels) { return FromMask(0, channels); }

Layout FromMask(uint32_t mask, int64_t channels) {
  if (!mask) mask = format::UsualMask(channels);
  Layout layout;
  for (int bit = FrontLeft; bit <= TopBackRight && std::ssize(layout) < channels; bit++)
    if (mask >> bit & 1) layout.push_back(Speaker(bit));
  layout.resize(std::max<int64_t>(channels, 0), Unknown);
  return layout;
}

std::vector<Position> Positions(const Layout& layout) {
  auto count = [&](Speaker s) { return std::ranges::count(layout, s); };
  const bool sides = count(SideLeft) || count(SideRight),
             backs = count(BackLeft) || count(BackRight);
  std::vector<Position> places;
  int unknown = 0;
  for (Speaker s : layout) {
    if (s == Unknown)
      places.push_back({wrap(unknown++ * 360.0 / double(count(Unknown)))});
    else if (sides && (s == BackLeft || s == BackRight))
      places.push_back({s == BackLeft ? 135.0 : -135.0});
    else if (!backs && (s == SideLeft || s == SideRight))
      places.push_back({s == SideLeft ? 110.0 : -110.0});
    else
      places.push_back({double(kUsual[s].azimuth), double(kUsual[s].elevation)});
  }
  return places;
}

double wrap(double angle) {
  angle = std::fmod(angle, 360);
  return angle > 180 ? angle - 360 : angle <= -180 ? angle + 360 : angle;
}

}  // namespace zoruduzo::spatial
