/*
 * Drives an Instance through its public operations and looks at both ends: what the game behind it
 * received, and what the host could then fetch. The fixture makes a new game for each test and
 * leaves it in the global player, where a test sets what the game hands over or answers and reads
 * what reached it. Sounds, textures and meshes that a test puts there move on with the next
 * Update; drawing happens in Render through a function that the test sets. The checks of textures
 * and meshes, and Frame itself, are called directly without an Instance.
 */
#include "api/runtime/instance.h"

#include <gtest/gtest.h>

#include <cmath>

#include "api/runtime/player_test.h"

namespace runtime {
namespace {

// Whatever create makes last is what player points to, so a second create in a test takes player
// away from the fixture's own game.
struct InstanceTest : testing::Test {
  static Result<std::unique_ptr<Instance>> create(uint64_t seed) {
    HostConfig config{.Capabilities = CapabilityClipboard};
    return Instance::New(newplayer, seed, 640, 322, &config);
  }
  std::unique_ptr<Instance> game = std::move(*create(1));
};

// A size of zero is refused before a missing game is noticed: the same factory gives another error
// once the width is 10.
TEST_F(InstanceTest, NeedsAFactoryAGameAndAnInit) {
  EXPECT_EQ(Instance::New(nullptr, 1, 10, 10, nullptr).err().text(),
            "invalid runtime configuration");
  auto nothing = +[]() -> std::shared_ptr<Game> { return nullptr; };
  EXPECT_EQ(Instance::New(nothing, 1, 0, 10, nullptr).err().text(),
            "invalid runtime configuration");
  EXPECT_EQ(Instance::New(nothing, 1, 10, 10, nullptr).err().text(), "factory returned nil game");
  // Seed 13 makes Player::Init fail. From here on player is the refused game, which shows that it
  // had its config and was closed once.
  EXPECT_EQ(create(13).err().text(), "bad luck");
  EXPECT_EQ(player->config.Capabilities, CapabilityClipboard);
  EXPECT_EQ(player->closed, 1);
}

TEST_F(InstanceTest, InputIsCheckedWholeAndOrdered) {
  std::vector<InputEvent> events;
  // Each code is the event's place in the list, so codes 0, 1, 2, 3 carry sequences 5, 3, 3, 1.
  // The order 3, 1, 2, 0 shows that the two events of sequence 3 keep their places.
  for (uint64_t sequence : {5, 3, 3, 1})
    events.push_back({.Kind = InputAction, .Code = uint32_t(events.size()), .Sequence = sequence});
  EXPECT_FALSE(game->Input(events));
  std::vector<uint32_t> order;
  for (const InputEvent& e : player->input) order.push_back(e.Code);
  EXPECT_EQ(order, (std::vector<uint32_t>{3, 1, 2, 0}));

  // A kind out of range, and a value that is not finite. The good event before it must not get
  // through alone: the player would then hold one event, not the four of the earlier call.
  for (InputEvent bad :
       {InputEvent{.Kind = InputKind(4)}, InputEvent{.Kind = InputAxis, .Value = NAN}}) {
    EXPECT_TRUE(is(game->Input({events[0], bad}), ErrInvalidInput));
    EXPECT_EQ(player->input.size(), 4u);
  }
  EXPECT_FALSE(game->Input({}));
  EXPECT_TRUE(player->input.empty()) << "an empty list is delivered too";
}

TEST_F(InstanceTest, RawInputIsRecordedAndDeliveredWholeOrNotAtAll) {
  // Only the last record is bad, by its finger 33, yet it has the lowest sequence. Neither the
  // game nor the host's state may have seen the others when it is refused.
  std::vector<runtime::RawInput> batch = {
      {.Kind = RawKey, .Sequence = 9},
      {.Kind = RawSystemTheme, .Sequence = 2, .Flags = RawFlagThemeDark},
      {.Kind = RawSafeArea, .Sequence = 5, .X = 10, .Y = 20, .Width = 300, .Height = 400},
      {.Kind = RawClipboard, .Sequence = 7, .RequestID = 1, .Payload = "nobody asked"},
      {.Kind = RawTouch, .Sequence = 1, .Button = 33},
  };
  EXPECT_TRUE(is(game->RawInput(batch), ErrInvalidRawInput));
  EXPECT_TRUE(player->raw.empty());
  EXPECT_EQ(player->host.State().Theme, ThemeUnknown);
  EXPECT_FALSE(player->host.State().SafeArea);

  batch.pop_back();
  EXPECT_FALSE(game->RawInput(batch));
  std::vector<uint64_t> order;
  for (const auto& e : player->raw) order.push_back(e.Sequence);
  EXPECT_EQ(order, (std::vector<uint64_t>{2, 5, 7, 9}));
  // Sorted by sequence, the clipboard text with 7 comes third. An answer to a request that was
  // never made is still delivered.
  EXPECT_EQ(player->raw[2].Payload, "nobody asked");
  EXPECT_EQ(player->host.State().Theme, ThemeDark);
  EXPECT_EQ(player->host.State().SafeArea, (Rect{10, 20, 300, 400}));
}

TEST_F(InstanceTest, LifecycleEventsFitTheViewport) {
  auto text = [&](LifecycleEvent e) { return game->Lifecycle(e).text(); };
  const std::string safearea(ErrInvalidSafeArea.text), invalid = "invalid lifecycle event";
  EXPECT_EQ(text({LifecycleSafeArea, 0, 10, 0, 0}), safearea);
  // The sides come first, then the corner: 600 + 100 passes the width of 640, and 300 + 100 the
  // height of 322.
  EXPECT_EQ(text({LifecycleSafeArea, 100, 100, 600, 300}), safearea);
  // In 32 bits 0xFFFFFFFF + 1 is 0, which would seem to fit.
  EXPECT_EQ(text({LifecycleSafeArea, 0xFFFFFFFF, 10, 1, 0}), safearea) << "no wrapping";
  EXPECT_EQ(text({LifecycleSafeArea, 640, 322, 0, 0}), "");
  EXPECT_EQ(text({LifecycleKind(6)}), invalid);
  // A pause uses no position, so a value left in one is refused.
  EXPECT_EQ(text({LifecyclePause, 0, 0, 1, 0}), invalid);
  EXPECT_EQ(text({LifecycleViewportChanged, 0, 10}), invalid);

  // The size counts only once the game has accepted it: the same safe area fails after the refusal
  // and passes after the second try.
  player->answer = Err("the game is unwell");
  EXPECT_EQ(text({LifecycleViewportChanged, 800, 600}), "the game is unwell");
  player->answer = {};
  EXPECT_EQ(text({LifecycleSafeArea, 800, 600, 0, 0}), safearea) << "the viewport stays as it was";
  EXPECT_EQ(text({LifecycleViewportChanged, 800, 600}), "");
  EXPECT_EQ(text({LifecycleSafeArea, 800, 600, 0, 0}), "");
}

// The first 64 of 70 are kept, so the last one is number 63. The drain with room for 10 takes
// nothing, or the next one could not give all 64.
TEST_F(InstanceTest, KeepsSixtyFourSounds) {
  for (uint32_t i = 0; i < 70; ++i) player->sounds.push_back({.Kind = AudioPlay, .SoundID = i});
  EXPECT_FALSE(game->Update());
  EXPECT_EQ(*game->AudioEventCount(), 64u);
  EXPECT_EQ(game->DrainAudio(10).err().text(), "audio event buffer too small");
  EXPECT_EQ((*game->DrainAudio(64))[63].SoundID, 63u);
  EXPECT_EQ(*game->AudioEventCount(), 0u);

  AudioEvent pause{.Kind = AudioPauseLoop}, unknown{.Kind = AudioKind(8)};
  EXPECT_EQ(CheckAudioEvents({&pause, 1}, 0).text(), "audio event kind 6 needs CapabilityPause");
  EXPECT_FALSE(CheckAudioEvents({&pause, 1}, CapabilityPause));
  // With every capability bit set, an unknown kind still fails.
  EXPECT_EQ(CheckAudioEvents({&unknown, 1}, ~0ull).text(), "unknown audio event kind 8");
}

TEST(Texture, HasTheBytesOfItsSize) {
  struct Case {
    GameTexture texture;
    size_t bytes;
    const char* error;
  };
  // A pixel has 4 bytes, so 4096 x 4096 makes 67108864 and 2 x 2 needs 16. The texture of 4097 x 1
  // has the right number of bytes and fails by its side alone. A release needs an ID but no size.
  const Case cases[] = {
      {{0, 0, 0, {}, true}, 0, "invalid game texture: zero ID"},
      {{7, 0, 0, {}, true}, 0, ""},
      {{7, 0, 5}, 0, "invalid game texture: 7 is 0x5"},
      {{7, 4097, 1}, 4097 * 4, "invalid game texture: 7 is 4097x1"},
      {{7, 4096, 4096}, 67108864, ""},
      {{7, 2, 2}, 15, "invalid game texture: 7 has 15 bytes for 2x2"},
  };
  for (Case c : cases) {
    c.texture.Pixels.resize(c.bytes);
    Err err = ValidateTexture(c.texture);
    EXPECT_EQ(err.text(), c.error) << c.texture.Width << " wide";
    // The error must be recognisable as ErrInvalidTexture in each case that fails, and in no
    // other.
    EXPECT_EQ(is(err, ErrInvalidTexture), bool(err)) << err.text();
  }
}

TEST(SkinnedMesh, HasFiniteVerticesAndJointsOfThePalette) {
  const std::string vertex = "invalid skinned mesh: vertex not finite",
                    weight = "invalid skinned mesh: weight negative or joint past the palette";
  // Joint 71 is the highest allowed and has no weight, so the palette needs only 9 + 1 = 10
  // joints.
  SkinVertex good{.Joints = {3, 71, 9, 0}, .Weights = {0.5, 0, 0.5, 0}};
  // The vertex under test comes second, so a check that stops at the first would not find it.
  auto text = [](SkinVertex v) { return ValidateSkinnedMesh({.Vertices = {{}, v}}).text(); };
  EXPECT_EQ(text(good), "");
  EXPECT_EQ(ShapeOf({.Vertices = {good, {}}}).joints, 10u) << "joints without weight are not used";
  SkinVertex bad = good;
  bad.V = NAN;
  EXPECT_EQ(text(bad), vertex);
  for (float w : {-1.0f, INFINITY}) {
    bad = good;
    bad.Weights[3] = w;
    EXPECT_EQ(text(bad), weight) << w;
  }
  bad = good;
  bad.Joints[1] = 72;
  EXPECT_EQ(text(bad), weight) << "whatever its weight";
  EXPECT_EQ(ValidateSkinnedMesh({}).text(), "invalid skinned mesh: no vertices, or too many");
  EXPECT_EQ(ValidateSkinnedMesh({.Release = true}).text(), "");
}

TEST_F(InstanceTest, TheLastUploadOfAnIdWaits) {
  // Writes an upload as ID:width and a release as ID-, in the order in which the host would get
  // them.
  auto waiting = [&] {
    std::string list;
    auto textures = game->PendingTextures();
    for (const GameTexture& t : *textures)
      list += fmt::format("{}{} ", t.ID, t.Release ? "-" : fmt::format(":{}", t.Width));
    return list;
  };
  auto upload = [](uint32_t id, uint32_t width) {
    return GameTexture{id, width, 1, std::vector<uint8_t>(width * 4)};
  };
  // The second upload of 7 replaces the first and goes to the end, behind 8.
  player->textures = {upload(7, 1), upload(8, 2), upload(7, 3)};
  EXPECT_FALSE(game->Update());
  EXPECT_EQ(waiting(), "8:2 7:3 ");
  // The release of 8 replaces its waiting upload. Texture 9 has no width and stops the collecting,
  // so 5 does not arrive and the sound is not queued either.
  player->textures = {{.ID = 8, .Release = true}, upload(9, 0), upload(5, 1)};
  player->sounds = {{.Kind = AudioPlay}};
  EXPECT_EQ(game->Update().text(), "invalid game texture: 9 is 0x1");
  EXPECT_EQ(waiting(), "7:3 8- ") << "what follows a bad one is dropped";
  EXPECT_EQ(*game->AudioEventCount(), 0u);
  EXPECT_FALSE(game->TakeTexture(7));
  // Taking the same ID again is no error.
  EXPECT_FALSE(game->TakeTexture(7));
  EXPECT_EQ(waiting(), "8- ");
}

TEST_F(InstanceTest, AReleasedMeshIsNotDrawn) {
  // The mesh has one vertex without weights, so it needs no joints and the command can do without
  // a palette.
  player->draw = [](RenderWriter& frame) {
    RenderTables tables;
    tables.BodyParams.resize(1);
    tables.Views.resize(1);
    return frame.Geometry({.Kind = RenderDepthSkinnedMesh, .Mesh = 3}, tables);
  };
  player->skinnedmeshes = {{.ID = 3, .Vertices = {{}}}};
  EXPECT_FALSE(game->Update());
  EXPECT_TRUE(game->Render());
  // Taking removes the mesh from the waiting list but not from the shapes that frames are checked
  // against. Only the release does that, and then waits for the host itself.
  EXPECT_FALSE(game->TakeSkinnedMesh(3));
  EXPECT_TRUE(game->Render()) << "the host has it now";
  player->skinnedmeshes = {{.ID = 3, .Release = true}};
  EXPECT_FALSE(game->Update());
  EXPECT_FALSE(game->Render());
  EXPECT_EQ(game->PendingSkinnedMeshes()->size(), 1u);
}

TEST_F(InstanceTest, AFailedFrameLeavesTheLastOneShown) {
  player->draw = [](RenderWriter& frame) {
    // A refused command adds nothing, and the game can go on drawing: two commands are found
    // below, not three.
    EXPECT_TRUE(frame.Rect(0, INFINITY, 0, 1, 1, 0, 0, 0, 1));
    // The arguments differ from one another, so that two swapped fields would show.
    EXPECT_FALSE(frame.Tile(2, 7, 1, 2, 3, 4, 5, 6, 7, 8, 0.5, 9, 10));
    return frame.Geometry({.Kind = RenderTriangles, .Count = 3},
                          {.Vertices = {{1, 2}, {3, 4}, {5, 6}}});
  };
  auto shown = *game->Render();
  player->draw = [](RenderWriter& frame) {
    frame.Rect(0, 0, 0, 1, 1, 0, 0, 0, 1);
    return base::errorf("out of paint");
  };
  // Twice, because there are two frames: if a failed one changed places with the shown one, the
  // second failure would draw over it.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(game->Render().err().text(), "out of paint");
  ASSERT_EQ(shown.size(), 2u);
  EXPECT_EQ(shown[0].Kind, RenderTile);
  EXPECT_EQ(shown[0].SourceH, 4);
  EXPECT_EQ(shown[0].H, 8);
  EXPECT_EQ(shown[0].OffsetY, 10);
  ASSERT_EQ(game->Tables().Vertices.size(), 3u);
  EXPECT_EQ(game->Tables().Vertices[2].Y, 6);
}

TEST(Frame, PiecesOfGeometryShareTheTables) {
  MeshShapes shapes{{3, {.vertices = 8, .joints = 2}}};
  // Mesh 3 is known here only by its shape, 8 vertices and 2 joints.
  Frame frame(shapes);
  RenderTables flat{.Vertices = {{0, 0}, {1, 0}, {0, 1}}};
  RenderTables deep = flat;
  deep.Depths = {1, 2, 3};
  deep.Attributes.resize(3);
  deep.Indices = {0, 1, 2, 2, 1, 0};
  EXPECT_FALSE(frame.Geometry({.Kind = RenderTriangles, .Count = 3}, flat));
  EXPECT_TRUE(frame.Tables().Depths.empty());
  RenderCommand mesh{.Kind = RenderDepthMeshIndexed, .Count = 3, .FirstIndex = 3, .IndexCount = 3};
  EXPECT_FALSE(frame.Geometry(mesh, deep));
  EXPECT_FALSE(frame.Geometry(mesh, deep));
  EXPECT_FALSE(frame.Geometry({.Kind = RenderTriangles, .Count = 3}, flat));
  // Two pieces of 3 vertices lie before this one, hence First 6. The second deep piece keeps its
  // own offset of 3 behind the 6 indices of the first, hence 9.
  EXPECT_EQ(frame.Commands()[2].First, 6u);
  EXPECT_EQ(frame.Commands()[2].FirstIndex, 9u);
  // Once one piece has depths, the flat ones are filled with zeros, so that each depth stays
  // beside its vertex.
  EXPECT_EQ(frame.Tables().Depths, (std::vector<float>{0, 0, 0, 1, 2, 3, 1, 2, 3, 0, 0, 0}));
  EXPECT_EQ(frame.Tables().Attributes.size(), 12u);

  // In 32 bits 0xFFFFFFFF + 2 is 1, which would lie within the 3 vertices.
  EXPECT_TRUE(frame.Geometry({.Kind = RenderTriangles, .First = 0xFFFFFFFF, .Count = 2}, flat));
  EXPECT_TRUE(frame.Geometry({.Kind = RenderDepthTriangles, .Count = 3}, flat)) << "without depths";
  deep.BodyParams.resize(1);
  deep.Views.resize(1);
  deep.Palettes.resize(2);
  RenderCommand body{.Kind = RenderDepthSkinnedMesh, .Mesh = 3, .JointCount = 2};
  EXPECT_TRUE(frame.Geometry(body, flat)) << "without a place";
  body.JointCount = 1;
  EXPECT_TRUE(frame.Geometry(body, deep)) << "without all of its joints";
  body.JointCount = 2, body.Mesh = 4;
  EXPECT_TRUE(frame.Geometry(body, deep)) << "a mesh that nobody handed over";
  body.Mesh = 3;
  // The chosen indices are 2, 1, 0, and with 2 vertices the highest allowed is 1.
  mesh.Count = 2;
  EXPECT_TRUE(frame.Geometry(mesh, deep)) << "with an index past its vertices";
  EXPECT_EQ(frame.Commands().size(), 4u);
  // The body that was refused in three ways passes once its place, joints and mesh are all right.
  EXPECT_FALSE(frame.Geometry(body, deep));
}

TEST_F(InstanceTest, ClosesOnce) {
  player->host.SetClipboard("text");
  EXPECT_EQ(game->TakeHostRequests(0, 0)->count, 1u);
  EXPECT_FALSE(game->Close());
  // The host object outlives the close because player still shares the game, so it can be asked
  // and refuses.
  EXPECT_TRUE(is(player->host.SetClipboard("text"), ErrHostClosed));
  EXPECT_EQ(player->closed, 1);
  EXPECT_TRUE(is(game->Close(), ErrClosed));
  EXPECT_TRUE(is(game->Update(), ErrClosed));
  EXPECT_TRUE(is(game->Render().err(), ErrClosed));
  EXPECT_EQ(player->closed, 1);
}

}  // namespace
}  // namespace runtime
