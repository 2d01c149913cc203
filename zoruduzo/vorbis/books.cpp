// Codes come from a guess of how often each entry is used. The two rarest nodes become one, and
// so on, until a single tree is left. Between equal weights the older node counts as the rarer
// one: so the tree, and with it every file, is the same each time.

#include "zoruduzo/vorbis/books.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <queue>

#include "zoruduzo/internal/codes/codes.h"

namespace zoruduzo::vorbis {
namespace {

constexpr double kLeast = 0.00002;  // part of all weights that even an unused entry has

void makeCodes(EncBook& book, std::span<const double> weights) {
  book.lengths = huffmanLengths(weights);
  book.codes = *codes::assign(book.lengths);
  for (size_t i = 0; i < book.codes.size(); i++)
    book.codes[i] = base::mirrored(book.codes[i], book.lengths[i]);
}

EncBook plainBook(int dim, std::span<const double> weights) {
  EncBook book{.dim = dim};
  makeCodes(book, weights);
  return book;
}

// `scale` tells how fast greater values become rare.
EncBook latticeBook(int dim, int side, double scale, double delta) {
  std::vector<double> weights;
  for (int j = 0, n = int(std::pow(side, dim)); j < n; j++) {
    int squares = 0;
    for (int i = 0, digits = j; i < dim; i++, digits /= side) {
      const int v = digits % side - (side - 1) / 2;
      squares += v * v;
    }
    weights.push_back(std::exp(-scale * squares));
  }
  EncBook book{.dim = dim, .side = side, .delta = delta};
  makeCodes(book, weights);
  return book;
}

}  // namespace

std::vector<uint8_t> huffmanLengths(std::span<const double> weights) {
  const size_t n = weights.size();
  const double least = kLeast * std::accumulate(weights.begin(), weights.end(), 0.0);
  using Node = std::pair<double, size_t>;  // weight and number
  std::priority_queue<Node, std::vector<Node>, std::greater<>> nodes;
  for (size_t i = 0; i < n; i++) nodes.emplace(std::max(weights[i], least), i);

  std::vector<std::pair<size_t, size_t>> children;  // of the nodes behind the symbols
  while (nodes.size() > 1) {
    const auto [leftweight, left] = nodes.top();
    nodes.pop();
    const auto [rightweight, right] = nodes.top();
    nodes.pop();
    nodes.emplace(leftweight + rightweight, n + children.size());
    children.emplace_back(left, right);
  }

  std::vector<uint8_t> depth(n + children.size());
  for (size_t i = children.size(); i-- > 0;)
    depth[children[i].first] = depth[children[i].second] = uint8_t(depth[n + i] + 1);
  depth.resize(n);
  if (n == 1) depth[0] = 1;
  return depth;
}

void putFloat32(BitWriter& w, double v) {
  if (v == 0) return w.put(0, 32);
  int e = std::ilogb(v);
  double m = std::round(std::ldexp(std::abs(v), 20 - e));
  if (m >= 1 << 21) {
    m /= 2;
    e++;
  }
  w.put(uint64_t(m) | uint64_t(e - 20 + 788) << 21 | uint64_t(v < 0) << 31, 32);
}

void EncBook::write(BitWriter& w) const {
  w.put(0x564342, 24);
  w.put(dim, 16);
  w.put(lengths.size(), 24);
  w.put(0, 2);  // lengths one by one, and all of them
  for (uint8_t length : lengths) w.put(length - 1, 5);
  w.put(side > 0, 4);
  if (side == 0) return;
  const unsigned width = std::bit_width(unsigned(side - 1));
  putFloat32(w, -(side - 1) / 2 * delta);
  putFloat32(w, delta);
  w.put(width - 1, 4);
  w.put(0, 1);  // each value for itself
  for (int i = 0; i < side; i++) w.put(i, width);
}

std::vector<EncBook> buildBooks() {
  std::vector<double> heights, classes;
  for (int i = 0; i < 128; i++) heights.push_back(std::pow(0.72, i));
  constexpr double p[] = {0.45, 0.2, 0.12, 0.1, 0.08, 0.05};
  for (double first : p)
    for (double second : p) classes.push_back(first * second);
  return {plainBook(1, heights),        plainBook(2, classes),       latticeBook(4, 3, 1.1, 1),
          latticeBook(2, 5, 0.55, 1),   latticeBook(2, 13, 0.15, 1), latticeBook(1, 81, 0.04, 1),
          latticeBook(1, 81, 0.0008, 8)};
}

}  // namespace zoruduzo::vorbis
