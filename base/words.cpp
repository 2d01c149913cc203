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

}  // namespace

std::vector<std::string_view> words(std::string_view text) {
  std::vector<std::string_view> found;
  size_t begin = 0, at = 0;
  auto end = [&] {
    if (at > begin) found.push_back(text.substr(begin, at - begin));
  };
  while (at < text.size()) {
    Decoded next = decoderune(text.substr(at));
    if (isspace(next.rune)) {
      end();
      begin = at + next.length;
    }
    at += next.length;
  }
  end();
  return found;
}

std::string_view trim(std::string_view text) {
  size_t begin = text.size(), end = 0;
  for (size_t at = 0; at < text.size();) {
    const Decoded next = decoderune(text.substr(at));
    const size_t after = at + next.length;
    if (!isspace(next.rune)) {
      begin = std::min(begin, at);
      end = after;
    }
    at = after;
  }
  return text.substr(begin, end - std::min(begin, end));
}

}  // namespace base
