#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using runtime::RawInput;

RawInput resized(uint32_t w, uint32_t h, float density = 0) {
  return {.Kind = runtime::RawWindowResized, .Width = w, .Height = h, .PixelDensity = density};
}
RawInput display(uint32_t id, bool connected) {
  return {.Kind = runtime::RawExternalDisplay,
          .Flags = connected ? runtime::RawFlagDown : 0u,
          .Button = id,
          .Width = connected ? 640u : 0};
}

class DisplayTest : public testing::Test {
 protected:
  void give(std::initializer_list<RawInput> batch) {
    d->HandleRawInput({batch.begin(), batch.size()});
  }

  runtime::Host host{kDesktop};
  std::unique_ptr<Display> d = NewDisplay(host, window());
};

TEST_F(DisplayTest, HasEightSurfacesOfWhichOneIsSeen) {
  std::vector<uint32_t> ids, seen;
  for (runtime::Framebuffer* f : d->Framebuffers()) {
    ids.push_back(f->ID());
    if (f->Info().Flags & runtime::FramebufferVisible) seen.push_back(f->ID());
  }
  EXPECT_EQ(ids, (std::vector<uint32_t>{2, 1, 3, 4, 5, 6, 7, 8}));
  EXPECT_EQ(seen, std::vector<uint32_t>{SurfaceID});
  EXPECT_EQ(NewDisplay(host, {})->metrics().density, 1);
}

TEST_F(DisplayTest, ChoosesAWindowThatFitsTheDesktop) {
  struct {
    Point desktop;
    float f, density;
    Point want;
  } cases[] = {
      {{}, 1, 1, {1920, 1080}},         {{}, 2, 1, {3840, 2160}},   {{}, 1, 2, {960, 540}},
      {{1600, 900}, 1, 1, {1440, 810}}, {{50, 50}, 1, 1, {64, 64}}, {{}, 0, 2, {1920, 1080}},
  };
  for (const auto& c : cases) {
    d->displaysize = c.desktop;
    EXPECT_EQ(d->defaultsizefor(c.f, c.density), c.want) << c.f << ", density " << c.density;
  }
}

TEST_F(DisplayTest, KnowsItsWindow) {
  give({resized(1280, 800, 1.5), resized(0, 900, 3)});
  EXPECT_EQ(d->metrics().pw, 1280);
  EXPECT_EQ(d->metrics().density, 3);
  EXPECT_EQ(d->insets().safe, Rect(0, 0, 1280, 800));

  give({{.Kind = runtime::RawSafeArea, .X = 100, .Y = 20, .Width = uint32_t(-40), .Height = 500},
        {.Kind = runtime::RawSoftKeyboard,
         .Flags = runtime::RawFlagDown,
         .Y = 600,
         .Width = 1280,
         .Height = 200}});
  EXPECT_EQ(d->insets().safe, Rect(60, 20, 100, 520));
  EXPECT_TRUE(d->insets().kbshown);
  EXPECT_EQ(d->insets().kb, Rect(0, 600, 1280, 800));

  give({{.Kind = runtime::RawFold, .Flags = runtime::RawFlagDown, .Button = 3, .Width = 9}});
  EXPECT_EQ(d->Fold().Posture, runtime::FoldFlat);
  give({{.Kind = runtime::RawFold, .Button = 3}});
  EXPECT_EQ(d->Fold().Posture, runtime::FoldNone);
  EXPECT_EQ(d->Fold().Display, 3u);

  auto ids = [&] {
    std::vector<uint32_t> list;
    for (const auto& e : d->displays) list.push_back(e.ID);
    return list;
  };
  give({display(3, true), display(5, true), display(3, true)});
  EXPECT_EQ(ids(), (std::vector<uint32_t>{5, 3}));
  give({display(5, false)});
  EXPECT_EQ(ids(), std::vector<uint32_t>{3});
}

TEST_F(DisplayTest, APinchTogglesFullScreenOnce) {
  auto pinch = [](uint32_t flags, float factor) {
    return RawInput{.Kind = runtime::RawPinch, .Flags = flags, .WheelY = factor};
  };
  const uint32_t begin = runtime::RawFlagDown, update = runtime::RawFlagTouchMotion;
  give({pinch(begin, 1), pinch(update, 1.01f), pinch(update, 0)});
  EXPECT_EQ(requests(host), List{});
  give({pinch(update, 1.015f)});
  EXPECT_EQ(requests(host), List{"fullscreen"});
  give({pinch(update, 2), pinch(0, 1)});
  EXPECT_EQ(requests(host), List{});
  give({pinch(update, 0.9f)});  // a gesture without its beginning
  EXPECT_EQ(requests(host), List{"fullscreen"});
}

TEST_F(DisplayTest, AnOverlayTakesAllButThePinch) {
  struct Log : Overlay {
    void HandleRawInput(const RawInput& e) override { kinds.push_back(e.Kind); }
    std::vector<uint32_t> kinds;
  } log;
  d->overlay = &log;
  give({resized(640, 480),
        display(1, true),
        {.Kind = runtime::RawPinch},
        {.Kind = runtime::RawCloseRequested}});
  EXPECT_EQ(log.kinds,
            (std::vector<uint32_t>{runtime::RawWindowResized, runtime::RawExternalDisplay,
                                   runtime::RawCloseRequested}));
  EXPECT_EQ(d->metrics().pw, 640);
  EXPECT_EQ(d->displays.size(), 1u);
  EXPECT_EQ(requests(host), List{});
}

// The process's screen comes once, so one test goes through its life.
TEST_F(DisplayTest, LeadsToTheKernelOnceThereIsAScreen) {
  // They outlive the test, as the screen and its task do.
  auto& kernel = *new Calls;
  const RawInput close{.Kind = runtime::RawCloseRequested};
  const RawInput focus{.Kind = runtime::RawFocus, .Flags = runtime::RawFlagDown};
  auto motion = [](float x, float y) {
    return RawInput{.Kind = runtime::RawMouseMotion, .X = x, .Y = y};
  };

  EXPECT_EQ(Screeninit(kernel, {}).err().text().substr(0, 45),
            "screen: no window: this pellago runs without ");
  give({close, focus, motion(1, 1)});
  EXPECT_EQ(requests(host), List{"quit 0"});

  auto& forever = *new runtime::Host(kDesktop);
  Display* shown = NewDisplay(forever, window()).release();
  Use(shown);
  EXPECT_EQ(Screeninit(kernel, {.Geometry = "800x"}).err().text(), "screen: bad geometry \"800x\"");
  static base::Event closed;
  auto format = Screeninit(
      kernel,
      {.Title = "Test", .Geometry = "800x600", .Scale = 1, .OnClose = [] { closed.set(); }});
  ASSERT_TRUE(format);
  EXPECT_EQ(format->r, Rect(0, 0, 800, 600));
  EXPECT_EQ(format->chan, draw::XRGB32);
  EXPECT_EQ(requests(forever), (List{"title Test", "size 800 600"}));
  EXPECT_EQ(Screeninit(kernel, {}).err().text(), "screen: already initialised");

  // Laid out once a batch, after its other events.
  const RawInput batch[] = {resized(1000, 800), motion(400, 300), resized(1200, 900),
                            motion(402, 301), close};
  shown->HandleRawInput(batch);
  closed.wait();
  base::Event done;
  get()->q.push([&](Kernel&) { done.set(); });
  done.wait();
  EXPECT_EQ(kernel.list,
            (List{"mouse 200 150 0 0", "mouse 201 150 0 0", "resize [0 0] [600 450]"}));

  Reconfigure({.Title = "Again", .Scale = 0});
  EXPECT_EQ(requests(forever), List{"title Again"});
  EXPECT_EQ(get()->fbr, Rect(0, 0, 1200, 900));
}

}  // namespace
}  // namespace screen
