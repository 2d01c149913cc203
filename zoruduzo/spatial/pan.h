// How loud each speaker plays a sound that comes from somewhere between them.
#pragma once

#include <span>

#include "zoruduzo/spatial/layout.h"

namespace zoruduzo::spatial {

// How loud a sound is at its distance, beside one at distance 1.
float distGain(const Position& from);

class Panner {
 public:
  // `at` has one place for each speaker.
  Panner(const Layout& speakers, const std::vector<Position>& at);

  // The gain of each speaker, in the order of the layout. Height plays no part.
  void pan(const Position& from, std::span<float> gains) const;

 private:
  struct Place {
    size_t channel;
    double azimuth;
  };
  void between(double azimuth, std::span<float> gains) const;

  std::vector<Place> places_;  // by azimuth, without those for low frequencies
};

}  // namespace zoruduzo::spatial
