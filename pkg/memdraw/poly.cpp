// Polygons, filled line by line, and open lines through points.
//
// For each row of pixels the filler knows where the polygon's edges cross the line
// through the pixels' centres, sorted, and fills between crossings while the winding
// number asks for it. So a pixel is filled exactly when its centre is inside. A
// crossing moves by the same fraction each row: it is kept as a whole number and a
// remainder, so it stays exact and costs an addition.
//
// Parts thinner than a pixel may miss all centres. With detail such a part still
// gets one pixel a row; a second pass, over columns, does the same for parts that
// are thin the other way. One scan serves both: "along" is the direction in which
// it moves from line to line, "across" the direction of its lines.

#include <fmt/format.h>

#include <algorithm>

#include "pkg/memdraw/fill.h"

namespace memdraw {
namespace {

using Wide = __int128;  // products of guest coordinates need more than 64 bits

// A side of the polygon, led in the direction of the scan. Positions have `shift`
// fractional bits.
struct Edge {
  int64_t from, to;       // its ends, along
  int64_t start;          // where it begins, across
  int64_t across, along;  // its extent
  int64_t step, steprem;  // what a crossing moves from line to line: step + steprem / along
  int64_t at, rem;        // the crossing of this line: at + rem / along, rem >= 0
  int winding;            // 1, or -1 for a side that ran against the scan

  void cross(int64_t line) {
    Wide product = Wide(line - from) * across;
    at = int64_t(product / along);
    rem = int64_t(product % along);
    if (rem < 0) {
      at--;
      rem += along;
    }
    at += start;
  }
  void next() {
    at += step;
    rem += steprem;
    if (rem >= along) {
      at++;
      rem -= along;
    }
  }
};

struct Scan {
  std::span<const Point> vert;
  int shift;
  int wind;  // the bits of the winding number that fill

  int64_t half() const { return int64_t(1) << (shift - 1); }
  // The pixel from whose centre on things lie at or right of a position.
  int64_t pixel(int64_t position) const { return (position + half()) >> shift; }

  // The pixel in the middle of two crossings less than a pixel apart.
  int64_t thinpixel(const Edge& a, const Edge& b) const {
    bool carry = Wide(a.rem) * b.along + Wide(b.rem) * a.along > Wide(a.along) * b.along;
    return (a.at + carry + b.at) >> (shift + 1);
  }

  std::vector<Edge> edges(int64_t Point::*across, int64_t Point::*along) const;
  template <class Span>
  bool run(std::vector<Edge> edges, int64_t first, int64_t last, Span span) const;
  template <class Span>
  bool spans(const std::vector<Edge*>& active, int64_t line, Span span) const;
};

// The sides that lines can cross, in the order in which the scan meets them.
std::vector<Edge> Scan::edges(int64_t Point::*across, int64_t Point::*along) const {
  std::vector<Edge> edges;
  edges.reserve(vert.size());
  Point p0 = vert.back();
  for (Point p1 : vert) {
    if (p0.*along != p1.*along) {
      bool up = p0.*along > p1.*along;
      const Point &a = up ? p1 : p0, &b = up ? p0 : p1;
      Edge e{.from = a.*along, .to = b.*along, .start = a.*across, .winding = up ? -1 : 1};
      e.across = b.*across - a.*across;
      e.along = e.to - e.from;
      e.step = base::floordiv(e.across << shift, e.along);
      e.steprem = base::floormod(e.across << shift, e.along);
      edges.push_back(e);
    }
    p0 = p1;
  }
  std::stable_sort(edges.begin(), edges.end(),
                   [](const Edge& a, const Edge& b) { return a.from < b.from; });
  return edges;
}

// From one line to the next little changes, so a few edges are best sorted by
// insertion. Equal ones keep their order.
void sortbycrossing(std::vector<Edge*>& active) {
  auto less = [](const Edge* a, const Edge* b) { return a->at < b->at; };
  if (active.size() >= 20) {
    if (!std::is_sorted(active.begin(), active.end(), less))
      std::stable_sort(active.begin(), active.end(), less);
    return;
  }
  for (size_t i = 1; i < active.size(); i++)
    for (size_t k = i; k > 0 && less(active[k], active[k - 1]); k--)
      std::swap(active[k], active[k - 1]);
}

// Calls span for the filled parts of the lines from first up to last. False when the
// winding mask never let one end.
template <class Span>
bool Scan::run(std::vector<Edge> edges, int64_t first, int64_t last, Span span) const {
  if (edges.empty()) return true;
  std::vector<Edge*> active;
  auto fresh = edges.begin();
  for (int64_t line = std::max(first, pixel(fresh->from)); line < last;) {
    int64_t centre = (line << shift) + half();
    std::erase_if(active, [&](const Edge* e) { return e->to < centre; });
    for (Edge* e : active) e->next();
    for (; fresh != edges.end() && fresh->from < centre; ++fresh) {
      if (fresh->to < centre) continue;
      fresh->cross(centre);
      active.push_back(&*fresh);
    }
    if (active.empty()) {
      if (fresh == edges.end()) return true;
      line = pixel(fresh->from);
      continue;
    }
    spend(20 * std::ssize(active));
    sortbycrossing(active);
    if (!spans(active, line, span)) return false;
    line++;
  }
  return true;
}

template <class Span>
bool Scan::spans(const std::vector<Edge*>& active, int64_t line, Span span) const {
  for (size_t k = 0; k < active.size(); k++) {
    const Edge& left = *active[k];
    int number = left.winding;
    do {
      if (++k == active.size()) return false;
      number += active[k]->winding;
    } while (number & wind);
    span(left, *active[k], line);
  }
  return true;
}

}  // namespace

void Memfillpolysc_(Memimage* dst, std::span<const Point> vert, int w, Memimage* src, Point sp,
                    bool detail, int fixshift, Drawop op) {
  if (vert.empty()) return;
  const Point offset = {(sp.X - vert[0].X) >> fixshift, (sp.Y - vert[0].Y) >> fixshift};
  Rectangle clip = dst->Clipr;
  if (!Rectclip(&clip, dst->R)) return;

  // Centres lie at halves, so there is at least one fractional bit.
  std::vector<Point> doubled;
  if (fixshift == 0) {
    doubled.assign(vert.begin(), vert.end());
    for (Point& p : doubled) p = p * 2;
    vert = doubled;
    fixshift = 1;
  }

  const Scan scan{vert, fixshift, w};
  Rectangle run;  // rows alike, to be drawn at once
  auto rows = [&](const Edge& a, const Edge& b, int64_t y) {
    int64_t x0 = scan.pixel(a.at), x1 = scan.pixel(b.at);
    if (x0 == x1) {
      if (!detail) return;
      x0 = scan.thinpixel(a, b);
      x1 = x0 + 1;
    }
    x0 = std::max(x0, clip.Min.X);
    x1 = std::min(x1, clip.Max.X);
    if (x0 >= x1) return;
    if (run.Min.X != x0 || run.Max.X != x1 || run.Max.Y != y) {
      fillrect(dst, run, src, offset, op);
      run = Rect(x0, y, x1, y);
    }
    run.Max.Y++;
  };
  const bool closed = scan.run(scan.edges(&Point::X, &Point::Y), clip.Min.Y, clip.Max.Y, rows);
  fillrect(dst, run, src, offset, op);
  if (!closed) fmt::print("xscan: fill to infinity\n");
  if (!detail) return;

  auto columns = [&](const Edge& a, const Edge& b, int64_t x) {
    if (scan.pixel(a.at) != scan.pixel(b.at)) return;
    int64_t y = scan.thinpixel(a, b);
    fillrect(dst, Rect(x, y, x + 1, y + 1), src, offset, op);
  };
  if (!scan.run(scan.edges(&Point::Y, &Point::X), clip.Min.X, clip.Max.X, columns))
    fmt::print("yscan: fill to infinity\n");
}

void Memfillpoly(Memimage* dst, std::span<const Point> vert, int w, Memimage* src, Point sp,
                 Drawop op) {
  Memfillpolysc_(dst, vert, w, src, sp, false, 0, op);
}

void Mempoly(Memimage* dst, std::span<const Point> vert, int end0, int end1, int64_t radius,
             Memimage* src, Point sp, Drawop op) {
  for (size_t i = 1; i < vert.size(); i++)
    Memline(dst, vert[i - 1], vert[i], i == 1 ? end0 : Enddisc,
            i == vert.size() - 1 ? end1 : Enddisc, radius, src, sp + vert[i - 1] - vert[0], op);
}

}  // namespace memdraw
