// Texts of music files, whose encoding nobody states.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace zerovura::midi {

// UTF-8 where the bytes are valid, and ISO 8859-1 elsewhere; as lines that end in \n, with
// no other control characters than tabs, and no white space at the ends.
std::string Text(std::span<const uint8_t> bytes);
// The same of what stands before the first zero byte, or of all where there is none.
std::string TextToZero(std::span<const uint8_t> bytes);

}  // namespace zerovura::midi
