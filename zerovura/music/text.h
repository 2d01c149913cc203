// Texts of music files.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace zerovura::music {

// One whose encoding nobody states: UTF-8 where the bytes are valid, and else ISO 8859-1. Its
// lines end in \n, and it has no other control characters than tabs, and no white space at the
// ends.
std::string Text(std::span<const uint8_t> bytes);
// The same of what stands before the first zero byte, or of all where there is none.
std::string TextToZero(std::span<const uint8_t> bytes);

// A name in ISO 8859-1, as the Amiga's files have it, up to the first zero byte. It has no spaces
// behind it and no control characters: none below 32, nor those from 127 up to `last`.
std::string Latin(std::span<const uint8_t> bytes, int last = 159);

}  // namespace zerovura::music
