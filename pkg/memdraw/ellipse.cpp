// Ellipses along the axes, and arcs of them.
//
// A stepper follows the outline of a quarter from the top to the right end in whole
// numbers and says how far each row reaches. A filled ellipse is a run of pixels for
// each row; an outline is what lies between a larger and a smaller ellipse. Where the
// outline is too thick for its flatness, the inner one would no longer fit, and a
// disc is moved along the middle line instead.
//
// An arc is the ellipse seen through a wedge with its tip in the centre.

#include <algorithm>
#include <cstdlib>

#include "pkg/memdraw/fill.h"

namespace memdraw {
namespace {

constexpr int64_t Maxellipse = 16384;

bool ellipseok(int64_t a, int64_t b, int64_t t) {
  return a <= Maxellipse && b <= Maxellipse && t <= Maxellipse;
}

// The sign of the ellipse's equation b²x² + a²y² - a²b² near the current point,
// brought forward by additions only, tells where the outline goes.
class Stepper {
 public:
  Stepper(int64_t a, int64_t b)
      : a_(a),
        a2_(a * a),
        b2_(b * b),
        a2y_(a2_ * b),
        c1_(-((a2_ >> 2) + (a & 1) + b2_)),
        c2_(-((b2_ >> 2) + (b & 1))),
        error_(-a2y_),
        dy_(2 * error_) {}

  // The last pixel of the next row, counted from the centre. The first row is the top.
  int64_t step() {
    while (x_ < a_) {
      if (error_ + b2x_ <= c1_ || error_ + a2y_ <= c2_) {
        right();
        continue;
      }
      dy_ += 2 * a2_;
      error_ += dy_;
      a2y_ -= a2_;
      if (error_ - a2y_ > c2_) break;
      right();
      return x_ - 1;
    }
    return x_;
  }

 private:
  void right() {
    dx_ += 2 * b2_;
    error_ += dx_;
    b2x_ += b2_;
    x_++;
  }

  const int64_t a_, a2_, b2_;
  int64_t x_ = 0, b2x_ = 0, a2y_;
  const int64_t c1_, c2_;
  int64_t error_, dx_ = 0, dy_;
};

struct Pen {
  Memimage* dst;
  Memimage* src;
  Point centre;
  Point offset;  // from a point to its source point
  Drawop op;

  // Both corners belong to it; they are counted from the centre.
  void box(int64_t x0, int64_t y0, int64_t x1, int64_t y1) const {
    fillrect(dst, Rect(x0, y0, x1 + 1, y1 + 1) + centre, src, offset, op);
  }
  // A run of pixels, and the same below the centre.
  void rows(int64_t x0, int64_t x1, int64_t y) const {
    box(x0, y, x1, y);
    if (y != 0) box(x0, -y, x1, -y);
  }
};

// Moves a disc of radius t along the ellipse.
void stampedoutline(const Pen& pen, int64_t a, int64_t b, int64_t t) {
  auto disc = Allocmemimage(Rect(-t, -t, t + 1, t + 1), GREY1);
  if (!disc) return;
  Memellipse(disc->get(), ZP, t, t, -1, Memopaque, ZP, S);

  auto stamp = [&](int64_t x, int64_t y) {
    Rectangle r = (*disc)->R + pen.centre + Point{x, y};
    Memdraw(pen.dst, r, pen.src, r.Min + pen.offset, disc->get(), (*disc)->R.Min, pen.op);
  };
  // A level or upright run: between its ends the stamps make a rectangle.
  auto run = [&](int64_t x0, int64_t y0, int64_t x1, int64_t y1) {
    if (x1 > x0 + 1)
      pen.box(x0 + 1, y0 - t, x1 - 1, y1 + t);
    else if (y1 > y0 + 1)
      pen.box(x0 - t, y0 + 1, x1 + t, y1 - 1);
    stamp(x0, y0);
    if (x0 != x1 || y0 != y1) stamp(x1, y1);
  };

  // The outline is such runs: rows that end at the same x go together.
  Stepper outline(a, b);
  int64_t x = outline.step(), from = 0;
  for (int64_t y = b; y >= 0;) {
    int64_t top = y, next;
    do next = --y >= 0 ? outline.step() : -1;
    while (next == x);
    run(-x, -top, -from, -y - 1);
    run(from, -top, x, -y - 1);
    run(-x, y + 1, -from, top);
    run(from, y + 1, x, top);
    from = x + 1;
    x = next;
  }
}

}  // namespace

void Memellipse(Memimage* dst, Point c, int64_t a, int64_t b, int64_t t, Memimage* src, Point sp,
                Drawop op) {
  a = std::abs(a);
  b = std::abs(b);
  if (!ellipseok(a, b, t)) return;
  const Pen pen{dst, src, c, sp - c, op};

  int64_t excess = 2 * t * (a - b);
  if ((b < a && b * b < excess) || (a < b && a * a < -excess)) return stampedoutline(pen, a, b, t);

  if (t < 0) {
    Stepper outline(a, b);
    for (int64_t y = b; y >= 0; y--) {
      int64_t x = outline.step();
      pen.rows(-x, x, y);
    }
    return;
  }
  Stepper outer(a + t, b + t), inner(a - t, b - t);
  int64_t from = 0;  // where the outline begins in a row
  for (int64_t y = b + t; y >= 0; y--) {
    int64_t to = outer.step();
    if (y > b - t) {
      pen.rows(-to, to, y);
      continue;
    }
    from = t > 0 ? inner.step() : std::min(from, to);
    if (y == b - t) from = 0;
    pen.rows(from, to, y);
    pen.rows(-to, -from, y);
    from = to + 1;
  }
}

void Memarc(Memimage* dst, Point c, int64_t a, int64_t b, int64_t t, Memimage* src, Point sp,
            int64_t alpha, int64_t phi, Drawop op) {
  if (phi == 0) return;
  if (phi <= -360 || phi >= 360) return Memellipse(dst, c, a, b, t, src, sp, op);
  a = std::abs(a);
  b = std::abs(b);
  if (!ellipseok(a, b, t)) return;

  // Only the part that can be seen.
  const int64_t w = std::max<int64_t>(t, 0);
  Rectangle rect = Rect(-a - w, -b - w, a + w + 1, b + w + 1);
  Rectangle visible = dst->Clipr;
  if (!Rectclip(&visible, dst->R) || !Rectclip(&rect, visible - c)) return;

  // The wedge goes round by the corners of a square that holds the ellipse. Angles
  // grow the other way there, since Y grows downwards.
  int64_t start = -(alpha % 360), end = start;
  (phi > 0 ? start : end) -= phi;
  start = base::floormod<int64_t>(start, 360);
  end = base::floormod<int64_t>(end, 360);
  const int64_t scale = (std::max(a, b) + w + 1 + ICOSSCALE - 1) / ICOSSCALE;
  auto ray = [&](int64_t degrees) {
    auto [cos, sin] = Icossin(degrees);
    return Point{cos, sin} * scale;
  };
  static constexpr Point corners[] = {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
  std::vector<Point> wedge = {ZP, ray(start)};
  int64_t left = std::abs(phi);
  for (int64_t quadrant = start / 90;; quadrant = (quadrant + 1) % 4, left -= 90) {
    wedge.push_back(corners[quadrant] * (scale * ICOSSCALE));
    if (quadrant == end / 90 && left < 180) break;
  }
  wedge.push_back(ray(end));

  auto view = Allocmemimage(rect, GREY1), figure = Allocmemimage(rect, GREY1),
       mask = Allocmemimage(rect, GREY1);
  if (!view || !figure || !mask) return;
  Memfillpoly(view->get(), wedge, ~0, Memopaque, ZP, S);
  Memellipse(figure->get(), ZP, a, b, t, Memopaque, ZP, S);
  Memimagedraw(mask->get(), rect, figure->get(), rect.Min, view->get(), rect.Min, S);
  Memdraw(dst, rect + c, src, sp + rect.Min, mask->get(), rect.Min, op);
}

}  // namespace memdraw
