// Type 1 tells the heights of up to 65 points. Most of them lie near the line between two
// that are already known, so only how far they are off is coded, and one that lies on it costs
// next to nothing: the curve is not even drawn through it. All this runs on integers, so every
// decoder draws the same curve.
//
// Type 0, which only the first encoders used, tells a filter by its line spectral pairs. Its
// scale follows the ear (Bark), so many neighbouring lines share a gain.

#include "zoruduzo/vorbis/floor.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <numeric>

namespace zoruduzo::vorbis {
namespace {

using base::Err;

constexpr int floorRange[] = {256, 128, 86, 64};  // heights, by multiplier

double bark(double x) {
  return 13.1 * std::atan(0.00074 * x) + 2.24 * std::atan(0.0000000185 * x * x) + 0.0001 * x;
}

std::vector<int> barkMap(const Floor0& f, int n) {
  const double most = bark(f.rate / 2.0);
  std::vector<int> map(n);
  for (int i = 0; i < n; i++)
    map[i] = std::min(int(bark(double(f.rate) * i / (2.0 * n)) * f.barkMapSize / most),
                      f.barkMapSize - 1);
  return map;
}

// The part of a line that lies in `gains`, without its last point.
void renderLine(int x0, int y0, int x1, int y1, std::span<float> gains) {
  const int dy = y1 - y0, adx = x1 - x0;
  const int base = dy / adx, ady = std::abs(dy) - std::abs(base) * adx, sign = dy < 0 ? -1 : 1;
  const int end = std::min(x1, int(gains.size()));
  int error = 0;
  for (int x = x0, y = y0; x < end; x++, y += base) {
    gains[x] = floor1InverseDB[std::min(y, 255)];
    error += ady;
    if (error >= adx) {
      error -= adx;
      y += sign;
    }
  }
}

}  // namespace

// ---- Type 1 ----

base::Result<Floor> readFloor1(BitReader& r, size_t books) {
  Floor1 f;
  f.partitionClass.resize(r.bits(5));
  int classes = 0;
  for (int& c : f.partitionClass) {
    c = int(r.bits(4));
    classes = std::max(classes, c + 1);
  }
  f.classes.resize(classes);
  bool good = true;
  auto number = [&] {
    const int book = int(r.bits(8));
    good &= book < int(books);
    return book;
  };
  for (Floor1::Class& c : f.classes) {
    c.dim = int(r.bits(3)) + 1;
    c.sub = int(r.bits(2));
    if (c.sub) c.master = number();
    for (int i = 0; i < 1 << c.sub; i++) {
      c.books[i] = int(r.bits(8)) - 1;
      good &= c.books[i] < int(books);
    }
  }
  if (!good) return Err("the Vorbis floor names a codebook that is not there: the file is damaged");

  f.multiplier = int(r.bits(2)) + 1;
  const unsigned rangebits = r.bits(4);
  f.xlist = {0, 1 << rangebits};
  for (int c : f.partitionClass)
    for (int i = 0; i < f.classes[c].dim; i++) f.xlist.push_back(int(r.bits(rangebits)));
  if (r.truncated()) return errTruncatedHeader;
  if (f.xlist.size() > kMostPoints)
    return Err("the Vorbis floor has more than 65 points: the file is damaged");

  auto x = [&](int i) { return f.xlist[i]; };
  f.sorted.resize(f.xlist.size());
  std::iota(f.sorted.begin(), f.sorted.end(), 0);
  std::ranges::sort(f.sorted, {}, x);
  if (std::ranges::adjacent_find(f.sorted, {}, x) != f.sorted.end())
    return Err("the Vorbis floor has two points at the same place: the file is damaged");
  f.low.resize(f.xlist.size());
  f.high.resize(f.xlist.size());
  for (int i = 2; i < int(f.xlist.size()); i++) {
    int low = 0, high = 1;
    for (int j = 2; j < i; j++) {
      if (x(j) < x(i) && x(j) > x(low)) low = j;
      if (x(j) > x(i) && x(j) < x(high)) high = j;
    }
    f.low[i] = low;
    f.high[i] = high;
  }
  return Floor(std::move(f));
}

int Floor1::predict(const FloorData& data, size_t i) const {
  const int a = low[i], b = high[i];
  const int dy = data.y[b] - data.y[a];
  const int offset = std::abs(dy) * (xlist[i] - xlist[a]) / (xlist[b] - xlist[a]);
  return data.y[a] + (dy < 0 ? -offset : offset);
}

bool Floor1::decode(BitReader& r, std::span<const Codebook> books, FloorData& data) const {
  if (!r.bit()) return false;
  const int range = floorRange[multiplier - 1];
  std::array<int, kMostPoints> v;
  v[0] = int(r.bits(std::bit_width(unsigned(range - 1))));
  v[1] = int(r.bits(std::bit_width(unsigned(range - 1))));
  size_t at = 2;
  for (int number : partitionClass) {
    const Class& c = classes[number];
    int choice = 0;
    if (c.sub && (choice = books[c.master].decode(r)) < 0) return false;
    for (int i = 0; i < c.dim; i++, choice >>= c.sub) {
      const int book = c.books[choice & ((1 << c.sub) - 1)];
      v[at] = book < 0 ? 0 : books[book].decode(r);
      if (v[at++] < 0) return false;
    }
  }
  if (r.truncated()) return false;

  data.y[0] = v[0];
  data.y[1] = v[1];
  data.step2.fill(false);
  data.step2[0] = data.step2[1] = true;
  for (size_t i = 2; i < xlist.size(); i++) {
    const int predicted = predict(data, i);
    int y = predicted;
    if (v[i]) {
      data.step2[i] = data.step2[low[i]] = data.step2[high[i]] = true;
      const int highroom = range - predicted, lowroom = predicted;
      if (v[i] < 2 * std::min(highroom, lowroom))
        y = v[i] & 1 ? predicted - (v[i] + 1) / 2 : predicted + v[i] / 2;
      else
        y = highroom > lowroom ? v[i] : range - v[i] - 1;
    }
    data.y[i] = std::clamp(y, 0, range - 1);
  }
  return true;
}

void Floor1::curve(const FloorData& data, std::span<float> gains) const {
  int x = 0, y = data.y[0] * multiplier;
  for (int i : std::span(sorted).subspan(1)) {
    if (!data.step2[i]) continue;
    const int nextx = xlist[i], nexty = data.y[i] * multiplier;
    renderLine(x, y, nextx, nexty, gains);
    x = nextx;
    y = nexty;
  }
  if (x < int(gains.size()))
    std::fill(gains.begin() + x, gains.end(), floor1InverseDB[std::min(y, 255)]);
}

// ---- Type 0 ----

base::Result<Floor> readFloor0(BitReader& r, std::span<const Codebook> books,
                               std::array<int, 2> lines) {
  Floor0 f;
  f.order = int(r.bits(8));
  f.rate = int(r.bits(16));
  f.barkMapSize = int(r.bits(16));
  f.amplitudeBits = r.bits(6);
  f.amplitudeOff = int(r.bits(8));
  f.books.resize(r.bits(4) + 1);
  for (int& book : f.books) {
    book = int(r.bits(8));
    if (book >= int(books.size()) || !books[book].lookupType)
      return Err(
          "the Vorbis floor names a codebook that is missing or has no values: the file is "
          "damaged");
  }
  if (r.truncated()) return errTruncatedHeader;
  if (!f.order || !f.rate || !f.barkMapSize)
    return Err(
        "the Vorbis floor of type 0 has an order, rate or Bark map size of zero: the file is "
        "damaged");
  for (int i = 0; i < 2; i++) f.maps[i] = barkMap(f, lines[i]);
  return Floor(std::move(f));
}

bool Floor0::decode(BitReader& r, std::span<const Codebook> all, FloorData& data) const {
  data.amplitude = uint32_t(r.bits64(amplitudeBits));
  if (!data.amplitude || r.truncated()) return false;
  const uint32_t number = r.bits(std::bit_width(books.size()));
  if (number >= books.size() || r.truncated()) return false;
  const Codebook& book = all[books[number]];

  data.coef.clear();
  for (double last = 0; int(data.coef.size()) < order; last = data.coef.back()) {
    const float* values = book.vector(r);
    if (!values) return false;
    for (int i = 0; i < book.dim && int(data.coef.size()) < order; i++)
      data.coef.push_back(values[i] + last);
  }
  return true;
}

void Floor0::curve(const FloorData& data, std::span<float> gains) const {
  std::array<double, 255> cosines;
  for (int i = 0; i < order; i++) cosines[i] = std::cos(data.coef[i]);
  const double most = std::ldexp(1.0, int(amplitudeBits)) - 1;
  const double factor = amplitudeOff * double(data.amplitude) / most;
  const std::vector<int>& map = maps[maps[0].size() == gains.size() ? 0 : 1];

  for (size_t i = 0; i < gains.size();) {
    const int place = map[i];
    const double c = std::cos(std::numbers::pi * place / barkMapSize);
    double p = order & 1 ? 1 - c * c : (1 - c) / 2, q = order & 1 ? 0.25 : (1 + c) / 2;
    for (int k = 0; k < order; k++) {
      const double d = cosines[k] - c;
      (k & 1 ? p : q) *= 4 * d * d;
    }
    const auto gain = float(std::exp(0.11512925 * (factor / std::sqrt(p + q) - amplitudeOff)));
    for (; i < gains.size() && map[i] == place; i++) gains[i] = gain;
  }
}

}  // namespace zoruduzo::vorbis
