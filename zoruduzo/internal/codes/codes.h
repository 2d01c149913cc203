// Prefix codes: often used symbols have short ones, and no code begins with another.
//
// The first bit of a code is its highest, also where the reader takes the low bits of a byte
// first.
//
// Reading finds what a walk from bit to bit would find, and takes as many bits. Codes are
// only read after they are made, so any number of tasks share them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/bits.h"

namespace zoruduzo::codes {

template <bool HighFirst>
class Codes {
 public:
  // None: nothing is ever read.
  Codes() = default;
  // Symbol s has the lowest lengths[s] bits, at most 32, of codes[s]; with length 0 it has
  // none. At most 2^22 symbols.
  Codes(std::span<const uint8_t> lengths, std::span<const uint32_t> codes);
  // One symbol that takes one bit, whatever the bit is.
  static Codes single(uint32_t symbol);

  // The next symbol; -1 where the bits are no code, and at the end of the data.
  [[gnu::always_inline]] int32_t read(base::BitReader<HighFirst>& r) const {
    uint32_t slot = table_[r.peek(width_)];
    unsigned width = width_;
    while (slot & kTable) {
      r.drop(width);
      width = slot & kLength;
      slot = table_[(slot >> kShift) + r.peek(width)];
    }
    r.drop(slot & kLength);
    return r.truncated() ? -1 : int32_t(slot >> kShift) - 1;
  }

 private:
  // A slot for each of the next `width_` bits. It holds the length of the code that they
  // begin with and its symbol + 1, which is 0 where there is none. Longer codes have a table
  // of their own: its width, kTable and its place.
  static constexpr uint32_t kLength = 63, kTable = 64;
  static constexpr unsigned kShift = 7;

  struct Code;
  void fill(size_t at, unsigned width, std::span<const Code> codes, unsigned depth);

  std::vector<uint32_t> table_{0};
  unsigned width_ = 0;
};

using HighBitCodes = Codes<true>;
using LowBitCodes = Codes<false>;

// The codes of a set that is told by its lengths alone (0: no code): each symbol in turn
// takes the lowest code of its length that is still free. Nothing when one finds none; codes
// may be left over.
std::optional<std::vector<uint32_t>> assign(std::span<const uint8_t> lengths);

}  // namespace zoruduzo::codes
