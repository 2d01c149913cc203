// Text about the sound that several formats write alike.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "zoruduzo/format/format.h"

namespace zoruduzo::format {

// The comments of FLAC, Vorbis and Opus files: who wrote the file, and the tags by their keys, in
// upper case if asked for.
std::vector<uint8_t> Comments(std::string_view writer, const Options& options, bool upper = false);

// The length of the ID3 tag whose first ten bytes these are; 0 where none begins. The file may be
// shorter.
int64_t ID3Length(std::span<const uint8_t> bytes);

}  // namespace zoruduzo::format
