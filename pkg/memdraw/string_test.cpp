/*
 * Checks the default font and text drawn with it: the fixture fetches the font anew for each test,
 * which then looks at its measures, a drawn string or the widths of odd strings.
 */
#include "pkg/memdraw/memdraw_test.h"

namespace memdraw {
namespace {

class Text : public Drawing {
 protected:
  Text() {
    auto f = Getmemdefont();
    EXPECT_TRUE(f) << f.err().text();
    font = std::move(*f);
  }
  Memsubfont font;
};

TEST_F(Text, HasADefaultFont) {
  EXPECT_EQ(font.Name, "*default*");
  EXPECT_EQ(font.N, 256);
  EXPECT_EQ(font.Height, 16);
  EXPECT_EQ(font.Ascent, 8);
  // Entry 256 marks the end of the last glyph, hence 257 entries; the assertion stops the test
  // before a missing one is read.
  ASSERT_EQ(font.Info.size(), 257u);
  EXPECT_EQ(font.Info[256].X, 2048);
  EXPECT_EQ(font.Bits->R, Rect(0, 0, 2048, 16));
  EXPECT_EQ(font.Bits->Chan, GREY1);
}

TEST_F(Text, IsDrawnGlyphByGlyph) {
  Image i = make(Rect(10, 20, 34, 36), XRGB32), red = solid(0xFF0000FF);
  // U+0100 is beyond the 256 glyphs and takes no room, so two glyphs of 8 pixels move the point
  // from 10 to 26.
  EXPECT_EQ(Memimagestring(i.get(), {10, 20}, red.get(), ZP, font, "A\u0100\u00ef"), Point(26, 20));
  EXPECT_EQ(show(i.get()),
            "........................\n"
            "........................\n"
            "..####...#..#...........\n"
            ".#....#..#..#...........\n"
            ".#....#.................\n"
            ".#....#...##............\n"
            ".#....#....#............\n"
            ".######....#............\n"
            ".#....#....#............\n"
            ".#....#....#............\n"
            ".#....#....#............\n"
            ".#....#...###...........\n"
            "........................\n"
            "........................\n"
            "........................\n"
            "........................\n");
  EXPECT_EQ(pixelbits(i.get(), {12, 22}) & 0xFFFFFF, 0xFF0000u);
}

TEST_F(Text, CountsWhatTheFontHas) {
  // A NUL ends the text even inside the view. Malformed characters add no width, but what follows
  // still counts: "\xC3x" gives 8 for the x.
  struct {
    std::string_view text;
    int64_t width;
  } cases[] = {
      {"abc", 24},  {{"a\0b", 3}, 8},    {"\xC3\xA9", 8},
      {"\xC3x", 8}, {"\u0100", 0},       {"\xE0\x80\x80z", 8},
      {"", 0},      {"\xED\xA0\x80", 0}, {"\u20ac!\xF0", 8},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Memsubfontwidth(font, c.text), Point(c.width, 16)) << c.text;
}

}  // namespace
}  // namespace memdraw
