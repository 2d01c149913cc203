// Fields of single bits, read from outside with every access checked, and written.
//
// HighBitReader and HighBitWriter begin at the most significant bit of each byte, and the
// first bit of a number is its highest. LowBitReader and LowBitWriter begin at the least
// significant one, and the first bit of a number is its lowest.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/numbers.h"

namespace base {

// Behind the data lie endless zeros. Taking one of them sets truncated() for good, and
// position() counts on, so a parser tests once, at the end.
//
// Prefix codes are looked up: peek() at as many bits as the longest code or the table has,
// then skip() what the code took. Nothing allocates. A reader is small and copied freely; a
// loop that writes bytes runs faster on a copy of its own.
//
// Not thread-safe. The bytes must outlive the reader.
template <bool HighFirst>
class BitReader {
 public:
  BitReader() = default;
  explicit BitReader(std::span<const uint8_t> bytes)
      : data_(bytes.data()), size_(bytes.size()), end_(bytes.size() * 8) {}

  // The next n bits, 0 to 32, as a number.
  uint32_t bits(unsigned n) {
    uint32_t v = peek(n);
    drop(n);
    return v;
  }
  bool bit() { return bits(1); }
  // The next n bits, 0 to 64.
  uint64_t bits64(unsigned n) {
    if (n <= 32) return bits(n);
    if constexpr (HighFirst) {
      uint64_t high = bits(n - 32);
      return high << 32 | bits(32);
    } else {
      uint64_t low = bits(32);
      return low | uint64_t(bits(n - 32)) << 32;
    }
  }
  // The next n bits, 0 to 64, as a number in two's complement.
  int64_t sbits(unsigned n) { return n ? int64_t(bits64(n) << (64 - n)) >> (64 - n) : 0; }

  // Counts 0 bits (1 bits) up to the next 1 (0), and takes that too. At most `most` bits are
  // taken; the end of the data ends the count, with truncated().
  size_t zeros(size_t most = SIZE_MAX) { return run<false>(most); }
  size_t ones(size_t most = SIZE_MAX) { return run<true>(most); }

  // The next n bits, 0 to 32, which stay.
  uint32_t peek(unsigned n) {
    if (have_ < n) refill();
    if constexpr (HighFirst) return uint32_t(cache_ >> 1 >> (63 - n));
    return uint32_t(cache_ & ((uint64_t(1) << n) - 1));
  }
  // The next 32 bits, which stay, for codes that are taken apart in a register: at the high
  // end of the word, for a LowBitReader at the low end. Of the other half each bit is the one
  // that follows there, or 0.
  uint64_t ahead() {
    if (have_ < 32) refill();
    return cache_;
  }
  // Takes n bits that ahead() or peek() has just shown.
  void drop(unsigned n) {
    if constexpr (HighFirst) {
      cache_ <<= n;
    } else {
      cache_ >>= n;
    }
    have_ -= n;
  }
  // Takes any number of bits.
  void skip(size_t n) {
    if (n <= have_) return drop(unsigned(n));
    bool past = n > 0 && int64_t(std::min(n, kFar)) > left();
    seek(position() + std::min(n, kFar));
    over_ |= past;
  }
  // Up to the next whole byte, counted from the first one of the data.
  void align() { drop(have_ & 7); }

  // Bits from the start of the data, also behind its end.
  size_t position() const { return at_ * 8 - have_; }
  // The next bit is the one at `position`. Going behind the end takes nothing there, so
  // truncated() waits for the next read.
  void seek(size_t position) {
    over_ = truncated();
    position = std::min(position, kFar);
    end_ = std::max(size_ * 8, position);
    at_ = position / 8;
    cache_ = 0;
    have_ = 0;
    refill();
    drop(position % 8);
  }
  // Bits up to the end of the data; negative behind it.
  int64_t left() const { return int64_t(size_ * 8) - int64_t(position()); }
  bool truncated() const { return near_ && (over_ || position() > end_); }

 private:
  static constexpr size_t kFar = size_t(1) << 60;  // no sum of positions overflows

  // Afterwards have_ is 56 to 63. The word is loaded whole: its bits beyond have_ are the
  // right ones too, and the next refill sets them once more.
  [[gnu::always_inline]] void refill() {
    uint64_t next;
    if (at_ + 8 <= size_) {
      next = load(data_ + at_);
    } else {
      next = last(data_, size_, at_);
      near_ = true;
    }
    if constexpr (HighFirst) {
      cache_ |= next >> have_;
    } else {
      cache_ |= next << have_;
    }
    at_ += (63 - have_) >> 3;
    have_ |= 56;
  }
  static uint64_t load(const uint8_t* p) {
    if constexpr (HighFirst) return be<uint64_t>(p);
    return le<uint64_t>(p);
  }
  // No function that is called gets a pointer to the reader: so a loop keeps it in registers.
  [[gnu::noinline, gnu::cold]] static uint64_t last(const uint8_t* data, size_t size, size_t at) {
    uint8_t bytes[8] = {};
    if (at < size) std::memcpy(bytes, data + at, size - at);
    return load(bytes);
  }

  template <bool One>
  static unsigned leading(uint64_t word) {
    if (One) word = ~word;
    if constexpr (HighFirst) return unsigned(std::countl_zero(word));
    return unsigned(std::countr_zero(word));
  }
  template <bool One>
  size_t run(size_t most) {
    unsigned n = leading<One>(ahead());
    // Zeros behind the end run on, so what stops a run of zeros lies in the data.
    if (n >= 32 || n >= most) {
      BitReader copy = *this;
      const size_t all = copy.template longrun<One>(most);
      *this = copy;
      return all;
    }
    drop(n + 1);
    return n;
  }
  template <bool One>
  [[gnu::noinline]] size_t longrun(size_t most) {
    size_t n = 0;
    while (most - n > 32 && left() >= 32 && leading<One>(ahead()) >= 32) {
      drop(32);
      n += 32;
    }
    while (n < most && bit() == One && left() >= 0) n++;
    return n;
  }

  const uint8_t* data_ = nullptr;
  size_t size_ = 0;
  size_t end_ = 0;      // bits behind this position are not there
  size_t at_ = 0;       // byte that the next refill begins with
  uint64_t cache_ = 0;  // the next bits, at the end where the first one is
  unsigned have_ = 0;   // how many of them count as loaded
  bool near_ = false;   // the end has come into the cache
  bool over_ = false;
};

using HighBitReader = BitReader<true>;
using LowBitReader = BitReader<false>;

// The low n bits of v, 1 to 32, in reverse: turns numbers between the two orders.
constexpr uint32_t mirrored(uint32_t v, unsigned n) {
  v = (v >> 1 & 0x55555555) | (v & 0x55555555) << 1;
  v = (v >> 2 & 0x33333333) | (v & 0x33333333) << 2;
  v = (v >> 4 & 0x0f0f0f0f) | (v & 0x0f0f0f0f) << 4;
  return __builtin_bswap32(v) >> (32 - n);
}

// Not thread-safe.
template <bool HighFirst>
class BitWriter {
 public:
  // The low n bits of v, 0 to 64; of a negative number those of its two's complement.
  void put(uint64_t v, unsigned n) {
    if (n < 64) v &= (uint64_t(1) << n) - 1;
    if (have_ + n < 64) {
      cache_ = HighFirst ? cache_ << n | v : cache_ | v << have_;
      have_ += n;
      return;
    }
    unsigned rest = have_ + n - 64;  // bits of v that the word has no room for
    append(HighFirst ? shl(cache_, n - rest) | v >> rest : cache_ | v << have_, 8);
    cache_ = HighFirst ? v & ((uint64_t(1) << rest) - 1) : shr(v, n - rest);
    have_ = rest;
  }
  // n 0 bits and a 1; n 1 bits and a 0.
  void zeros(size_t n) {
    for (; n >= 64; n -= 64) put(0, 64);
    put(0, unsigned(n));
    put(1, 1);
  }
  void ones(size_t n) {
    for (; n >= 64; n -= 64) put(~uint64_t(0), 64);
    put(~uint64_t(0), unsigned(n));
    put(0, 1);
  }
  // 0 bits up to the next whole byte.
  void align() { put(0, -have_ & 7); }

  size_t position() const { return bytes_.size() * 8 + have_; }  // bits written

  // All that was written, the last byte filled with 0 bits. Valid until the next change.
  std::span<const uint8_t> bytes() {
    align();
    append(HighFirst ? shl(cache_, 64 - have_) : cache_, have_ / 8);
    cache_ = 0;
    have_ = 0;
    return bytes_;
  }
  // The same, and the writer begins anew.
  std::vector<uint8_t> take() {
    bytes();
    return std::exchange(bytes_, {});
  }
  // Begins anew in the same memory.
  void clear() {
    bytes_.clear();
    cache_ = 0;
    have_ = 0;
  }

 private:
  void append(uint64_t word, size_t n) {
    uint8_t bytes[8];
    HighFirst ? putbe(bytes, word) : putle(bytes, word);
    bytes_.insert(bytes_.end(), bytes, bytes + n);
  }

  std::vector<uint8_t> bytes_;
  uint64_t cache_ = 0;  // the last bits written, at the low end
  unsigned have_ = 0;   // how many, below 64
};

using HighBitWriter = BitWriter<true>;
using LowBitWriter = BitWriter<false>;

}  // namespace base
