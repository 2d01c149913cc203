// What the ear doesn't hear: how much noise a granule may get, band by band.
#pragma once

#include <array>
#include <span>

namespace zoruduzo::mp3 {

constexpr int kBands = 22;                      // scalefactor bands of a long block
using Bounds = std::array<int, kBands + 1>;     // where they begin, then 576
using Thresholds = std::array<double, kBands>;  // the noise that is allowed, energy a line

double athDB(double f);  // the quietest sound that can be heard, at f kHz

class Psy {
 public:
  // `quality` dB less noise than the model asks for.
  Psy(const Bounds& bounds, int rate, double quality);

  struct Result {
    Thresholds thresholds;
    double entropy = 0;  // grows with the bits that the granule needs
  };
  Result psy(std::span<const float, 576> xr) const;

 private:
  Bounds bounds_;
  double quality_;
  Thresholds ath_;
};

}  // namespace zoruduzo::mp3
