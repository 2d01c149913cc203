// The numbers that the standard prints.
#pragma once

#include <cstdint>
#include <span>

namespace zoruduzo::aac {

struct CodeTable {  // by symbol
  std::span<const uint8_t> lengths;
  std::span<const uint32_t> codes;
};
extern const CodeTable sfCodes;  // differences of scalefactors + 60

// The codes of spectral values, by codebook: 1 to 4 hold four values each, the others two. The
// symbol has the values as its digits, the first one highest.
extern const CodeTable specCodes[12];

// By sampling frequency index: the first line of each scalefactor band, and then the length of the
// window. All are multiples of 4; the last index has none.
extern const std::span<const uint16_t> swbLongOffsets[13];
extern const std::span<const uint16_t> swbShortOffsets[13];

extern const uint8_t tnsMaxBandsLong[13];
extern const uint8_t tnsMaxBandsShort[13];

extern const int sampleRates[13];

}  // namespace zoruduzo::aac
