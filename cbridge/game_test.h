// The host's side of a test game.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "api/include/game_api.h"
#include "api/runtime/player_test.h"
#include "cbridge/cbridge.h"

namespace cbridge {

using base::Err;
using runtime::newplayer;
using runtime::player;
using runtime::Player;
using namespace std::string_literals;

// One asset, number 7, with the bytes "asset".
struct OneAsset : runtime::AssetService {
  static inline bool fail = false;  // when closed
  base::Result<runtime::OpenAsset> Open(uint32_t id) override {
    if (id != 7) return Err("asset not found: " + std::to_string(id), runtime::ErrAssetNotFound);
    return runtime::OpenAsset{1, id, 5};
  }
  runtime::AssetRead Read(uint64_t handle, std::span<uint8_t> to) override {
    if (handle != 1) return {0, runtime::ErrAssetNotFound};
    return {"asset"s.copy(reinterpret_cast<char*>(to.data()), to.size()), {}};
  }
  Err CloseFile(uint64_t handle) override {
    return handle == 1 ? Err() : Err(runtime::ErrAssetNotFound);
  }
  Err Close() override { return fail ? base::errorf("a file does not close") : Err(); }
};

inline constexpr uint64_t kAll = (UINT64_C(1) << 44) - 1 - 0xB;

inline GameConfigV2 config(uint32_t minor = 36) {
  return {.struct_size = sizeof(GameConfigV2),
          .abi_version = 0x10000 | minor,
          .seed = 1,
          .viewport_width = 640,
          .viewport_height = 322,
          .host_capabilities = ~0ull,
          .window_width = 640,
          .window_height = 322,
          .pixel_width = 1280,
          .pixel_height = 644,
          .pixel_density = 2,
          .display_scale = 1,
          .display_width = 0,
          .display_height = 0,
          .reserved = {}};
}

inline GameStatus create(GameConfigV2 c, std::string arguments = "", uint64_t* game = nullptr) {
  uint64_t handle;
  return game_create_v2(&c, arguments.data(), arguments.size(), game ? game : &handle);
}

struct Bridge : testing::Test {
  uint64_t game = 0;
  uint32_t need = 0;

  void SetUp() override { start(kAll); }
  void start(uint64_t capabilities) {
    Register({newplayer, capabilities, [] { return Assets(std::make_unique<OneAsset>()); }});
    ASSERT_EQ(create(config(), "", &game), GAME_STATUS_OK);
  }
  std::string lasterror() {
    uint32_t size = 0;
    EXPECT_EQ(game_last_error(game, nullptr, 0, &size), GAME_STATUS_BUFFER_TOO_SMALL);
    std::string text(size, '?');
    EXPECT_EQ(game_last_error(game, text.data(), size, &size), GAME_STATUS_OK);
    EXPECT_EQ(text.back(), '\0');
    text.pop_back();
    return text;
  }
};

}  // namespace cbridge
