#include "pkg/screen/layout.h"

#include <gtest/gtest.h>

#include "pkg/screen/convert.h"
#include "pkg/screen/panel.h"

namespace screen {
namespace {

using draw::Rect;

std::string show(const layout& l) {
  std::string s = l.screen.String();
  for (const button& b : l.buttons) s += fmt::format(" {}{}", int(b.c), b.r.String());
  return s;
}

TEST(Layout, AWindowWithoutButtonsIsAllScreen) {
  layoutin in{.pw = 800, .ph = 600};
  EXPECT_EQ(show(computelayout(in)), "[0 0] [800 600]");
  in.safe = Rect(10, 20, 790, 2000);
  EXPECT_EQ(show(computelayout(in)), "[10 20] [790 600]");
  in.keyboard = true;
  in.kb = Rect(0, 400, 800, 600);
  EXPECT_EQ(show(computelayout(in)), "[10 20] [790 400]");
  in.kb = Rect(0, 100, 800, 600);  // would leave next to nothing
  EXPECT_EQ(show(computelayout(in)), "[10 20] [790 600]");
  in.kb = Rect(0, 300, 800, 500);  // floats
  EXPECT_EQ(show(computelayout(in)), "[10 20] [790 600]");
}

TEST(Layout, ButtonsGoWhereTheScreenCannotBe) {
  layoutin in{.pw = 400, .ph = 800, .chrome = true};
  // No insets: a row of their own at the bottom.
  EXPECT_EQ(show(computelayout(in)),
            "[0 0] [400 748] 1[32 752] [76 796] 2[82 752] [126 796] 3[132 752] [176 796] "
            "4[324 752] [368 796]");
  // A cut-out in the middle of the top leaves one slot on each side.
  in.safe = Rect(0, 50, 400, 800);
  layout l = computelayout(in);
  ASSERT_EQ(l.buttons.size(), 4u);
  EXPECT_EQ(l.buttons[0].r.Max.Y - l.buttons[0].r.Min.Y, 44);
  EXPECT_LT(l.buttons[0].r.Max.X, 200 - 110 + 1);
  EXPECT_GE(l.buttons[1].r.Min.X, 200 + 110);
  EXPECT_EQ(l.screen, Rect(0, 50, 400, 748));
  // An island lets them come closer, and they rest on its lower edge.
  in.safe.Min.Y = 60;
  l = computelayout(in);
  ASSERT_EQ(l.buttons.size(), 4u);
  EXPECT_EQ(l.buttons[3].r.Max.Y, 57);
  EXPECT_EQ(l.screen, Rect(0, 60, 400, 800));
}

TEST(Layout, AHingeSplitsTheDevice) {
  layoutin in{.pw = 1000, .ph = 1000, .chrome = true};
  in.fold = {.Posture = runtime::FoldHalfOpened, .Separating = true, .Area = {0, 500, 1000, 0}};
  layout l = computelayout(in);
  EXPECT_EQ(l.screen, Rect(0, 0, 1000, 500));
  for (const button& b : l.buttons) EXPECT_EQ(b.r.Min.Y, 501 + 6 + 4);
  in.fold.Vertical = true;
  in.fold.Area = {400, 0, 20, 1000};
  EXPECT_EQ(computelayout(in).screen, Rect(420, 0, 1000, 948));
}

TEST(Convert, KnowsEveryFormat) {
  Palette map{};
  map[7] = 0x102030;
  struct {
    uint32_t chan;
    std::vector<uint8_t> row;
    int64_t x0;
    std::vector<uint8_t> want;  // blue, green, red, alpha
  } cases[] = {
      {draw::GREY1, {0x40}, 1, {255, 255, 255, 255, 0, 0, 0, 255}},
      {draw::GREY2, {0x1C}, 1, {85, 85, 85, 255, 255, 255, 255, 255}},
      {draw::GREY4, {0x0F, 0x10}, 1, {255, 255, 255, 255, 17, 17, 17, 255}},
      {draw::GREY8, {9, 8}, 1, {8, 8, 8, 255}},
      {draw::CMAP8, {7}, 0, {0x30, 0x20, 0x10, 255}},
      {draw::RGB15, {0x00, 0xFC}, 0, {0, 0, 255, 255}},
      {draw::RGB16, {0x00, 0xF8, 0xE0, 0x07}, 0, {0, 0, 255, 255, 0, 255, 0, 255}},
      {draw::RGB24, {0, 0, 0, 1, 2, 3}, 1, {1, 2, 3, 255}},
      {draw::BGR24, {1, 2, 3}, 0, {3, 2, 1, 255}},
      {draw::XBGR32, {10, 20, 30, 0}, 0, {30, 20, 10, 255}},
      {draw::XRGB32, {30, 20, 10, 0}, 0, {30, 20, 10, 0}},
  };
  for (auto& c : cases) {
    std::vector<uint8_t> out(c.want.size());
    convert(out, c.row.data(), c.x0, c.chan, map);
    EXPECT_EQ(out, c.want) << draw::Chantostr(c.chan);
    EXPECT_TRUE(convertible(c.chan));
  }
  EXPECT_FALSE(convertible(0x08182848));

  // Many pixels at once are what each of them is alone.
  std::vector<uint8_t> row(200), all(4 * 43), one(4);
  for (size_t i = 0; i < row.size(); i++) row[i] = uint8_t(i * i * 7 + i / 3);
  for (auto& c : cases) {
    convert(all, row.data(), 5, c.chan, map);
    for (size_t i = 0; i < 43; i++) {
      convert(one, row.data(), int64_t(5 + i), c.chan, map);
      EXPECT_TRUE(std::ranges::equal(one, std::span(all).subspan(4 * i, 4)))
          << draw::Chantostr(c.chan) << " " << i;
    }
  }
}

TEST(Lowcolour, RoundsToTheNearestGrey) {
  struct {
    int levels;
    uint8_t from, to;
  } cases[] = {{2, 127, 0}, {2, 128, 255}, {4, 42, 0}, {4, 43, 85}, {16, 255, 255}};
  for (auto& c : cases) {
    std::vector<uint8_t> p{c.from, c.from, c.from, 0};
    togreys(p, 0, 0, {.On = true, .Levels = c.levels});
    EXPECT_EQ(p, (std::vector<uint8_t>{c.to, c.to, c.to, 255})) << int(c.from);
  }
}

}  // namespace
}  // namespace screen
