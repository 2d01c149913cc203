/*
 * Turns the bytes of music files into UTF-8 strings, without most control characters and with
 * blank ends cut off.
 */
#include "zerovura/music/text.h"

#include <algorithm>

#include "base/text.h"
#include "base/words.h"

namespace zerovura::music {

std::string Text(std::span<const uint8_t> bytes) {
  std::string text(bytes.begin(), bytes.end());
  if (!base::validutf8(text)) {
    text.clear();
    // A Latin-1 byte has the same number as its character.
    for (uint8_t byte : bytes) base::appendrune(text, byte);
  }
  std::string clean;
  for (char c : text) {
    // A \r\n pair thus gives two line breaks.
    if (c == '\r') c = '\n';
    if (uint8_t(c) >= ' ' || c == '\t' || c == '\n') clean += c;
  }
  return std::string(base::trim(clean));
}

std::string TextToZero(std::span<const uint8_t> bytes) {
  return Text(bytes.first(std::ranges::find(bytes, 0) - bytes.begin()));
}

std::string Latin(std::span<const uint8_t> bytes, int last) {
  std::string name;
  for (uint8_t c : bytes) {
    if (c == 0) break;
    if (c >= 32 && (c < 127 || c > last)) base::appendrune(name, c);
  }
  // For nothing but spaces, npos + 1 wraps to 0.
  name.resize(name.find_last_not_of(' ') + 1);
  return name;
}

}  // namespace zerovura::music
