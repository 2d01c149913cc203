// A walk from bit to bit costs a step for each. So the first bits are an index into a table,
// which tells most codes at once. The others lead to smaller tables, each about as large as
// the number of its codes: a damaged file must not turn a few long codes into gigabytes.
//
// Where the bits are no code, the slot holds how many of them a walk would have taken before
// it had to stop: one more than they share with a code beside them.

#include "zoruduzo/internal/codes/codes.h"

#include <algorithm>
#include <array>
#include <bit>

namespace zoruduzo::codes {
namespace {

constexpr unsigned kFirstWidth = 10;

}  // namespace

template <bool HighFirst>
struct Codes<HighFirst>::Code {
  uint32_t word;  // its bits from the top
  unsigned length;
  uint32_t symbol;
};

template <bool HighFirst>
Codes<HighFirst>::Codes(std::span<const uint8_t> lengths, std::span<const uint32_t> codes) {
  std::vector<Code> all;
  unsigned longest = 0;
  for (size_t s = 0; s < lengths.size(); s++) {
    if (!lengths[s]) continue;
    all.push_back({codes[s] << (32 - lengths[s]), lengths[s], uint32_t(s)});
    longest = std::max<unsigned>(longest, lengths[s]);
  }
  if (all.empty()) return;
  std::ranges::sort(all, {}, &Code::word);
  width_ = std::min(longest, kFirstWidth);
  table_.assign(size_t(1) << width_, 0);
  fill(0, width_, all, 0);
}

template <bool HighFirst>
Codes<HighFirst> Codes<HighFirst>::single(uint32_t symbol) {
  Codes codes;
  codes.width_ = 1;
  codes.table_.assign(2, (symbol + 1) << kShift | 1);
  return codes;
}

// Fills the table at `at`, whose codes are sorted and share their first `depth` bits.
template <bool HighFirst>
void Codes<HighFirst>::fill(size_t at, unsigned width, std::span<const Code> codes,
                            unsigned depth) {
  const unsigned end = depth + width, slots = 1u << width;
  auto index = [&](uint32_t word) { return word >> (32 - end) & (slots - 1); };
  auto set = [&](uint32_t i, uint32_t slot) {
    table_[at + (HighFirst ? i : base::mirrored(i, width))] = slot;
  };

  uint32_t i = 0;
  for (auto code = codes.begin(); i < slots;) {
    if (code != codes.end() && index(code->word) == i) {
      if (code->length <= end) {
        const uint32_t slot = (code->symbol + 1) << kShift | (code->length - depth);
        for (uint32_t n = 1u << (end - code->length); n > 0; n--) set(i++, slot);
        code++;
        continue;
      }
      auto next = code;
      unsigned longest = 0;
      for (; next != codes.end() && index(next->word) == i; next++) {
        longest = std::max(longest, next->length);
      }
      const std::span<const Code> inner(code, next);
      const unsigned innerwidth =
          std::min<unsigned>(longest - end, std::bit_width(inner.size()) + 1);
      const size_t place = table_.size();
      table_.resize(place + (size_t(1) << innerwidth));
      set(i++, uint32_t(place) << kShift | kTable | innerwidth);
      fill(place, innerwidth, inner, end);
      code = next;
      continue;
    }
    const uint32_t word =
        (depth ? codes[0].word >> (32 - depth) << (32 - depth) : 0) | i << (32 - end);
    int shared = 0;
    if (code != codes.begin()) shared = std::countl_zero(word ^ code[-1].word);
    if (code != codes.end()) shared = std::max(shared, std::countl_zero(word ^ code->word));
    set(i++, unsigned(shared) + 1 - depth);
  }
}

// At most one place is free at each length: the sibling of a branch that was taken there.
std::optional<std::vector<uint32_t>> assign(std::span<const uint8_t> lengths) {
  std::vector<uint32_t> codes(lengths.size());
  std::array<std::optional<uint32_t>, 33> free;
  free[0] = 0;
  for (size_t s = 0; s < lengths.size(); s++) {
    const unsigned length = lengths[s];
    if (!length) continue;
    unsigned from = length;
    while (from > 0 && !free[from]) from--;
    if (!free[from]) return std::nullopt;
    const uint32_t word = *free[from];
    free[from].reset();
    for (unsigned l = from + 1; l <= length; l++) free[l] = word | 1u << (32 - l);
    codes[s] = word >> (32 - length);
  }
  return codes;
}

template class Codes<true>;
template class Codes<false>;

}  // namespace zoruduzo::codes
