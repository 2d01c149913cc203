// Bits for tests, as numbers and their widths. What is made of parts adds them with +.
#pragma once

#include "base/bits.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::testdata {

using Bits = std::vector<std::pair<uint64_t, unsigned>>;

template <bool HighFirst>
void write(base::BitWriter<HighFirst>& w, const Bits& bits) {
  for (auto [v, n] : bits) w.put(v, n);
}

// Filled up to whole bytes, with the highest bit first.
inline Bytes written(const Bits& bits) {
  base::HighBitWriter w;
  write(w, bits);
  return w.take();
}

}  // namespace zoruduzo::testdata
