// The way of the pixels: the kernel draws into its software screen and says which
// rectangle has changed; that is copied to the surface that the host shows.
//
// The kernel's usual format is the host's too, so the hot path is one copy of the rows.
// Other formats are converted on the way.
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
  r -= fb.r.Min;
  const LowColour low = lowcolour();
  const kern::Bytes bytes = fb.pixels.bytes;
  const int64_t stride = fb.pixels.stride;
  if (direct(fb.ch) && !low.On) {
    d.fb.Write({r.Min.X, r.Min.Y, draw::Dx(r), draw::Dy(r)},
               bytes.subspan(size_t(r.Min.Y * stride + 4 * r.Min.X)), size_t(stride));
    return;
  }

  const auto [width, height] = d.fb.Size();
  if (!draw::Rectclip(&r, draw::Rect(0, 0, width, height))) return;
  const int64_t w = draw::Dx(r);
  d.fb.Update({r.Min.X, r.Min.Y, w, draw::Dy(r)}, [&](std::span<uint8_t> pixels, size_t line) {
    for (int64_t y = r.Min.Y; y < r.Max.Y; y++) {
      const auto to = pixels.subspan(size_t(y) * line + size_t(4 * r.Min.X), size_t(4 * w));
      convert(to, &bytes[size_t(y * stride)], r.Min.X, fb.ch, pal);
      if (low.On) togreys(to, r.Min.X, y, low);
    }
  });
}

}  // namespace screen
