// Pixel values as colours, and colours as pixel values. With a constant descriptor
// each function becomes a few shifts.
#pragma once

#include "pkg/memdraw/memdraw.h"

namespace memdraw {

// Colours are r << 24 | g << 16 | b << 8 | a. A colour that no channel gives is a
// light grey, a missing alpha is opaque.
[[gnu::always_inline]] inline uint32_t tocolour(uint32_t chan, const Memcmap* map, uint32_t pixel) {
  uint32_t r = 0xAA, g = 0xAA, b = 0xAA, a = 0xFF;
#pragma GCC unroll 4
  for (; chan; chan >>= 8) {
    int n = NBITS(chan);
    uint32_t value = pixel & ((1u << n) - 1);
    uint32_t wide = n == 8 ? value : replbit[n][value];
    pixel >>= n;
    switch (TYPE(chan)) {
      case CRed:
        r = wide;
        break;
      case CGreen:
        g = wide;
        break;
      case CBlue:
        b = wide;
        break;
      case CAlpha:
        a = wide;
        break;
      case CGrey:
        r = g = b = wide;
        break;
      case CMap:
        r = map->Cmap2rgb[3 * value];
        g = map->Cmap2rgb[3 * value + 1];
        b = map->Cmap2rgb[3 * value + 2];
        break;
    }
  }
  return r << 24 | g << 16 | b << 8 | a;
}

[[gnu::always_inline]] inline uint32_t topixel(uint32_t chan, const Memcmap* map, uint32_t colour) {
  uint32_t r = colour >> 24, g = colour >> 16 & 255, b = colour >> 8 & 255, a = colour & 255;
  uint32_t pixel = 0;
  int shift = 0;
#pragma GCC unroll 4
  for (; chan; chan >>= 8) {
    int n = NBITS(chan);
    uint32_t value = 0;
    switch (TYPE(chan)) {
      case CRed:
        value = r;
        break;
      case CGreen:
        value = g;
        break;
      case CBlue:
        value = b;
        break;
      case CAlpha:
        value = a;
        break;
      case CGrey:
        value = greylevel(r, g, b);
        break;
      case CMap:
        value = map->Rgb2cmap[(r >> 4) << 8 | (g >> 4) << 4 | b >> 4];
        break;
    }
    pixel |= value >> (8 - n) << shift;
    shift += n;
  }
  return pixel;
}

}  // namespace memdraw
