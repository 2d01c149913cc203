// The floor of a channel is the rough curve of its spectrum in one packet: a gain for each
// line, by which the finer detail is multiplied.
//
// Floors are fixed by the setup header and then only read.
#pragma once

#include <array>
#include <span>
#include <variant>

#include "zoruduzo/vorbis/codebook.h"

namespace zoruduzo::vorbis {

inline constexpr size_t kMostPoints = 65;

// What one packet tells of one channel's floor.
struct FloorData {
  std::array<int, kMostPoints> y;       // type 1: the height at each point
  std::array<bool, kMostPoints> step2;  // whether the curve is drawn through it
  uint32_t amplitude;                   // type 0
  std::vector<double> coef;
};

// Type 1: straight lines between points, on a scale of decibels.
struct Floor1 {
  struct Class {
    int dim;                     // points of a partition
    int sub;                     // bits that choose a book for each
    int master = -1;             // the book that has these bits
    std::array<int, 8> books{};  // -1: its points have the value 0
  };
  std::vector<int> partitionClass;
  std::vector<Class> classes;
  int multiplier = 1;
  std::vector<int> xlist;      // where the points are: both ends, and then all others
  std::vector<int> sorted;     // their numbers from left to right
  std::vector<int> low, high;  // of each, the nearest ones before it in the list

  // False: the channel is silent.
  bool decode(BitReader& r, std::span<const Codebook> books, FloorData& data) const;
  // The height of point i on the line between the two that it is told by.
  int predict(const FloorData& data, size_t i) const;
  // Points behind the end of `gains` do no harm.
  void curve(const FloorData& data, std::span<float> gains) const;
};

// Type 0: the frequency response of a filter.
struct Floor0 {
  int order = 0, rate = 0, barkMapSize = 0;
  unsigned amplitudeBits = 0;
  int amplitudeOff = 0;
  std::vector<int> books;
  std::array<std::vector<int>, 2> maps;  // lines to places on the Bark scale, for both blocks

  bool decode(BitReader& r, std::span<const Codebook> books, FloorData& data) const;
  void curve(const FloorData& data, std::span<float> gains) const;
};

using Floor = std::variant<Floor1, Floor0>;

// `lines`: those of a short and a long block.
base::Result<Floor> readFloor0(BitReader& r, std::span<const Codebook> books,
                               std::array<int, 2> lines);
base::Result<Floor> readFloor1(BitReader& r, size_t books);

extern const std::array<float, 256> floor1InverseDB;

}  // namespace zoruduzo::vorbis
