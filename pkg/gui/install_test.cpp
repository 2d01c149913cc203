// The kernel's devices on one side, the host's requests and surfaces on the other.

#include "pkg/gui/gui.h"

#include "pkg/kern/draw_test.h"

namespace kern {
namespace {

constexpr uint64_t kHost = runtime::CapabilityRawInput | runtime::CapabilityWindowControl |
                           runtime::CapabilityCursor | runtime::CapabilityClipboard;
runtime::Host host(kHost);
screen::Display* display = nullptr;

class Gui : public KernTest {
 protected:
  Gui() {
    if (display) return;
    display = screen::NewDisplay(host, {.PixelWidth = 640, .PixelHeight = 480, .PixelDensity = 1})
                  .release();
    screen::Use(display);
    gui::Install({.Geometry = "640x480"});
  }

  // What the host shows, as 0xRRGGBB.
  static uint32_t shown(int x, int y) {
    const auto pixel = display->fb.Read({x, y, 1, 1});
    return base::le<uint32_t>(pixel.data()) & 0xFFFFFF;
  }
  static void input(const runtime::RawInput& event) { display->HandleRawInput({&event, 1}); }
  // Waits for something that other tasks bring about.
  static bool soon(const std::function<bool()>& happened) {
    for (int ms = 0; ms < 5000 && !happened(); ms++)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return happened();
  }
};

TEST_F(Gui, ShowsWhatTwoGuestsDrawThatStartTogether) {
  auto paint = [](Rectangle r, uint32_t rgba) {
    DrawClient c;
    c.draw(colour(1, rgba) + drawon(0, r, 1, 1) + Message('v'));
  };
  {
    Process one([&] { paint(Rect(0, 0, 320, 480), 0xFF8000FF); });
    Process two([&] { paint(Rect(320, 0, 640, 480), 0x1020E0FF); });
  }
  EXPECT_EQ(display->fb.Size(), (std::pair<int64_t, int64_t>{640, 480}));
  for (int y : {0, 479}) {
    EXPECT_EQ(shown(0, y), 0xFF8000u);
    EXPECT_EQ(shown(319, y), 0xFF8000u);
    EXPECT_EQ(shown(320, y), 0x1020E0u);
    EXPECT_EQ(shown(639, y), 0x1020E0u);
  }
}

TEST_F(Gui, HasTheUsualColourMap) {
  DrawClient c;
  const std::string map = get(c.file("colormap"));
  EXPECT_EQ(map.substr(0, 48), "          0           0           0           0\n");
  EXPECT_EQ(map.substr(255 * 48, 48), "        255         255         255         255\n");
}

TEST_F(Gui, FollowsTheWindow) {
  DrawClient c;
  int64_t mouse = ok(Sysopen("#m/mouse", OREAD));
  for (uint32_t w : {700, 333}) {
    input({.Kind = runtime::RawWindowResized, .Width = w, .Height = 500});
    ASSERT_TRUE(soon([&] { return display->fb.Size().first == w; }));
    EXPECT_EQ(readsome(mouse, 49)[0], 'r');  // its reader learns of it

    DrawClient now;
    now.draw(colour(1, 0x00C000FF) + drawon(0, Rect(0, 0, int(w), 500), 1, 1) + Message('v'));
    EXPECT_EQ(shown(int(w) - 1, 499), 0x00C000u);
  }
  ok(Sysclose(mouse));
}

TEST_F(Gui, SharesTheClipboard) {
  host.Take(1000, 1 << 20);
  put("#c/snarf", "caf\xE9");
  auto requests = host.Take(10, 1000).requests;
  ASSERT_EQ(requests.size(), 1u);
  EXPECT_EQ(requests[0].Payload, "caf\uFFFD");

  std::jthread answers([] {
    for (;;) {
      for (const auto& r : host.Take(10, 1000).requests)
        if (r.Kind == runtime::HostGetClipboard) {
          host.Answer({.Kind = runtime::RawClipboard, .RequestID = r.RequestID, .Payload = "été"});
          return;
        }
      std::this_thread::yield();
    }
  });
  EXPECT_EQ(get("#c/snarf"), "été");
}

TEST_F(Gui, IsChangedThroughTheControlFile) {
  DrawClient c;
  put("#c/termctl", "scale 2\n");
  EXPECT_TRUE(get("#c/termctl").starts_with("scale 2\npixels 2\n"));
  int64_t fd = ok(Sysopen("#c/termctl", OWRITE));
  EXPECT_EQ(failed(Syswrite(fd, bytes("scale 99"))).substr(0, 12), "scale: want ");
  ok(Sysclose(fd));
}

}  // namespace
}  // namespace kern
