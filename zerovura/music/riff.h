// The chunks of RIFF files: four letters, a size, and that many bytes.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

#include "base/bytes.h"

namespace zerovura::riff {

using Bytes = std::span<const uint8_t>;

struct Chunk {
  std::string_view id;
  Bytes body;  // as far as it is there

  // Whether it is a list of this type, and what it lists.
  bool list(std::string_view type) const {
    return id == "LIST" && base::textof(body).starts_with(type);
  }
  Bytes items() const { return body.subspan(4); }
};

// A whole file of this type, without what may stand behind its end; others give nothing.
inline Bytes file(Bytes b, std::string_view type) {
  const std::string_view head = base::textof(b.first(std::min<size_t>(b.size(), 12)));
  if (head.size() < 12 || !head.starts_with("RIFF") || !head.ends_with(type)) return {};
  const uint64_t end = std::max<uint64_t>(8 + uint64_t(base::le<uint32_t>(&b[4])), 12);
  return b.first(std::min<uint64_t>(end, b.size()));
}

inline std::vector<Chunk> chunks(Bytes b) {
  std::vector<Chunk> all;
  while (b.size() >= 8) {
    const size_t size = std::min<size_t>(base::le<uint32_t>(&b[4]), b.size() - 8);
    all.push_back({base::textof(b.first(4)), b.subspan(8, size)});
    b = b.subspan(std::min(8 + size + size % 2, b.size()));
  }
  return all;
}

}  // namespace zerovura::riff
