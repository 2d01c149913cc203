#include "pkg/screen/input.h"

#include <SDL3/SDL_keycode.h>

#include <algorithm>

#include "pkg/kern/keys.h"
#include "pkg/screen/screen_test.h"

namespace screen {
namespace {

struct InputTest : testing::Test {
  Calls kernel;
  input in{kernel, MouseX11, MacoptionNative, CommandMac};

  void down(uint32_t key, uint16_t mod = 0) {
    in.key({.Type = EventKeyDown, .Key = key, .Mod = mod, .Down = true});
  }
  void up(uint32_t key, uint16_t mod = 0) { in.key({.Type = EventKeyUp, .Key = key, .Mod = mod}); }
  void text(std::string_view s, uint16_t mod = 0) {
    in.text({.Type = EventTextInput, .Mod = mod, .Text = std::string(s)});
  }
  List sent() { return std::exchange(kernel.list, {}); }
};

TEST(Keyrune, KnowsTheHostsKeys) {
  struct {
    uint32_t key;
    std::optional<int32_t> rune;
    uint16_t mod = 0;
  } cases[] = {
      {SDLK_A, {}},
      {SDLK_BACKSPACE, kern::Kbs},
      {SDLK_KP_BACKSPACE, kern::Kbs},
      {SDLK_RETURN, '\n'},
      {SDLK_KP_ENTER, '\n'},
      {SDLK_ESCAPE, kern::Kesc},
      {SDLK_DELETE, kern::Kdel},
      {SDLK_F1, kern::KF + 1},
      {SDLK_F12, kern::KF + 12},
      {SDLK_INSERT, kern::Kins},
      {SDLK_UP, kern::Kup},
      {SDLK_DOWN, kern::Kdown},
      {SDLK_PAGEDOWN, kern::Kpgdown},
      {SDLK_SCROLLLOCK, kern::Kscroll},
      {SDLK_CAPSLOCK, kern::Kcaps},
      {SDLK_LCTRL, kern::Kctl},
      {SDLK_RSHIFT, kern::Kshift},
      {SDLK_RALT, kern::Kalt},
      {SDLK_LGUI, kern::Kmod4},
      {SDLK_MODE, kern::Kaltgr},
      {SDLK_VOLUMEUP, kern::Kvolup},
      {SDLK_MEDIA_PLAY_PAUSE, kern::Kpause},
      {SDLK_MEDIA_NEXT_TRACK, kern::Ksfwd},
      {SDLK_PRINTSCREEN, 0},
      {SDLK_LEFT_TAB, 0},  // a code without a character
      {SDLK_KP_5, 0},
      {SDLK_KP_8, kern::Kup},
      {SDLK_KP_5, {}, SDL_KMOD_NUM},
      {SDLK_KP_PERIOD, {}, SDL_KMOD_NUM},
      {SDLK_KP_PLUS, {}},
  };
  for (auto& c : cases) EXPECT_EQ(Keyrune(c.key, c.mod, MouseX11), c.rune) << std::hex << c.key;
  EXPECT_EQ(Keyrune(SDLK_LGUI, 0, MouseMac), 0);
}

TEST_F(InputTest, ACharacterIsPressedByItsTextAndReleasedByItsKey) {
  down(SDLK_A, SDL_KMOD_LSHIFT);
  EXPECT_EQ(sent(), List{});
  text("A", SDL_KMOD_LSHIFT);
  up(SDLK_A);  // Shift has gone first
  EXPECT_EQ(sent(), (List{"key 41 down", "key 41 up"}));

  down(SDLK_E);
  text("´e");  // a dead key that does not combine
  up(SDLK_E);
  EXPECT_EQ(sent(), (List{"key b4 down", "key b4 up", "key 65 down", "key 65 up"}));

  for (uint16_t next : {SDL_KMOD_LCTRL, SDL_KMOD_LALT}) {  // is already down when the text is read
    SCOPED_TRACE(next == SDL_KMOD_LCTRL ? "Control" : "Alt");
    down(SDLK_A);
    text("a", next);
    up(SDLK_A);
    EXPECT_EQ(sent(), (List{"key 61 down", "key 61 up"}));
  }

  text("a\xFF\uFFFD");
  EXPECT_EQ(sent(), (List{"key 61 down", "key 61 up", "key fffd down", "key fffd up"}));
}

TEST_F(InputTest, ControlMakesControlCharacters) {
  struct {
    uint32_t key;
    uint16_t mod;
    const char* rune;
  } cases[] = {
      {SDLK_C, SDL_KMOD_LCTRL, "3"},
      {SDLK_DELETE, SDL_KMOD_RCTRL, "1f"},
      {0xAD, SDL_KMOD_LCTRL, "d"},
  };
  for (auto& c : cases) {
    down(c.key, c.mod);
    text("c", c.mod);  // some hosts send it all the same
    up(c.key, 0);      // Control has gone first
    EXPECT_EQ(sent(), (List{fmt::format("key {} down", c.rune), fmt::format("key {} up", c.rune)}));
  }
  // A Russian layout.
  in.key({.Type = EventKeyDown,
          .Key = SDLK_C,
          .ShiftKey = 0x441,
          .Mod = SDL_KMOD_LCTRL,
          .Down = true});
  up(SDLK_C);
  EXPECT_EQ(sent(), (List{"key 3 down", "key 3 up"}));
  // With AltGr it belongs to the layout.
  down(SDLK_Q, SDL_KMOD_LCTRL | SDL_KMOD_RALT);
  text("@", SDL_KMOD_LCTRL | SDL_KMOD_RALT);
  EXPECT_EQ(sent(), List{"key 40 down"});
}

// The host sends no text with Alt, which begins a compose, so the key says what it is.
TEST_F(InputTest, AltLeavesTheCharacterToTheKey) {
  struct {
    Event key;
    const char* rune;
  } cases[] = {
      {{.Key = SDLK_S, .ShiftKey = 'S', .Mod = SDL_KMOD_LALT}, "73"},
      {{.Key = SDLK_S, .ShiftKey = 'S', .Mod = SDL_KMOD_LALT | SDL_KMOD_RSHIFT}, "53"},
      {{.Key = 0xE9, .Mod = SDL_KMOD_RALT}, "e9"},
      {{.Key = SDLK_KP_5, .Mod = SDL_KMOD_LALT | SDL_KMOD_NUM}, "35"},
      {{.Key = SDLK_C, .ShiftKey = 'C', .Mod = SDL_KMOD_LALT | SDL_KMOD_LCTRL}, "3"},
  };
  for (auto& c : cases) {
    c.key.Down = true;
    in.key(c.key);
    text("x", c.key.Mod);  // some hosts send it all the same
    up(c.key.Key);
    EXPECT_EQ(sent(), (List{fmt::format("key {} down", c.rune), fmt::format("key {} up", c.rune)}));
  }
  for (uint16_t mod : {SDL_KMOD_MODE, SDL_KMOD_MODE | SDL_KMOD_LALT}) {
    down(SDLK_Q, mod);
    text("@", mod);
    up(SDLK_Q);
    EXPECT_EQ(sent(), (List{"key 40 down", "key 40 up"}));
  }
}

TEST_F(InputTest, LosingTheFocusReleasesAllThatIsHeld) {
  down(SDLK_A);
  text("a");
  down(SDLK_HOME);
  sent();
  in.focuslost();
  EXPECT_EQ(sent(), (List{"key 61 up", "key f00d up"}));
  up(SDLK_A);
  EXPECT_EQ(sent(), List{});

  // Alone it begins a compose, which has to end, whether or not the host releases it first.
  for (bool released : {false, true}) {
    SCOPED_TRACE(released ? "Alt is up" : "Alt is down");
    down(SDLK_LALT);
    if (released) up(SDLK_LALT);
    in.focuslost();
    EXPECT_EQ(sent(), (List{"key f015 down", "key f015 up", "key f015 down", "key f015 up"}));
    in.focuslost();
    EXPECT_EQ(sent(), List{});
  }
}

TEST_F(InputTest, ComposedTextIsShownWhereItWillBe) {
  in.editing({.Type = EventTextEditing, .Text = "ab", .Start = 1});
  const List shown{"key 5b down",   "key 5b up",   "key 61 down",   "key 61 up",
                   "key 62 down",   "key 62 up",   "key 5d down",   "key 5d up",
                   "key f011 down", "key f011 up", "key f011 down", "key f011 up"};
  EXPECT_EQ(sent(), shown);

  text("x");  // takes its place
  List taken = sent();
  EXPECT_EQ(std::ranges::count(taken, "key f012 down"), 2);
  EXPECT_EQ(std::ranges::count(taken, "key 8 down"), 4);
  EXPECT_EQ(taken.back(), "key 78 up");

  in.editing({.Type = EventTextEditing, .Text = "abc", .Start = 1, .Length = 1});
  taken = sent();
  EXPECT_EQ(std::ranges::count(taken, "key f011 down"), 3);
  in.editing({.Type = EventTextEditing});
  taken = sent();
  EXPECT_EQ(std::ranges::count(taken, "key f012 down"), 3);
  EXPECT_EQ(std::ranges::count(taken, "key 8 down"), 7);
}

TEST_F(InputTest, TheMouseHasItsButtonsAndItsWheel) {
  Event e{.Type = EventMouseButtonDown, .Timestamp = 5'000'000, .X = 9.9f, .Y = -3.5f, .Button = 3};
  in.mouse(e, 0.5f);
  EXPECT_EQ(sent(), List{"mouse 4 -1 4 5"});
  in.wheel({.Type = EventMouseWheel, .Timestamp = 6'000'000, .X = 8, .WheelY = 0.5f}, 1);
  EXPECT_EQ(sent(), List{});
  in.wheel({.Type = EventMouseWheel, .Timestamp = 6'000'000, .X = 8, .IWheelY = 25}, 1);
  List turned = sent();
  EXPECT_EQ(turned.size(), 20u);
  EXPECT_EQ(turned[0], "mouse 8 0 12 6");
  EXPECT_EQ(turned[1], "mouse 8 0 4 6");
}

TEST(MacInput, MakesButtonsOfModifiers) {
  Calls kernel;
  input in(kernel, MouseMac, MacoptionUpstream, CommandMod4);
  in.mouse({.Type = EventMouseButtonDown, .Mod = SDL_KMOD_LALT, .Button = 1}, 1);
  in.key({.Type = EventKeyDown, .Key = SDLK_LGUI, .Down = true});
  in.key({.Type = EventKeyUp, .Key = SDLK_LGUI});
  in.mouse({.Type = EventMouseButtonUp, .Button = 1}, 1);
  in.key(
      {.Type = EventKeyDown, .Key = SDLK_C, .ShiftKey = 'C', .Mod = SDL_KMOD_LGUI, .Down = true});
  in.key({.Type = EventKeyUp, .Key = SDLK_C});
  EXPECT_EQ(kernel.list,
            (List{"mouse 0 0 2 0", "move 0 0 5 0", "mouse 0 0 0 0", "key 63 down", "key 63 up"}));
}

TEST(Callq, KeepsTheOrderOfEachTask) {
  Calls kernel;
  callq q(kernel);
  std::thread worker([&] { q.run(); });
  {
    std::jthread keys([&] {
      for (int i = 0; i < 1000; i++) q.Kbdkey(i, true);
    });
    std::jthread moves([&] {
      for (int i = 0; i < 1000; i++) q.Mousetrack(i, 0, 0, 0);
    });
  }
  base::Event over;
  q.push([&](Kernel&) { over.set(); });
  over.wait();
  q.stop();
  worker.join();
  int key = 0, move = 0;
  for (const std::string& call : kernel.list) {
    if (call[0] == 'k')
      EXPECT_EQ(call, fmt::format("key {:x} down", key++));
    else
      EXPECT_EQ(call, fmt::format("move {} 0 0 0", move++));
  }
  EXPECT_EQ(key + move, 2000);
}

}  // namespace
}  // namespace screen
