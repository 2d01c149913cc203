#include "pkg/memdraw/memdraw.h"
#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

// A software screen of the kernel, with its pixels' owner.
struct Software {
  Software(Rectangle r, uint32_t chan, int64_t stride)
      : r(r), chan(chan), bytes(size_t(stride * draw::Dy(r))), pixels{bytes, stride, nullptr} {}
  Rectangle r;
  uint32_t chan;
  std::vector<uint8_t> bytes;
  kern::Pixels pixels;
};

class Flush : public ScreenTest {
 protected:
  std::vector<uint8_t> shown(int64_t x, int64_t y) { return display->fb.Read({x, y, 1, 1}); }
  // The rectangles that the host would fetch.
  std::vector<runtime::Rect> dirty() { return display->fb.TakeDirty(100).rects; }
};

using Pixel = std::vector<uint8_t>;

TEST_F(Flush, ShowsWhatChangedAndNothingElse) {
  Software k(Rect(0, 0, 100, 50), draw::XRGB32, 400);
  ASSERT_FALSE(s.setpixels(k.r, k.chan, k.pixels));
  dirty();
  for (size_t i = 0; i < k.bytes.size(); i++) k.bytes[i] = uint8_t(i % 251);
  s.flush(Rect(-10, -10, 5, 6));
  EXPECT_EQ(dirty(), (std::vector<runtime::Rect>{{0, 0, 5, 6}}));
  for (int y : {0, 5})
    for (int x : {0, 4}) {
      const uint8_t* p = &k.bytes[size_t(400 * y + 4 * x)];
      EXPECT_EQ(shown(x, y), Pixel(p, p + 4));
    }
  EXPECT_EQ(shown(5, 0), Pixel(4));
  s.flush(Rect(100, 0, 200, 50));
  EXPECT_EQ(dirty(), std::vector<runtime::Rect>{});
}

TEST_F(Flush, ConvertsOtherFormats) {
  Software k(Rect(0, 0, 8, 2), draw::CMAP8, 8);
  ASSERT_FALSE(s.setpixels(k.r, k.chan, k.pixels));
  s.pal[7] = 0xFF0000;
  k.bytes[8 + 3] = 7;
  s.flush(k.r);
  EXPECT_EQ(shown(3, 1), (Pixel{0, 0, 255, 255}));
  EXPECT_EQ(shown(2, 1), (Pixel{0, 0, 0, 255}));
}

TEST_F(Flush, RefusesPixelsThatItCannotShowAndKeepsTheOldOnes) {
  Software k(Rect(0, 0, 640, 480), draw::XRGB32, 2560);
  ASSERT_FALSE(s.setpixels(k.r, k.chan, k.pixels));
  struct {
    Rectangle r;
    uint32_t chan;
    int64_t stride;
    size_t bytes;
    std::string error;
  } cases[] = {
      {k.r, draw::XRGB32, 2560, 1228799, "screen: framebuffer too small for [0 0] [640 480]"},
      {Rect(0, 0, 9, 2), draw::GREY1, 4, 5, "screen: framebuffer too small for [0 0] [9 2]"},
      {Rect(0, 0, 0, 2), draw::GREY1, 4, 99, "screen: framebuffer too small for [0 0] [0 2]"},
      {k.r, draw::RGBA32, 2560, 1228800, "screen: unsupported channel format r8g8b8a8"},
  };
  for (const auto& c : cases) {
    const kern::Pixels pixels{std::span(k.bytes).first(c.bytes), c.stride, nullptr};
    EXPECT_EQ(s.setpixels(c.r, c.chan, pixels).text(), c.error);
    EXPECT_EQ(display->fb.Size(), (std::pair<int64_t, int64_t>{640, 480}));
  }
  EXPECT_FALSE(
      s.setpixels(Rect(0, 0, 9, 2), draw::GREY1, {std::span(k.bytes).first(6), 4, nullptr}));
}

TEST_F(Flush, KeepsTheKernelsPixelsWhileTheyAreShown) {
  auto owner = std::make_shared<memdraw::Memdata>();
  Software k(Rect(0, 0, 10, 10), draw::XRGB32, 40);
  k.pixels.owner = owner;
  ASSERT_FALSE(s.setpixels(k.r, k.chan, k.pixels));
  k.pixels.owner = nullptr;
  EXPECT_EQ(owner.use_count(), 2);
  ASSERT_FALSE(s.setpixels(k.r, k.chan, k.pixels));
  EXPECT_EQ(owner.use_count(), 1);
}

}  // namespace
}  // namespace screen
