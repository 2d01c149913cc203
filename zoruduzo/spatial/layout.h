// Speakers: which channel belongs to which, and where they stand.
#pragma once

#include <cstdint>
#include <vector>

namespace zoruduzo::spatial {

// The numbers are those of the bits in a WAVE file's channel mask.
enum Speaker {
  Unknown = -1,
  FrontLeft,
  FrontRight,
  FrontCenter,
  LFE,  // LFE: low frequencies only
  BackLeft,
  BackRight,
  FrontLeftOfCenter,
  FrontRightOfCenter,
  BackCenter,
  SideLeft,
  SideRight,
  TopCenter,
  TopFrontLeft,
  TopFrontCenter,
  TopFrontRight,
  TopBackLeft,
  TopBackCenter,
  TopBackRight,
};

// One speaker a channel, in the order of the channels.
using Layout = std::vector<Speaker>;

// The usual one for a number of channels.
Layout DefaultLayout(int64_t channels);
// That of a WAVE file's mask; 0 stands for the usual one.
Layout FromMask(uint32_t mask, int64_t channels);

// In degrees, seen from the listener.
struct Position {
  double Azimuth = 0;    // 0 ahead, 90 to the left, -90 to the right, 180 behind
  double Elevation = 0;  // 90 above
  double Distance = 1;   // 0 and less count as 1
  bool operator==(const Position&) const = default;
};

// Where the speakers of a layout usually stand.
std::vector<Position> Positions(const Layout& layout);

double wrap(double angle);  // the same direction, above -180 and up to 180

}  // namespace zoruduzo::spatial
