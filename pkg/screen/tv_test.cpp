/*
 * Drives the television with events of the remote control and checks what comes out at the other
 * end: the mouse and key calls, and where the surfaces are shown. The fixture sends each event
 * under the screen's lock and moves its clock by hand, so a test chooses how long a hold lasts.
 * Calls gather until calls() takes them, so a test first drops those that it does not care about.
 * The menu's tests also need calls() before they look at its surface, since the queue paints it.
 * The rules of Shift and of the steps between keys are tested on a bare tvkeyboard, without a
 * screen.
 */
#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

using namespace std::chrono_literals;
using namespace runtime;

// A television of 800 x 600 pixels.
class TvTest : public ScreenTest {
 protected:
  // The kernel's screen of 1920 x 1080 is shown here at 800 / 1920, so it is 450 pixels high and
  // has 75 free above and below. The tests' numbers rest on this.
  TvTest() : ScreenTest({}, kDesktop | CapabilityRemote) {
    display->density = 1;
    display->pixelw = 800;
    display->pixelh = 600;
    s.resized();
    calls();
  }

  void send(RemoteButton b, bool down, bool moved = false, float x = 0, float y = 0) {
    std::lock_guard lock(s.inmu);
    s.tv.input({b, down, moved, x, y}, now);
  }
  void press(RemoteButton b, int times = 1) {
    while (times-- > 0) {
      send(b, true);
      send(b, false);
    }
  }
  // The menu opens in the Tick, half a second after the press, and the release comes when it is
  // already open. The lock has a block of its own because send() takes the same one.
  void hold(RemoteButton b) {
    send(b, true);
    {
      std::lock_guard lock(s.inmu);
      now += 500ms;
      s.tv.actions(s.tv.rm->Tick(now), now);
    }
    send(b, false);
  }
  void openkeyboard() {
    hold(RemoteMenu);
    press(RemoteSelect);
    ASSERT_TRUE(s.tv.keyboard);
  }
  // The mouse calls without their times.
  List mouse() {
    List all = calls();
    // The time is the last word of a call, so the cut is at the last space.
    for (std::string& call : all) call.resize(call.rfind(' '));
    return all;
  }
  std::string_view key() { return s.tv.keyboard->key().label; }
  FramebufferInfo shown(Framebuffer& surface) { return surface.Info(); }
};

TEST_F(TvTest, TheRemoteIsAMouse) {
  EXPECT_EQ(s.fbscale(), 800.0f / 1920);
  EXPECT_TRUE(shown(display->fb).Flags & FramebufferLinear);
  // The pointer begins in the middle, at 960 540, and an arrow moves it by one pixel. Play/pause
  // makes no call itself, but the next select presses button 2 instead of 1.
  press(RemoteRight);
  press(RemoteSelect);
  press(RemotePlayPause);
  press(RemoteSelect);
  EXPECT_EQ(mouse(), (List{"mouse 961 540 0", "mouse 961 540 1", "mouse 961 540 0",
                           "mouse 961 540 2", "mouse 961 540 0"}));
  // Touching moves nothing. Only the way from 100 to 110 counts, and it takes the pointer from 961
  // to 997.
  send(RemoteTouch, true, false, 100, 100);
  send(RemoteTouch, false, true, 110, 100);
  EXPECT_EQ(mouse(), List{"mouse 997 540 0"});

  // The warp stops at the last row, 1079, and sends no mouse call. The arrow after it shows that
  // the remote goes on from there.
  EXPECT_FALSE([&] {
    std::lock_guard lock(s.inmu);
    return s.warpto(10, 5000);
  }());
  press(RemoteLeft);
  EXPECT_EQ(mouse(), List{"mouse 9 1079 0"});
}

TEST_F(TvTest, TheBadgeIsBesideThePointer) {
  // There is no badge until the remote is first used, as its machine is made only then.
  EXPECT_EQ(shown(display->badge).Flags, 0u);
  press(RemoteRight);
  const FramebufferInfo badge = shown(display->badge);
  EXPECT_EQ(badge.Flags, uint32_t(FramebufferVisible | FramebufferLinear));
  EXPECT_EQ(badge.DestW, 22);
  // 2.4 is 1920 / 800, so the badge is at about 414.4 and 314, which is 14 points right of and
  // below the pointer.
  EXPECT_NEAR(badge.DestX, 961 / 2.4 + 14, 0.01);
  EXPECT_NEAR(badge.DestY, 75 + 540 / 2.4 + 14, 0.01);
  EXPECT_EQ(renderbadge(1, false, 2).w, 44);
}

TEST_F(TvTest, AReleaseGoesWhereItsPressWent) {
  // The arrow is still down when the menu opens. Its release must reach the pointer's machine all
  // the same, or the arrow would repeat for ever.
  send(RemoteRight, true);
  hold(RemoteMenu);
  ASSERT_TRUE(s.tv.menu);
  send(RemoteRight, false);
  EXPECT_FALSE(s.tv.rm->Deadline());  // it repeats no more
  press(RemoteMenu);
  EXPECT_FALSE(s.tv.menu);

  // The same for a finger that swiped in the menu.
  calls();
  send(RemoteTouch, true, false, 0, 0);
  hold(RemoteMenu);
  // This move is the menu's, and it also ends the finger for the pointer. So the move to 600,
  // after the menu has closed, does not push the pointer.
  send(RemoteTouch, false, true, 500, 0);
  press(RemoteMenu);
  send(RemoteTouch, false, true, 600, 0);
  EXPECT_EQ(calls(), List{});
}

TEST_F(TvTest, TheMenuOpensAndClosesTheKeyboard) {
  hold(RemoteMenu);
  EXPECT_EQ(s.tv.menu->entries(), List{"Keyboard"});
  calls();
  EXPECT_EQ(shown(display->menu).DestW, 800);
  // With a single entry a step down comes around to the same one, and play/pause means nothing to
  // the menu.
  press(RemoteDown);
  press(RemotePlayPause);
  EXPECT_EQ(s.tv.menu->sel, 0);
  press(RemoteSelect);
  EXPECT_FALSE(s.tv.menu);
  EXPECT_EQ(shown(display->menu).Flags, 0u);
  // Five rows of 64 and six gaps of 8 make 368. The kernel's screen has to end above that.
  EXPECT_EQ(shown(display->kbd).DestY, 600 - 368);
  EXPECT_LE(shown(display->fb).DestY + 1080 * s.fbscale(), 600 - 368);

  hold(RemoteMenu);
  EXPECT_EQ(s.tv.menu->entries(), List{"Hide keyboard"});
  press(RemoteSelect);
  EXPECT_FALSE(s.tv.keyboard);
  EXPECT_EQ(s.fbscale(), 800.0f / 1920);
  EXPECT_EQ(shown(display->kbd).Flags, 0u);

  openkeyboard();
  press(RemoteMenu);  // back
  EXPECT_FALSE(s.tv.keyboard);
}

// However large the host says that its window is, its thread does not paint the menu.
TEST_F(TvTest, TheMenuIsPaintedElsewhere) {
  const RawInput absurd{.Kind = RawWindowResized,
                        .Width = 0xFFFFFFFF,
                        .Height = 600,
                        .PixelDensity = 1e30f,
                        .DisplayScale = 1};
  display->HandleRawInput({&absurd, 1});
  EXPECT_EQ(display->metrics().pw, 16384);

  base::Event go;
  // This task holds up the queue until go is set, so the menu is worked while nothing can paint
  // it.
  s.q.push([&](Kernel&) { go.wait(); });
  hold(RemoteMenu);
  press(RemoteDown, 10);
  EXPECT_EQ(shown(display->menu).Flags, 0u);
  go.set();
  calls();
  const FramebufferInfo menu = shown(display->menu);
  EXPECT_EQ(menu.Flags, uint32_t(FramebufferVisible));
  EXPECT_EQ(menu.DestW, 16384);
  // With 16384 as the longer side the picture is coarser by 1 + 16383 / 4096 = 4, and 16384 / 4 is
  // just 4096.
  EXPECT_LE(menu.Width, 4096);

  // Closed before it was painted, it does not come back.
  press(RemoteDown);
  press(RemoteMenu);
  calls();
  EXPECT_EQ(shown(display->menu).Flags, 0u);
}

TEST_F(TvTest, ASessionEndsOnlyAfterAQuestion) {
  base::Event ended;
  display->current = {"athena", [&] { ended.set(); }};
  hold(RemoteMenu);
  EXPECT_EQ(s.tv.menu->entries(), (List{"Keyboard", "Disconnect"}));
  press(RemoteUp);  // around the end
  press(RemoteSelect);
  EXPECT_EQ(s.tv.menu->title(), "Disconnect from athena?");
  EXPECT_EQ(s.tv.menu->entries(), (List{"Disconnect", "Cancel"}));
  // Back from the question, the entry that asked it is highlighted again. The two presses after
  // that ask anew and then take Cancel, where each question begins.
  press(RemoteMenu);
  EXPECT_EQ(s.tv.menu->sel, 1);
  EXPECT_EQ(s.tv.menu->title(), "pellago");
  press(RemoteSelect, 2);
  EXPECT_FALSE(s.tv.menu);  // cancelled

  hold(RemoteMenu);
  press(RemoteDown);
  press(RemoteSelect);
  press(RemoteLeft);
  press(RemoteSelect);
  // The disconnecting runs in a task of its own, so the test has to wait for it.
  ended.wait();
  EXPECT_FALSE(s.tv.menu);
}

TEST_F(TvTest, TheKeyboardTypes) {
  openkeyboard();
  calls();
  EXPECT_EQ(key(), "a");
  press(RemoteSelect);
  EXPECT_EQ(calls(), (List{"key 61 down", "key 61 up"}));

  press(RemoteLeft);
  EXPECT_EQ(key(), "Ctrl");
  // Ctrl is armed for one key: the first a becomes 1 between Ctrl's own down and up, and the
  // second is plain again.
  press(RemoteSelect);
  press(RemoteRight);
  press(RemoteSelect, 2);
  EXPECT_EQ(calls(), (List{"key f017 down", "key 1 down", "key 1 up", "key f017 up", "key 61 down",
                           "key 61 up"}));

  press(RemoteRight, 20);
  EXPECT_EQ(key(), "Enter");
  press(RemoteSelect);
  EXPECT_EQ(calls(), (List{"key a down", "key a up"}));

  // Swipes, a twelfth of the window's height each.
  send(RemoteTouch, true, false, 500, 500);
  // A step is 600 / 12 = 50 pixels, so 101 to the left are two steps and 51 up are one: from Enter
  // to k, then up to i.
  send(RemoteTouch, false, true, 399, 449);
  EXPECT_EQ(key(), "i");
}

TEST(Tvkeyboard, ShiftIsForOneLetterOrUntilItIsPressedAgain) {
  tvkeyboard k;
  Time now;
  auto press = [&](int row, int col) {
    k.row = row, k.col = col;
    return std::string(k.press(now).text);
  };
  auto shift = [&] { press(3, 0); };
  auto a = [&](int times = 1) {
    std::string all;
    while (times-- > 0) all += press(2, 1);
    return all;
  };
  // A space uses up an armed Shift like a letter does, so the a after it is small.
  shift();
  EXPECT_EQ(press(4, 2), " ");
  EXPECT_EQ(a(), "a");
  now += 1s;
  shift();
  EXPECT_EQ(a(2), "Aa");
  now += 1s;
  shift();
  // 699 ms are just short enough for a double press, which locks Shift. The 800 ms further down
  // are too long, so there the second press only turns it off.
  now += 699ms;
  shift();
  EXPECT_EQ(a(2), "AA");
  EXPECT_EQ(press(0, 1), "!");
  shift();
  EXPECT_EQ(a(), "a");
  now += 1s;
  shift();
  now += 800ms;
  shift();
  EXPECT_EQ(a(), "a");
}

TEST(Tvkeyboard, StepsGoToTheNearestKey) {
  tvkeyboard k;
  auto go = [&](std::initializer_list<RemoteButton> arrows) {
    for (RemoteButton arrow : arrows) k.move(arrow);
    return k.key().label;
  };
  k.row = 4, k.col = 2;
  EXPECT_EQ(go({RemoteDown}), "Space");
  EXPECT_EQ(go({RemoteUp}), "b");
  // Three steps reach the top row by way of g and t, and the fourth does nothing.
  EXPECT_EQ(go({RemoteUp, RemoteUp, RemoteUp, RemoteUp}), "5");
  k.row = 4, k.col = 1;
  k.press({});
  EXPECT_EQ(k.key().label, "abc");
  EXPECT_EQ(go({RemoteUp, RemoteUp, RemoteUp, RemoteUp}), "F3");
  EXPECT_EQ(go({RemoteLeft, RemoteLeft, RemoteLeft}), "F1");

  // Widths that differ between rows are what the steps must cope with: 24 units in the last rows
  // and the function keys', 26 in the others.
  for (k.page = 0; k.page < 2; k.page++)
    for (int row = 0; row < 5; row++) {
      int units = 0;
      for (const tvkey& key : k.keys(row)) units += key.w;
      EXPECT_EQ(units, row == 4 || (k.page == 1 && row == 0) ? 24 : 26) << k.page << row;
    }
}

TEST_F(ScreenTest, WithoutATelevisionTheRemoteDoesNothing) {
  std::lock_guard lock(s.inmu);
  s.tv.input({RemoteSelect, true, false, 0, 0}, {});
  EXPECT_FALSE(s.tv.rm);
}

}  // namespace
}  // namespace screen
