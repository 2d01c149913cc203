// How the numbers of a granule are coded: which codes for which lines, and what they cost.
#pragma once

#include "base/bits.h"
#include "zoruduzo/mp3/psy.h"

namespace zoruduzo::mp3 {

// The bits of some pairs, in each of 16 tables.
struct Lengths {
  typedef uint16_t Half __attribute__((vector_size(16)));
  Half first = {}, second = {};

  Lengths operator+(const Lengths& l) const { return {first + l.first, second + l.second}; }
  Lengths operator-(const Lengths& l) const { return {first - l.first, second - l.second}; }
  void operator+=(const Lengths& l) { *this = *this + l; }
};

// The numbers of a band, from 0 to 8206, as far as plans need them.
struct BandNumbers {
  BandNumbers() = default;
  BandNumbers(std::span<const int32_t> ix, int from);  // `from` is the band's first line

  Lengths pairs = {}, front = {};     // of all pairs, and of those up to the last number above 1
  int most = 0;                       // the largest number
  int high = 0, end = 0;              // the lines behind the last numbers above 1, and above 0
  std::array<uint8_t, 80> ones = {};  // a bit for each of the 576 lines: a 1 behind `high`
};

using Bands = std::array<const BandNumbers*, kBands>;

// The fields of the side information. First come pairs in three regions, each with a table, then
// fours of 0 and 1, then only zeros.
struct Coding {
  int bigValues = 0, count1 = 0;  // pairs, fours
  int count1Tab = 0;
  std::array<int, 3> table = {};
  int region0 = 0, region1 = 0;  // bands in the first two regions, less 1
  int bits3 = 0;                 // all of these codes together

  int big() const { return 2 * bigValues; }  // the lines in pairs
};

// The cheapest way to code the numbers of all bands: with `full` of all ways to choose the regions,
// else with the usual regions.
Coding plan(Bands bands, const Bounds& bounds, bool full);

// Writes numbers by their plan. `neg` tells which ones are negative.
void writeValues(base::HighBitWriter& bw, std::span<const int32_t, 576> ix,
                 std::span<const bool, 576> neg, const Coding& cd, const Bounds& bounds);

}  // namespace zoruduzo::mp3
