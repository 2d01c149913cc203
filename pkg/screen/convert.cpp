// Pixels narrower than a byte begin at its highest bit; wider ones are little-endian, so
// the last channel of a format's name comes first in memory.

#include "pkg/screen/convert.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/task.h"
#include "pkg/draw/draw.h"
#include "pkg/screen/kscreen.h"

namespace screen {

bool convertible(uint32_t chan) {
  constexpr uint32_t formats[] = {draw::GREY1, draw::GREY2, draw::GREY4,  draw::GREY8,  draw::CMAP8,
                                  draw::RGB15, draw::RGB16, draw::RGB24,  draw::BGR24,  draw::ARGB32,
                                  draw::XRGB32, draw::ABGR32, draw::XBGR32};
  return std::ranges::find(formats, chan) != std::end(formats);
}

bool direct(uint32_t chan) { return chan == draw::XRGB32 || chan == draw::ARGB32; }

namespace {

constexpr uint32_t pixel(uint32_t r, uint32_t g, uint32_t b) { return 0xFF000000 | r << 16 | g << 8 | b; }
constexpr uint32_t wide5(uint32_t c) { return (c & 31) << 3 | (c & 31) >> 2; }
constexpr uint32_t wide6(uint32_t c) { return (c & 63) << 2 | (c & 63) >> 4; }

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

template <int depth>
void grey(std::span<uint8_t> to, const uint8_t* row, int64_t x0) {
  constexpr uint32_t most = (1 << depth) - 1, pixels = 8 / depth;  // in a byte
  fill(to, x0, [=](uint64_t x) {
    const uint32_t v = row[x / pixels] >> (pixels - 1 - x % pixels) * depth & most;
    return 0xFF000000 | v * (0xFFFFFF / most);
  });
}

}  // namespace

void convert(std::span<uint8_t> to, const uint8_t* row, int64_t x0, uint32_t chan, const Palette& palette) {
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
      return fill(to, x0, [=](int64_t x) {
        const uint32_t v = base::le<uint16_t>(row + 2 * x);
        return pixel(wide5(v >> 10), wide5(v >> 5), wide5(v));
      });
    case draw::RGB16:
      return fill(to, x0, [=](int64_t x) {
        const uint32_t v = base::le<uint16_t>(row + 2 * x);
        return pixel(wide5(v >> 11), wide6(v >> 5), wide5(v));
      });
    case draw::RGB24:
      return fill(to, x0, [=](int64_t x) { return pixel(row[3 * x + 2], row[3 * x + 1], row[3 * x]); });
    case draw::BGR24:
      return fill(to, x0, [=](int64_t x) { return pixel(row[3 * x], row[3 * x + 1], row[3 * x + 2]); });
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

// ---- Panels with few greys ----

LowColour lowcolour() { return {}; }

void lowcopy(std::span<uint8_t> pixels, int64_t x0, int64_t y0, int64_t w, int64_t h, const LowColour& set) {
  constexpr int bayer4[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
  const int most = std::clamp(set.Levels, 2, 256) - 1, step = 255 / most;
  uint8_t* p = pixels.data();
  for (int64_t y = y0; y < y0 + h; y++) {
    for (int64_t x = x0; x < x0 + w; x++, p += 4) {
      const int light = (299 * p[2] + 587 * p[1] + 114 * p[0] + 500) / 1000;
      const int shift = set.Dither ? (2 * bayer4[y & 3][x & 3] - 15) * step / 32 : 0;
      const int level = std::clamp((light + shift + step / 2) / step, 0, most);
      const auto grey = uint8_t(level * 255 / most);
      p[0] = p[1] = p[2] = grey;
      p[3] = 255;
    }
  }
}

void screen::countflush() {
  const LowColour set = lowcolour();
  if (!set.On || set.Refresh <= 0) {
    flushes = 0;
  } else if (++flushes >= set.Refresh) {
    flushes = 0;
    fullrefresh();
  }
}

// Black and then white clear the ghosts of earlier pictures.
void screen::fullrefresh() {
  if (refreshing.exchange(true)) return;
  base::spawn("refresh", [this] {
    for (uint8_t value : {0, 255}) {
      {
        std::lock_guard lock(mu);
        fillsurface(value);
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    repaintall();
    refreshing = false;
  }).detach();
}

void screen::fillsurface(uint8_t value) {
  const int64_t w = draw::Dx(fb.r), h = draw::Dy(fb.r);
  if (w <= 0 || h <= 0) return;
  const std::vector<uint8_t> line(size_t(4 * w), value);
  for (int64_t y = 0; y < h; y++) d.fb.Write({0, y, w, 1}, line, line.size());
}

void screen::repaintall() {
  if (d.Overlaid()) return;
  {
    std::lock_guard lock(mu);
    copylocked(fb.r);
  }
  std::lock_guard lock(inmu);
  drawchrome(true);
}

}  // namespace screen
