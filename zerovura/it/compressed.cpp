// A compressed sample is a row of blocks, each for 32 KB of sound. A block holds the
// differences from one value to the next, in as few bits as they need. Some codes of each
// width change the width instead: up to 6 bits it is one code, with the new width in the bits
// behind it; wider ones have a code for each new width, in the middle of the range; and at
// the full width a bit more tells that a width follows.
//
// Damaged blocks can ask for any width. What they then give is noise, but it ends with the
// block, and nothing is read outside of it.

#include "zerovura/it/compressed.h"

namespace zerovura::it {
namespace {

constexpr size_t kBlock = 0x8000;  // bytes of sound

// The differences of a block of `size` bytes, summed up; fewer than n when it has no more. Of
// what the file's end cuts off, the bytes are 0.
template <typename Value>
std::vector<Value> block(std::span<const uint8_t> packed, size_t size, size_t n) {
  constexpr int kBits = 8 * sizeof(Value), kFetch = sizeof(Value) == 1 ? 3 : 4;
  std::vector<Value> values;
  values.reserve(n);
  size_t at = 0;
  int bit = 0;
  uint8_t width = kBits + 1;
  uint32_t last = 0;

  auto take = [&](int bits) {
    const uint32_t seen = base::leat<uint32_t>(packed, at);
    const uint32_t value = (kBits == 8 ? seen & 0xFFFF : seen) >> bit;
    bit += bits;
    at += bit / 8;
    bit %= 8;
    return value;
  };
  // The codes leave out the width that there is.
  auto change = [&](uint32_t to) { width = uint8_t(to + 1 + (to + 1 >= width)); };

  // Eight bytes more than there are belong to the block.
  while (values.size() < n && at < size + 8) {
    uint32_t value = width ? take(width) : 0;
    if (width > kBits) {
      if (value >> kBits & 1) {
        if (kBits == 8) {
          change(value & 0xFF);
        } else {
          width = uint8_t(value + 1);
        }
        continue;
      }
    } else if (width) {
      value &= (1u << width) - 1;
      const uint32_t top = 1u << (width - 1);
      if (width <= 6 && value == top) {
        change(take(kFetch) & ((1 << kFetch) - 1));
        continue;
      }
      const uint32_t first = top - (1u << (kFetch - 1));
      if (width > 6 && value - first < 1u << kFetch) {
        change(value - first);
        continue;
      }
      if (value & top) value -= 2 * top;
    }
    last += value;
    values.push_back(Value(last));
  }
  return values;
}

template <typename Value>
std::vector<int16_t> blocks(base::ByteReader& file, const Sample& sample) {
  std::vector<int16_t> data;
  while (data.size() < sample.length && file.left()) {
    const size_t n = std::min<size_t>(kBlock / sizeof(Value), sample.length - data.size());
    const size_t size = file.lecut<uint16_t>();
    const auto packed = file.take(std::min(size, file.left()));
    std::vector<Value> values = block<Value>(packed, size, n);
    if (sample.cvt & Sample::Delta) {
      Value sum = 0;
      for (Value& value : values) value = sum = Value(sum + value);
    }
    const size_t end = data.size() + n;
    data.insert(data.end(), values.begin(), values.end());
    data.resize(end);
  }
  return data;
}

}  // namespace

std::vector<int16_t> decompress(base::ByteReader& file, const Sample& sample) {
  return sample.flags & Sample::Is16Bit ? blocks<int16_t>(file, sample)
                                        : blocks<int8_t>(file, sample);
}

}  // namespace zerovura::it
