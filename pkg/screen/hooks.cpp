// Small services for the kernel: the pointer's picture and place, the clipboard, and the
// colour map of 8-bit screens.
//
// They run on the tasks of guest processes. Only the clipboard waits for the host, and
// it holds no lock meanwhile.

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "pkg/screen/kscreen.h"

namespace screen {

void Setcursor(const kern::Cursorinfo& cursor) {
  if (screen* s = get()) s->setcursor(cursor);
}

void screen::setcursor(const kern::Cursorinfo& c) {
  {
    std::lock_guard lock(inmu);
    pointer.setpicture(c);
  }
  // The kernel has black pixels and white ones; the host has black ones and drawn ones.
  std::array<uint8_t, 32> mask;
  std::ranges::transform(c.Set, c.Clr, mask.begin(), std::bit_or<uint8_t>());
  auto hot = [](int64_t offset) { return int32_t(std::clamp<int64_t>(-offset, 0, 15)); };
  d.host.SetCursorMono16(c.Set, mask, hot(c.Offset.X), hot(c.Offset.Y));
}

void Mouseset(Point p) {
  screen* s = get();
  if (!s) return;
  std::optional<Vec> to;
  {
    std::lock_guard lock(s->inmu);
    to = s->warpto(double(p.X), double(p.Y));
  }
  if (to) s->d.host.WarpMouse(base::saturate<int32_t>(to->x), base::saturate<int32_t>(to->y));
}

std::string Clipread() {
  Display* d = Current();
  if (!d) return {};
  auto text = d->host.Clipboard(std::chrono::seconds(2));
  return text ? std::move(*text) : std::string();
}

Err Clipwrite(std::string_view text) {
  Display* d = Current();
  // A guest's text may be any bytes; the host's clipboard is for everybody.
  return d ? d->host.SetClipboard(base::cleanutf8(text)) : ErrNoDisplay;
}

uint32_t Getcolor(uint32_t i) {
  screen* s = get();
  if (!s) return uint32_t(draw::Cmap2rgb(int(i & 255)));
  std::lock_guard lock(s->mu);
  return s->pal[i & 255];
}

void Setcolor(uint32_t i, uint32_t rgb) {
  screen* s = get();
  if (!s) return;
  std::lock_guard lock(s->mu);
  s->pal[i & 255] = rgb & 0xFFFFFF;
}

}  // namespace screen
