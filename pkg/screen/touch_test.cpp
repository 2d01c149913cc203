#include "pkg/screen/touch.h"

#include <random>
#include <sstream>

#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using namespace std::chrono_literals;

// Fingers as text: "1d5,9" puts finger 1 down at 5, 9; m moves, u lifts and c cancels it.
// "+20" waits 20 ms. The chrome's button for mouse button 3 is at -3.
struct Fingers {
  std::string play(const std::string& script) {
    std::istringstream in(script);
    for (std::string word; in >> word;) {
      if (word[0] == '+') {
        wait(std::chrono::milliseconds(std::stoi(word)));
        continue;
      }
      int slot = 0;
      char phase = 0;
      float x = 0, y = 0;
      EXPECT_EQ(sscanf(word.c_str(), "%d%c%f,%f", &slot, &phase, &x, &y), 4) << word;
      add(touch(uint32_t(slot), runtime::TouchPhase(1 + std::string("dmuc").find(phase)), x, y));
    }
    if (!all.empty()) all.pop_back();
    return std::exchange(all, {});
  }
  std::vector<Event> touch(uint32_t slot, runtime::TouchPhase phase, float x, float y) {
    return m.Touch({.Type = EventTouch, .X = x, .Y = y, .Phase = phase, .Slot = slot}, now);
  }
  void wait(std::chrono::milliseconds time) {
    pass(m, now, time, [this](const auto& made) { add(made); });
  }
  void add(const std::vector<Event>& events) {
    for (const Event& e : events) {
      if (e.Type == EventMouseMotion) all += fmt::format("{},{} ", e.X, e.Y);
      if (e.Type == EventMouseButtonDown) all += fmt::format("down{} ", e.Button);
      if (e.Type == EventMouseButtonUp) all += fmt::format("up{} ", e.Button);
      if (e.Type == EventMouseWheel) all += fmt::format("wheel{:+} ", e.IWheelY);
    }
  }

  touchmachine m{[](float x, float) { return uint8_t(x < 0 ? -x : 0); }};
  Time now;
  std::string all;
};

TEST(Touch, FingersMakeAMouse) {
  struct {
    const char *what, *fingers, *mouse;
  } cases[] = {
      {"tap", "1d50,50 +499 1u55,50", "50,50 down1 up1"},
      {"long press", "1d50,50 +500 1m99,50 1u99,50", "50,50 down3 99,50 up3"},
      {"drag", "1d50,50 1m60,50 1m61,50 1u61,50", "50,50 down1 61,50 up1"},
      {"chord", "1d50,50 1m70,50 2d9,9 3d9,9 2u9,9 1m71,50 1u0,0 3u9,9",
       "50,50 down1 70,50 down2 up2 71,50 up1"},
      {"a chord ends with its drag", "1d50,50 1m70,50 2d9,9 1u0,0 2u9,9",
       "50,50 down1 70,50 down2 up2 up1"},
      {"tap with two, first one up first", "1d50,50 2d90,50 1u51,50 2u90,50", "50,50 down2 up2"},
      {"tap with two, second one up first", "1d50,50 2d90,50 1m55,50 2u90,50 1m80,50 1u80,50",
       "50,50 55,50 down2 up2 80,50"},
      {"slow tap with two", "1d50,50 2d90,50 +501 1u50,50 2u90,50", "50,50"},
      {"wheel", "1d50,50 2d90,50 1m50,98 2m90,98 2m90,2 1u0,0 2u0,0",
       "50,50 wheel+1 wheel+1 wheel-1 wheel-1"},
      {"cancel", "1d50,50 1m70,50 2d9,9 2c9,9 1u0,0", "50,50 down1 70,50 down2 up1 up2"},
      {"button of the chrome", "1d50,50 1m70,50 2d-3,0 2u0,0 1u0,0",
       "50,50 down1 70,50 down3 up3 up1"},
      {"that button held for another finger", "1d-2,0 2d50,50 2m51,50 2u51,50 1u0,0",
       "down2 50,50 51,50 up2"},
      {"that button makes a drag of a touch", "1d50,50 2d-1,0 2u0,0 1m51,50 1u51,50",
       "50,50 down1 51,50 up1"},
  };
  for (auto& c : cases) {
    Fingers f;
    EXPECT_EQ(f.play(c.fingers), c.mouse) << c.what;
    f.play("+1000");
    EXPECT_EQ(f.m.state(), touchIdle) << c.what;
    EXPECT_EQ(f.play("5d7,7 +100 5u7,7"), "7,7 down1 up1") << "a tap after: " << c.what;
  }
}

TEST(Touch, AFingerThatWasLiftedEarlyIsForgotten) {
  Fingers f;
  f.play("1d50,50 2d90,50 1u50,50 +600 2u90,50");
  EXPECT_EQ(f.play("1d50,51 1u50,51"), "50,51 down1 up1");
  f.play("1d50,50 2d90,50 1u50,50 2m90,99 2u90,99");
  EXPECT_EQ(f.play("1d50,51 1u50,51"), "50,51 down1 up1");
}

TEST(Touch, OnATrackpadAFingerOnlyMoves) {
  Fingers f;
  f.m.pad = true;
  EXPECT_EQ(f.play("1d50,50 1m99,50 1m98,50"), "50,50 99,50 98,50");
  // Its way so far turns no wheel, and does not spoil a tap with two.
  EXPECT_EQ(f.play("2d90,50 1m97,50 2u90,50 1u97,50"), "97,50 down2 up2");
}

TEST(Touch, DistancesFollowTheDensityAndHaveAnEnd) {
  Fingers f;
  f.m.density = 3;
  EXPECT_EQ(f.play("1d50,50 1m79,50 1u79,50"), "50,50 down1 up1");
  EXPECT_EQ(f.play("1d50,50 2d50,50 1m50,122 2m50,122 1u0,0 2u0,0"), "wheel+1");
  EXPECT_LT(f.play("1d50,50 2d50,50 1m50,3e38 1u0,0 2u0,0").size(), 2000u);
}

// Whatever the fingers did, when all are lifted nothing is held and the next tap clicks.
TEST(Touch, NeverGetsStuck) {
  std::mt19937 random(1);
  auto any = [&](int n) { return int(random() % unsigned(n)); };
  for (int run = 0; run < 100'000; run++) {
    Fingers f;
    uint8_t held = 0;
    auto check = [&](const std::vector<Event>& events) {
      for (const Event& e : events) {
        if (!e.Button) continue;
        ASSERT_EQ(held >> e.Button & 1, e.Type == EventMouseButtonUp);
        held ^= uint8_t(1 << e.Button);
      }
      ASSERT_EQ(held, f.m.held());
    };
    for (int i = any(20); i >= 0; i--) {
      const float x = any(4) ? float(any(60)) : float(-1 - any(3));
      f.m.pad = any(8) == 0;
      const auto phase = any(50) ? runtime::TouchPhase(1 + any(3)) : runtime::TouchCancel;
      check(f.touch(uint32_t(any(4)), phase, x, float(any(60))));
      f.now += std::chrono::milliseconds(any(300));
      if (any(2)) check(f.m.Tick(f.now));
    }
    for (uint32_t slot = 0; slot < 4; slot++) check(f.touch(slot, runtime::TouchUp, 0, 0));
    check(f.m.Tick(f.now += 1s));
    ASSERT_EQ(held, 0);
    ASSERT_EQ(f.m.state(), touchIdle);
    ASSERT_FALSE(f.m.Deadline());
    f.m.pad = false;
    ASSERT_EQ(f.play("1d77,77 1u77,77"), "77,77 down1 up1");
  }
}

// ---- On the screen ----

class TrackpadTest : public ScreenTest {
 protected:
  TrackpadTest()
      : ScreenTest(
            (TouchDevice = true, Options{.ScreenSize = {1600, 2400}, .TouchMode = TouchTrackpad}),
            kDesktop | runtime::CapabilityTouchInput) {
    display->density = 1;
    s.resized();
    calls();
  }
};

TEST_F(TrackpadTest, TheFirstTouchBeginsInTheMiddleAndTheViewFollows) {
  EXPECT_EQ(s.pointer.at(), Vec{});
  touch(runtime::TouchDown, 100, 100);
  EXPECT_EQ(s.pointer.at(), (Vec{800, 1200}));
  touch(runtime::TouchMotion, 200, 100);
  EXPECT_EQ(s.pointer.at(), (Vec{950, 1200}));  // one and a half times as far
  touch(runtime::TouchUp, 200, 100);
  const double before = s.view.oy;
  touch(runtime::TouchDown, 100, 100);
  EXPECT_EQ(s.pointer.at(), (Vec{950, 1200}));
  touch(runtime::TouchMotion, 100, 1100);
  EXPECT_EQ(s.pointer.at(), (Vec{950, 2399}));
  EXPECT_GT(s.view.oy, before);
  touch(runtime::TouchUp, 100, 1100);

  touch(runtime::TouchDown, 100, 100);
  touch(runtime::TouchUp, 100, 100);
  const List all = calls();
  ASSERT_GE(all.size(), 2u);
  EXPECT_TRUE(all.end()[-2].starts_with("mouse 950 2399 1 "));
  EXPECT_TRUE(all.back().starts_with("mouse 950 2399 0 "));
}

TEST_F(TrackpadTest, NeedsATouchScreenWithButtons) {
  EXPECT_TRUE(s.padmode());
  s.opts.TouchButtons = TouchButtonsOff;
  EXPECT_FALSE(s.padmode());
  s.opts.TouchButtons = TouchButtonsOn;
  s.external.ID = 5;
  EXPECT_FALSE(s.padmode());
  s.external.ID = 0;
  TouchDevice = false;
  EXPECT_TRUE(s.padmode());
}

}  // namespace
}  // namespace screen
