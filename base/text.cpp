#include "base/text.h"

#include <fmt/format.h>

#include <cctype>
#include <charconv>

namespace base {

bool validutf8(std::string_view text) {
  while (!text.empty()) {
    Decoded d = decoderune(text);
    if (!d.valid) return false;
    text.remove_prefix(d.length);
  }
  return true;
}

std::string cleanutf8(std::string_view text) {
  std::string clean;
  for (bool wasbad = false; !text.empty();) {
    Decoded d = decoderune(text);
    if (d.valid)
      clean.append(text.substr(0, d.length));
    else if (!wasbad)
      appendrune(clean, kBadRune);
    wasbad = !d.valid;
    text.remove_prefix(d.length);
  }
  return clean;
}

namespace {

// Characters without a picture of their own: separators other than the space,
// controls, formatting marks, private use and values that name no character.
bool printable(Rune r) {
  struct Range {
    Rune from, to;
  };
  static constexpr Range hidden[] = {
      {0x00, 0x1F},     {0x7F, 0xA0},     {0xAD, 0xAD},     {0x061C, 0x061C},
      {0x1680, 0x1680}, {0x180E, 0x180E}, {0x2000, 0x200F}, {0x2028, 0x202F},
      {0x205F, 0x206F}, {0x3000, 0x3000}, {0xE000, 0xF8FF}, {0xFDD0, 0xFDEF},
      {0xFEFF, 0xFEFF}, {0xFFF0, 0xFFFB}, {0xFFFE, 0xFFFF}, {0xE0000, 0x10FFFF}};
  for (Range range : hidden)
    if (r >= range.from && r <= range.to) return false;
  return (r & 0xFFFE) != 0xFFFE;
}

}  // namespace

std::string quote(std::string_view text) {
  static constexpr std::string_view named = "\a\b\f\n\r\t\v\\\"", letters = "abfnrtv\\\"";
  std::string out = "\"";
  while (!text.empty()) {
    Decoded d = decoderune(text);
    std::string_view bytes = text.substr(0, d.length);
    text.remove_prefix(d.length);
    if (size_t i = named.find(bytes[0]); i != named.npos) {
      out += '\\';
      out += letters[i];
    } else if (!d.valid || d.rune < 0x20 || d.rune == 0x7F) {
      out += fmt::format("\\x{:02x}", uint8_t(bytes[0]));
    } else if (!printable(d.rune)) {
      out += d.rune > 0xFFFF ? fmt::format("\\U{:08x}", d.rune) : fmt::format("\\u{:04x}", d.rune);
    } else {
      out += bytes;
    }
  }
  return out += '"';
}

std::string shortest(double value) {
  char buf[32];
  return {buf, std::to_chars(buf, std::end(buf), value, std::chars_format::general).ptr};
}

std::string uuidtext(std::span<const uint8_t, 16> uuid) {
  std::string text;
  for (size_t i = 0; i < uuid.size(); ++i)
    text += fmt::format("{}{:02X}", i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "", uuid[i]);
  return text;
}

std::string basename(std::string_view path) {
  while (path.size() > 1 && path.back() == '/') path.remove_suffix(1);
  if (path.empty()) return ".";
  return std::string(path == "/" ? path : path.substr(path.rfind('/') + 1));
}

std::string hosterror(int error) {
  char buf[256];
  return smallfirst(strerror_r(error, buf, sizeof buf));
}

std::string smallfirst(std::string text) {
  // An acronym keeps its letters: "RPC struct is bad".
  if (text.size() > 1 && !std::isupper(uint8_t(text[1])))
    text[0] = char(std::tolower(uint8_t(text[0])));
  return text;
}

}  // namespace base
