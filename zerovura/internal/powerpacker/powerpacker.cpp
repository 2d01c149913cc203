// Everything runs backwards: the bits are read from the file's end to its start, and the
// output grows from its last byte to its first. So on the Amiga a program could be unpacked
// over its own packed form.
//
//   PP20 | widths of four kinds of offset | bits | size (24 bits) | bits to skip

#include "zerovura/internal/powerpacker/powerpacker.h"

#include "base/bytes.h"

namespace zerovura::powerpacker {
namespace {

constexpr base::ErrorValue errDamaged{"the PowerPacker data is damaged"};
constexpr size_t kHead = 8, kTail = 4;
constexpr int kWidest = 24;

class Bits {
 public:
  explicit Bits(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  uint32_t read(int count) {
    uint32_t value = 0;
    for (; count > 0; count--) {
      if (!have_) {
        if (bytes_.empty()) {
          over_ = true;
          return 0;
        }
        word_ = bytes_.back();
        bytes_ = bytes_.first(bytes_.size() - 1);
        have_ = 8;
      }
      value = value << 1 | (word_ & 1);
      word_ >>= 1;
      have_--;
    }
    return value;
  }
  // Numbers of `width` bits, added up to the first that is not the largest.
  uint32_t sum(int width) {
    const uint32_t largest = (1u << width) - 1;
    uint32_t sum = 0;
    for (;;) {
      const uint32_t n = read(width);
      sum += n;
      if (n != largest) return sum;
    }
  }
  bool over() const { return over_; }

 private:
  std::span<const uint8_t> bytes_;
  uint32_t word_ = 0;
  int have_ = 0;
  bool over_ = false;  // bits were missing, and read as 0
};

}  // namespace

bool IsPacked(std::span<const uint8_t> data) {
  return data.size() > kHead + kTail && base::textof(data).starts_with("PP20");
}

base::Result<std::vector<uint8_t>> Unpack(std::span<const uint8_t> data) {
  if (!IsPacked(data)) return base::Err("not a PowerPacker file: no PP20 mark");
  const auto tail = data.last(kTail);
  const size_t size = tail[0] << 16 | tail[1] << 8 | tail[2];
  if (!size) return base::Err("the PowerPacker file unpacks to a size that cannot be");

  Bits bits(data.subspan(kHead, data.size() - kHead - kTail));
  if (tail[3] > kWidest) return errDamaged;
  bits.read(tail[3]);

  std::vector<uint8_t> out(size);
  size_t o = size;  // bytes still to come
  while (o > 0) {
    if (!bits.read(1)) {  // bytes as they are
      const uint32_t count = bits.sum(2) + 1;
      if (count > o || bits.over()) return errDamaged;
      for (uint32_t i = 0; i < count; i++) out[--o] = uint8_t(bits.read(8));
      if (bits.over()) return errDamaged;
      if (!o) break;
    }
    const uint32_t kind = bits.read(2);
    int width = data[4 + kind];
    if (kind == 3 && !bits.read(1)) width = 7;
    if (width > kWidest) return errDamaged;
    const size_t offset = bits.read(width);
    const size_t length = kind + 2 + (kind == 3 ? bits.sum(3) : 0);
    if (bits.over() || o + offset >= size || length > o) return errDamaged;
    for (size_t i = 0; i < length; i++, o--) out[o - 1] = out[o + offset];
  }
  return out;
}

}  // namespace zerovura::powerpacker
