#include "pkg/screen/remote.h"

#include <random>

#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using namespace runtime;

// A person with a remote control, and what came of it, as text. Between the presses time
// passes as it should: Tick is called at each Deadline.
struct Person {
  void down(RemoteButton b) { add(m.Remote({b, true, false, 0, 0}, now)); }
  void up(RemoteButton b) { add(m.Remote({b, false, false, 0, 0}, now)); }
  void touch(bool down, float x, float y) { add(m.Remote({RemoteTouch, down, !down, x, y}, now)); }
  void wait(std::chrono::milliseconds time) {
    pass(m, now, time, [this](const auto& made) { add(made); });
  }
  void hold(RemoteButton b, std::chrono::milliseconds time) {
    down(b);
    wait(time);
    up(b);
  }
  void add(const std::vector<remoteaction>& actions) {
    for (const remoteaction& a : actions) {
      if (a.kind == raMove) all += fmt::format("{},{} ", a.x, a.y);
      if (a.kind == raDown) all += fmt::format("down{} ", a.button);
      if (a.kind == raUp) all += fmt::format("up{} ", a.button);
      if (a.kind == raBadge) all += fmt::format("badge{}{} ", a.button, a.latched ? "!" : "");
      if (a.kind == raRing) all += a.frac < 0 ? "hide " : fmt::format("{:.0f}% ", 100 * a.frac);
      if (a.kind == raBack) all += "back ";
      if (a.kind == raMenu) all += "menu ";
    }
  }
  std::string take() {
    if (!all.empty()) all.pop_back();
    return std::exchange(all, {});
  }

  remotemachine m{100, 80, 2};
  Time now;
  std::string all;
};

TEST(Remote, SelectClicksOrLatches) {
  Person p;
  p.hold(RemoteSelect, 100ms);
  EXPECT_EQ(p.take(), "down1 up1");
  p.hold(RemoteSelect, 200ms);
  EXPECT_EQ(p.take(), "30% 37% hide down1 up1");
  p.hold(RemoteSelect, 499ms);
  EXPECT_TRUE(p.take().ends_with("96% hide down1 up1"));
  p.hold(RemoteSelect, 500ms);
  EXPECT_TRUE(p.take().ends_with("96% hide down1 badge1!"));
  p.hold(RemoteSelect, 2s);
  EXPECT_EQ(p.take(), "up1 badge1");

  p.hold(RemoteSelect, 500ms);
  p.take();
  p.hold(RemoteMenu, 100ms);
  EXPECT_EQ(p.take(), "up1 badge1");
}

TEST(Remote, PlayPauseChoosesTheButton) {
  Person p;
  for (int i = 0; i < 3; i++) p.hold(RemotePlayPause, 1ms);
  EXPECT_EQ(p.take(), "badge2 badge3 badge1");
  p.hold(RemotePlayPause, 1ms);
  p.down(RemoteSelect);
  p.hold(RemotePlayPause, 1ms);
  p.up(RemoteSelect);
  EXPECT_EQ(p.take(), "badge2 down2 up2");
  p.hold(RemoteSelect, 500ms);
  p.take();
  p.hold(RemotePlayPause, 1ms);
  EXPECT_EQ(p.take(), "");
}

TEST(Remote, MenuGoesBackOrOpensTheMenu) {
  Person p;
  p.hold(RemoteMenu, 499ms);
  EXPECT_EQ(p.take(), "back");
  p.hold(RemoteMenu, 5s);
  EXPECT_EQ(p.take(), "menu");
}

TEST(Remote, AnArrowGoesFasterTheLongerItIsHeld) {
  Person p;
  p.hold(RemoteLeft, 399ms);
  EXPECT_EQ(p.take(), "49,40 48,40");
  p.hold(RemoteLeft, 35s);
  EXPECT_TRUE(p.take().ends_with(" 0,40"));
  p.hold(RemoteLeft, 35s);
  EXPECT_EQ(p.take(), "");

  struct {
    std::chrono::milliseconds held;
    double step;
    std::chrono::milliseconds every;
  } cases[] = {{350ms, 1, 50ms},  {849ms, 1, 50ms},   {850ms, 2, 25ms},
               {1350ms, 4, 16ms}, {2850ms, 32, 16ms}, {35s, 32, 16ms}};
  for (auto& c : cases) {
    EXPECT_EQ(remotestep(c.held).step, c.step) << c.held.count();
    EXPECT_EQ(remotestep(c.held).every, c.every) << c.held.count();
  }
}

TEST(Remote, TheTouchSurfaceMovesAndDrags) {
  Person p;
  p.touch(false, 5, 5);  // nobody saw that finger come
  p.touch(true, 10, 10);
  p.touch(false, 12, 9);
  EXPECT_EQ(p.take(), "54,38");
  p.down(RemoteSelect);
  p.touch(false, 20, 20);
  EXPECT_EQ(p.take(), "");
  p.wait(500ms);
  p.take();
  p.touch(false, 21, 20);
  p.touch(false, 1000, -1000);
  EXPECT_EQ(p.take(), "56,38 99,0");
}

// Whatever was pressed in whatever order, in the end only a latched button is down, and
// the next click works.
TEST(Remote, NeverGetsStuck) {
  std::mt19937 random(1);
  auto any = [&](int n) { return int(random() % unsigned(n)); };
  for (int run = 0; run < 100'000; run++) {
    Person p;
    uint8_t held = 0;
    bool ring = false;
    auto check = [&](const std::vector<remoteaction>& actions) {
      for (const remoteaction& a : actions) {
        if (a.kind == raDown || a.kind == raUp) {
          ASSERT_EQ(held, a.kind == raUp ? a.button : 0);
          held ^= a.button;
        }
        if (a.kind == raRing) ring = a.frac >= 0;
        ASSERT_TRUE(a.x >= 0 && a.x <= 99 && a.y >= 0 && a.y <= 79);
      }
    };
    for (int i = any(20); i >= 0; i--) {
      const auto button = RemoteButton(1 + any(8));
      const bool moved = button == RemoteTouch && any(2);
      check(p.m.Remote({button, any(2) == 0, moved, float(any(99)), float(any(99))}, p.now));
      p.now += std::chrono::milliseconds(any(400));
      if (any(2)) check(p.m.Tick(p.now));
    }
    for (uint32_t b = RemoteSelect; b <= RemoteTouch; b++)
      check(p.m.Remote({RemoteButton(b), false, false, 0, 0}, p.now));
    check(p.m.Tick(p.now += 1s));
    ASSERT_FALSE(p.m.Deadline());
    ASSERT_FALSE(ring);
    ASSERT_EQ(held, p.m.latched() ? p.m.active() : 0);

    p.hold(RemoteSelect, 1ms);
    const int b = p.m.active();
    ASSERT_EQ(p.take(),
              held ? fmt::format("up{} badge{}", b, b) : fmt::format("down{} up{}", b, b));
  }
}

}  // namespace
}  // namespace screen
