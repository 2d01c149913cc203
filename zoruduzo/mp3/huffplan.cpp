// The encoder asks thousands of times a second what a granule would cost. Each pair of numbers has
// a length in each of the standard's tables. So a pair's lengths in all tables lie side by side in
// one vector, and one sum over a range of lines answers for all tables at once.
//
// The sums are taken up to the borders between bands. Those of any region are then a difference.

#include "zoruduzo/mp3/huffplan.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "zoruduzo/mp3/tables.h"
#include "zoruduzo/mp3/vectors.h"

namespace zoruduzo::mp3 {
namespace {

// Tables without longer numbers, by the highest number they have.
constexpr int smallTables[] = {1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15};
constexpr int kSmall = std::size(smallTables);
// The first of them that has a number.
constexpr int kFirst[] = {0, 0, 1, 3, 5, 5, 8, 8, 11, 11, 11, 11, 11, 11, 11, 11};

// The bits of pairs, with signs: in each small table, in those from 16 and from 24 on, and last how
// many numbers of 15 and more there are, which take further bits in those two groups.
typedef uint16_t Lengths __attribute__((vector_size(32)));
constexpr int kGroups = kSmall, kLong = kSmall + 2;

struct Tables {
  Lengths pairs[256];  // [16x + y]
  uint32_t fours[16];  // the bits in table A above 16 bits of those in table B

  Tables() {
    for (int i = 0; i < 256; i++) {
      const int x = i / 16, y = i % 16, signs = (x > 0) + (y > 0);
      auto bits = [&](int table) {
        const EncTable& t = encTables[table];
        return x < t.dim && y < t.dim ? t.len[x * t.dim + y] + signs : 0;
      };
      pairs[i] = Lengths{};
      for (int t = 0; t < kSmall; t++) pairs[i][t] = uint16_t(bits(smallTables[t]));
      for (int g = 0; g < 2; g++) pairs[i][kGroups + g] = uint16_t(bits(16 + 8 * g));
      pairs[i][kLong] = uint16_t((x == 15) + (y == 15));
    }
    for (unsigned i = 0; i < 16; i++)
      fours[i] = (encCount1[0].len[i] << 16 | encCount1[1].len[i]) + std::popcount(i) * 0x10001;
  }
};
const Tables& tables() {
  static const Tables tables;
  return tables;
}

// A range of lines.
struct Range {
  Lengths lengths = {};
  int most = 0;  // its largest number
};

int largest(const int32_t* ix, int from, int to) {
  Ints four = {};
  int i = from;
  for (; i + 4 <= to; i += 4) {
    Ints next;
    std::memcpy(&next, ix + i, sizeof next);
    four = next > four ? next : four;
  }
  int most = std::max({four[0], four[1], four[2], four[3]});
  for (; i < to; i++) most = std::max(most, ix[i]);
  return most;
}

Range measure(const int32_t* ix, int from, int to, const Tables& t) {
  Range range{.most = largest(ix, from, to)};
  if (range.most < 16) {
    Lengths odd = {};
    int i = from;
    for (; i + 4 <= to; i += 4) {
      range.lengths += t.pairs[16 * ix[i] + ix[i + 1]];
      odd += t.pairs[16 * ix[i + 2] + ix[i + 3]];
    }
    if (i < to) odd += t.pairs[16 * ix[i] + ix[i + 1]];
    range.lengths += odd;
  } else {
    for (int i = from; i < to; i += 2)
      range.lengths += t.pairs[16 * std::min(ix[i], 15) + std::min(ix[i + 1], 15)];
  }
  return range;
}

struct Choice {
  int table = 0, bits = 0;
};

Choice bestTable(const Lengths& lengths, int most) {
  if (most == 0) return {};
  Choice best{0, INT32_MAX};
  auto consider = [&](int table, int bits) {
    if (bits < best.bits) best = {table, bits};
  };
  if (most < 16) {
    for (int t = kFirst[most]; t < kSmall; t++) consider(smallTables[t], lengths[t]);
    return best;
  }
  const int need = std::bit_width(unsigned(most - 15));
  for (int g = 0; g < 2; g++) {
    int table = 16 + 8 * g;
    while (encTables[table].link < need) table++;
    consider(table, lengths[kGroups + g] + lengths[kLong] * encTables[table].link);
  }
  return best;
}

// The numbers up to the last pair that has one above 1, and the fours behind them.
void split(std::span<const int32_t, 576> ix, Coding& cd) {
  int end = 576;
  while (end > 0 && ix[end - 1] == 0) end--;
  int k = end;
  while (k >= 2 && ix[k - 1] <= 1 && ix[k - 2] <= 1) k -= 2;
  cd.count1 = (end - k - k % 2 + 3) / 4;
  k += k % 2;
  while (k + 4 * cd.count1 > 576) {
    cd.count1 = std::max(0, (end - k + 1) / 4);
    k += 2;
  }
  cd.bigValues = k / 2;
}

unsigned four(std::span<const int32_t, 576> ix, int line) {
  unsigned index = 0;
  for (int i = line; i < line + 4; i++) index = index << 1 | (i < 576 && ix[i]);
  return index;
}

// The three regions with their tables, for some of the ways to choose them.
void regions(std::span<const int32_t, 576> ix, const Bounds& bounds, bool full, Coding& cd,
             const Tables& t) {
  const int big = cd.big();
  auto edge = [&](int band) { return std::min(bounds[std::min(band, kBands)], big); };
  int best = INT32_MAX;
  auto consider = [&](int r0, int r1, Choice a, Choice b, Choice c) {
    const int bits = a.bits + b.bits + c.bits;
    if (bits >= best) return;
    best = bits;
    cd.region0 = r0;
    cd.region1 = r1;
    cd.table = {a.table, b.table, c.table};
  };

  if (!full) {
    constexpr int kRegion0 = 7, kRegion1 = 3;
    const int edges[] = {0, edge(kRegion0 + 1), edge(kRegion0 + kRegion1 + 2), big};
    Choice choices[3];
    for (int i = 0; i < 3; i++) {
      const Range range = measure(ix.data(), edges[i], edges[i + 1], t);
      choices[i] = bestTable(range.lengths, range.most);
    }
    consider(kRegion0, kRegion1, choices[0], choices[1], choices[2]);
  } else {
    Lengths before[kBands + 1] = {};  // of all bands in front
    int most[kBands] = {};
    for (int b = 0; b < kBands; b++) {
      const Range range = measure(ix.data(), edge(b), edge(b + 1), t);
      before[b + 1] = before[b] + range.lengths;
      most[b] = range.most;
    }
    Choice last[kBands + 1];  // from a band up to the end
    for (int b = kBands - 1, largest = 0; b >= 0; b--) {
      largest = std::max(largest, most[b]);
      last[b] = bestTable(before[kBands] - before[b], largest);
    }
    for (int r0 = 0, largest = 0; r0 < 16; r0++) {
      largest = std::max(largest, most[r0]);
      const Choice first = bestTable(before[r0 + 1], largest);
      for (int r1 = 0, middle = 0; r1 < 8 && r0 + r1 + 2 <= kBands; r1++) {
        const int to = r0 + r1 + 2;
        middle = std::max(middle, most[to - 1]);
        consider(r0, r1, first, bestTable(before[to] - before[r0 + 1], middle), last[to]);
      }
    }
  }
  cd.bits3 += best;
}

}  // namespace

Coding plan(std::span<const int32_t, 576> ix, const Bounds& bounds, bool full) {
  const Tables& t = tables();
  Coding cd;
  split(ix, cd);
  uint32_t fours = 0;
  for (int q = 0; q < cd.count1; q++) fours += t.fours[four(ix, cd.big() + 4 * q)];
  const int a = int(fours >> 16), b = int(fours & 0xFFFF);
  cd.count1Tab = b < a;
  cd.bits3 = std::min(a, b);
  if (cd.bigValues) regions(ix, bounds, full, cd, t);
  return cd;
}

void writeValues(base::HighBitWriter& bw, std::span<const int32_t, 576> ix,
                 std::span<const bool, 576> neg, const Coding& cd, const Bounds& bounds) {
  const int ends[] = {bounds[std::min(cd.region0 + 1, kBands)],
                      bounds[std::min(cd.region0 + cd.region1 + 2, kBands)], 576};
  for (int region = 0, i = 0; region < 3; region++) {
    const EncTable& t = encTables[cd.table[region]];
    for (; i < std::min(ends[region], cd.big()); i += 2) {
      if (!t.dim) continue;
      const int most = t.dim - 1, pair = std::min(ix[i], most) * t.dim + std::min(ix[i + 1], most);
      bw.put(t.code[pair], t.len[pair]);
      for (int k = i; k < i + 2; k++) {
        if (t.link && ix[k] > 14) bw.put(uint64_t(ix[k] - 15), t.link);
        if (ix[k]) bw.put(neg[k], 1);
      }
    }
  }
  const Count1Table& t = encCount1[cd.count1Tab];
  for (int q = 0; q < cd.count1; q++) {
    const int line = cd.big() + 4 * q;
    const unsigned index = four(ix, line);
    bw.put(t.code[index], t.len[index]);
    for (int i = line; i < std::min(line + 4, 576); i++)
      if (ix[i]) bw.put(neg[i], 1);
  }
}

}  // namespace zoruduzo::mp3
