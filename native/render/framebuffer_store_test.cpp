// Framebuffers of a made-up core, drawn by SDL's software renderer and read back.

#include "native/render/framebuffer_store.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "native/render/external_display.h"
#include "native/render/pixels.h"

namespace game_runtime {
namespace {

// One framebuffer a colour, that does what the store fears.
struct Source : FramebufferSource {
  // `info` is what the core lists, `generation` what it has by now. A test that moves only one of
  // them acts out a resize between the listing and the copying.
  struct Surface {
    GameFramebufferInfoV1 info;
    uint32_t pixel;
    std::vector<GameRectV1> dirty;
    uint32_t generation = 1;  // now; the info may be older
  };
  std::vector<Surface> surfaces;
  using Rects = std::vector<std::array<int, 4>>;
  // Rectangles that Copy() has filled, in order; a refused one is not among them.
  Rects copied;
  // Counts down with each Copy(), and the call that finds 0 is refused. Set to 1, the first copy
  // passes, the second fails and later ones pass again; from -1 it only moves further from 0.
  int copies_until_resized = -1;

  // The reference points into a vector, so another add() may leave it dangling. Tests that keep
  // one add a single surface.
  Surface& add(uint32_t id, int w, int h, uint32_t pixel, uint32_t format = GAME_PIXEL_XRGB8888) {
    surfaces.push_back({{.struct_size = sizeof(GameFramebufferInfoV1),
                         .surface_id = id,
                         .generation = 1,
                         .format = format,
                         .width = uint32_t(w),
                         .height = uint32_t(h),
                         .flags = GAME_FRAMEBUFFER_VISIBLE,
                         .dest_width = float(w),
                         .dest_height = float(h)},
                        pixel});
    return surfaces.back();
  }
  Surface& find(uint32_t id) {
    return *std::ranges::find(surfaces, id, [](const Surface& s) { return s.info.surface_id; });
  }

  GameStatus Infos(GameFramebufferInfoV1* out, uint32_t capacity, uint32_t* count) override {
    *count = uint32_t(surfaces.size());
    // The count is written before this check, so a caller whose buffer is too small learns how
    // much room to make.
    if (capacity < *count) return GAME_STATUS_BUFFER_TOO_SMALL;
    for (Surface& s : surfaces) {
      s.info.dirty_count = uint32_t(s.dirty.size());
      *out++ = s.info;
    }
    return GAME_STATUS_OK;
  }
  GameStatus Dirty(uint32_t id, GameRectV1* out, uint32_t capacity, uint32_t* count,
                   uint32_t* generation) override {
    Surface& s = find(id);
    *count = uint32_t(s.dirty.size());
    if (capacity < *count) return GAME_STATUS_BUFFER_TOO_SMALL;
    std::ranges::copy(s.dirty, out);
    // A rectangle is handed out once. If its copy then fails it cannot be asked for again, and the
    // whole surface has to be copied later.
    s.dirty.clear();
    *generation = s.generation;
    return GAME_STATUS_OK;
  }
  GameStatus Copy(uint32_t id, uint32_t generation, const GameRectV1* r, uint8_t* dst,
                  uint32_t pitch, uint64_t bytes) override {
    Surface& s = find(id);
    // The countdown stands first so that it moves with each call, whatever the generation.
    if (copies_until_resized-- == 0 || generation != s.generation) return GAME_STATUS_NOT_FOUND;
    // The last row needs only its own pixels, not a full pitch: 32 by 32 with a pitch of 128 takes
    // 128 * 31 + 32 * 4 = 4096 bytes.
    EXPECT_LE(uint64_t(pitch) * (r->height - 1) + r->width * 4, bytes);
    for (int y = 0; y < r->height; ++y)
      std::fill_n(reinterpret_cast<uint32_t*>(dst + pitch * y), r->width, s.pixel);
    copied.push_back({r->x, r->y, r->width, r->height});
    return GAME_STATUS_OK;
  }
};

class FramebufferStoreTest : public testing::Test {
 protected:
  static constexpr int kSide = 64;

  void SetUp() override {
    // Must come before SDL_Init, which picks the driver; the dummy one needs no screen.
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    ASSERT_TRUE(SDL_CreateWindowAndRenderer("", kSide, kSide, 0, &window, &renderer));
    store.emplace(renderer);
  }
  void TearDown() override {
    // The store's textures belong to the renderer, so they go while SDL is still running.
    store.reset();
    SDL_Quit();
  }

  // Whether anything changed; the rectangles copied are in source.copied.
  bool sync(bool want_ok = true) {
    source.copied.clear();
    bool ok, changed = store->Sync(source, ok);
    EXPECT_EQ(ok, want_ok);
    return changed;
  }
  // Draws afresh over black, so 0 means that nothing covers the place. The bytes come blue first:
  // 0x112233 is read as 33 22 11. 0xbad stands for a read that did not give exactly one pixel.
  uint32_t pixel(int x, int y) {
    SDL_SetRenderDrawColor(renderer, 0, 0, 0, 255);
    SDL_RenderClear(renderer);
    EXPECT_TRUE(store->Draw());
    std::vector<uint8_t> read;
    EXPECT_TRUE(ReadWindowPixels(renderer, {x, y, 1, 1}, read));
    return read.size() == 4 ? read[2] << 16 | read[1] << 8 | read[0] : 0xbad;
  }

  SDL_Window* window;
  SDL_Renderer* renderer;
  Source source;
  std::optional<FramebufferStore> store;
};

TEST_F(FramebufferStoreTest, CopiesAllAtFirstAndThenWhatHasChanged) {
  source.add(1, 32, 32, 0x112233);
  EXPECT_TRUE(sync());
  EXPECT_EQ(source.copied, (Source::Rects{{0, 0, 32, 32}}));
  EXPECT_FALSE(sync());
  EXPECT_TRUE(source.copied.empty());

  // On a surface 32 wide, the second ends at 30 + 3 = 33 and the last begins at -1.
  source.find(1).dirty = {{1, 2, 3, 4}, {30, 0, 3, 1}, {5, 5, 1, 1}, {-1, 0, 2, 2}};
  EXPECT_TRUE(sync());
  EXPECT_EQ(source.copied, (Source::Rects{{1, 2, 3, 4}, {5, 5, 1, 1}}))
      << "what is not inside is left out";
}

TEST_F(FramebufferStoreTest, AlphaCountsOnlyWhereThereIsSome) {
  // The top byte is 0 in both colours, but only the ARGB surface takes it for alpha.
  source.add(1, 32, 32, 0x00ff8000);
  source.add(2, 32, 32, 0x000000ff, GAME_PIXEL_ARGB8888);  // transparent, and on top
  sync();
  EXPECT_EQ(pixel(3, 3), 0xff8000);
}

TEST_F(FramebufferStoreTest, LayersDecideThenIds) {
  source.add(5, 32, 32, 0x555555).info.layer = 1;
  source.add(2, 32, 32, 0x222222);
  source.add(3, 32, 32, 0x333333);
  sync();
  EXPECT_EQ(pixel(0, 0), 0x555555);
  // Now below the other two, which share layer 0, so the higher id is on top. No pixel is dirty,
  // yet Sync() must report a change.
  source.find(5).info.layer = -1;
  EXPECT_TRUE(sync());
  EXPECT_EQ(pixel(0, 0), 0x333333);
  // Takes effect in Draw(), without another Sync().
  store->ShowElsewhere(3);
  EXPECT_EQ(pixel(0, 0), 0x222222);
  source.surfaces.clear();
  EXPECT_TRUE(sync());
  EXPECT_EQ(pixel(0, 0), 0);
}

TEST_F(FramebufferStoreTest, PlacementIsInPixelsWhateverTheViewport) {
  // Scales by 64 / 640 = 0.1, which would shrink the 8 by 8 picture to less than a pixel if Draw()
  // kept to it.
  SDL_SetRenderLogicalPresentation(renderer, 640, 322, SDL_LOGICAL_PRESENTATION_LETTERBOX);
  auto& info = source.add(1, 8, 8, 0xabcdef).info;
  info.dest_x = 40;
  info.dest_y = 56;
  sync();
  EXPECT_EQ(pixel(40, 56), 0xabcdef);
  EXPECT_EQ(pixel(39, 56), 0);
  info.flags |= GAME_FRAMEBUFFER_FIT | GAME_FRAMEBUFFER_FILL;
  sync();
  EXPECT_EQ(pixel(0, 0), 0xabcdef);
}

TEST_F(FramebufferStoreTest, SurvivesACoreThatResizesInBetween) {
  auto& surface = source.add(1, 32, 32, 0x111111);
  sync();

  // After the list was made: nothing is copied, and all of it in the next frame.
  surface.generation = 2;
  surface.dirty = {{0, 0, 1, 1}};
  EXPECT_FALSE(sync());
  EXPECT_TRUE(source.copied.empty());
  // The list has caught up. The dirty rectangle was never copied, so the surface now comes whole.
  surface.info.generation = 2;
  EXPECT_TRUE(sync());
  EXPECT_EQ(source.copied, (Source::Rects{{0, 0, 32, 32}}));

  // While rectangles are being copied.
  surface.dirty = {{0, 0, 1, 1}, {1, 0, 1, 1}, {2, 0, 1, 1}};
  source.copies_until_resized = 1;
  sync();
  // The counter would have let the third rectangle through, so 1 also shows that the store stops
  // at the first refusal.
  EXPECT_EQ(source.copied.size(), 1);
  sync();
  EXPECT_EQ(source.copied, (Source::Rects{{0, 0, 32, 32}}));
}

TEST_F(FramebufferStoreTest, SizesComeAndGo) {
  auto& info = source.add(1, 32, 32, 0x111111).info;
  sync();
  // Losing its size is a change once; after that the empty surface is no news.
  info.width = 0;
  EXPECT_TRUE(sync());
  EXPECT_FALSE(sync());
  EXPECT_EQ(pixel(0, 0), 0);
  info.width = 16;
  EXPECT_TRUE(sync());
  EXPECT_EQ(source.copied, (Source::Rects{{0, 0, 16, 32}}));
}

TEST_F(FramebufferStoreTest, LeavesOutWhatTheRendererCannotHold) {
  source.add(1, -1, 8, 0x111111);  // four thousand million pixels wide
  source.add(2, 8, 8, 0x222222);
  source.add(3, 8, 8, 0x333333, 7);
  testing::internal::CaptureStderr();
  // Two rounds, yet one message for each refused surface: the refusal is remembered, here until
  // the size changes.
  sync();
  sync();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "SDL_CreateTexture(framebuffer 1) failed: Texture dimensions can't be 0\n"
            "SDL_CreateTexture(framebuffer 3) failed: unknown pixel format 7\n");
  EXPECT_EQ(pixel(0, 0), 0x222222);
  source.find(1).info.width = source.find(1).info.height = 4;
  EXPECT_TRUE(sync()) << "a size that fits is shown";
}

TEST_F(FramebufferStoreTest, CopiesAllAgainWhenTheTexturesAreGone) {
  source.add(1, 32, 32, 0x112233);
  // Nothing is dirty in either round, so the whole copy can only come from the call under test.
  for (auto lost : {&FramebufferStore::Recreate, &FramebufferStore::ReloadAll}) {
    SCOPED_TRACE(lost == &FramebufferStore::Recreate ? "Recreate" : "ReloadAll");
    sync();
    ((*store).*lost)();
    EXPECT_TRUE(sync());
    EXPECT_EQ(source.copied, (Source::Rects{{0, 0, 32, 32}}));
    EXPECT_EQ(pixel(0, 0), 0x112233);
  }
}

TEST_F(FramebufferStoreTest, RefusesNonsense) {
  // 0 means no surface in ShowElsewhere(), so it cannot be an id as well.
  source.add(0, 8, 8, 0);
  sync(false);
}

TEST_F(FramebufferStoreTest, AnotherDisplayGetsTheSameRectangles) {
  source.add(1, 32, 32, 0x00123456);
  ExternalDisplayView view;
  ASSERT_TRUE(
      view.Show(1, {.id = 9, .width = 128, .height = 64, .pixel_density = 2, .injected = true}));
  // Dirty() gives its rectangles only once, so the view cannot ask for itself and copies what the
  // store reports.
  store->SetCopyObserver([&](const auto& info, uint32_t generation, const GameRectV1& rect) {
    view.Copy(source, info, generation, rect);
  });
  sync();
  EXPECT_TRUE(view.Dirty());
  std::vector<uint8_t> pixels;
  ASSERT_TRUE(view.Readback({0, 0, 64, 32}, pixels));
  // The 32 by 32 picture grows to the height of 64 and is then 64 wide, so it starts at x = (128 -
  // 64) / 2 = 32.
  EXPECT_EQ(pixels[0], 0) << "bars beside a square picture";
  EXPECT_EQ(pixels[32 * 4], 0x56);
  EXPECT_EQ(pixels[32 * 4 + 2], 0x12);
  view.Hide();
  EXPECT_FALSE(view.Shown());
}

}  // namespace
}  // namespace game_runtime
