/*
 * Checks the rounding of safe areas and the rule that reporters speak only of changes. The tests
 * of pure arithmetic need no window. The others share a fixture with a hidden window on SDL's
 * dummy driver, where overrides and injected records play the system. Each polls a reporter into
 * the batch, then empties it with take, which fails unless exactly one record is there.
 */
#include "native/input/reporters.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game_runtime {

// GoogleTest finds PrintTo by the namespace of its argument, so both overloads stand outside the
// unnamed one.
void PrintTo(const PixelRect& r, std::ostream* out) {
  *out << r.x << ',' << r.y << ' ' << r.w << 'x' << r.h;
}
void PrintTo(const VirtualRect& r, std::ostream* out) {
  PrintTo(PixelRect{r.x, r.y, r.w, r.h}, out);
}

namespace {

class ReportersTest : public testing::Test {
 protected:
  void SetUp() override {
    // The hint must be set before SDL_Init picks a driver. The dummy one needs no screen.
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    window = SDL_CreateWindow("", 320, 200, SDL_WINDOW_HIDDEN);
    display = SDL_GetDisplayForWindow(window);
  }
  // SDL_Quit also destroys the window.
  void TearDown() override { SDL_Quit(); }

  // The only record since the last time.
  GameRawInputV1 take() {
    EXPECT_EQ(batch.records().size(), 1);
    // An empty batch has already failed the test; a blank record lets it go on without reading
    // past the end.
    GameRawInputV1 record = batch.records().empty() ? GameRawInputV1{} : batch.records()[0];
    batch.Clear();
    return record;
  }

  SDL_Window* window;
  uint32_t display;
  RawInputBatch batch;
};

TEST(SafeArea, IsRoundedInwardAndCutToTheWindow) {
  // The left edge 16.5 goes up to 17, the right edge 466.5 down to 466.
  EXPECT_EQ(ToPixels({11, 0, 300, 200}, 1.5, 700, 400), (PixelRect{17, 0, 449, 300}));
  // Density 0 counts as 1. The edges -5 and 995 are cut to 0 and 700, the bottom 1010 to 400.
  EXPECT_EQ(ToPixels({-5, 10, 1000, 1000}, 0, 700, 400), (PixelRect{0, 10, 700, 390}));
  // Wholly to the right of the window: the left edge stops at 700 and no width is left.
  EXPECT_EQ(ToPixels({800, 0, 10, 10}, 1, 700, 400), (PixelRect{700, 0, 0, 10}));
}

TEST(SafeArea, InTheViewport) {
  const VirtualRect whole{0, 0, 640, 322};
  // 0.005 lies within the tolerance and goes to 0, not up to 1.
  EXPECT_EQ(SafeRectInVirtual(-3.2f, 0.005f, 640.004f, 322, 640, 322), whole);
  EXPECT_EQ(SafeRectInVirtual(10.2f, 20, 600.9f, 300, 640, 322), (VirtualRect{11, 20, 589, 280}));
  // The right edge lies left of the left one.
  EXPECT_EQ(SafeRectInVirtual(300, 0, 200, 322, 640, 322), whole);
  EXPECT_EQ(SafeRectInVirtual(NAN, 0, 1e30f, 322, 640, 322), whole);

  // The comma operators do both assignments and then return true.
  auto half = [](float x, float y, float* vx, float* vy) { return *vx = x / 2, *vy = y / 2, true; };
  EXPECT_EQ(VirtualSafeArea({20, 0, 400, 200}, half, 640, 322), (VirtualRect{10, 0, 200, 100}));
  EXPECT_EQ(VirtualSafeArea({20, 0, 0, 200}, half, 640, 322), whole);

  VirtualRect area;
  VirtualSafeAreaReporter reporter([&] { return area; });
  GameLifecycleV1 event;
  EXPECT_FALSE(reporter.Poll(event)) << "nothing is empty";
  area = {10, 20, 600, 300};
  EXPECT_TRUE(reporter.Poll(event));
  EXPECT_EQ(event.kind, GAME_LIFECYCLE_SAFE_AREA);
  // Two numbers in one comparison: 600 and 300, then 10 and 20 below.
  EXPECT_EQ(event.viewport_width * 1000 + event.viewport_height, 600300);
  EXPECT_EQ(event.reserved[0] * 1000 + event.reserved[1], 10020);
  EXPECT_FALSE(reporter.Poll(event));
}

TEST_F(ReportersTest, TellOnlyWhatIsNew) {
  SafeAreaReporter reporter(window);
  EXPECT_TRUE(reporter.Poll(batch)) << "the first time always";
  EXPECT_EQ(RectOf(take()), (PixelRect{0, 0, 320, 200}));
  // The source is new but its answer is not, so there is nothing to tell.
  reporter.Override({0, 0, 320, 200});
  EXPECT_FALSE(reporter.Poll(batch));
  // The state keeps the height of -1, and two such states are equal; only the record shows 0.
  reporter.Override({0, 30, 320, -1});
  EXPECT_TRUE(reporter.Poll(batch));
  EXPECT_FALSE(reporter.Poll(batch));
  EXPECT_EQ(RectOf(take()), (PixelRect{0, 30, 320, 0}));
  // Initial does not compare, so it repeats a state that was just reported.
  reporter.Initial(batch);
  EXPECT_EQ(take().kind, GAME_RAW_SAFE_AREA) << "also what is old";
}

TEST_F(ReportersTest, AHiddenKeyboardHasNoPlace) {
  SoftKeyboardReporter reporter(window);
  reporter.Override({true, {0, 100, 320, 100}});
  reporter.Initial(batch);
  GameRawInputV1 shown = take();
  EXPECT_EQ(shown.flags, GAME_RAW_FLAG_DOWN);
  EXPECT_EQ(shown.y, 100);
  // The frame is the same as before; the change of shown alone makes the news.
  reporter.Override({false, {0, 100, 320, 100}});
  EXPECT_TRUE(reporter.Poll(batch));
  EXPECT_FALSE(reporter.Poll(batch));
  GameRawInputV1 hidden = take();
  EXPECT_EQ(hidden.flags + hidden.width + hidden.height, 0);
  EXPECT_EQ(hidden.y, 0);
}

TEST_F(ReportersTest, FoldsAreOnTheWindowsDisplayUnlessSaidOtherwise) {
  FoldReporter reporter(window);
  reporter.Initial(batch);
  GameRawInputV1 none = take();
  EXPECT_EQ(none.flags, 0);
  EXPECT_EQ(none.button, display);

  // 0x8004 brings bits that are no fold flags and must not come out again. The button stays 0, so
  // the window's display is filled in.
  GameRawInputV1 record{.flags = GAME_RAW_FLAG_DOWN | GAME_RAW_FLAG_FOLD_VERTICAL | 0x8004,
                        .x = 150,
                        .width = 20,
                        .height = 200};
  reporter.Override(FoldFromRecord(record));
  EXPECT_TRUE(reporter.Poll(batch));
  GameRawInputV1 fold = take();
  EXPECT_EQ(fold.flags, GAME_RAW_FLAG_DOWN | GAME_RAW_FLAG_FOLD_VERTICAL);
  EXPECT_EQ(RectOf(fold), (PixelRect{150, 0, 20, 200}));
  EXPECT_EQ(fold.button, display);

  // Without the down flag the area is dropped, though the record still has one.
  record.flags = 0;
  record.button = 3;
  EXPECT_EQ(FoldFromRecord(record), (FoldState{.display = 3}));
}

TEST_F(ReportersTest, EveryChangeOfTheTheme) {
  SDL_SystemTheme theme = SDL_SYSTEM_THEME_LIGHT;
  // Capitals do not match.
  EXPECT_FALSE(ParseTheme("Dark", theme));
  EXPECT_TRUE(ParseTheme("dark", theme));
  SystemThemeReporter reporter;
  reporter.Override(theme);
  SDL_Event event{.type = SDL_EVENT_SYSTEM_THEME_CHANGED};
  event.common.timestamp = 77;
  EXPECT_TRUE(reporter.Translate(event, batch));
  GameRawInputV1 dark = take();
  EXPECT_EQ(dark.flags, GAME_RAW_FLAG_THEME_DARK);
  EXPECT_EQ(dark.timestamp_ns, 77);
  EXPECT_EQ(ThemeFromFlags(dark.flags), SDL_SYSTEM_THEME_DARK);
  // Equal to the flags of neither theme.
  EXPECT_EQ(ThemeFromFlags(0x300), SDL_SYSTEM_THEME_UNKNOWN);
  event.type = SDL_EVENT_LOCALE_CHANGED;
  EXPECT_FALSE(reporter.Translate(event, batch));
}

TEST_F(ReportersTest, DisplaysComeAndGo) {
  ExternalDisplayReporter reporter(window);
  // The dummy driver has a single display, and the reporter leaves out the window's own.
  EXPECT_FALSE(reporter.Poll(batch)) << "there is only the window's own";
  GameRawInputV1 plug{
      .flags = GAME_RAW_FLAG_DOWN, .button = 7, .width = 1920, .height = 1080, .pixel_density = 2};
  // Starts before the first report, so that the text compared at the end holds both lines.
  testing::internal::CaptureStderr();
  reporter.Inject(plug);
  EXPECT_TRUE(reporter.Poll(batch));
  GameRawInputV1 there = take();
  EXPECT_EQ(there.flags + there.button, GAME_RAW_FLAG_DOWN + 7);
  // The density of 2 is kept and the scale, which was not given, becomes 1.
  EXPECT_EQ(there.pixel_density + there.display_scale, 3);
  ASSERT_TRUE(reporter.Find(7));
  // Plugging in the same display again replaces the entry with an equal one.
  reporter.Inject(plug);
  EXPECT_FALSE(reporter.Poll(batch));

  plug.flags = 0;
  reporter.Inject(plug);
  EXPECT_TRUE(reporter.Poll(batch));
  EXPECT_EQ(take().flags, 0);
  EXPECT_FALSE(reporter.Find(7));
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "External display 7: 1920x1080 pixels (automation)\nExternal display 7: gone\n");
}

}  // namespace
}  // namespace game_runtime
