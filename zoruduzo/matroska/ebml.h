// EBML, which Matroska files are written in: elements within elements, each with an ID, the size
// of its content, and the content.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/error.h"

namespace zoruduzo::matroska {

using Bytes = std::span<const uint8_t>;

inline constexpr base::ErrorValue errTruncated{
    "the Matroska file ends in the middle of an element (it is cut or damaged)"};

// The number at the front of some bytes, and how many it takes there.
struct Number {
  uint64_t value;
  size_t length;
  bool unknown = false;  // the size of what ends where the next thing begins
};
base::Result<Number> readID(Bytes b);  // with the bits that tell its length
base::Result<Number> readSize(Bytes b);

struct element {
  uint32_t id;
  Bytes data;               // ends with the bytes that are there
  size_t start, dataStart;  // among those of the reader
  bool unknownLen;
};

// Goes through the elements of some bytes:
//
//   for (reader r(bytes); auto e = r.next();) …
//   if (r.err()) …   // and the damaged element begins at r.pos
class reader {
 public:
  explicit reader(Bytes data, size_t pos = 0) : pos(pos), data_(data) {}
  std::optional<element> next();  // nothing at the end, and where there is none
  const base::Err& err() const { return err_; }

  size_t pos;  // of the next element

 private:
  Bytes data_;
  base::Err err_;
};

// Contents. Of a number that is too long the last 64 bits count.
uint64_t uintOf(Bytes b);
int64_t intOf(Bytes b);
double floatOf(Bytes b);  // 0 unless it has 4 or 8 bytes

}  // namespace zoruduzo::matroska
