// What tests of drawing share: images to draw on, and ways to look at them.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "pkg/memdraw/memdraw.h"

namespace memdraw {

using Image = std::unique_ptr<Memimage>;

// Memory images work from here on.
class Drawing : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_FALSE(Memimageinit()); }

  int from(int min, int max) { return min + int(random() % (max - min + 1)); }
  std::minstd_rand random{1};
};

inline Image make(const Rectangle& r, uint32_t ch, uint32_t colour = DTransparent) {
  auto i = Allocmemimage(r, ch);
  EXPECT_TRUE(i) << i.err().text();
  Memfillcolor(i->get(), colour);
  return std::move(*i);
}

// One pixel that fills the plane.
inline Image solid(uint32_t colour, uint32_t ch = RGBA32) {
  Image i = make(Rect(0, 0, 1, 1), ch, colour);
  i->Flags |= Frepl;
  i->Clipr = Memopaque->Clipr;
  return i;
}

inline bool isset(const Memimage* i, int64_t x, int64_t y) { return pixelbits(i, {x, y}) != 0; }

// The picture as lines of text: a dot for each pixel of zeros.
inline std::string show(const Memimage* i) {
  std::string text;
  for (int64_t y = i->R.Min.Y; y < i->R.Max.Y; y++) {
    for (int64_t x = i->R.Min.X; x < i->R.Max.X; x++) text += isset(i, x, y) ? '#' : '.';
    text += '\n';
  }
  return text;
}

}  // namespace memdraw

namespace draw {
inline void PrintTo(const Rectangle& r, std::ostream* out) { *out << r.String(); }
inline void PrintTo(Point p, std::ostream* out) { *out << p.String(); }
}  // namespace draw
