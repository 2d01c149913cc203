// The codebooks of the files that ours writes, which are always the same seven.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bits.h"

namespace zoruduzo::vorbis {

using BitWriter = base::LowBitWriter;

struct EncBook {
  int dim = 1;
  // Of each entry. The codes are as they are written, their first bit lowest.
  std::vector<uint8_t> lengths;
  std::vector<uint32_t> codes;
  // The entries of a lattice stand for all vectors of `dim` values from -(side - 1) / 2 to
  // (side - 1) / 2, times delta; its first value counts least in their number.
  int side = 0;  // 0: entries are only numbers
  double delta = 0;

  void put(BitWriter& w, int entry) const { w.put(codes[entry], lengths[entry]); }
  void write(BitWriter& w) const;  // as the setup header has it
};

// 0: the heights of floors. 1: the classes of two partitions. 2 to 5: values up to 1, 2, 6 and
// 40. 6: eighths of greater ones.
std::vector<EncBook> buildBooks();

// The lengths of codes for symbols that are as frequent as their weights say.
std::vector<uint8_t> huffmanLengths(std::span<const double> weights);

// The form that float32Unpack reads.
void putFloat32(BitWriter& w, double v);

}  // namespace zoruduzo::vorbis
