// Channel descriptors: how deep the pixel is, and the text that names them.

#include "pkg/draw/draw.h"

namespace draw {

int Chantodepth(uint32_t c) {
  int depth = 0;
  for (; c; c >>= 8) {
    if (TYPE(c) >= NChan || NBITS(c) == 0 || NBITS(c) > 8) return 0;
    depth += NBITS(c);
  }
  if (depth == 0 || (depth > 8 ? depth % 8 : 8 % depth) != 0) return 0;
  return depth;
}

std::string Chantostr(uint32_t c) {
  std::string text;
  if (Chantodepth(c) == 0) return text;
  for (int shift = 24; shift >= 0; shift -= 8) {
    uint32_t channel = c >> shift;
    if (channel == 0) continue;
    text += "rgbkamx"[TYPE(channel)];
    text += char('0' + NBITS(channel));
  }
  return text;
}

}  // namespace draw
