// A screen larger than its window is seen through a view that slides over it. All of it
// is arithmetic on a small record, so nothing here knows who moves the view.
//
// A flung view slows down exponentially. Each step adds the exact integral of the speed
// over its time, so the path is the same however often the steps come.

#include "pkg/screen/viewport.h"

#include <algorithm>
#include <cmath>

namespace screen {

using draw::Dx;
using draw::Dy;
using namespace std::chrono_literals;

Vec viewport::view() const { return f > 0 ? Vec{Dx(win) / f, Dy(win) / f} : Vec{}; }

double clampaxis(double o, double view, double size) {
  if (view >= size) return -std::floor((view - size) * 0.5);
  return std::clamp(o, 0.0, size - view);
}

bool viewport::pannable() const {
  const Vec v = view();
  return size.X > 0 && (double(size.X) > v.x + 0.5 || double(size.Y) > v.y + 0.5);
}

void viewport::clamp() {
  const Vec v = view();
  ox = clampaxis(ox, v.x, double(size.X));
  oy = clampaxis(oy, v.y, double(size.Y));
}

Vec viewport::toplan9(double x, double y) const {
  auto axis = [&](double at, int64_t min, double offset, int64_t length) {
    return std::min(std::max((at - double(min)) / f + offset, 0.0), double(length - 1));
  };
  return {axis(x, win.Min.X, ox, size.X), axis(y, win.Min.Y, oy, size.Y)};
}

Vec viewport::towindow(double x, double y) const {
  return {(x - ox) * f + double(win.Min.X), (y - oy) * f + double(win.Min.Y)};
}

void viewport::show(double px, double py, double margin) {
  const Vec v = view();
  const double m = std::min(margin, 0.25 * std::min(v.x, v.y));
  auto axis = [&](double& o, double p, double length) {
    if (p < o + m)
      o = p - m;
    else if (p > o + length - m)
      o = p - length + m;
  };
  axis(ox, px, v.x);
  axis(oy, py, v.y);
  clamp();
}

void viewport::centre(double px, double py) {
  const Vec v = view();
  ox = px - v.x * 0.5;
  oy = py - v.y * 0.5;
  clamp();
}

Vec velocity(std::span<const sample> samples) {
  if (samples.size() < 2) return {};
  const sample& last = samples.back();
  const sample* first = &last;
  while (first != samples.data() && last.t - first[-1].t <= 100ms) --first;

  const double dt = std::chrono::duration<double>(last.t - first->t).count();
  if (dt <= 0) return {};
  return {(last.x - first->x) / dt, (last.y - first->y) / dt};
}

Momentum momentumstep(double vx, double vy, std::chrono::duration<double> dt) {
  constexpr double tau = 0.325;  // seconds
  const double k = std::exp(-dt.count() / tau), way = tau * (1 - k);
  return {{vx * way, vy * way}, {vx * k, vy * k}};
}

}  // namespace screen
