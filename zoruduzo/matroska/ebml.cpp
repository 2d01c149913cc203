// Both kinds of numbers begin with as many zero bits as bytes follow the first one, and a one.
// It belongs to an ID, but not to a size.

#include "zoruduzo/matroska/ebml.h"

#include <bit>

#include "base/bytes.h"

namespace zoruduzo::matroska {

base::Result<Number> readID(Bytes b) {
  if (b.empty()) return errTruncated;
  const size_t length = std::countl_zero(b[0]) + 1;
  if (length > 4)
    return base::errorf(
        "the Matroska file has an element ID of more than 4 bytes at its start byte {:#x}: it is "
        "damaged",
        b[0]);
  if (b.size() < length) return errTruncated;
  return Number{uintOf(b.first(length)), length};
}

base::Result<Number> readSize(Bytes b) {
  if (b.empty()) return errTruncated;
  const size_t length = std::countl_zero(b[0]) + 1;
  if (length > 8)
    return base::Err("the Matroska file has a size of more than 8 bytes: it is damaged");
  if (b.size() < length) return errTruncated;
  const uint64_t most = (uint64_t{1} << 7 * length) - 1, value = uintOf(b.first(length)) & most;
  return Number{value, length, value == most};
}

std::optional<element> reader::next() {
  if (err_ || pos >= data_.size()) return {};
  const Bytes rest = data_.subspan(pos);
  const auto id = readID(rest);
  if (!id) {
    err_ = id.err();
    return {};
  }
  const auto size = readSize(rest.subspan(id->length));
  if (!size) {
    err_ = size.err();
    return {};
  }
  const Bytes content = rest.subspan(id->length + size->length);
  const bool whole = !size->unknown && size->value <= content.size();
  element e{uint32_t(id->value), whole ? content.first(size->value) : content, pos,
            pos + id->length + size->length, size->unknown};
  pos = e.dataStart + e.data.size();
  return e;
}

uint64_t uintOf(Bytes b) {
  uint64_t value = 0;
  for (uint8_t byte : b) value = value << 8 | byte;
  return value;
}

int64_t intOf(Bytes b) {
  const unsigned above = b.size() < 8 ? 64 - 8 * unsigned(b.size()) : 0;
  return b.empty() ? 0 : int64_t(uintOf(b) << above) >> above;
}

double floatOf(Bytes b) {
  if (b.size() == 4) return std::bit_cast<float>(base::be<uint32_t>(b.data()));
  if (b.size() == 8) return std::bit_cast<double>(base::be<uint64_t>(b.data()));
  return 0;
}

}  // namespace zoruduzo::matroska
