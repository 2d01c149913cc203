// The list of a game's files, manifest.tsv: which number is which file.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/error.h"

namespace assets {

inline constexpr size_t MaxManifestBytes = 1048576;

// A line has a number from 1 up, and a path relative to the folder of the list, with white
// space between them. Blank lines, and those that begin with "#", say nothing.
//
// No path leaves the folder: each is made of names joined with "/", none of them "." or "..".
base::Result<std::unordered_map<uint32_t, std::string>> ParseManifest(std::string_view text);

}  // namespace assets
