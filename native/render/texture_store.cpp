// The renderer's textures cannot be read back, but meshes are drawn by the processor, and a
// renderer may lose all its textures at once. So the pixels of the game's own pictures stay
// here as long as their textures; those of files are decoded a second time when a mesh
// wants them.

#include "native/render/texture_store.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <span>
#include <sstream>
#include <utility>

#include "api/include/game_api.h"
#include "native/abi_check.h"
#include "native/render/pixels.h"
#include "native/sdl_compat.h"

namespace game_runtime {

namespace fs = std::filesystem;

// The size that the core reports is held against this before memory is set aside for it; exactly
// 256 MiB still passes.
constexpr uint64_t kMaxAssetBytes = 256 << 20;
constexpr uint32_t kChunkBytes = 1 << 20;
// Keeps one picture of the game to 4096 * 4096 * 4 bytes, or 64 MiB, so its pitch and its sides
// fit in 32 bits.
constexpr uint32_t kMaxTextureSide = 4096;

// ---- the manifest ----

Err TextureStore::LoadManifest(const std::string& folder) {
  std::ifstream manifest(folder + "/manifest.tsv");
  if (!manifest) return base::errorf("cannot open asset manifest: {}/manifest.tsv", folder);

  std::string line;
  // Blank lines and remarks are counted too, so that the number in an error is the one an editor
  // shows.
  for (int number = 1; std::getline(manifest, line); ++number) {
    // getline leaves the '\r' of a Windows line ending. With it, a blank line would not count as
    // empty and would be refused as an entry.
    if (line.ends_with('\r')) line.pop_back();
    if (line.empty() || line[0] == '#') continue;

    std::istringstream fields(line);
    uint32_t id = 0;
    std::string path, more;
    // A third field makes the entry invalid, so a path cannot hold spaces. A number beyond 32 bits
    // fails in the stream, and 0 is refused by itself.
    if (!(fields >> id >> path) || fields >> more || !id)
      return base::errorf("invalid asset manifest entry at line {}", number);
    if (fs::path(path).is_absolute())
      return base::errorf("asset path must be relative at line {}", number);
    // Whole components are compared: "b/../a.png" is refused although it would stay in the folder,
    // while "a..b.png" passes.
    if (std::ranges::count(fs::path(path), ".."))
      return base::errorf("asset path escapes bundle at line {}", number);
    // The map is not emptied first, so a second manifest in the same store may not repeat a number
    // of the first.
    if (!manifest_.emplace(id, folder + "/" + path).second)
      return base::errorf("duplicate texture ID {}", id);
  }
  // The loop ends at a read error just as it does at the end of the file; bad() tells the two
  // apart.
  return manifest.bad() ? Err("failed reading asset manifest") : Err();
}

// ---- pictures of files ----

Result<Surface> TextureStore::Load(uint32_t id) const {
  std::vector<uint8_t> file;
  // Once a loader is set the manifest is not consulted, not even when the loader fails.
  if (loader_) {
    auto loaded = loader_(id);
    if (!loaded) return loaded.err();
    file = std::move(*loaded);
    if (file.empty()) return base::errorf("texture ID {} is empty", id);
  } else {
    auto entry = manifest_.find(id);
    if (entry == manifest_.end()) return base::errorf("unknown texture ID {}", id);
    size_t size = 0;
    Allocated<void> bytes(SDL_LoadFile(entry->second.c_str(), &size));
    if (!bytes) return base::errorf("texture ID {}: {}", id, SDL_GetError());
    auto* first = static_cast<const uint8_t*>(bytes.get());
    file.assign(first, first + size);
  }
  Surface surface(LoadPNG(file));
  if (!surface) return base::errorf("texture ID {}: {}", id, SDL_GetError());
  return surface;
}

Result<SDL_Texture*> TextureStore::Get(uint32_t id) {
  if (auto known = textures_.find(id); known != textures_.end()) return known->second.get();
  auto surface = Load(id);
  if (!surface) return surface.err();
  Texture texture(SDL_CreateTextureFromSurface(renderer_, surface->get()));
  if (!texture) return base::errorf("could not upload texture ID {}: {}", id, SDL_GetError());
  // This comes before the texture enters the map, so a failure frees it and the next Get starts
  // afresh.
  if (!SDL_SetTextureBlendMode(texture.get(), SDL_BLENDMODE_BLEND))
    return base::errorf("could not enable alpha blending for texture ID {}: {}", id,
                        SDL_GetError());
  return (textures_[id] = std::move(texture)).get();
}

Result<const GamePixels*> TextureStore::CPUPixels(uint32_t id) {
  // The game's pictures go before those of files. The pointer leads into a map node, which stays
  // in place while other numbers are added.
  for (auto* known : {&game_pixels_, &cpu_pixels_})
    if (auto pixels = known->find(id); pixels != known->end()) return &pixels->second;

  auto decoded = Load(id);
  if (!decoded) return decoded.err();
  // On little-endian machines this format has red first in memory, the byte order that GamePixels
  // wants.
  Surface surface(SDL_ConvertSurface(decoded->get(), SDL_PIXELFORMAT_ABGR8888));
  if (!surface) return base::errorf("could not convert texture ID {}: {}", id, SDL_GetError());

  return &(cpu_pixels_[id] = {surface->w, surface->h, PackedPixels(*surface)});
}

bool TextureStore::InBounds(uint32_t id, const SDL_FRect& part) const {
  // Asks whether all four hold and negates that, because a NaN fails each comparison and so is
  // refused as well.
  if (!(part.x >= 0 && part.y >= 0 && part.w > 0 && part.h > 0)) return false;
  auto known = textures_.find(id);
  // A sum too large for a float becomes infinity, which is beyond any width, so huge values do not
  // wrap back into the picture.
  return known == textures_.end() ||
         (part.x + part.w <= float(known->second->w) && part.y + part.h <= float(known->second->h));
}

// ---- pictures of the game ----

Result<Texture> TextureStore::Upload(uint32_t id, const GamePixels& pixels) const {
  // Works on a texture of its own and leaves the maps alone, so a caller can try an upload before
  // it gives up the old picture.
  Texture texture(SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_ABGR8888, SDL_TEXTUREACCESS_STATIC,
                                    pixels.width, pixels.height));
  if (!texture) return base::errorf("could not make game texture {}: {}", id, SDL_GetError());
  if (!SDL_UpdateTexture(texture.get(), nullptr, pixels.bytes.data(), pixels.width * 4) ||
      !SDL_SetTextureBlendMode(texture.get(), SDL_BLENDMODE_BLEND) ||
      !SDL_SetTextureScaleMode(texture.get(), SDL_SCALEMODE_LINEAR))
    return base::errorf("could not upload game texture {}: {}", id, SDL_GetError());
  return texture;
}

Err TextureStore::SetPixels(uint32_t id, GamePixels pixels) {
  // The product is taken in 64 bits: 65536 * 65536 would come out as 0 in 32 bits. A picture of 4
  // by 4 needs exactly 64 bytes.
  if (pixels.width <= 0 || pixels.height <= 0 ||
      pixels.bytes.size() != uint64_t(pixels.width) * uint64_t(pixels.height) * 4)
    return base::errorf("game texture {} has the wrong size", id);
  // The upload goes first. If it fails, the picture that had this number is still there, texture
  // and pixels alike.
  auto texture = Upload(id, pixels);
  if (!texture) return texture.err();
  Release(id);
  textures_[id] = std::move(*texture);
  game_pixels_[id] = std::move(pixels);
  return {};
}

void TextureStore::Release(uint32_t id) {
  // The manifest and the loader are untouched, which is why a file can take the number back. A
  // number that is not known does nothing.
  textures_.erase(id);
  game_pixels_.erase(id);
  cpu_pixels_.erase(id);
}

Err TextureStore::RecreateGameTextures() {
  // Textures of files go, and Get makes them again. Their decoded copies in cpu_pixels_ are
  // ordinary memory and stay.
  std::erase_if(textures_, [&](const auto& entry) { return !game_pixels_.contains(entry.first); });
  for (const auto& [id, pixels] : game_pixels_) {
    auto texture = Upload(id, pixels);
    // The pixels are still held after a failure, so a later call can begin again with all of them.
    if (!texture) return texture.err();
    textures_[id] = std::move(*texture);
  }
  return {};
}

// ---- the core's side ----

namespace {

bool TakeTexture(uint64_t game, const GameTextureInfoV1& info, TextureStore& store) {
  const uint32_t id = info.texture_id;
  // Looked at before format and size, which a release may leave at zero. The store drops its
  // picture only after the core has accepted the call without a buffer.
  if (info.flags & GAME_TEXTURE_RELEASE) {
    GameStatus status = game_texture_copy_v1(game, id, nullptr, 0, 0);
    if (!CheckStatus(game, status, "game_texture_copy_v1(release)")) return false;
    store.Release(id);
    return true;
  }

  // The sides are checked before they are multiplied or turned into int.
  auto fits = [](uint32_t side) { return side >= 1 && side <= kMaxTextureSide; };
  if (info.format != GAME_PIXEL_ABGR8888 || !fits(info.width) || !fits(info.height)) {
    fmt::print(stderr, "Game texture {} has an unknown format or size\n", id);
    return false;
  }
  const uint32_t pitch = info.width * 4;
  GamePixels pixels{int(info.width), int(info.height),
                    std::vector<uint8_t>(size_t(pitch) * info.height)};
  GameStatus status =
      game_texture_copy_v1(game, id, pixels.bytes.data(), pitch, pixels.bytes.size());
  if (!CheckStatus(game, status, "game_texture_copy_v1")) return false;
  Err err = store.SetPixels(id, std::move(pixels));
  if (err) fmt::print(stderr, "{}\n", err.text());
  return !err;
}

}  // namespace

bool TakeGameTextures(uint64_t game, TextureStore& store) {
  uint32_t count = 0;
  GameStatus status = game_textures_v1(game, nullptr, 0, &count);
  // With no buffer given, "too small" is an expected answer that still brings the count.
  if (status != GAME_STATUS_OK && status != GAME_STATUS_BUFFER_TOO_SMALL)
    return CheckStatus(game, status, "game_textures_v1(query)");
  if (!count) return true;
  std::vector<GameTextureInfoV1> infos(count);
  if (!CheckStatus(game, game_textures_v1(game, infos.data(), count, &count),
                   "game_textures_v1(copy)"))
    return false;
  // all_of stops at the first picture that fails; those after it are not taken in this call.
  return std::ranges::all_of(
      infos, [&](const GameTextureInfoV1& info) { return TakeTexture(game, info, store); });
}

Result<std::vector<uint8_t>> ReadAsset(uint64_t game, uint32_t id) {
  GameAssetInfoV1 info{.struct_size = sizeof info};
  uint64_t asset = 0;
  if (GameStatus status = game_asset_open_v1(game, id, &info, &asset))
    return base::errorf("asset open failed (ABI status {})", status);
  // Closes the asset on each early return below. Close() sets the handle to 0 first, so the
  // destructor does not close it a second time.
  struct Open {
    uint64_t game, asset;
    GameStatus Close() { return game_asset_close_v1(game, std::exchange(asset, 0)); }
    ~Open() {
      if (asset) Close();
    }
  } open{game, asset};

  if (info.asset_id != id || info.flags || info.reserved || info.size > kMaxAssetBytes)
    return Err("asset metadata is invalid or exceeds the 256 MiB host limit");
  std::vector<uint8_t> bytes;
  try {
    bytes.resize(info.size);
  } catch (const std::bad_alloc&) {
    return Err("not enough memory for asset");
  }
  // The core may give less than was asked, so the rest moves on by what came. 2 MiB and 5 bytes
  // take at least three reads; an empty asset takes none.
  for (std::span<uint8_t> rest = bytes; !rest.empty();) {
    uint32_t chunk = uint32_t(std::min<size_t>(rest.size(), kChunkBytes)), got = 0;
    GameStatus status = game_asset_read_v1(game, asset, rest.data(), chunk, &got);
    // Without the check for zero the loop could go on forever, and a count above the chunk could
    // carry subspan past the end.
    if (status != GAME_STATUS_OK || !got || got > chunk)
      return base::errorf("asset read failed or ended early (ABI status {})", status);
    rest = rest.subspan(got);
  }
  // Closed by hand here because the destructor has no way to report a failure.
  if (open.Close() != GAME_STATUS_OK) return Err("asset close failed");
  return bytes;
}

}  // namespace game_runtime
