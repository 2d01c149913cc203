// The exported functions, called as a host calls them, on a game that does what each
// test wants.

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <stdexcept>
#include <thread>

#include "base/task.h"
#include "cbridge/game_test.h"

namespace cbridge {
namespace {

TEST(Register, RefusesWhatIsNotTheApplications) {
  EXPECT_EQ(game_abi_capabilities(), 0u) << "nobody has registered";
  uint64_t handle = 77;
  EXPECT_EQ(create(config(), "", &handle), GAME_STATUS_UNSUPPORTED);
  EXPECT_EQ(handle, 77u);
  EXPECT_DEATH(Register({}), "cbridge: invalid configuration");
  EXPECT_DEATH(Register({newplayer, GAME_CAPABILITY_RENDER}), "cbridge: invalid configuration");
  EXPECT_DEATH(Register({newplayer, GAME_CAPABILITY_TILE_COLOURS << 1}),
               "cbridge: invalid configuration");
  Register({newplayer, 0x7E00303F4});
  EXPECT_EQ(game_abi_capabilities(), 0x7E00303FFu);
}

TEST_F(Bridge, ChecksTheConfiguration) {
  struct Case {
    const char* what;
    GameStatus status;
    std::function<void(GameConfigV2&)> change;
  };
  const Case cases[] = {
      {"size", GAME_STATUS_ABI_MISMATCH, [](auto& c) { c.struct_size = 40; }},
      {"major 2", GAME_STATUS_ABI_MISMATCH, [](auto& c) { c.abi_version = 0x20010; }},
      {"minor 4", GAME_STATUS_ABI_MISMATCH, [](auto& c) { c.abi_version = 0x10004; }},
      {"minor 37", GAME_STATUS_ABI_MISMATCH, [](auto& c) { c.abi_version = 0x10025; }},
      {"width", GAME_STATUS_INVALID_ARGUMENT, [](auto& c) { c.viewport_width = 0; }},
      {"density 0", GAME_STATUS_INVALID_ARGUMENT, [](auto& c) { c.pixel_density = 0; }},
      {"scale", GAME_STATUS_INVALID_ARGUMENT, [](auto& c) { c.display_scale = NAN; }},
      {"reserved", GAME_STATUS_INVALID_ARGUMENT, [](auto& c) { c.reserved[3] = 1; }},
      {"the game's own no", GAME_STATUS_GAME_ERROR, [](auto& c) { c.seed = 13; }},
  };
  for (const Case& c : cases) {
    GameConfigV2 changed = config();
    c.change(changed);
    EXPECT_EQ(create(changed), c.status) << c.what;
  }

  GameConfigV1 old{40, 0x10000, 1, 640, 322, {}};
  EXPECT_EQ(game_create(&old, &game), GAME_STATUS_OK);
  old.abi_version = 0x10025;
  EXPECT_EQ(game_create(&old, &game), GAME_STATUS_ABI_MISMATCH);
  EXPECT_EQ(game_create(&old, nullptr), GAME_STATUS_INVALID_ARGUMENT);
}

TEST_F(Bridge, SplitsTheArguments) {
  using Texts = std::vector<std::string>;
  EXPECT_EQ(create(config(), "a\0b\0"s), GAME_STATUS_OK);
  EXPECT_EQ(player->config.Args, (Texts{"a", "b"}));
  EXPECT_EQ(create(config(), "a\0\0"s), GAME_STATUS_OK);
  EXPECT_EQ(player->config.Args, (Texts{"a", ""}));
  EXPECT_EQ(create(config(), "a\0b"s), GAME_STATUS_INVALID_ARGUMENT);

  testing::internal::CaptureStderr();
  EXPECT_EQ(create(config(), std::string(GAME_ARGUMENTS_MAX_BYTES + 1, '\0')),
            GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "cbridge: game_create_v2: the arguments are too long\n");
  testing::internal::CaptureStderr();
  EXPECT_EQ(create(config(), "morvane\0/home/caf\xe9\0"s), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "cbridge: game_create_v2: argument \"/home/caf\\xe9\" is not UTF-8\n");
}

TEST_F(Bridge, AnOldHostReportsNothingNew) {
  create(config(20));
  EXPECT_TRUE(player->config.Capabilities & runtime::CapabilitySteering);
  EXPECT_FALSE(player->config.Capabilities & runtime::CapabilityVirtualSafeArea);
  create(config(30));
  EXPECT_EQ(player->config.Capabilities, ~0ull & ~(0x1Full << 39)) << "bits 39 to 43 came later";
  create(config(5));
  EXPECT_EQ(player->config.Capabilities, ~0ull << 44 | 0x7FF);
}

TEST_F(Bridge, HandlesAreNeverUsedAgain) {
  uint64_t next;
  create(config(), "", &next);
  EXPECT_EQ(next, game + 1);
  EXPECT_EQ(game_destroy(next), GAME_STATUS_OK);
  EXPECT_TRUE(player->closed);
  EXPECT_EQ(game_destroy(next), GAME_STATUS_INVALID_HANDLE);
  EXPECT_EQ(game_last_error(next, nullptr, 0, &need), GAME_STATUS_INVALID_HANDLE);
  uint64_t after;
  create(config(), "", &after);
  EXPECT_EQ(after, next + 1);
}

TEST_F(Bridge, DestroyWakesTheTasksWhateverTheAssetsSay) {
  std::shared_ptr<Player> kept = player;
  auto task = base::spawn("ask", [&] {
    EXPECT_TRUE(
        is(kept->host.Clipboard(std::chrono::nanoseconds(0)).err(), runtime::ErrHostClosed));
  });
  while (kept->host.Take(0, 0).count == 0) std::this_thread::yield();
  OneAsset::fail = true;
  EXPECT_EQ(game_destroy(game), GAME_STATUS_GAME_ERROR);
  OneAsset::fail = false;
  task.join();
  EXPECT_TRUE(kept->closed);
}

TEST_F(Bridge, InputIsRefusedWhole) {
  GameInputV1 action{40, GAME_INPUT_ACTION, 1, 0, 1, 0, 0, 1, 0};
  struct Case {
    const char* what;
    GameStatus status;
    const char* text;
    std::function<void(GameInputV1&)> change;
  };
  const char* const kInvalid = "invalid input event";
  const Case cases[] = {
      {"size", GAME_STATUS_ABI_MISMATCH, "input struct size mismatch",
       [](auto& e) { e.struct_size = 44; }},
      {"kind", GAME_STATUS_INVALID_ARGUMENT, kInvalid, [](auto& e) { e.kind = 4; }},
      {"an action's flags", GAME_STATUS_INVALID_ARGUMENT, kInvalid, [](auto& e) { e.flags = 1; }},
      {"a pointer's flags", GAME_STATUS_INVALID_ARGUMENT, kInvalid,
       [](auto& e) { e.kind = 3, e.flags = 4; }},
      {"value", GAME_STATUS_INVALID_ARGUMENT, kInvalid, [](auto& e) { e.value = INFINITY; }},
      {"reserved", GAME_STATUS_INVALID_ARGUMENT, kInvalid, [](auto& e) { e.reserved = 1; }},
      {"nothing", GAME_STATUS_OK, "", [](auto& e) { e.kind = 3, e.flags = 3; }},
  };
  for (const Case& c : cases) {
    GameInputV1 events[] = {action, action};
    c.change(events[1]);
    player->input.clear();
    EXPECT_EQ(game_submit_input(game, events, 2), c.status) << c.what;
    EXPECT_EQ(lasterror(), c.text) << c.what;
    EXPECT_EQ(player->input.size(), c.status == GAME_STATUS_OK ? 2u : 0u) << c.what;
  }
  EXPECT_EQ(game_submit_input(game, nullptr, 0), GAME_STATUS_OK);
  EXPECT_TRUE(player->input.empty());
  EXPECT_EQ(game_submit_input(game, nullptr, 1), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(game_submit_input(game, &action, GAME_INPUT_MAX_EVENTS + 1),
            GAME_STATUS_INVALID_ARGUMENT);
}

TEST_F(Bridge, RawPayloadsLieInsideTheBuffer) {
  GameRawInputV1 text{};
  text.struct_size = sizeof text;
  text.kind = GAME_RAW_TEXT;
  text.payload_offset = 2;
  text.payload_bytes = 3;
  const auto* bytes = reinterpret_cast<const uint8_t*>("hello");
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, 1, bytes, 5), GAME_STATUS_OK);
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, 1, bytes, 4), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(lasterror(), "invalid raw input event");
  text.payload_offset = 0xFFFFFFFF;
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, 1, bytes, 5), GAME_STATUS_INVALID_ARGUMENT)
      << "no wrapping";
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, GAME_RAW_INPUT_MAX_EVENTS + 1, bytes, 5),
            GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(lasterror(), "bad raw input buffers");

  text.payload_offset = 0;
  player->answer = base::errorf("not now");
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, 1, bytes, 5), GAME_STATUS_GAME_ERROR);
  start(kAll & ~GAME_CAPABILITY_RAW_INPUT);
  EXPECT_EQ(game_submit_raw_input_v1(game, &text, 1, bytes, 5), GAME_STATUS_UNSUPPORTED);
}

TEST_F(Bridge, LifecycleEvents) {
  auto send = [&](GameLifecycleV1 e) { return game_lifecycle(game, &e); };
  EXPECT_EQ(send({24, GAME_LIFECYCLE_SAFE_AREA, 100, 50, {10, 20}}), GAME_STATUS_OK);
  EXPECT_EQ(player->lifecycle.X, 10u);
  EXPECT_EQ(player->lifecycle.Y, 20u);
  EXPECT_EQ(send({24, GAME_LIFECYCLE_RESUME, 0, 0, {0, 1}}), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(send({20, GAME_LIFECYCLE_RESUME, 0, 0, {}}), GAME_STATUS_ABI_MISMATCH);
  player->answer = base::errorf("not now");
  EXPECT_EQ(send({24, GAME_LIFECYCLE_RESUME, 0, 0, {}}), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(lasterror(), "not now");
  EXPECT_EQ(game_update(game), GAME_STATUS_GAME_ERROR);
  start(kAll & ~GAME_CAPABILITY_VIRTUAL_SAFE_AREA);
  EXPECT_EQ(send({24, GAME_LIFECYCLE_SAFE_AREA, 100, 50, {}}), GAME_STATUS_INVALID_ARGUMENT);
}

TEST_F(Bridge, RendersOnEveryCall) {
  int frames = 0;
  player->draw = [&](runtime::RenderWriter& frame) {
    ++frames;
    frame.Rect(1, 2, 3, 4, 5, 0.1f, 0.2f, 0.3f, 0.4f);
    frame.Sprite(2, 9, 1, 2, 3, 4, 5, 6, 7, 8, 0.5, 90, 0.25, 0.75);
    return frame.Rect(3, 0, 0, 1, 1, 1, 1, 1, 1);
  };
  EXPECT_EQ(game_render_commands(game, nullptr, 0, &need), GAME_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(need, 2u) << "only the rectangles";
  GameRenderCommandV1 rects[2];
  EXPECT_EQ(game_render_commands(game, rects, 2, &need), GAME_STATUS_OK);
  EXPECT_EQ(rects[0].height, 5);
  EXPECT_EQ(rects[0].a, 0.4f);
  EXPECT_EQ(rects[1].layer, 3);

  GameRenderCommandV2 all[3];
  EXPECT_EQ(game_render_commands_v2(game, all, 3, &need), GAME_STATUS_OK);
  EXPECT_EQ(all[1].texture_id, 9u);
  EXPECT_EQ(all[1].source_height, 4);
  EXPECT_EQ(all[1].height, 8);
  EXPECT_EQ(all[1].opacity, 0.5);
  EXPECT_EQ(all[1].pivot_y, 0.75);
  EXPECT_EQ(game_render_commands_v2(game, nullptr, 3, &need), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(frames, 4);
}

// What each geometry kind says in the fields of a sprite, in the order of the record.
TEST_F(Bridge, GeometryTravelsInTheFieldsOfASprite) {
  runtime::RenderTables tables;
  tables.Vertices.resize(20);
  tables.Depths.resize(20);
  tables.Attributes.resize(20);
  tables.BodyVertices.resize(20);
  tables.Indices.resize(30);
  tables.BodyParams.resize(6);
  tables.Views.resize(8);
  tables.Palettes.resize(10);
  struct Case {
    runtime::RenderKind kind;
    uint32_t texture, flags;
    std::array<float, 8> places;  // source, then destination
    float pivot;
  };
  const Case cases[] = {
      {runtime::RenderTriangles, 12, 3, {}, 0},
      {runtime::RenderDepthTriangles, 12, 3, {}, 0},
      {runtime::RenderDepthMesh, 9, 3, {12}, 0},
      {runtime::RenderDepthMeshIndexed, 9, 6, {12, 24, 3}, 0},
      {runtime::RenderDepthBodyMesh, 9, 6, {12, 24, 3, 5, 7, 1}, 0},
      {runtime::RenderDepthSkinnedMesh, 9, 6, {0x1p24f, 24, 2, 8, 5, 7}, 1},
  };
  player->skinnedmeshes = {{.ID = (1 << 24) + 1, .Vertices = {{}}}};
  game_update(game);
  for (const Case& c : cases) {
    player->draw = [&](runtime::RenderWriter& frame) {
      runtime::RenderCommand piece{.Kind = c.kind, .Layer = -1, .TextureID = 9, .A = 0.5};
      piece.First = 12, piece.Count = 3, piece.FirstIndex = 24, piece.IndexCount = 6;
      piece.Body = 5, piece.View = 7, piece.Cull = 1;
      piece.Mesh = (1 << 24) + 1, piece.FirstJoint = 2, piece.JointCount = 8;
      Err err = frame.Geometry(piece, tables);
      EXPECT_EQ(err.text(), "");
      return err;
    };
    GameRenderCommandV2 out;
    ASSERT_EQ(game_render_commands_v2(game, &out, 1, &need), GAME_STATUS_OK);
    EXPECT_EQ(out.texture_id, c.texture) << c.kind;
    EXPECT_EQ(out.flags, c.flags) << c.kind;
    EXPECT_EQ(std::memcmp(&out.source_x, c.places.data(), sizeof c.places), 0) << c.kind;
    EXPECT_EQ(out.pivot_x, c.pivot) << c.kind;
    EXPECT_EQ(out.opacity, 0.5) << c.kind;
  }
}

TEST_F(Bridge, AFaultBecomesAStatus) {
  player->draw = [](auto&) -> Err { throw std::out_of_range("index 7"); };
  EXPECT_EQ(game_render_commands_v2(game, nullptr, 0, &need), GAME_STATUS_INTERNAL_ERROR);
  EXPECT_TRUE(lasterror().starts_with("panic: index 7\n  ")) << lasterror();
  EXPECT_LT(lasterror().size(), GAME_DIAGNOSTIC_BYTES) << "a host has no room for more";
  player->draw = [](auto&) -> Err { throw base::TaskEnd(); };
  EXPECT_EQ(game_render_commands_v2(game, nullptr, 0, &need), GAME_STATUS_INTERNAL_ERROR);
  EXPECT_TRUE(lasterror().starts_with("panic: base::TaskEnd\n")) << lasterror();
  EXPECT_EQ(game_update(game), GAME_STATUS_OK);
  EXPECT_EQ(lasterror(), "");

  player->answer = Err("ends in zeros\0\0"s);
  game_update(game);
  EXPECT_EQ(lasterror(), "ends in zeros");
}

TEST_F(Bridge, Framebuffers) {
  player->screen.Resize(4, 4);
  GameFramebufferInfoV1 info;
  EXPECT_EQ(game_framebuffers_v1(game, &info, 1, &need), GAME_STATUS_OK);
  EXPECT_EQ(need, 1u) << "an empty slot is skipped";
  EXPECT_EQ(info.surface_id, 5u);
  EXPECT_EQ(info.dirty_count, 1u);

  GameRectV1 rect;
  uint32_t generation = 0;
  EXPECT_EQ(game_framebuffer_dirty_v1(game, 5, nullptr, 0, &need, &generation),
            GAME_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(need, 1u);
  EXPECT_EQ(generation, 1u);
  EXPECT_EQ(game_framebuffer_dirty_v1(game, 5, &rect, 1, &need, &generation), GAME_STATUS_OK);
  EXPECT_EQ(rect.width, 4);
  EXPECT_EQ(game_framebuffer_dirty_v1(game, 6, &rect, 1, &need, &generation),
            GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(lasterror(), "no framebuffer 6");

  uint8_t pixels[64];
  EXPECT_EQ(game_framebuffer_copy_v1(game, 5, 1, &rect, pixels, 16, 64), GAME_STATUS_OK);
  EXPECT_EQ(game_framebuffer_copy_v1(game, 5, 1, &rect, pixels, 16, 63),
            GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(game_framebuffer_copy_v1(game, 5, 1, &rect, pixels, 16, (UINT64_C(1) << 40) + 1),
            GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(game_framebuffer_copy_v1(game, 5, 0, &rect, pixels, 16, 64), GAME_STATUS_NOT_FOUND);
  start(kAll & ~GAME_CAPABILITY_FRAMEBUFFERS);
  EXPECT_EQ(game_framebuffers_v1(game, &info, 1, &need), GAME_STATUS_UNSUPPORTED);
}

TEST_F(Bridge, HostRequestsNeedOneCapabilityOfMany) {
  uint32_t bytes;
  start(GAME_CAPABILITY_NOTIFICATIONS);
  EXPECT_EQ(game_host_requests_v1(game, nullptr, 0, &need, nullptr, 0, &bytes), GAME_STATUS_OK);
  start(GAME_CAPABILITY_FRAMEBUFFERS);
  EXPECT_EQ(game_host_requests_v1(game, nullptr, 0, &need, nullptr, 0, &bytes),
            GAME_STATUS_UNSUPPORTED);
}

TEST_F(Bridge, Sounds) {
  player->sounds.assign(70, {runtime::AudioPlay, 3, 4, 0.5});
  game_update(game);
  EXPECT_EQ(game_audio_events_v1(game, nullptr, 0, &need), GAME_STATUS_BUFFER_TOO_SMALL);
  EXPECT_EQ(need, 64u);
  GameAudioEventV1 events[64];
  EXPECT_EQ(game_audio_events_v1(game, events, 64, &need), GAME_STATUS_OK);
  EXPECT_EQ(events[63].loop_id, 4u);
  EXPECT_EQ(game_audio_events_v1(game, nullptr, 0, &need), GAME_STATUS_OK);

  EXPECT_EQ(game_audio_service_suspend_v1(game, 2), GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(game_audio_service_suspend_v1(game, 1), GAME_STATUS_OK);
  player->answer = base::errorf("no device");
  EXPECT_EQ(game_audio_service_initialize_v1(game, "/", 1), GAME_STATUS_UNSUPPORTED)
      << "the host plays instead";
  EXPECT_EQ(lasterror(), "no device");
  EXPECT_EQ(game_audio_service_reopen_v1(game), GAME_STATUS_GAME_ERROR);

  start(0);
  player->sounds = {{runtime::AudioPauseLoop, 0, 0, 0}};
  game_update(game);
  EXPECT_EQ(game_audio_events_v1(game, events, 64, &need), GAME_STATUS_GAME_ERROR);
  EXPECT_EQ(game_audio_events_v1(game, events, 64, &need), GAME_STATUS_OK)
      << "the refused ones are gone";
  EXPECT_EQ(game_audio_service_reopen_v1(game), GAME_STATUS_UNSUPPORTED);
}

TEST_F(Bridge, AssetFiles) {
  GameAssetInfoV1 info{};
  uint64_t asset = 0;
  EXPECT_EQ(game_asset_open_v1(game, 7, &info, &asset), GAME_STATUS_INVALID_ARGUMENT)
      << "no struct_size";
  info.struct_size = sizeof info;
  EXPECT_EQ(game_asset_open_v1(game, 8, &info, &asset), GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(lasterror(), "asset not found: 8");
  EXPECT_EQ(game_asset_open_v1(game, 7, &info, &asset), GAME_STATUS_OK);
  EXPECT_EQ(info.size, 5u);

  uint8_t bytes[16];
  need = 99;
  EXPECT_EQ(game_asset_read_v1(game, asset, bytes, GAME_ASSET_MAX_READ_BYTES + 1, &need),
            GAME_STATUS_INVALID_ARGUMENT);
  EXPECT_EQ(need, 99u);
  EXPECT_EQ(game_asset_read_v1(game, asset, bytes, 16, &need), GAME_STATUS_OK);
  EXPECT_EQ(need, 5u);
  EXPECT_EQ(game_asset_read_v1(game, 2, bytes, 16, &need), GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(game_asset_close_v1(game, 2), GAME_STATUS_NOT_FOUND);
  EXPECT_EQ(game_asset_close_v1(game, asset), GAME_STATUS_OK);

  Register({newplayer, kAll});
  unsetenv("GAME_ASSET_ROOT");
  create(config(), "", &game);
  EXPECT_EQ(game_asset_open_v1(game, 7, &info, &asset), GAME_STATUS_UNSUPPORTED);
  setenv("GAME_ASSET_ROOT", "/dev/null", true);
  testing::internal::CaptureStderr();
  EXPECT_EQ(create(config()), GAME_STATUS_GAME_ERROR);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "cbridge: game_create_v2: assets: open asset manifest: not a directory\n");
  EXPECT_TRUE(player->closed);
}

// Records of random numbers, of which some are small and some are what the field
// expects, so that many get past the first check.
TEST_F(Bridge, NoRecordEndsTheProcess) {
  std::mt19937 random(1);
  auto scramble = [&](auto& record) {
    uint32_t words[sizeof record / 4];
    for (uint32_t& word : words) {
      uint32_t v = random();
      word = v % 4 == 0 ? v : v % 4 == 1 ? v >> 27 : 0;
    }
    std::memcpy(static_cast<void*>(&record), words, sizeof record);
    if (random() % 16) record.struct_size = sizeof record;
  };
  int accepted = 0;
  std::vector<uint8_t> payload(64, 'x'), pixels(4096);
  player->screen.Resize(16, 16);
  for (int i = 0; i < 50000; ++i) {
    GameRawInputV1 raw;
    scramble(raw);
    accepted +=
        game_submit_raw_input_v1(game, &raw, 1, payload.data(), payload.size()) == GAME_STATUS_OK;
    GameInputV1 input;
    scramble(input);
    game_submit_input(game, &input, 1);
    GameLifecycleV1 event;
    scramble(event);
    game_lifecycle(game, &event);
    GameRectV1 rect{int32_t(random() % 40) - 10, int32_t(random()), int32_t(random() % 20),
                    int32_t(random() % 20)};
    if (i % 2) rect.y %= 16;
    game_framebuffer_copy_v1(game, 5, 1, &rect, pixels.data(), random() % 100,
                             random() % pixels.size());
  }
  EXPECT_GT(accepted, 100);
}

}  // namespace
}  // namespace cbridge
