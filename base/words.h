// Words: what stands between white space, the ASCII kinds and those of other scripts.
// And the numbers that they are.
#pragma once

#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace base {

// Views of the text.
std::vector<std::string_view> words(std::string_view text);
std::string_view trim(std::string_view text);  // without white space at its ends

// The number that the whole text is: digits, behind a minus where the type has one. A
// floating one may have a point and an exponent. Nothing when the type cannot hold it.
template <class T>
std::optional<T> number(std::string_view text, int base = 10) {
  const char* const end = text.data() + text.size();
  T n{};
  std::from_chars_result read;
  if constexpr (std::integral<T>)
    read = std::from_chars(text.data(), end, n, base);
  else
    read = std::from_chars(text.data(), end, n);
  if (read.ec != std::errc() || read.ptr != end) return {};
  return n;
}

// A number at the start of a text, as C reads it: behind blanks and a sign, stopping at
// the largest value. Base 0 takes that of the prefix, 0x or 0. `rest` is the text behind
// it; without digits it is the whole text and ok is false.
struct Number {
  uint64_t value;
  std::string_view rest;
  bool ok;
};
Number strtoul(std::string_view text, int base = 0);

}  // namespace base
