// What the shapes are made of.
#pragma once

#include "pkg/memdraw/memdraw.h"

namespace memdraw {

// Fills r of dst; the source pixel for a point p is the one at p + offset. Shapes may
// reach far beyond the image, where a rectangle is none that can be drawn: so it is
// cut first.
inline void fillrect(Memimage* dst, Rectangle r, Memimage* src, Point offset, Drawop op) {
  spend(20);
  if (Rectclip(&r, dst->R)) Memdraw(dst, r, src, r.Min + offset, Memopaque, r.Min + offset, op);
}

}  // namespace memdraw
