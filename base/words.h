// Words: what stands between white space, the ASCII kinds and those of other scripts.
#pragma once

#include <string_view>
#include <vector>

namespace base {

std::vector<std::string_view> words(std::string_view text);  // views of the text

}  // namespace base
