// Pixel data in and out of plain images.
//
// Raw data is the rows of a rectangle as the image stores them, each from the byte
// with its first pixel to the byte with its last. Below 8 bits a pixel those two
// bytes may also hold pixels beside the rectangle, which a raw load leaves alone.
//
// Compressed data gives the same rows as a sequence of codes. A code byte c of 128
// and more stands before c - 127 bytes to take as they are. A smaller one, with the
// byte after it, copies (c >> 2) + 3 bytes from what was put out before, from
// ((c & 3) << 8 | next) + 1 bytes back; before the beginning there are 1024 zeros. A
// copy may run into what it has just written, which repeats a pattern. No code goes
// over the end of a row. A compressed load writes whole bytes.

#include <cstring>

#include "pkg/memdraw/memdraw.h"

namespace memdraw {
namespace {

bool badrect(const Memimage* i, const Rectangle& r) { return Badrect(r) || !Rectinrect(r, i->R); }

uint8_t* row(const Memimage* i, const Rectangle& r, int64_t y, int64_t length) {
  return i->Data->bytes(Byteaddr(i, {r.Min.X, y}), length);
}

void merge(uint8_t* p, uint8_t value, uint8_t mask) { *p = (value & mask) | (*p & ~mask); }

// The rows' decoder; its memory goes on from row to row.
class Decoder {
 public:
  explicit Decoder(std::span<const uint8_t> data) : data_(data) {}

  Err row(std::span<uint8_t> out) {
    for (size_t n = 0; n < out.size();) {
      if (used_ == data_.size()) return Err("cloadmemimage: buffer too small");
      uint8_t c = data_[used_++];
      if (c >= 128) {
        for (int left = c - 127; left > 0; left--) {
          if (used_ == data_.size()) return Err("cloadmemimage: buffer too small");
          if (n == out.size()) return Err("cloadmemimage: phase error");
          out[n++] = keep(data_[used_++]);
        }
      } else {
        if (used_ == data_.size()) return Err("cloadmemimage: short buffer");
        unsigned back = ((c & 3) << 8 | data_[used_++]) + 1;
        for (int left = (c >> 2) + 3; left > 0; left--) {
          if (n == out.size()) return Err("cloadmemimage: phase error");
          out[n++] = keep(memory_[(at_ - back) % sizeof memory_]);
        }
      }
    }
    return {};
  }
  int64_t used() const { return used_; }

 private:
  uint8_t keep(uint8_t b) { return memory_[at_++ % sizeof memory_] = b; }

  std::span<const uint8_t> data_;
  size_t used_ = 0;
  uint8_t memory_[1024] = {};
  unsigned at_ = 0;
};

}  // namespace

Result<int64_t> Loadmemimage(Memimage* i, const Rectangle& r, std::span<const uint8_t> data) {
  if (badrect(i, r)) return Err("loadmemimage: bad rectangle");
  int64_t length = Bytesperline(r, i->Depth), size = length * Dy(r);
  if (int64_t(data.size()) < size) return Err("loadmemimage: insufficient data");
  Hwdraw({.Dst = i, .R = r});

  // The bits of the first and the last byte that belong to the rectangle.
  int pixels = 7 / i->Depth;
  int before = (r.Min.X & pixels) * i->Depth, inside = (r.Max.X & pixels) * i->Depth;
  uint8_t left = 0xFF >> before, right = inside ? ~(0xFF >> inside) : 0xFF;
  const uint8_t* from = data.data();
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++, from += length) {
    uint8_t* to = row(i, r, y, length);
    if (length == 1) {
      merge(to, *from, left & right);
      continue;
    }
    merge(to, from[0], left);
    std::memcpy(to + 1, from + 1, length - 2);
    merge(to + length - 1, from[length - 1], right);
  }
  return size;
}

Result<int64_t> Cloadmemimage(Memimage* i, const Rectangle& r, std::span<const uint8_t> data) {
  if (badrect(i, r)) return Err("cloadmemimage: bad rectangle");
  Hwdraw({.Dst = i, .R = r});

  int64_t length = Bytesperline(r, i->Depth);
  Decoder decoder(data);
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++)
    if (Err err = decoder.row({row(i, r, y, length), size_t(length)})) return err;
  return decoder.used();
}

Result<int64_t> Unloadmemimage(Memimage* i, const Rectangle& r, std::span<uint8_t> data) {
  if (badrect(i, r)) return Err("unloadmemimage: bad rectangle");
  int64_t length = Bytesperline(r, i->Depth), size = length * Dy(r);
  if (int64_t(data.size()) < size) return Err("unloadmemimage: buffer too small");
  uint8_t* to = data.data();
  for (int64_t y = r.Min.Y; y < r.Max.Y; y++, to += length)
    std::memcpy(to, row(i, r, y, length), length);
  return size;
}

}  // namespace memdraw
