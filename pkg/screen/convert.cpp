// Pixels narrower than a byte begin at its highest bit; wider ones are little-endian, so
// the last channel of a format's name comes first in memory.

#include "pkg/screen/convert.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "pkg/draw/draw.h"

namespace screen {

bool convertible(uint32_t chan) {
  constexpr uint32_t formats[] = {
      draw::GREY1, draw::GREY2, draw::GREY4,  draw::GREY8,  draw::CMAP8,  draw::RGB15, draw::RGB16,
      draw::RGB24, draw::BGR24, draw::ARGB32, draw::XRGB32, draw::ABGR32, draw::XBGR32};
  return std::ranges::find(formats, chan) != std::end(formats);
}

bool direct(uint32_t chan) { return chan == draw::XRGB32 || chan == draw::ARGB32; }

namespace {

constexpr uint32_t pixel(uint32_t r, uint32_t g, uint32_t b) {
  return 0xFF000000 | r << 16 | g << 8 | b;
}

// Writes at(x) for each pixel x from x0 on. Blocks of a fixed size become vector code.
template <class F>
void fill(std::span<uint8_t> to, int64_t x0, F&& at) {
  uint32_t block[16];
  for (; to.size() >= sizeof block; to = to.subspan(sizeof block), x0 += 16) {
    for (int i = 0; i < 16; i++) block[i] = at(x0 + i);
    std::memcpy(to.data(), block, sizeof block);
  }
  for (; to.size() >= 4; to = to.subspan(4)) base::putle<uint32_t>(to.data(), at(x0++));
}

typedef uint16_t Eight __attribute__((vector_size(16)));

// The same for pixels of 16 bits. low(v) is a pixel's green and blue, high(v) its red, for one of
// them or for eight at once.
template <class Low, class High>
void fill16(std::span<uint8_t> to, const uint8_t* from, Low&& low, High&& high) {
  for (; to.size() >= 32; to = to.subspan(32), from += 16) {
    Eight v;
    std::memcpy(&v, from, sizeof v);
    const Eight gb = low(v), ar = 0xFF00 | high(v);
    const Eight both[] = {__builtin_shufflevector(gb, ar, 0, 8, 1, 9, 2, 10, 3, 11),
                          __builtin_shufflevector(gb, ar, 4, 12, 5, 13, 6, 14, 7, 15)};
    std::memcpy(to.data(), both, sizeof both);
  }
  for (; to.size() >= 4; to = to.subspan(4), from += 2) {
    const uint32_t v = base::le<uint16_t>(from);
    base::putle<uint32_t>(to.data(), 0xFF000000 | high(v) << 16 | low(v));
  }
}

template <int depth>
void grey(std::span<uint8_t> to, const uint8_t* row, int64_t x0) {
  constexpr uint32_t most = (1 << depth) - 1, pixels = 8 / depth;  // in a byte
  fill(to, x0, [=](uint64_t x) {
    const uint32_t v = row[x / pixels] >> (pixels - 1 - x % pixels) * depth & most;
    return 0xFF000000 | v * (0xFFFFFF / most);
  });
}

}  // namespace

void convert(std::span<uint8_t> to, const uint8_t* row, int64_t x0, uint32_t chan,
             const Palette& palette) {
  switch (chan) {
    case draw::GREY1:
      return grey<1>(to, row, x0);
    case draw::GREY2:
      return grey<2>(to, row, x0);
    case draw::GREY4:
      return grey<4>(to, row, x0);
    case draw::GREY8:
      return grey<8>(to, row, x0);
    case draw::CMAP8:
      return fill(to, x0, [&](int64_t x) { return 0xFF000000 | palette[row[x]]; });
    case draw::RGB15:
      return fill16(
          to, row + 2 * x0,
          [](auto v) {
            return (v << 6 & 0xF800) | (v << 1 & 0x700) | (v << 3 & 0xF8) | (v >> 2 & 7);
          },
          [](auto v) { return (v >> 7 & 0xF8) | (v >> 12 & 7); });
    case draw::RGB16:
      return fill16(
          to, row + 2 * x0,
          [](auto v) {
            return (v << 5 & 0xFC00) | (v >> 1 & 0x300) | (v << 3 & 0xF8) | (v >> 2 & 7);
          },
          [](auto v) { return (v >> 8 & 0xF8) | v >> 13; });
    case draw::RGB24:
      return fill(to, x0,
                  [=](int64_t x) { return pixel(row[3 * x + 2], row[3 * x + 1], row[3 * x]); });
    case draw::BGR24:
      return fill(to, x0,
                  [=](int64_t x) { return pixel(row[3 * x], row[3 * x + 1], row[3 * x + 2]); });
    case draw::ABGR32:
    case draw::XBGR32:
      return fill(to, x0, [=](int64_t x) {
        const uint32_t v = base::le<uint32_t>(row + 4 * x);
        return pixel(v & 0xFF, v >> 8 & 0xFF, v >> 16 & 0xFF);
      });
    default:
      std::memcpy(to.data(), row + 4 * x0, to.size());
  }
}

}  // namespace screen
