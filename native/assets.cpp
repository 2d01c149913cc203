#include "native/assets.h"

#include <SDL3/SDL.h>

#include <filesystem>

namespace game_runtime {

namespace fs = std::filesystem;

std::string ResolveAssetDirectory(const std::string& fallback) {
  const char* base = SDL_GetBasePath();
  std::error_code ignored;
  if (base)
    for (const char* folder : {"assets", "../Resources/assets"})
      if (fs::path path = (fs::path(base) / folder).lexically_normal();
          fs::is_regular_file(path / "manifest.tsv", ignored))
        return path;
  return fallback;
}

std::string ResolveAudioManifest(const std::string& folder, const std::string& fallback) {
  fs::path manifest = (fs::path(folder) / "audio-manifest.tsv").lexically_normal();
  std::error_code ignored;
  return fs::is_regular_file(manifest, ignored) ? manifest.string() : fallback;
}

}  // namespace game_runtime
