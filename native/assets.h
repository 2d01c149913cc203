// Where the game's files lie.
#pragma once

#include <string>

namespace game_runtime {

// The first folder with a manifest.tsv: beside the program, or where a bundle has it; else
// the fallback.
std::string ResolveAssetDirectory(const std::string& fallback);

// The list of sounds in that folder, when it has one.
std::string ResolveAudioManifest(const std::string& folder, const std::string& fallback);

}  // namespace game_runtime
