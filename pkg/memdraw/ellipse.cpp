// Ellipses along the axes, and arcs of them.
//
// A stepper follows the outline of a quarter from the top to the right end in whole
// numbers and says how far each row reaches. A filled ellipse is a run of pixels for
// each row; an outline is what lies between a larger and a smaller ellipse. Where the
// outline is too thick for its flatness, the inner one would no longer fit: there the
// outline is what a disc covers that moves along the middle line.
//
// An arc is the ellipse seen through a wedge with its tip in the centre.

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "base/bits.h"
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
  bool shows(int64_t y) const {
    return dst->Clipr.Min.Y <= centre.Y + y && centre.Y + y < dst->Clipr.Max.Y;
  }
  // The pixels from x0 to x1, the same ones left of the centre, and all that below it.
  void rows(int64_t x0, int64_t x1, int64_t y) const {
    for (int64_t row : {y, -y}) {
      if (x0 > 0) {
        box(x0, row, x1, row);
        box(-x1, row, -x0, row);
      } else {
        box(-x1, row, x1, row);
      }
      if (y == 0) break;
    }
  }
};

// The reach of each row from the middle to the top.
std::vector<int64_t> reach(int64_t a, int64_t b) {
  std::vector<int64_t> rows(b + 1);
  Stepper outline(a, b);
  for (int64_t y = b; y >= 0; y--) rows[y] = outline.step();
  return rows;
}

// What a disc of radius t covers when its centre goes along the ellipse. In the right
// half that is one run in each row, from its smallest to its largest x.
void discoutline(const Pen& pen, int64_t a, int64_t b, int64_t t) {
  const std::vector<int64_t> line = reach(a, b), disc = reach(t, t);
  for (int64_t y = b + t; y >= 0; y--) {
    if (!pen.shows(y) && !pen.shows(-y)) continue;
    spend(2 * t);
    int64_t from = a, to = 0;
    for (int64_t centre = std::max(y - t, -b); centre <= std::min(y + t, b); centre++) {
      int64_t row = std::abs(centre), width = disc[std::abs(y - centre)];
      int64_t begin = row == b ? 0 : std::min(line[row + 1] + 1, line[row]);
      from = std::min(from, begin - width);
      to = std::max(to, line[row] + width);
    }
    pen.rows(from, to, y);
  }
}

// A polygon from the centre round by the corners of a square, which holds an ellipse of
// the given reach. On the screen Y grows downwards, so angles are turned round first.
std::vector<Point> wedge(int64_t alpha, int64_t phi, int64_t reach) {
  int64_t start = -(alpha % 360), end = start;
  (phi > 0 ? start : end) -= phi;
  start = base::floormod<int64_t>(start, 360);
  end = base::floormod<int64_t>(end, 360);

  const int64_t scale = (reach + ICOSSCALE - 1) / ICOSSCALE;
  auto ray = [&](int64_t degrees) {
    auto [cos, sin] = Icossin(degrees);
    return Point{cos, sin} * scale;
  };
  static constexpr Point corners[] = {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
  std::vector<Point> points = {ZP, ray(start)};
  int64_t left = std::abs(phi);
  for (int64_t quadrant = start / 90;; quadrant = (quadrant + 1) % 4, left -= 90) {
    points.push_back(corners[quadrant] * (scale * ICOSSCALE));
    if (quadrant == end / 90 && left < 180) break;
  }
  points.push_back(ray(end));
  return points;
}

}  // namespace

void Memellipse(Memimage* dst, Point c, int64_t a, int64_t b, int64_t t, Memimage* src, Point sp,
                Drawop op) {
  a = std::abs(a);
  b = std::abs(b);
  if (!ellipseok(a, b, t)) return;
  const Pen pen{dst, src, c, sp - c, op};

  int64_t excess = 2 * t * (a - b);
  if ((b < a && b * b < excess) || (a < b && a * a < -excess)) return discoutline(pen, a, b, t);

  const int64_t w = std::max<int64_t>(t, 0), hole = t < 0 ? -1 : b - t;
  Stepper outer(a + w, b + w), inner(a - w, b - w);
  int64_t from = 0;
  for (int64_t y = b + w; y >= 0; y--) {
    int64_t to = outer.step();
    if (y <= hole) from = t > 0 ? inner.step() : std::min(from, to);
    if (y == hole) from = 0;
    pen.rows(from, to, y);
    if (t == 0) from = to + 1;  // a thin outline goes on where the row above has ended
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
  const std::vector<Point> corners = wedge(alpha, phi, std::max(a, b) + w + 1);
  Rectangle rect = Rect(-a - w, -b - w, a + w + 1, b + w + 1);
  Rectangle visible = dst->Clipr, inside = Rect(0, 0, 1, 1);
  for (Point p : corners) Combinerect(&inside, {p, p + Point{1, 1}});
  if (!Rectclip(&visible, dst->R) || !Rectclip(&rect, visible - c) || !Rectclip(&rect, inside))
    return;

  spend(2 * Dx(rect) * Dy(rect));
  auto view = Allocmemimage(rect, GREY1), figure = Allocmemimage(rect, GREY1);
  if (!view || !figure) return;
  Memfillpoly(view->get(), corners, ~0, Memopaque, ZP, S);
  Memellipse(figure->get(), ZP, a, b, t, Memopaque, ZP, S);

  // Drawn run by run: through a mask, some operators would also change what is around.
  const Pen pen{dst, src, c, sp - c, op};
  const int64_t length = Bytesperline(rect, 1), left = rect.Min.X & ~int64_t(7);
  std::vector<uint8_t> both(length + 1);  // the last byte ends the last run
  for (int64_t y = rect.Min.Y; y < rect.Max.Y; y++) {
    const int64_t at = Byteaddr(view->get(), {rect.Min.X, y});
    std::ranges::transform(std::span((*view)->Data->bytes(at, length), length),
                           std::span((*figure)->Data->bytes(at, length), length), both.begin(),
                           std::bit_and<uint8_t>());
    for (base::HighBitReader row(both);;) {
      row.zeros();
      if (row.truncated()) break;
      const int64_t from = left + int64_t(row.position()) - 1;
      pen.box(from, y, from + int64_t(row.ones()), y);
    }
  }
}

}  // namespace memdraw
