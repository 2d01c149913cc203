#include "base/words.h"

#include <algorithm>

#include "base/text.h"

namespace base {
namespace {

bool isspace(Rune r) {
  return (r >= 0x9 && r <= 0xD) || r == ' ' || r == 0x85 || r == 0xA0 || r == 0x1680 ||
         (r >= 0x2000 && r <= 0x200A) || r == 0x2028 || r == 0x2029 || r == 0x202F || r == 0x205F ||
         r == 0x3000;
}

// Takes the first word off a text, and what is before it; empty when there is none.
std::string_view next(std::string_view& text) {
  size_t begin = 0, at = 0;
  while (at < text.size()) {
    const Decoded rune = decoderune(text.substr(at));
    if (isspace(rune.rune)) {
      if (at > begin) break;
      begin = at + rune.length;
    }
    at += rune.length;
  }
  const std::string_view word = text.substr(begin, at - begin);
  text.remove_prefix(at);
  return word;
}

}  // namespace

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> found;
  for (std::string_view word; !(word = next(text)).empty();) found.push_back(word);
  return found;
}

std::string_view trim(std::string_view text) {
  std::string_view all = next(text);
  for (std::string_view word; !(word = next(text)).empty();) all = {all.begin(), word.end()};
  return all;
}

// The value of a digit in any base; 36 for what is none.
static unsigned digit(char c) {
  if (c >= '0' && c <= '9') return unsigned(c - '0');
  c |= 0x20;
  return c >= 'a' && c <= 'z' ? unsigned(c - 'a' + 10) : 36;
}

Number strtoul(std::string_view text, int base) {
  std::string_view rest = text;
  rest.remove_prefix(std::min(rest.find_first_not_of(" \t\n\r\v\f"), rest.size()));
  const bool minus = rest.starts_with('-');
  if (minus || rest.starts_with('+')) rest.remove_prefix(1);
  const bool zero = rest.starts_with('0');
  if ((base == 0 || base == 16) && zero && rest.size() > 2 && (rest[1] | 0x20) == 'x' &&
      digit(rest[2]) < 16) {
    rest.remove_prefix(2);
    base = 16;
  }
  if (base == 0) base = zero ? 8 : 10;

  uint64_t value = 0;
  bool overflow = false;
  size_t n = 0;
  for (; n < rest.size() && digit(rest[n]) < unsigned(base); n++) {
    overflow |= __builtin_mul_overflow(value, uint64_t(base), &value);
    overflow |= __builtin_add_overflow(value, uint64_t(digit(rest[n])), &value);
  }
  if (n == 0) return {0, text, false};
  if (overflow)
    value = UINT64_MAX;
  else if (minus)
    value = -value;
  return {value, rest.substr(n), true};
}

}  // namespace base
