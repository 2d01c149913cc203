// The encoder asks thousands of times a second what a granule would cost. Each pair of numbers has
// a length in each of the standard's tables. So a pair's lengths in all tables lie side by side in
// one vector, and one sum over a range of lines answers for all tables at once.
//
// Regions end between bands. So each band is summed up once, for all plans that it is part of, and
// a plan adds up bands.

#include "zoruduzo/mp3/huffplan.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/once.h"
#include "base/vectors.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::Ints;

// Tables without longer numbers, by the highest number they have.
constexpr int smallTables[] = {1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 15};
constexpr int kSmall = std::size(smallTables);
// The first of them that has a number.
constexpr int kFirst[] = {0, 0, 1, 3, 5, 5, 8, 8, 11, 11, 11, 11, 11, 11, 11, 11};

// The bits of pairs, with signs: in each small table, in those from 16 and from 24 on, and last how
// many numbers of 15 and more there are, which take further bits in those two groups.
constexpr int kGroups = kSmall, kLong = kSmall + 2;
using Numbers = std::array<uint16_t, 16>;

struct Tables {
  Lengths pairs[256];  // [16x + y]
  // By a bit for each of four lines, the first one lowest: the bits in table A above 16 bits of
  // those in table B.
  uint32_t fours[16];

  Tables() {
    for (int i = 0; i < 256; i++) {
      const int x = i / 16, y = i % 16, signs = (x > 0) + (y > 0);
      auto bits = [&](int table) {
        const EncTable& t = encTables[table];
        return x < t.dim && y < t.dim ? t.len[x * t.dim + y] + signs : 0;
      };
      Numbers lengths;
      for (int t = 0; t < kSmall; t++) lengths[t] = uint16_t(bits(smallTables[t]));
      for (int g = 0; g < 2; g++) lengths[kGroups + g] = uint16_t(bits(16 + 8 * g));
      lengths[kLong] = uint16_t((x == 15) + (y == 15));
      pairs[i] = std::bit_cast<Lengths>(lengths);
    }
    for (unsigned i = 0; i < 16; i++) {
      const unsigned index = (i & 1) << 3 | (i & 2) << 1 | (i & 4) >> 1 | i >> 3;
      fours[i] = encCount1[0].len[index] << 16 | encCount1[1].len[index];
      fours[i] += std::popcount(i) * 0x10001;
    }
  }
};

int largest(std::span<const int32_t> ix) {
  Ints four = {};
  size_t i = 0;
  for (; i + 4 <= ix.size(); i += 4) {
    Ints next;
    std::memcpy(&next, &ix[i], sizeof next);
    four = next > four ? next : four;
  }
  int most = std::max({four[0], four[1], four[2], four[3]});
  for (; i < ix.size(); i++) most = std::max(most, ix[i]);
  return most;
}

struct Choice {
  int table = 0, bits = 0;
};

Choice bestTable(const Lengths& pairs, int most) {
  if (most == 0) return {};
  const auto lengths = std::bit_cast<Numbers>(pairs);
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

unsigned four(std::span<const int32_t, 576> ix, int line) {
  unsigned index = 0;
  for (int i = line; i < line + 4; i++) index = index << 1 | (i < 576 && ix[i]);
  return index;
}

// The three regions with their tables, for some of the ways to choose them.
void regions(const Bands& bands, bool full, Coding& cd) {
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
    auto choose = [&](int from, int to) {
      Lengths pairs = {};
      int most = 0;
      for (int b = from; b < to; b++) {
        pairs += bands[b]->pairs;
        most = std::max(most, bands[b]->most);
      }
      return bestTable(pairs, most);
    };
    constexpr int kSecond = kRegion0 + 1, kThird = kSecond + kRegion1 + 1;
    consider(kRegion0, kRegion1, choose(0, kSecond), choose(kSecond, kThird),
             choose(kThird, kBands));
  } else {
    Lengths before[kBands + 1];  // of all bands in front
    before[0] = Lengths{};
    for (int b = 0; b < kBands; b++) before[b + 1] = before[b] + bands[b]->pairs;
    Choice last[kBands + 1];  // from a band up to the end
    for (int b = kBands - 1, largest = 0; b >= 0; b--) {
      largest = std::max(largest, bands[b]->most);
      last[b] = bestTable(before[kBands] - before[b], largest);
    }
    for (int r0 = 0, largest = 0; r0 < 16; r0++) {
      largest = std::max(largest, bands[r0]->most);
      const Choice first = bestTable(before[r0 + 1], largest);
      for (int r1 = 0, middle = 0; r1 < 8 && r0 + r1 + 2 <= kBands; r1++) {
        const int to = r0 + r1 + 2;
        middle = std::max(middle, bands[to - 1]->most);
        consider(r0, r1, first, bestTable(before[to] - before[r0 + 1], middle), last[to]);
      }
    }
  }
  cd.bits3 += best;
}

}  // namespace

BandNumbers::BandNumbers(std::span<const int32_t> ix, int from) : most(largest(ix)) {
  const Tables& t = base::once<Tables>();
  int i = int(ix.size());
  Lengths low;
  for (; i > 0 && !(ix[i - 1] | ix[i - 2]); i -= 2) low += t.pairs[0];
  if (i > 0) end = from + i - !ix[i - 1];
  for (; i > 0 && (ix[i - 1] | ix[i - 2]) <= 1; i -= 2) {
    const int first = ix[i - 2], second = ix[i - 1], line = from + i - 2;
    low += t.pairs[16 * first + second];
    ones[line / 8] |= uint8_t((first | second << 1) << line % 8);
  }
  if (i > 0) high = from + i - (ix[i - 1] <= 1);

  Lengths above;
  if (most < 16) {
    for (; i; i -= 2) above += t.pairs[16 * ix[i - 2] + ix[i - 1]];
  } else {
    for (; i; i -= 2) above += t.pairs[16 * std::min(ix[i - 2], 15) + std::min(ix[i - 1], 15)];
  }
  front = above;
  pairs = above + low;
}

Coding plan(Bands bands, const Bounds& bounds, bool full) {
  const Tables& t = base::once<Tables>();
  int high = 0, end = 0;
  for (const BandNumbers* band : bands) {
    high = std::max(high, band->high);
    end = std::max(end, band->end);
  }

  // Going down from the end, pairs make fours until one has a number above 1.
  Coding cd;
  int big = high + (end - high) % 2;
  cd.count1 = (end - big - big % 2 + 3) / 4;
  big += big % 2;
  while (big + 4 * cd.count1 > 576) {
    cd.count1 = std::max(0, (end - big + 1) / 4);
    big += 2;
  }
  cd.bigValues = big / 2;

  std::array<uint8_t, 80> ones = {};
  for (int b = kBands; b > 0 && bounds[b] > high; b--)
    for (size_t i = 0; i < ones.size(); i++) ones[i] |= bands[b - 1]->ones[i];
  auto bits = [&](unsigned line) { return (ones[line / 8] | ones[line / 8 + 1] << 8) >> line % 8; };
  uint32_t fours = 0;
  for (int line = big; line < big + 4 * cd.count1; line += 4) fours += t.fours[bits(line) & 15];
  const int tableA = int(fours >> 16), tableB = int(fours & 0xFFFF);
  cd.count1Tab = tableB < tableA;
  cd.bits3 = std::min(tableA, tableB);
  if (!big) return cd;

  // The other pairs end in some band, and those behind it have none.
  static constexpr BandNumbers none;
  BandNumbers part;
  for (int b = kBands - 1; bounds[b + 1] > big; b--) {
    if (bounds[b] < big) {
      part.pairs = bands[b]->front;
      part.most = bands[b]->high ? bands[b]->most : 0;
      for (int line = std::max(bounds[b], (high + 1) / 2 * 2); line < big; line += 2) {
        const int pair = bits(line) & 3;
        part.pairs += t.pairs[16 * (pair & 1) + pair / 2];
        part.most = std::max(part.most, int(pair > 0));
      }
    }
    bands[b] = bounds[b] < big ? &part : &none;
  }
  regions(bands, full, cd);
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
