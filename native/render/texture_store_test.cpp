/*
 * Runs the store against a real PNG in a temporary folder and a software renderer that draws to a
 * surface, so no window is needed. The fixture writes the picture anew for each test, and its
 * helper puts a manifest beside it and loads that into a fresh store. Later tests fill the shared
 * `core` with textures and assets, then let TakeGameTextures and ReadAsset fetch them. Pictures of
 * the file and of the game are told apart by their width, 16 against 4.
 */
#include "native/render/texture_store.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "native/render/core_test.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#include <stb/stb_image_write.h>

namespace game_runtime {
namespace {

// The order of the last three members matters: they are destroyed in reverse, so the store frees
// its textures while the renderer lives, and the renderer goes before the surface it draws on.
class TextureStoreTest : public testing::Test {
 protected:
  void SetUp() override {
    // `core` outlives a single test, so whatever the one before put there is cleared.
    core = {};
    folder = testing::TempDir() + "texture_store_test";
    std::filesystem::create_directory(folder);
    // Neighbouring bytes differ, so swapped channels or shifted rows would show. The cast wraps:
    // byte 7 is 259 - 256 = 3.
    for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i * 37);
    stbi_write_png((folder + "/a.png").c_str(), kWidth, kHeight, 4, pixels.data(), kWidth * 4);
  }
  void TearDown() override { std::filesystem::remove_all(folder); }

  std::string load(const std::string& manifest) {
    // The unnamed stream closes at the end of this statement, so the manifest is on disk before it
    // is read.
    std::ofstream(folder + "/manifest.tsv") << manifest;
    // A new store each time, or numbers from an earlier manifest would be reported as duplicates.
    // Success gives an empty text.
    return store.emplace(renderer.get()).LoadManifest(folder).text();
  }
  std::vector<uint8_t> file() {
    std::ifstream in(folder + "/a.png", std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }

  static constexpr int kWidth = 16, kHeight = 8;
  std::vector<uint8_t> pixels = std::vector<uint8_t>(kWidth * kHeight * 4);
  std::string folder;
  Surface screen{SDL_CreateSurface(32, 32, SDL_PIXELFORMAT_XRGB8888)};
  std::unique_ptr<SDL_Renderer, SdlFree<SDL_DestroyRenderer>> renderer{
      SDL_CreateSoftwareRenderer(screen.get())};
  std::optional<TextureStore> store{renderer.get()};
};

TEST_F(TextureStoreTest, Manifests) {
  // The paths need not exist, since loading a manifest does not open them. 4294967296 is 2^32, one
  // more than an ID can hold.
  for (auto [manifest, want] : std::initializer_list<std::pair<const char*, std::string>>{
           {"# nothing\n\n", ""},
           {"1\t./a.png\r\n2 b//c.png", ""},
           {" # no remark", "invalid asset manifest entry at line 1"},
           {"\n1 a b\n", "invalid asset manifest entry at line 2"},
           {"0 a.png\n", "invalid asset manifest entry at line 1"},
           {"4294967296 a.png\n", "invalid asset manifest entry at line 1"},
           {"1 /a.png\n", "asset path must be relative at line 1"},
           {"1 b/../../a.png\n", "asset path escapes bundle at line 1"},
           {"7 a\n7 b\n", "duplicate texture ID 7"},
       })
    EXPECT_EQ(load(manifest), want) << manifest;
  EXPECT_EQ(store->LoadManifest("/nowhere").text(),
            "cannot open asset manifest: /nowhere/manifest.tsv");
}

TEST_F(TextureStoreTest, PicturesOfFiles) {
  // Number 2 names a file that does not exist, and number 3 one that exists but is no PNG.
  ASSERT_EQ(load("1 a.png\n2 gone.png\n3 manifest.tsv\n"), "");
  const SDL_FRect whole{0, 0, kWidth, kHeight}, shifted{1, 0, kWidth, kHeight};
  // Has to come before the first Get, while the width is still unknown. Afterwards the same part
  // is refused, as 1 + 16 is more than 16.
  EXPECT_TRUE(store->InBounds(1, shifted)) << "not known yet";
  ASSERT_TRUE(store->Get(1));
  // The same pointer twice shows that the second call did not make another texture.
  EXPECT_EQ(*store->Get(1), *store->Get(1));
  EXPECT_TRUE(store->InBounds(1, whole));
  EXPECT_FALSE(store->InBounds(1, shifted));
  // 3e38 + 3e38 overflows a float to infinity.
  EXPECT_FALSE(store->InBounds(1, {3e38f, 0, 3e38f, 1}));

  auto copy = store->CPUPixels(1);
  ASSERT_TRUE(copy);
  EXPECT_EQ((*copy)->width, kWidth);
  EXPECT_EQ((*copy)->bytes, pixels);

  EXPECT_EQ(store->Get(5).err().text(), "unknown texture ID 5");
  for (uint32_t bad : {2, 3}) {
    // Only the start is compared, because the rest is SDL's own wording.
    EXPECT_TRUE(store->Get(bad).err().text().starts_with(fmt::format("texture ID {}: ", bad)));
    EXPECT_FALSE(store->CPUPixels(bad));
  }
}

TEST_F(TextureStoreTest, TheGamesOwnPictures) {
  load("1 a.png");
  ASSERT_TRUE(store->Get(1));
  // 4 * 4 pixels take 64 bytes, so 60 are refused before anything is replaced.
  EXPECT_EQ(store->SetPixels(1, {4, 4, std::vector<uint8_t>(60)}).text(),
            "game texture 1 has the wrong size");
  EXPECT_EQ((*store->Get(1))->w, kWidth) << "the old one stays";
  EXPECT_FALSE(store->SetPixels(1, {4, 4, std::vector<uint8_t>(64, 3)}));
  EXPECT_EQ((*store->Get(1))->w, 4);
  EXPECT_EQ((*store->CPUPixels(1))->bytes[0], 3);

  store->Get(1);
  // Had the game's texture been dropped with those of files, the next Get would bring back the
  // file, 16 wide.
  EXPECT_FALSE(store->RecreateGameTextures());
  EXPECT_EQ((*store->Get(1))->w, 4);
  store->Release(1);
  EXPECT_EQ((*store->Get(1))->w, kWidth) << "the file again";
  EXPECT_EQ((*store->CPUPixels(1))->bytes, pixels);
}

TEST_F(TextureStoreTest, TakesThemFromTheCore) {
  EXPECT_TRUE(TakeGameTextures(1, *store));
  // 4096 is the largest side that is accepted; the loop below tries 4097.
  core.textures = {{32, 7, 2, 3, GAME_PIXEL_ABGR8888}, {32, 8, 4096, 1, GAME_PIXEL_ABGR8888}};
  EXPECT_TRUE(TakeGameTextures(1, *store));
  EXPECT_EQ((*store->CPUPixels(7))->bytes, std::vector<uint8_t>(24, 0x80));
  EXPECT_TRUE(store->Get(8));
  // Names no size and no format, which a release must get by without.
  core.textures = {{.texture_id = 7, .flags = GAME_TEXTURE_RELEASE}};
  EXPECT_TRUE(TakeGameTextures(1, *store));
  // This store has neither manifest nor loader, so nothing can take the place of the released
  // picture.
  EXPECT_FALSE(store->Get(7));

  for (const GameTextureInfoV1& bad : {GameTextureInfoV1{32, 9, 1, 1, GAME_PIXEL_ARGB8888},
                                       {32, 9, 4097, 1, GAME_PIXEL_ABGR8888},
                                       {32, 9, 0, 1, GAME_PIXEL_ABGR8888}}) {
    core.textures = {bad};
    testing::internal::CaptureStderr();
    EXPECT_FALSE(TakeGameTextures(1, *store));
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "Game texture 9 has an unknown format or size\n")
        << bad.width << " wide";
  }
}

TEST_F(TextureStoreTest, ReadsFilesThroughTheCore) {
  store->SetAssetLoader([](uint32_t id) { return ReadAsset(1, id); });
  // The third asset is 5 bytes longer than two full chunks, so it has to be put together from
  // several reads.
  core.assets = {{1, file()}, {2, {}}, {3, std::vector<uint8_t>((2 << 20) + 5, 9)}};
  EXPECT_TRUE(store->Get(1));
  EXPECT_EQ(store->Get(2).err().text(), "texture ID 2 is empty");
  auto large = ReadAsset(1, 3);
  ASSERT_TRUE(large);
  EXPECT_EQ(*large, std::vector<uint8_t>((2 << 20) + 5, 9));
  EXPECT_EQ(store->Get(4).err().text(), "asset open failed (ABI status 8)");

  core.assets[5] = {1, 2, 3};
  const std::string refused = "asset metadata is invalid or exceeds the 256 MiB host limit";
  for (const GameAssetInfoV1& wrong :
       {GameAssetInfoV1{.asset_id = 1}, {.flags = 1}, {.size = 256 << 20}}) {
    core.asset_info = wrong;
    EXPECT_EQ(ReadAsset(1, 5).err().text(), refused);
  }
  core.asset_info = {.size = 1};
  // Status 0 in the text means that the read itself reported no error; the loop gave up over the
  // number of bytes it got.
  EXPECT_EQ(ReadAsset(1, 5).err().text(), "asset read failed or ended early (ABI status 0)");
  // Also covers the refusals above, which return early and leave the closing to the destructor in
  // ReadAsset.
  EXPECT_EQ(core.open_assets, 0u);
}

}  // namespace
}  // namespace game_runtime
