// The encoder's way from sound to spectrum.
#pragma once

#include <span>

namespace zoruduzo::mp3 {

// One channel. Samples and lines have the scale of 16-bit numbers.
class GranuleFilter {
 public:
  // Takes the next 576 samples and gives their 576 lines.
  void granule(std::span<const float, 576> in, std::span<float, 576> xr);

 private:
  float x_[512] = {};          // the last samples, newest first
  float before_[32][18] = {};  // the subbands of the granule before
};

// The largest square of a line that a sine of full scale gives.
double fullScaleLine();

}  // namespace zoruduzo::mp3
