// The pictures that the core draws with, by their numbers.
//
// They are PNG files, read when they are first used, or pictures that the game hands over
// while it runs; both share the same numbers. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/error.h"
#include "native/sdl_ptr.h"

namespace game_runtime {

using base::Err;
using base::Result;

struct GamePixels {
  int width = 0, height = 0;
  std::vector<uint8_t> bytes;  // red, green, blue and alpha; rows without gaps
};

class TextureStore {
 public:
  // Gives the bytes of a file, whole.
  using AssetLoader = std::function<Result<std::vector<uint8_t>>(uint32_t id)>;

  explicit TextureStore(SDL_Renderer* renderer) : renderer_(renderer) {}

  // Where the files come from: from the core, or else from a folder with a manifest.tsv of
  // a number and a path in each line.
  void SetAssetLoader(AssetLoader loader) { loader_ = std::move(loader); }
  Err LoadManifest(const std::string& folder);

  // Both are valid until the picture is replaced or released. What could not be loaded is
  // tried again the next time.
  Result<SDL_Texture*> Get(uint32_t id);
  Result<const GamePixels*> CPUPixels(uint32_t id);

  // Whether this part lies in the texture; of one not loaded yet, whether it may.
  bool InBounds(uint32_t id, const SDL_FRect& part) const;

  // Takes a picture of the game's own, in the place of any other with its number.
  Err SetPixels(uint32_t id, GamePixels pixels);
  // Forgets the picture; if there is a file with its number, that one is used again.
  void Release(uint32_t id);

  // The textures are gone: makes those of the game's own pictures anew. The others are read
  // again when they are used.
  Err RecreateGameTextures();

 private:
  Result<Surface> Load(uint32_t id) const;
  Result<Texture> Upload(uint32_t id, const GamePixels& pixels) const;

  SDL_Renderer* renderer_;
  AssetLoader loader_;
  std::map<uint32_t, std::string> manifest_;  // full paths
  std::map<uint32_t, Texture> textures_;
  std::map<uint32_t, GamePixels> game_pixels_;
  std::map<uint32_t, GamePixels> cpu_pixels_;  // of files
};

// Moves the pictures that wait in the core into the store, and drops those it releases.
// Says what went wrong.
bool TakeGameTextures(uint64_t game, TextureStore& store);

// Reads a file of the game through the core.
Result<std::vector<uint8_t>> ReadAsset(uint64_t game, uint32_t id);

}  // namespace game_runtime
