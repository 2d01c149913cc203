// A slow panel keeps ghosts of earlier pictures. Black and then white clear them, which takes a
// third of a second. That is too long for whoever flushes, so another task does it.

#include "pkg/screen/panel.h"

#include <algorithm>

#include "base/task.h"
#include "pkg/screen/kscreen.h"

namespace screen {

LowColour lowcolour() { return {}; }

void togreys(std::span<uint8_t> row, int64_t x, int64_t y, const LowColour& set) {
  constexpr int bayer4[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
  const int most = std::clamp(set.Levels, 2, 256) - 1, step = 255 / most;
  for (uint8_t* p = row.data(); p != row.data() + row.size(); p += 4, x++) {
    const int light = (299 * p[2] + 587 * p[1] + 114 * p[0] + 500) / 1000;
    const int shift = set.Dither ? (2 * bayer4[y & 3][x & 3] - 15) * step / 32 : 0;
    const int level = std::clamp((light + shift + step / 2) / step, 0, most);
    const auto grey = uint8_t(level * 255 / most);
    p[0] = p[1] = p[2] = grey;
    p[3] = 255;
  }
}

void panel::countflush() {
  const LowColour set = lowcolour();
  if (!set.On || set.Refresh <= 0) {
    flushes_ = 0;
  } else if (++flushes_ >= set.Refresh) {
    flushes_ = 0;
    refresh();
  }
}

void panel::refresh() {
  if (refreshing_.exchange(true)) return;
  base::spawn("refresh", [this] {
    for (uint8_t value : {0, 255}) {
      {
        std::lock_guard lock(s_.mu);
        fill(value);
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    repaint();
    refreshing_ = false;
  }).detach();
}

void panel::fill(uint8_t value) {
  const int64_t w = draw::Dx(s_.fb.r), h = draw::Dy(s_.fb.r);
  if (w <= 0 || h <= 0) return;
  const std::vector<uint8_t> line(size_t(4 * w), value);
  for (int64_t y = 0; y < h; y++) s_.d.fb.Write({0, y, w, 1}, line, line.size());
}

void panel::repaint() {
  if (s_.d.Overlaid()) return;
  {
    std::lock_guard lock(s_.mu);
    s_.copylocked(s_.fb.r);
  }
  std::lock_guard lock(s_.inmu);
  s_.drawchrome(true);
}

}  // namespace screen
