// All tables follow a rule, but Impulse Tracker has some entries of its slides a little off.

#include "zerovura/it/tables.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace zerovura::it {
namespace {

// Entry i is 65536 times 2 to the power (i - zero) / steps, and the 0.5 rounds it to the nearest.
// With 12 steps and a zero of 60, entry 60 is 65536 and entry 72 is 131072; negative steps make a
// table that falls.
template <size_t N>
void powers(std::array<uint32_t, N>& table, double steps, double zero = 0) {
  for (size_t i = 0; i < N; i++)
    table[i] = uint32_t(65536 * std::exp2((double(i) - zero) / steps) + 0.5);
}

template <size_t N>
void correct(std::array<uint32_t, N>& table,
             std::initializer_list<std::pair<size_t, uint32_t>> entries) {
  for (auto [i, value] : entries) table[i] = value;
}

}  // namespace

Tables::Tables() {
  powers(pitchTable, 12, 60);
  powers(linearSlideUpTable, 192);
  correct(linearSlideUpTable,
          {{21, 70693}, {35, 73563}, {108, 96784}, {152, 113453}, {201, 135399}, {243, 156569}});
  powers(linearSlideDownTable, -192);
  // By the rule entry 0 would be 65536; the table holds 65535.
  correct(linearSlideDownTable,
          {{0, 65535}, {85, 48128}, {132, 40639}, {133, 40566}, {135, 40253}, {214, 30226}});
  powers(fineLinearSlideUpTable, 768);
  powers(fineLinearSlideDownTable, -768);
  correct(fineLinearSlideDownTable, {{0, 65535}, {7, 65359}, {11, 64888}, {15, 64645}});
  for (int i = 0; i < 256; i++) {
    fineSineData[i] = int8_t(std::floor(64 * std::sin(2 * std::numbers::pi * i / 256) + 0.5));
    // Falls from 64 at i = 0 to -64 at i = 255, as (i + 1) / 2 drops the remainder.
    fineSineData[256 + i] = int8_t(64 - (i + 1) / 2);
    fineSineData[512 + i] = i < 128 ? 64 : 0;
  }
}

const Tables& tables() {
  static const Tables tables;
  return tables;
}

}  // namespace zerovura::it
