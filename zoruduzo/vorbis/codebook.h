// The codebooks of a Vorbis stream: what the bits of a packet stand for.
#pragma once

#include <cstdint>
#include <vector>

#include "base/bits.h"
#include "base/error.h"
#include "zoruduzo/internal/codes/codes.h"

namespace zoruduzo::vorbis {

// The bits of a packet. Behind its end lie zeros, and truncated() tells when some were taken:
// the ordinary end of an audio packet, and damage in a header.
using BitReader = base::LowBitReader;

inline constexpr base::ErrorValue errTruncatedHeader{
    "the Vorbis header is cut short (the file is damaged)"};

// How much all codebooks together may still hold, and all that decoders keep for blocks. A few
// bytes of a header can stand for gigabytes. This is 50 MB, and room for 40 of the largest headers
// that encoders write.
struct Room {
  int64_t entries = 1 << 20, values = 1 << 22;
  int64_t samples = 1 << 21;
};

struct Codebook {
  int dim = 0;  // values of an entry
  int entries = 0;
  int lookupType = 0;  // 0: entries are only numbers
  codes::LowBitCodes codes;
  std::vector<float> vectors;  // dim values for each entry

  // The next entry's number; -1 where the bits are no code, and at the end of the packet.
  int decode(BitReader& r) const { return codes.read(r); }
  // Its values; nullptr where there is none. For a book that has values.
  const float* vector(BitReader& r) const {
    const int entry = decode(r);
    return entry < 0 ? nullptr : &vectors[size_t(entry) * dim];
  }
};

base::Result<Codebook> readCodebook(BitReader& r, Room& room);

// A float as headers have it: 21 bits, 10 bits of exponent, and a sign.
double float32Unpack(uint32_t x);

// The largest r whose power r^dim is not above `entries`.
int lookup1Values(int entries, int dim);

}  // namespace zoruduzo::vorbis
