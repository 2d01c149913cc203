#include <SDL3/SDL_keycode.h>

#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

class ChromeTest : public ScreenTest {
 protected:
  explicit ChromeTest(Options options = {})
      : ScreenTest((TouchDevice = true, std::move(options)), kPhone) {
    display->density = 1;
    keyboard(true);
  }

  void keyboard(bool shown) {
    display->kbshown = shown;
    display->kbframe = Rect(0, 800, 1600, 1200);
    s.resized();
    calls();
  }

  void touch(runtime::TouchPhase phase, Point at, uint32_t slot = 1) {
    ScreenTest::touch(phase, double(at.X), double(at.Y), slot);
  }
  Point place(std::string_view label, ctl c = ctlBarKey) {
    std::lock_guard lock(s.inmu);
    for (const button& b : s.curlayout().buttons)
      if (b.c == c && b.key.label == label)
        return {(b.r.Min.X + b.r.Max.X) / 2, (b.r.Min.Y + b.r.Max.Y) / 2};
    ADD_FAILURE() << "no button " << label;
    return {};
  }
  void down(std::string_view label, uint32_t slot = 1) {
    touch(runtime::TouchDown, place(label), slot);
  }
  void up(uint32_t slot = 1) { touch(runtime::TouchUp, {}, slot); }
  void tap(std::string_view label) {
    down(label);
    up();
  }
  // An event of the host's own keyboard.
  void host(runtime::RawInputKind kind, uint32_t key, bool down, std::string text = {}) {
    s.handle({.Kind = kind,
              .Flags = down ? uint32_t(runtime::RawFlagDown) : 0u,
              .Keycode = key,
              .Payload = std::move(text)});
  }
};

TEST_F(ChromeTest, KeysOfTheBarReachTheKernel) {
  tap("Esc");
  tap("→");
  EXPECT_EQ(calls(), (List{"key 1b down", "key 1b up", "key f012 down", "key f012 up"}));
  for (int page = 0; page < 4; page++) tap("⋯");
  tap("F12");
  EXPECT_EQ(calls(), (List{"key f00c down", "key f00c up"}));
  tap("⋯");
  place("←");

  touch(runtime::TouchDown, place("Del"));
  touch(runtime::TouchCancel, {});
  EXPECT_EQ(calls(), (List{"key 7f down", "key 7f up"}));
}

TEST_F(ChromeTest, ModifiersStickToTheNextKeyOrUntilTheyAreTappedAgain) {
  const List control{"key f017 down", "key f011 down", "key f011 up", "key f017 up"},
      plain{"key f011 down", "key f011 up"};
  auto left = [&] {
    tap("←");
    return calls();
  };
  tap("Ctrl");
  EXPECT_EQ(calls(), List{});
  EXPECT_EQ(left(), control);
  EXPECT_EQ(left(), plain);

  now += 1s;
  tap("Ctrl");
  now += 349ms;
  tap("Ctrl");
  EXPECT_EQ(left(), control);
  EXPECT_EQ(left(), control);
  tap("Ctrl");
  EXPECT_EQ(left(), plain);

  now += 1s;
  tap("Ctrl");
  now += 350ms;
  tap("Ctrl");
  EXPECT_EQ(left(), plain);
}

TEST_F(ChromeTest, ModifiersStickToTheHostsKeyboardToo) {
  tap("Ctrl");
  host(runtime::RawKey, 'a', true);
  host(runtime::RawText, 0, false, "abc");
  host(runtime::RawKey, 'a', false);
  EXPECT_EQ(calls(), (List{"key f017 down", "key 1 down", "key 1 up", "key f017 up", "key 62 down",
                           "key 62 up", "key 63 down", "key 63 up"}));

  tap("Alt");
  host(runtime::RawText, 0, false, "A");
  EXPECT_EQ(calls(), (List{"key f015 down", "key 41 down", "key 41 up", "key f015 up"}));

  tap("Ctrl");
  host(runtime::RawKey, SDLK_RETURN, true);
  EXPECT_EQ(calls(), (List{"key f017 down", "key a down"}));
  host(runtime::RawKey, SDLK_RETURN, false);
  EXPECT_EQ(calls(), (List{"key a up", "key f017 up"}));
}

// Whatever happens to the modifiers meanwhile, a key takes up what it has pressed.
TEST_F(ChromeTest, NothingStaysPressed) {
  tap("Ctrl");
  down("←");
  now += 1s;
  down("Ctrl", 2);  // off
  up(2);
  down("Esc", 2);
  up();
  up(2);
  EXPECT_EQ(calls(), (List{"key f017 down", "key f011 down", "key 1b down", "key f011 up",
                           "key f017 up", "key 1b up"}));
}

TEST_F(ChromeTest, AHeldArrowRepeatsUntilItIsReleased) {
  down("←");
  for (List all; all.size() < 3;) {
    const List more = calls();
    all.insert(all.end(), more.begin(), more.end());
    for (const std::string& call : more) EXPECT_EQ(call, "key f011 down");
    std::this_thread::sleep_for(10ms);
  }
  up();
  EXPECT_EQ(calls().back(), "key f011 up");
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(calls(), List{});
}

TEST(Timer, ACallThatCameTooLateDoesNothing) {
  std::mutex mu;
  Timer timer(mu);
  std::atomic<int> old = 0, fresh = 0;
  base::Event done;
  {
    std::lock_guard lock(mu);
    timer.arm({}, [&](Time) { old++; });
    std::this_thread::sleep_for(50ms);  // it waits for the lock
    timer.arm({}, [&](Time) {
      fresh++;
      done.set();
    });
  }
  done.wait();
  EXPECT_EQ(old, 0);
  EXPECT_EQ(fresh, 1);
}

TEST_F(ChromeTest, AFingerBelongsToWhatItWentDownOn) {
  keyboard(false);
  EXPECT_EQ(s.selectorhit(54, 1170), 1);
  touch(runtime::TouchDown, {54, 1170});
  EXPECT_TRUE(s.ch.fingers.empty());  // the gestures have it

  touch(runtime::TouchDown, {800, 1170}, 2);  // bare chrome
  EXPECT_TRUE(s.ch.fingers.contains(2));
  touch(runtime::TouchMotion, {800, 300}, 2);
  touch(runtime::TouchUp, {800, 300}, 2);
  EXPECT_TRUE(s.ch.fingers.empty());

  touch(runtime::TouchDown, place("", ctlKeyboard));
  EXPECT_FALSE(s.ch.kbwant);
  touch(runtime::TouchUp, {});
  EXPECT_TRUE(s.ch.kbwant);
  touch(runtime::TouchDown, place("", ctlKeyboard));
  touch(runtime::TouchCancel, {});
  EXPECT_TRUE(s.ch.kbwant);
}

TEST_F(ChromeTest, TheScreenShowsThroughTheChrome) {
  auto pixel = [&](Point p) { return display->chrome.Read({p.X, p.Y, 1, 1}); };
  const Point key = place("Esc") - Point{0, 18};
  EXPECT_EQ(display->chrome.Size(), (std::pair<int64_t, int64_t>(1600, 1200)));
  EXPECT_EQ(pixel({100, 100}), (std::vector<uint8_t>{0, 0, 0, 0}));
  EXPECT_EQ(pixel(key), (std::vector<uint8_t>{71, 62, 58, 255}));
  down("Esc");
  EXPECT_EQ(pixel(key), (std::vector<uint8_t>{214, 111, 47, 255}));
  up();
  EXPECT_EQ(pixel(key), (std::vector<uint8_t>{71, 62, 58, 255}));
}

TEST(Ring, FillsClockwiseAndGrowsClear) {
  const RGBA ring = renderring(0.7f, 1);
  auto at = [&](double turn) {
    const double a = turn * 2 * M_PI;
    return ring.row(int64_t(double(ring.h) / 2 -
                            46 * std::cos(a)))[int64_t(double(ring.w) / 2 + 46 * std::sin(a))];
  };
  constexpr auto fade = [](int v) { return uint8_t(v * 0.8125 + 0.5); };
  const colour fill{fade(138), fade(161), fade(190), fade(255)},
      track{fade(61), fade(58), fade(72), fade(255)};
  EXPECT_EQ(at(0.1), fill);
  EXPECT_EQ(at(0.68), fill);
  EXPECT_EQ(at(0.72), track);
  EXPECT_EQ(at(0.9), track);
  EXPECT_EQ(renderring(2, 3).row(0)->a, 0);
}

TEST_F(ChromeTest, TheBannerFitsTheSafeArea) {
  auto width = [&] { return display->banner.Info().DestW; };
  EXPECT_EQ(display->banner.Info().Flags, 0u);
  display->setdeviceindicators("camera in use", "");
  const float natural = width();
  EXPECT_GT(natural, 32);
  EXPECT_LT(natural, 200);
  display->safe = Rect(100, 50, 200, 1200);
  display->setdeviceindicators("camera in use", "The server used your camera");
  EXPECT_EQ(width(), 100 - 32);
  EXPECT_EQ(display->banner.Info().DestX, 116);
  EXPECT_EQ(display->banner.Info().DestY, 62);
  display->setdeviceindicators("", "");
  EXPECT_EQ(display->banner.Info().Flags, 0u);
}

}  // namespace
}  // namespace screen
