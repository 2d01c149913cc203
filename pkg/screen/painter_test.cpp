#include "pkg/screen/painter.h"

#include <gtest/gtest.h>

namespace screen {
namespace {

using draw::Rect;

constexpr colour red{255, 0, 0, 255};

// The image's alpha in four steps, a row a word.
std::string look(const RGBA& img) {
  std::string s;
  for (int64_t y = 0; y < img.h; y++) {
    if (y) s += ' ';
    for (int64_t x = 0; x < img.w; x++) s += ".-+#"[(img.row(y)[x].a + 42) / 85];
  }
  return s;
}

TEST(Painter, DrawsShapesWithSmoothEdges) {
  struct {
    const char* what;
    void (*draw)(painter& p);
    const char* look;
  } cases[] = {
      {"a rectangle", [](painter& p) { p.roundrect(Rect(0, 0, 6, 4), 0, red); },
       "###### ###### ###### ######"},
      {"round ends by a large radius", [](painter& p) { p.roundrect(Rect(0, 0, 6, 4), 99, red); },
       "-####- ###### ###### -####-"},
      {"a frame", [](painter& p) { p.roundframe(Rect(0, 0, 6, 4), 0, 1, red); },
       "###### #....# #....# ######"},
      {"a disc", [](painter& p) { p.disc(2, 2, 2, red); }, "-##-.. ####.. ####.. -##-.."},
      {"an arc, from the top clockwise", [](painter& p) { p.arc(3, 2, 8, 16, 0, 1.5708f, red); },
       "...### ...### ...... ......"},
      {"an arc of no length", [](painter& p) { p.arc(3, 2, 8, 16, 1, 1, red); },
       "...... ...... ...... ......"},
      {"a part", [](painter& p) { p.roundrect(Rect(-9, -9, 2, 1), 0, red); },
       "##.... ...... ...... ......"},
      {"outside", [](painter& p) { p.roundrect(Rect(50, 50, 60, 60), 3, red); },
       "...... ...... ...... ......"},
      {"a sharp part", [](painter& p) { p.rect(Rect(4, 3, 99, 99), red); },
       "...... ...... ...... ....##"},
  };
  for (auto& c : cases) {
    RGBA img(6, 4);
    painter p(img);
    c.draw(p);
    EXPECT_EQ(look(img), c.look) << c.what;
  }
}

TEST(Painter, LaysColoursOverOneAnother) {
  RGBA img(1, 1);
  painter p(img);
  p.rect(img.bounds(), red);
  p.rect(img.bounds(), {0, 64, 0, 128});
  EXPECT_EQ(*img.row(0), (colour{127, 64, 0, 255}));
}

TEST(Painter, MeasuresTextAsOthersDo) {
  struct {
    const char* text;
    int size, width;
  } cases[] = {
      {"Ctrl", 15, 28}, {"PgDn", 15, 40}, {"camera, location in use", 45, 502}, {"", 15, 0}};
  for (auto& c : cases) EXPECT_NEAR(textwidth(c.text, c.size), c.width, 1) << c.text;
  EXPECT_EQ(labelfits("Ctrl", 15, 1000), 15);
  EXPECT_EQ(labelfits("Ctrl", 15, 1), 6);
  EXPECT_EQ(labelfits("Ctrl", 3, 1000), 6);
  const int fits = labelfits("Ctrl", 40, 50);
  EXPECT_LE(textwidth("Ctrl", fits), 50);
  EXPECT_GT(textwidth("Ctrl", fits + 1), 50);
}

TEST(Painter, CentresText) {
  RGBA img(60, 40);
  painter(img).label(Rect(10, 10, 50, 30), "H", 20, red);
  Rectangle ink = Rect(99, 99, 0, 0);
  for (int64_t y = 0; y < img.h; y++)
    for (int64_t x = 0; x < img.w; x++)
      if (img.row(y)[x].a > 127) draw::Combinerect(&ink, Rect(x, y, x + 1, y + 1));
  EXPECT_NEAR(double(ink.Min.X + ink.Max.X) / 2, 30, 1);
  EXPECT_NEAR(double(ink.Min.Y + ink.Max.Y) / 2, 20, 2);
  EXPECT_NEAR(double(draw::Dy(ink)), 0.727 * 20, 1);  // the height of its capitals
}

TEST(Painter, GivesSurfacesStraightAlpha) {
  runtime::Framebuffer surface(9, runtime::PixelARGB8888);
  RGBA img(3, 1);
  img.px = {{64, 32, 0, 128}, {}, {1, 2, 3, 255}};
  show(surface, img, 4, 10, 20);
  EXPECT_EQ(surface.Read({0, 0, 3, 1}),
            (std::vector<uint8_t>{0, 64, 128, 128, 0, 0, 0, 0, 3, 2, 1, 255}));
  EXPECT_EQ(surface.Info().DestY, 20);
  EXPECT_EQ(surface.Info().Layer, 4);
  surface.TakeDirty(9);
  copyrgba(surface, img, Rect(2, -5, 9, 9));
  EXPECT_EQ(surface.TakeDirty(9).rects, (std::vector<runtime::Rect>{{2, 0, 1, 1}}));
}

}  // namespace
}  // namespace screen
