// Characters as bytes, UTF-8. A file of its own because guest programs use it too.

#include "base/text.h"

namespace base {

Decoded decoderune(std::string_view text) {
  if (text.empty()) return {kBadRune, 0, false};
  const Decoded bad{kBadRune, 1, false};
  auto byte = [&](size_t i) { return uint8_t(text[i]); };
  uint8_t first = byte(0);
  if (first < 0x80) return {first, 1, true};

  int length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  if (first < 0xC2 || first > 0xF4 || text.size() < size_t(length)) return bad;
  Rune rune = first & (0x7F >> length);
  for (int i = 1; i < length; i++) {
    if ((byte(i) & 0xC0) != 0x80) return bad;
    rune = rune << 6 | (byte(i) & 0x3F);
  }
  const Rune least[] = {0, 0, 0x80, 0x800, 0x10000};
  if (rune < least[length] || rune > 0x10FFFF || (rune >= 0xD800 && rune < 0xE000)) return bad;
  return {rune, length, true};
}

void appendrune(std::string& text, Rune rune) {
  if (rune < 0 || rune > 0x10FFFF || (rune >= 0xD800 && rune < 0xE000)) rune = kBadRune;
  if (rune < 0x80) {
    text += char(rune);
    return;
  }
  int more = rune < 0x800 ? 1 : rune < 0x10000 ? 2 : 3;
  const int lead[] = {0, 0xC0, 0xE0, 0xF0};
  text += char(lead[more] | rune >> (6 * more));
  while (more-- > 0) text += char(0x80 | ((rune >> (6 * more)) & 0x3F));
}

}  // namespace base
