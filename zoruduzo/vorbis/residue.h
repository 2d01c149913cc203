// The residue: all of a spectrum that its floor does not tell.
#pragma once

#include <array>
#include <span>

#include "zoruduzo/vorbis/codebook.h"

namespace zoruduzo::vorbis {

struct Residue {
  int kind = 0;            // 0, 1 or 2: how the values lie
  int begin = 0, end = 0;  // the part that is coded
  int partSize = 1;        // values of a partition
  int classifications = 1, classbook = 0;
  std::vector<std::array<int, 8>> books;  // of each class, for each pass; -1: none
  int passes = 0;                         // behind them no class has one
};

base::Result<Residue> readResidue(BitReader& r, int kind, std::span<const Codebook> books);

// Reads residues of packets. It keeps its memory from one to the next.
class ResidueDecoder {
 public:
  // Adds a residue to the spectra of some channels, `half` lines each, but not to those marked
  // `dont`. Type 2 fills all, and sets them, unless all are marked. What the packet has no
  // bits for stays as it is.
  void decode(BitReader& r, const Residue& res, std::span<const Codebook> books,
              std::span<float* const> vecs, std::span<const bool> dont, int half);

 private:
  void core(BitReader& r, const Residue& res, std::span<const Codebook> books,
            std::span<float* const> vecs, std::span<const bool> dont, int size);

  std::vector<uint8_t> classes_;
  std::vector<float> joined_;
};

}  // namespace zoruduzo::vorbis
