// The way of the pixels: the kernel draws into its software screen and says which
// rectangle has changed; that is copied to the surface that the host shows.
//
// The kernel's usual format is the host's too, so the hot path is one copy of the rows.
// Other formats are converted into a buffer first, which only grows.
//
// The kernel makes new pixels when the screen gets another size. Until they are handed
// over, the old ones may still be shown, so the screen has a share in them.

#include "pkg/screen/kscreen.h"

namespace screen {

Err Screensize(Rectangle r, uint32_t chan, const kern::Pixels& pixels) {
  screen* s = get();
  return s ? s->setpixels(r, chan, pixels) : Err("screen: not initialised");
}

void Flushmemscreen(Rectangle r) {
  if (screen* s = get()) s->flush(r);
}

Err screen::setpixels(Rectangle r, uint32_t chan, const kern::Pixels& pixels) {
  if (!convertible(chan))
    return base::errorf("screen: unsupported channel format {}", draw::Chantostr(chan));
  const int64_t w = draw::Dx(r), h = draw::Dy(r);
  const int64_t need = pixels.stride * (h - 1) + (draw::Chantodepth(chan) * w + 7) / 8;
  if (w <= 0 || h <= 0 || std::ssize(pixels.bytes) < need)
    return base::errorf("screen: framebuffer too small for {}", r.String());

  const bool overlaid = d.Overlaid();
  {
    std::lock_guard lock(mu);
    if (!overlaid)
      if (Err err = d.fb.Resize(w, h)) return err;
    fb = {r, chan, pixels};
    fbr = draw::Rect(0, 0, w, h);
  }
  place();
  return {};
}

void screen::flush(Rectangle r) {
  if (d.Overlaid()) return;
  std::lock_guard lock(mu);
  copylocked(r);
  greys.countflush();
  pointer.flushed(r);
}

void screen::copylocked(Rectangle r) {
  if (!draw::Rectclip(&r, fb.r)) return;
  const Point at = r.Min - fb.r.Min;
  const int64_t w = draw::Dx(r), h = draw::Dy(r), stride = fb.pixels.stride;
  const runtime::Rect to{at.X, at.Y, w, h};
  const kern::Bytes rows = fb.pixels.bytes.subspan(size_t(stride * at.Y));
  const LowColour low = lowcolour();
  if (direct(fb.ch) && !low.On) {
    d.fb.Write(to, rows.subspan(size_t(4 * at.X)), size_t(stride));
    return;
  }

  const size_t line = size_t(4 * w), all = line * size_t(h);
  if (row.size() < all) row.resize(all);
  const std::span out(row.data(), all);
  for (size_t y = 0; y < size_t(h); y++)
    convert(out.subspan(y * line, line), &rows[y * size_t(stride)], at.X, fb.ch, pal);
  if (low.On) lowcopy(out, at.X, at.Y, w, h, low);
  d.fb.Write(to, out, line);
}

}  // namespace screen
