// Text: UTF-8, quoting for messages, and the host's error texts.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace base {

using Rune = int32_t;
inline constexpr Rune kBadRune = 0xFFFD;

struct Decoded {
  Rune rune;   // kBadRune for a byte that begins no valid character
  int length;  // bytes used: 1 for a bad one, 0 only for an empty text
  bool valid;
};
// The first character. Overlong forms, surrogates and runes above 0x10FFFF are bad.
Decoded decoderune(std::string_view text);

void appendrune(std::string& text, Rune rune);  // an invalid rune is written as kBadRune
bool validutf8(std::string_view text);
std::string cleanutf8(std::string_view text);  // each run of bad bytes becomes one U+FFFD

// The text in double quotes, for messages: \a \b \f \n \r \t \v \\ \", other
// control and invalid bytes as \xNN, unprintable characters as \uNNNN.
std::string quote(std::string_view text);

// The shortest form that reads as the same number: 0.5, 44100, 1e+30.
std::string shortest(double value);

// A UUID, as in 00010203-0405-0607-0809-0A0B0C0D0E0F.
std::string uuidtext(std::span<const uint8_t, 16> uuid);

// The last part of a path, without slashes behind it: "c" of "/a/b/c/"; "." of nothing.
std::string basename(std::string_view path);

// What the host says of errno, as our messages have it: with a small first letter.
std::string hosterror(int error);
std::string smallfirst(std::string text);  // that letter alone

}  // namespace base
