// The scale of G.711 is eight segments, each with sixteen steps twice as wide as those
// of the one before. So a code holds a sign, the segment, and the four bits below the
// sample's highest one; then bits are inverted, so that silence is no long row of zeros
// on the wire.

#include "zoruduzo/g711/g711.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"

namespace zoruduzo::g711 {
namespace {

constexpr int aEnd[] = {31, 63, 127, 255, 511, 1023, 2047, 4095};
constexpr int uEnd[] = {63, 127, 255, 511, 1023, 2047, 4095, 8191};

int segmentof(const int (&ends)[8], int v) {
  return int(std::lower_bound(std::begin(ends), std::end(ends), v) - std::begin(ends));
}

template <class To, class From, class Convert>
size_t each(std::span<To> dst, std::span<const From> src, Convert convert) {
  const size_t n = std::min(dst.size(), src.size());
  std::transform(src.begin(), src.begin() + n, dst.begin(), convert);
  return n;
}

}  // namespace

uint8_t LinearToALaw(int16_t x) {
  const int mask = x >= 0 ? 0xD5 : 0x55;
  const int v = x >= 0 ? x >> 3 : -(x >> 3) - 1;
  const int segment = segmentof(aEnd, v);
  return uint8_t((segment << 4 | (v >> std::max(segment, 1) & 15)) ^ mask);
}

uint8_t LinearToMuLaw(int16_t x) {
  const int mask = x >= 0 ? 0xFF : 0x7F;
  const int v = std::min(std::abs(x >> 2), 8158) + 33;
  const int segment = segmentof(uEnd, v);
  return uint8_t((segment << 4 | (v >> (segment + 1) & 15)) ^ mask);
}

int16_t to16(float v) { return base::saturate<int16_t>(std::round(v * 32768.0)); }

size_t EncodeALaw(std::span<uint8_t> dst, std::span<const float> src) {
  return each(dst, src, [](float v) { return LinearToALaw(to16(v)); });
}
size_t EncodeMuLaw(std::span<uint8_t> dst, std::span<const float> src) {
  return each(dst, src, [](float v) { return LinearToMuLaw(to16(v)); });
}
size_t DecodeALaw(std::span<float> dst, std::span<const uint8_t> src) {
  return each(dst, src, [](uint8_t b) { return aTable[b]; });
}
size_t DecodeMuLaw(std::span<float> dst, std::span<const uint8_t> src) {
  return each(dst, src, [](uint8_t b) { return uTable[b]; });
}

}  // namespace zoruduzo::g711
