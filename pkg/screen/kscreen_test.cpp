#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

class Kscreen : public ScreenTest {};

TEST_F(Kscreen, OpensAWindowOfTheRightSize) {
  struct {
    std::string geometry;
    double scale;
    List requests;
    Rectangle screen;
  } cases[] = {
      {"800x600", 1, {"size 800 600"}, Rect(0, 0, 800, 600)},
      {"800x600", 0, {"size 800 600"}, Rect(0, 0, 1600, 1200)},
      {"=800X600+10-20", 4, {"size 800 600", "position 10 -20"}, Rect(0, 0, 400, 300)},
      {"", 1, {"size 1440 810"}, Rect(0, 0, 1440, 810)},
      {"0x600", 1, {"size 1440 600"}, Rect(0, 0, 1440, 600)},
      {"5000x600", 0, {"size 5000 600"}, Rect(0, 0, 8192, 1200)},
      {"99999x1", 16, {"size 16384 1"}, Rect(0, 0, 2048, 1)},
  };
  for (const auto& c : cases) {
    s.opts.Geometry = c.geometry;
    s.opts.Scale = c.scale;
    EXPECT_FALSE(s.open());
    List asked = requests(host);
    EXPECT_EQ(asked.at(0), "title pellago");
    EXPECT_EQ(List(asked.begin() + 1, asked.end()), c.requests) << c.geometry;
    EXPECT_EQ(s.fbr, c.screen) << c.geometry;
  }
}

TEST_F(Kscreen, AsksTheKernelAgainWhenTheWindowReturnsToAnOldSize) {
  std::vector<uint8_t> bytes(800 * 600 * 4);
  auto resize = [&](int64_t w, int64_t h) {
    display->pixelw = w;
    display->pixelh = h;
    s.resized();
  };
  resize(1000, 800);
  // The kernel has applied an earlier size only now.
  ASSERT_FALSE(s.setpixels(Rect(0, 0, 800, 600), draw::XRGB32, {bytes, 3200, nullptr}));
  resize(1600, 1200);
  EXPECT_EQ(calls(), (List{"resize [0 0] [500 400]", "resize [0 0] [800 600]"}));
  resize(1600, 1200);
  EXPECT_EQ(calls(), List{});
}

TEST_F(Kscreen, ShowsTheGuestsPointer) {
  kern::Cursorinfo c{{-20, 5}, {0x80, 0xFF}, {0x40}};
  s.setcursor(c);
  auto taken = host.Take(10, 1000).requests;
  ASSERT_EQ(taken.size(), 1u);
  const runtime::HostRequest& r = taken[0];
  EXPECT_EQ(r.Kind, runtime::HostSetCursor);
  EXPECT_EQ(r.X, 15);
  EXPECT_EQ(r.Y, 0);
  ASSERT_EQ(r.Payload.size(), 64u);
  EXPECT_EQ(r.Payload.substr(0, 2), std::string("\x40\0", 2));
  EXPECT_EQ(r.Payload.substr(32, 2), "\xC0\xFF");
}

TEST_F(Kscreen, DropsPointerEventsThatATouchStandsFor) {
  runtime::RawInput e{
      .Kind = runtime::RawMouseMotion, .Flags = runtime::RawFlagTouchMouse, .X = 40, .Y = 30};
  s.handle(e);
  EXPECT_EQ(calls(), List{"mouse 20 15 0 0"});

  runtime::Host touch(kDesktop | runtime::CapabilityTouchInput);
  auto phone = NewDisplay(touch, window());
  screen other(*phone, kernel, {});
  other.handle(e);
  other.q.push([](Kernel&) { ADD_FAILURE() << "never run"; });
  EXPECT_EQ(calls(), List{});
}

}  // namespace
}  // namespace screen
