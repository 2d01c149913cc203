#include "pkg/screen/size.h"

#include <gtest/gtest.h>

namespace screen {
namespace {

TEST(Size, IsReadFromItsNames) {
  struct {
    std::string_view text;
    std::optional<Point> size;
    std::string name, label;
  } cases[] = {
      {" FullHD\n", ScreenFullHD, "fullhd", "Full HD"},
      {"1080p", ScreenFullHD, "fullhd", "Full HD"},
      {"", ScreenFit, "fit", "Fit device"},
      {"off", ScreenFit, "fit", "Fit device"},
      {"UHD", Screen4K, "4k", "4K"},
      {"1280X720", Point{1280, 720}, "1280x720", "1280×720"},
      {"8192x8192", Point{8192, 8192}, "8192x8192", "8192×8192"},
      {"8193x8192", {}, {}, {}},
      {"300x200", {}, {}, {}},
      {"1280x720x", {}, {}, {}},
      {"1280", {}, {}, {}},
      {"99999999999x720", {}, {}, {}},
  };
  for (const auto& c : cases) {
    auto size = ParseScreenSize(c.text);
    EXPECT_EQ(bool(size), c.size.has_value()) << c.text;
    if (!size || !c.size) continue;
    EXPECT_EQ(*size, *c.size) << c.text;
    EXPECT_EQ(ScreenSizeName(*size), c.name);
    EXPECT_EQ(ScreenSizeLabel(*size), c.label);
  }
  EXPECT_EQ(ParseScreenSize(" big\"").err().text(),
            R"(screen size " big\"": want fit, fullhd, 4k or WxH)");
}

TEST(Size, OfAWindowMayHaveAPosition) {
  struct {
    std::string_view text;
    std::optional<Geometry> want;
  } cases[] = {
      {"1024x768", {{{1024, 768}, {}}}},
      {"=1024X768+0+0", {{{1024, 768}, Point{0, 0}}}},
      {"+10-20", {{{}, Point{10, -20}}}},
      {"0x600", {{{0, 600}, {}}}},
      {"800x", {}},
      {"800x600+10", {}},
      {"-5x600", {}},
      {"800x-5", {}},
      {"800x600+10+2x", {}},
  };
  for (const auto& c : cases) {
    auto g = parsegeometry(c.text);
    EXPECT_EQ(bool(g), c.want.has_value()) << c.text;
    if (!g || !c.want) continue;
    EXPECT_EQ(g->size, c.want->size) << c.text;
    EXPECT_EQ(g->position, c.want->position) << c.text;
  }
  EXPECT_EQ(parsegeometry("800x").err().text(), "screen: bad geometry \"800x\"");
}

}  // namespace
}  // namespace screen
