#include "zerovura/midi/text/text.h"

#include <algorithm>

#include "base/text.h"
#include "base/words.h"

namespace zerovura::midi {

std::string Text(std::span<const uint8_t> bytes) {
  std::string text(bytes.begin(), bytes.end());
  if (!base::validutf8(text)) {
    text.clear();
    for (uint8_t byte : bytes) base::appendrune(text, byte);
  }
  std::string clean;
  for (char c : text) {
    if (c == '\r') c = '\n';
    if (uint8_t(c) >= ' ' || c == '\t' || c == '\n') clean += c;
  }
  return std::string(base::trim(clean));
}

std::string TextToZero(std::span<const uint8_t> bytes) {
  return Text(bytes.first(std::ranges::find(bytes, 0) - bytes.begin()));
}

}  // namespace zerovura::midi
