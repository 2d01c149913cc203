// Text without the difference between capital and small letters.
#pragma once

#include <string>
#include <string_view>

namespace zerovura::music {

// Two texts that differ only in case fold to the same one. Bytes that are no valid UTF-8
// stay as they are.
std::string fold(std::string_view text);

}  // namespace zerovura::music
