#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

// ---- Islands ----

constexpr layoutin portrait{.pw = 390, .ph = 844, .chrome = true};

std::string find(layoutin in) {
  std::string s;
  for (const island& is : islands(computelayout(in)))
    s += fmt::format("{}/{}{} ", int(is.kind), int(is.side), is.r.String());
  return s;
}

TEST(Islands, AreWhereTheDisplayHasNoPixelsOrTheWindowHasRoom) {
  struct {
    Rectangle safe;
    const char* found;
    const char* given = "";  // by the person
  } cases[] = {
      {Rect(0, 59, 390, 844), "1/0[132 11] [258 48] "},
      {Rect(0, 47, 390, 844), "2/0[91 0] [300 30] "},
      {Rect(0, 20, 390, 844), "3/0[177 4] [213 9] "},
      {Rect(0, 0, 390, 844), "3/3[177 816] [213 821] "},
      {Rect(0, 59, 390, 844), "3/0[177 23] [213 28] ", "none"},
      {Rect(0, 59, 390, 844), "1/0[10 5] [110 35] ", "10, 5,100 ,30"},
      {Rect(0, 59, 390, 844), "1/0[132 11] [258 48] ", "10,5,100"},
      {Rect(0, 59, 390, 844), "1/0[132 11] [258 48] ", "10,5,100,30,1"},
  };
  for (auto& c : cases) {
    setenv("PELLAGO_ISLAND", c.given, 1);
    layoutin in = portrait;
    in.safe = c.safe;
    EXPECT_EQ(find(in), c.found) << c.safe.String() << c.given;
  }
  unsetenv("PELLAGO_ISLAND");

  layoutin wide{.pw = 844, .ph = 390, .safe = Rect(50, 0, 844, 390), .chrome = true};
  EXPECT_EQ(find(wide), "3/1[23 177] [28 213] ");
  wide.safe = Rect(50, 0, 794, 390);
  EXPECT_EQ(find(wide), "3/1[23 177] [28 213] 3/2[817 177] [822 213] ");
  wide.cover = true;
  wide.ph = 300;  // four buttons leave no room for a tile on the left
  EXPECT_EQ(find(wide), "4/2[797 134] [841 167] ");
  wide = {.pw = 844, .ph = 500, .safe = Rect(60, 0, 844, 500), .cover = true, .chrome = true};
  EXPECT_EQ(find(wide), "4/1[6 127] [54 163] ");
  wide.chrome = false;
  EXPECT_EQ(find(wide), "");
}

TEST(Islands, ThePillGrowsAndThenShowsItsMap) {
  layoutin in = portrait;
  in.safe = Rect(0, 59, 390, 844);
  const island is = islands(computelayout(in))[0];
  const viewport v{{1000, 500}, Rect(0, 0, 500, 500), 1, 0, 0};
  const std::vector<uint8_t> kernel(4 * 1000 * 500, 200);
  const Rectangle map = pillmap(is, v.size, 1) - is.pill.Min;
  const RGBA thumb = thumbnail(kernel, 1000, 500, draw::Dx(map), draw::Dy(map));
  EXPECT_EQ(thumb.px.back(), (colour{200, 200, 200, 255}));
  EXPECT_EQ(mapview(map, v).Max, (Point{map.Min.X + draw::Dx(map) / 2, map.Max.Y}));

  const RGBA open = renderpill(is, 1, v, thumb, 1), half = renderpill(is, 0.3f, v, thumb, 1);
  const Point middle{open.w * 3 / 4, open.h / 2};
  EXPECT_EQ(open.row(2)[open.w / 2], colourpal.pill);
  EXPECT_GT(open.row(middle.Y)[middle.X].r, 90);  // the screen, faintly
  EXPECT_EQ(half.row(open.h - 1)[open.w / 2].a, 0);
  EXPECT_EQ(half.row(open.h / 4)[open.w / 2], colourpal.pill);
}

// ---- Moving the view ----

class Panning : public ScreenTest {
 protected:
  // A window of 800 x 600 shows a part of 1600 x 1200.
  explicit Panning(Options options = {.ScreenSize = {1600, 1200}})
      : ScreenTest((TouchDevice = true, std::move(options)), kPhone) {
    display->pixelw = 800;
    display->pixelh = 660;
    display->density = 1;
    display->safe = Rect(0, 60, 800, 660);
    s.resized();
  }

  Vec offset() {
    std::lock_guard lock(s.inmu);
    const struct viewport& v = s.viewport();
    return {v.ox, v.oy};
  }
  Rectangle open() {
    const island is = islands(s.curlayout()).at(0);
    touch(runtime::TouchDown, double(is.target.Min.X), double(is.target.Min.Y));
    touch(runtime::TouchUp, 0, 0);
    EXPECT_TRUE(s.pill.isopen());
    return pillmap(is, {1600, 1200}, 1);
  }
};

TEST_F(Panning, ATouchOnTheMapMovesTheViewThere) {
  const Rectangle map = open();
  touch(runtime::TouchDown, double(map.Max.X - 1), double(map.Max.Y - 1));
  EXPECT_EQ(offset(), (Vec{800, 600}));
  touch(runtime::TouchMotion, double(map.Max.X - 1 - draw::Dx(map) / 4), double(map.Max.Y - 1));
  EXPECT_NEAR(offset().x, 400, 8);
  EXPECT_EQ(display->fb.Info().DestX, float(-offset().x));
  touch(runtime::TouchUp, 0, 0);
  EXPECT_FALSE(s.pill.isopen());
}

TEST_F(Panning, AFlungViewGlidesOnAndStops) {
  open();
  touch(runtime::TouchDown, 700, 640);
  for (int i = 1; i <= 5; i++) {
    now += 10ms;
    touch(runtime::TouchMotion, 700 - 10 * i, 640);
  }
  EXPECT_EQ(offset(), (Vec{50, 0}));
  touch(runtime::TouchUp, 650, 640);
  for (bool flies = true; flies; std::this_thread::sleep_for(5ms)) {
    std::lock_guard lock(s.inmu);
    flies = s.pill.flies();
  }
  EXPECT_NEAR(offset().x, 50 + 325, 10);  // 1000 pixels a second, for 325 ms
  EXPECT_EQ(offset().y, 0);
}

TEST_F(Panning, ARelayoutClosesThePillForGood) {
  open();
  s.resized();
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(display->pan.Info().Flags, 0u);
  EXPECT_FALSE(s.pill.isopen());
}

TEST_F(Panning, AWarpBringsItsPlaceInSight) {
  std::lock_guard lock(s.inmu);
  EXPECT_EQ(s.warpto(900, 100), (Vec{784, 160}));
  EXPECT_EQ(s.viewport().ox, 116);
}

// ---- The external display ----

class External : public Panning {
 protected:
  External() : Panning({.Scale = 1}) { connect(3840, 2160); }

  void connect(uint32_t w, uint32_t h) {
    const runtime::RawInput e{.Kind = runtime::RawExternalDisplay,
                              .Flags = w ? uint32_t(runtime::RawFlagDown) : 0u,
                              .Button = 7,
                              .Width = w,
                              .Height = h,
                              .PixelDensity = 2,
                              .DisplayScale = 2};
    display->HandleRawInput({&e, 1});
    s.resized();
  }
};

TEST_F(External, TakesTheScreenAndGivesItBack) {
  EXPECT_EQ(s.external.ID, 7u);
  EXPECT_EQ(s.asked, Rect(0, 0, 1920, 1080));
  EXPECT_EQ(s.pointer.at(), (Vec{960, 540}));
  connect(0, 0);
  EXPECT_EQ(s.external.ID, 0u);
  EXPECT_EQ(s.asked, Rect(0, 0, 800, 600));
}

TEST_F(External, TheWayBeyondAnEdgeIsForgotten) {
  Event e{.Type = EventTouch, .X = 100, .Y = 300, .Phase = runtime::TouchDown, .Slot = 1};
  auto move = [&](float x) {
    e.X = x;
    s.pointer.touch(e);
    e.Phase = runtime::TouchMotion;
    return e.X;
  };
  EXPECT_EQ(move(100), 960);
  EXPECT_EQ(move(200), 960 + 100 * 1.5f * 1920 / 800);
  EXPECT_EQ(move(790), 1919);
  EXPECT_EQ(move(789), 1919 - 1.5f * 1920 / 800);
}

TEST_F(External, ThePointerIsPaintedOverThePixelsAndTakenAway) {
  std::vector<uint8_t> bytes(4 * 100 * 100, 99);
  ASSERT_FALSE(s.setpixels(Rect(0, 0, 100, 100), draw::XRGB32, {bytes, 400, nullptr}));
  s.flush(Rect(0, 0, 100, 100));
  auto pixel = [&](int64_t x) { return int(display->fb.Read({x, 50, 1, 1})[0]); };
  kern::Cursorinfo bar{};  // black, white, nothing
  bar.Set[0] = 0x80;
  bar.Clr[0] = 0x40;
  auto show = [&](double x) {
    std::lock_guard lock(s.inmu);
    s.pointer.place({x, 50});
    s.pointer.setpicture(bar);
  };
  show(10);
  s.flush(Rect(0, 0, 100, 100));
  EXPECT_EQ((std::array{pixel(10), pixel(11), pixel(12)}), (std::array{0, 255, 99}));
  show(98.7);
  EXPECT_EQ((std::array{pixel(10), pixel(11), pixel(98), pixel(99)}), (std::array{99, 99, 0, 255}));
}

}  // namespace
}  // namespace screen
