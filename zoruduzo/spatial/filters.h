// What a sound from a certain place becomes on its way to each ear, and what a room adds, as
// filters for one sample rate.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/error.h"
#include "zoruduzo/spatial/layout.h"

namespace zoruduzo::spatial {

// Of 2n real samples: the real parts of the n + 1 frequencies up to half the sample rate and
// three zeros, then the same of the imaginary parts. An empty one is silence.
using Spectrum = std::vector<float>;
constexpr size_t Half(size_t n) { return n + 4; }

// sum += a * b
void mulAdd(Spectrum& sum, const Spectrum& a, const Spectrum& b);

// Never changes once it is made. The ears are the left one and the right one.
struct Filters {
  struct Direction {
    double x, y, z;  // of length 1: ahead, left, up
    Spectrum ears[2];
  };
  struct Room {
    std::vector<Spectrum> ears[2];  // the response, cut into blocks
  };

  int64_t n;  // frames in a block
  std::vector<Direction> directions;
  std::vector<Room> rooms;  // for sound from ahead, and on around the listener by the left
  size_t parts = 0;         // blocks of each room

  // The number of the direction that is nearest to a place.
  int nearest(const Position& place) const;
  // How much of a sound from there goes into each room. Its power is always the same.
  void roomGains(double azimuth, std::span<float> gains) const;
};

// Makes them from a data set; filters.cpp tells its format.
base::Result<std::shared_ptr<const Filters>> makeSet(std::span<const uint8_t> data, int64_t rate);

// Those of the data set in the program. They are made once, in up to half a second, and the last
// few rates are kept. Any task may call these.
base::Result<std::shared_ptr<const Filters>> loadSet(int64_t rate);
base::Err PrepareBinaural(int64_t rate);
// Whether loadSet gives its answer at once. Never waits.
bool BinauralReady(int64_t rate);

}  // namespace zoruduzo::spatial
