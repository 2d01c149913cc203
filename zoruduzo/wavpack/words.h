// The code for what the predictions missed: three medians follow how large it is, and a
// number is told by the medians it lies between, then by its place there.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bits.h"

namespace zoruduzo::wavpack {

struct Entropy {
  std::array<uint32_t, 3> median = {};

  uint32_t get(int i) const { return (median[i] >> 4) + 1; }
  template <int I>
  void decrease() {
    median[I] -= ((median[I] + (128 >> I) - 2) >> (7 - I)) * 2;
  }
  template <int I>
  void increase() {
    median[I] += ((median[I] + (128 >> I)) >> (7 - I)) * 5;
  }
};

// What both sides keep from one number to the next.
struct Words {
  std::array<Entropy, 2> c = {};  // of each channel
  uint32_t holdingZero = 0, holdingOne = 0;
  uint32_t zerosAcc = 0;  // of a run of zeros

  bool quiet() const { return c[0].median[0] < 2 && c[1].median[0] < 2; }
};

struct WordsDecoder : Words {
  // Fills `out` with numbers, in turn of each channel. False when one is no number.
  bool lossless(base::LowBitReader& bits, std::span<int32_t> out, int64_t channels);

 private:
  template <int Channels>
  bool decode(base::LowBitReader& r, std::span<int32_t> out);
};

class WordsEncoder : Words {
 public:
  // The bits of all numbers, valid until the next call, which begins anew.
  std::span<const uint8_t> send(std::span<const int32_t> in, int64_t channels);

 private:
  void put(int32_t a, Entropy& c);
  void flush();
  void unaryLong(uint32_t v);

  uint64_t pendData_ = 0;  // bits that follow what is held back
  unsigned pendCount_ = 0;
  base::LowBitWriter w_;
};

}  // namespace zoruduzo::wavpack
