// Lines of any width, with square, round or arrow ends.
//
// A line is worked out in fixed point, 1/1024 of a pixel, as a quadrilateral that
// reaches half a pixel beyond the centres of its end pixels. That is filled as a
// polygon, or as a rectangle where the line is level or upright, as most are. A
// round end is a disc on top of a square one; an arrow end is a polygon of its own,
// and the line proper begins behind it.
//
// All points come from the whole line, however little of it is to be drawn, so a
// line drawn piece by piece gives the same pixels as one drawn at once.

#include <algorithm>
#include <array>
#include <cstdlib>

#include "pkg/memdraw/fill.h"

namespace memdraw {
namespace {

// An arrow head: how far back from the tip it meets the line and has its barbs, and
// how far the barbs stand out beyond the line's edge.
struct Arrow {
  int64_t meet, back, out;
};
Arrow arrow(int end) {
  if ((end & Endmask) != Endarrow) return {0, 0, 0};
  if (end == Endarrow) return {8, 10, 3};
  auto bits = uint32_t(end);
  return {bits >> 5 & 0x1FF, bits >> 14 & 0x1FF, bits >> 23};
}

// The outline of an arrow head, in fixed point; dir points out of the line, along it.
// The first and the last point are the line's corners, which it has without an arrow
// as well.
using Head = std::array<Point, 5>;
Head head(Point p, int code, int64_t radius, Cossin dir) {
  const Point tip = p * ICOSSCALE + Point{512 + dir.cos / 2, 512 + dir.sin / 2};
  auto at = [&](int64_t width, int64_t back) {
    return tip +
           Point{width * dir.sin / 2 - back * dir.cos, -(width * dir.cos / 2) - back * dir.sin};
  };
  auto [meet, back, out] = arrow(code);
  int64_t width = 2 * radius + 1, barbs = width + 2 * out;
  return {at(width, meet), at(barbs, back), tip, at(-barbs, back), at(-width, meet)};
}

// Cuts what is drawn on an image for a while.
struct Clipped {
  Clipped(Memimage* i, const Rectangle& r) : i(i), old(i->Clipr) { i->Clipr = r; }
  ~Clipped() { i->Clipr = old; }
  Memimage* i;
  Rectangle old;
};

struct Pen {
  Memimage* dst;
  Memimage* src;
  Point offset;  // from a point to its source point
  int64_t radius;
  Drawop op;

  // Draws what an end has beyond the line proper.
  Head end(Point p, int code, Cossin dir) const {
    const Head h = head(p, code, radius, dir);
    if ((code & Endmask) == Endarrow) fill(h, true);
    if ((code & Endmask) == Enddisc) Memellipse(dst, p, radius, radius, -1, src, p + offset, op);
    return h;
  }
  void fill(std::span<const Point> points, bool detail) const {
    Memfillpolysc_(dst, points, ~0, src, points[0] + offset * ICOSSCALE, detail, 10, op);
  }
};

}  // namespace

void Memimageline_(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                   Memimage* src, Point sp, Rectangle clipr, Drawop op) {
  if (radius < 0) return;
  const Point offset = sp - p0;
  if (!Rectclip(&clipr, dst->R) || !Rectclip(&clipr, dst->Clipr) ||
      !Rectclip(&clipr, src->Clipr - offset))
    return;
  if (!(src->Flags & Frepl) && !Rectclip(&clipr, src->R - offset)) return;
  Clipped clipped(dst, clipr);

  // Drawn from the left or from the top, a line has the same pixels both ways.
  bool flat = std::abs(p1.X - p0.X) > std::abs(p1.Y - p0.Y);
  if (flat ? p0.X > p1.X : p0.Y > p1.Y) {
    std::swap(p0, p1);
    std::swap(end0, end1);
  }
  const Pen pen{dst, src, offset, radius, op};
  const Cossin dir = Icossin2(p1.X - p0.X, p1.Y - p0.Y);
  const Head begin = pen.end(p0, end0, {-dir.cos, -dir.sin});
  const Head end = pen.end(p1, end1, dir);
  const Point corners[] = {begin[0], begin[4], end[0], end[4]};
  if (p0.X != p1.X && p0.Y != p1.Y) return pen.fill(corners, false);

  // The corners lie between pixels.
  Rectangle body = Rect(std::min(corners[0].X, corners[1].X), std::min(corners[0].Y, corners[1].Y),
                        std::max(corners[2].X, corners[3].X), std::max(corners[2].Y, corners[3].Y));
  body = Rect(body.Min.X >> 10, body.Min.Y >> 10, body.Max.X >> 10, body.Max.Y >> 10);
  fillrect(dst, body, src, offset, op);
}

int64_t Memlineendsize(int end) { return arrow(end).out; }

Rectangle Memlinebbox(Point p0, Point p1, int end0, int end1, int64_t radius) {
  int64_t reach = radius + std::max(Memlineendsize(end0), Memlineendsize(end1));
  Rectangle box = Insetrect(Canonrect({p0, p1}), -reach);
  box.Max += Point{1, 1};

  // The barbs of a long arrow head may stand out further.
  const Cossin dir = Icossin2(p1.X - p0.X, p1.Y - p0.Y);
  auto add = [&](Point p, int code, Cossin out) {
    if ((code & Endmask) != Endarrow) return;
    for (Point q : head(p, code, radius, out))
      Combinerect(&box, Rect(q.X >> 10, q.Y >> 10, (q.X + 1023) >> 10, (q.Y + 1023) >> 10));
  };
  add(p0, end0, {-dir.cos, -dir.sin});
  add(p1, end1, dir);
  return box;
}

void memlinenolayer(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                    Memimage* src, Point sp, Drawop op) {
  if (radius < 0 || src->Layer) return;
  if (dst->Layer) throw Fault{"memdraw: drawing on a layer needs pkg/memlayer's Memline"};
  Memimageline_(dst, p0, p1, end0, end1, radius, src, sp, dst->Clipr, op);
}

void (*Memline)(Memimage* dst, Point p0, Point p1, int end0, int end1, int64_t radius,
                Memimage* src, Point sp, Drawop op) = memlinenolayer;

}  // namespace memdraw
