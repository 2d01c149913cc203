// What stands between white space, the ASCII kinds and those of other scripts.
#pragma once

#include <string_view>
#include <vector>

namespace base {

// Views of the text.
std::vector<std::string_view> words(std::string_view text);
std::string_view trim(std::string_view text);  // without white space at its ends

}  // namespace base
