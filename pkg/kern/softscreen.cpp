// The software screen: the pixels that the kernel draws and the host shows.
//
// A new size means new pixels. The host has a share in the store that it shows, so
// the old one goes only when the host has taken the new one.

#include "pkg/kern/error.h"
#include "pkg/kern/hooks.h"
#include "pkg/memdraw/memdraw.h"

namespace kern {

memdraw::Memimage* Gscreen = nullptr;

void Softscreensize(Rectangle r, uint32_t chan) {
  if (memdraw::Memimageinit()) return;
  auto image = memdraw::Allocmemimage(r, chan);
  if (!image) return;
  delete std::exchange(Gscreen, image->release());
  Gscreen->Clipr = draw::ZR;

  const auto& store = Gscreen->Data;
  Buffer pixels = store->Bdata.subspan(size_t(Byteaddr(Gscreen, r.Min)));
  Screenbuffer(r, chan, {pixels, 4 * Gscreen->Width, store});
}

void Softscreeninit(Rectangle r, uint32_t chan) {
  std::lock_guard lock(Drawlock);
  Softscreensize(r, chan);
  if (!Gscreen) Panic("screensize failed");
  Gscreen->Clipr = r;
  Terminit();
  Flushmemscreen(r);
}

}  // namespace kern
