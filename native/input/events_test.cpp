#include "native/input/events.h"

#include <gtest/gtest.h>

#include "native/input/game_events.h"
#include "native/input/injection.h"

namespace game_runtime {
namespace {

class EventsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    window = SDL_CreateWindow("", 300, 200, 0);
  }
  static void TearDownTestSuite() { SDL_Quit(); }

  SDL_Event event(SDL_EventType type) const {
    SDL_Event e{};
    e.window.type = type;
    e.window.windowID = SDL_GetWindowID(window);
    return e;
  }

  // The record that this event alone makes.
  GameRawInputV1 raw(const SDL_Event& e) {
    batch.Clear();
    EXPECT_TRUE(TranslateRawEvent(e, window, batch));
    return batch.records().empty() ? GameRawInputV1{} : batch.records().back();
  }
  std::string payload() const { return {batch.payload().begin(), batch.payload().end()}; }

  static inline SDL_Window* window;
  RawInputBatch batch;
};

TEST_F(EventsTest, OnlyTheWindowsOwnEventsCount) {
  SDL_Event e = event(SDL_EVENT_KEY_DOWN);
  e.key.windowID = 77;
  EXPECT_FALSE(TranslateRawEvent(e, window, batch));
  EXPECT_FALSE(TranslateRawEvent(event(SDL_EVENT_WINDOW_MOVED), window, batch));
  EXPECT_TRUE(batch.records().empty());
}

TEST_F(EventsTest, NoButtonStaysDownWhenTheWindowLosesTheMouse) {
  SDL_Event e = event(SDL_EVENT_MOUSE_BUTTON_UP);
  e.button.windowID = 0;
  e.button.button = SDL_BUTTON_LEFT;
  EXPECT_EQ(raw(e).button, SDL_BUTTON_LEFT);
}

TEST_F(EventsTest, ShiftedKeyIsWhatShiftWouldGive) {
  SDL_Event e = event(SDL_EVENT_KEY_DOWN);
  e.key.key = SDLK_1;
  e.key.scancode = SDL_SCANCODE_1;
  e.key.mod = SDL_KMOD_LSHIFT | SDL_KMOD_LCTRL;
  e.key.down = e.key.repeat = true;
  GameRawInputV1 record = raw(e);
  EXPECT_EQ(record.flags, GAME_RAW_FLAG_DOWN | GAME_RAW_FLAG_REPEAT);
  EXPECT_EQ(record.keycode, '1');
  EXPECT_EQ(record.shifted_keycode, '!');
  EXPECT_EQ(record.modifiers, e.key.mod);
}

TEST_F(EventsTest, TextIsAlwaysUtf8) {
  SDL_Event e = event(SDL_EVENT_TEXT_INPUT);
  e.text.text = "caf\xe9\xe8!";
  EXPECT_EQ(raw(e).kind, GAME_RAW_TEXT);
  EXPECT_EQ(payload(), "caf\uFFFD!");
  e.text.text = "";
  EXPECT_FALSE(TranslateRawEvent(e, window, batch));

  e = event(SDL_EVENT_TEXT_EDITING);
  e.edit.text = "\xff";
  e.edit.start = -1;
  e.edit.length = 2;
  batch.Clear();
  EXPECT_TRUE(TranslateTextEditing(e, window, batch));
  EXPECT_EQ(payload(), "\uFFFD");
  EXPECT_EQ(batch.records()[0].button, 0);
  EXPECT_EQ(batch.records()[0].width, 2);
}

TEST_F(EventsTest, WheelStepsAddUpAndTurnWithTheWheel) {
  int steps = 0;
  for (float turned : {0.5f, 0.75f, 0.75f, -0.5f, -0.5f}) {
    SDL_Event e = event(SDL_EVENT_MOUSE_WHEEL);
    e.wheel.y = turned;
    e.wheel.direction = SDL_MOUSEWHEEL_FLIPPED;
    GameRawInputV1 record = raw(e);
    EXPECT_EQ(record.wheel_y, -turned);
    steps += record.wheel_integer_y;
  }
  EXPECT_EQ(steps, -2 + 1);
}

TEST_F(EventsTest, FingersHaveNumbers) {
  TouchTracker touches;
  SDL_Event e = event(SDL_EVENT_FINGER_DOWN);
  e.tfinger.windowID = 0;
  auto touch = [&](SDL_EventType type, uint64_t finger) -> GameRawInputV1 {
    e.type = type;
    e.tfinger.fingerID = finger;
    batch.Clear();
    bool made = TranslateTouchEvent(e, window, touches, batch);
    return made ? batch.records()[0] : GameRawInputV1{};
  };
  e.tfinger.touchID = 1;
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 5).kind, 0) << "not a touch screen";
  e.tfinger.touchID = kInjectedTouchID;
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 5).button, 1);
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 5).button, 0) << "down already";
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 6).button_state, 3);
  GameRawInputV1 gone = touch(SDL_EVENT_FINGER_CANCELED, 5);
  EXPECT_EQ(gone.button, 1);
  EXPECT_EQ(gone.button_state, 2);
  EXPECT_EQ(gone.flags, GAME_RAW_FLAG_CANCELLED);
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 7).button, 1) << "the free number";
  for (uint64_t finger = 8; finger < 38; ++finger) touch(SDL_EVENT_FINGER_DOWN, finger);
  EXPECT_EQ(touches.State(), 0xffffffff);
  EXPECT_EQ(touch(SDL_EVENT_FINGER_DOWN, 99).button, 0) << "one too many";
}

// A record made into an event and translated again is the same record.
TEST_F(EventsTest, InjectedInputComesBack) {
  GameRawInputV1 key{.kind = GAME_RAW_KEY,
                     .flags = GAME_RAW_FLAG_DOWN,
                     .keycode = SDLK_A,
                     .scancode = SDL_SCANCODE_A,
                     .shifted_keycode = SDLK_A};
  GameRawInputV1 button{.kind = GAME_RAW_MOUSE_BUTTON, .button = 3, .x = 12, .y = 34};
  GameRawInputV1 wheel{.kind = GAME_RAW_MOUSE_WHEEL,
                       .x = 1,
                       .y = 2,
                       .wheel_x = -1,
                       .wheel_y = 3,
                       .wheel_integer_x = -1,
                       .wheel_integer_y = 3};
  GameRawInputV1 focus{.kind = GAME_RAW_FOCUS, .flags = GAME_RAW_FLAG_DOWN};
  GameRawInputV1 close{.kind = GAME_RAW_CLOSE_REQUESTED};
  for (GameRawInputV1 want : {key, button, wheel, focus, close}) {
    auto e = MakeSdlEvent(want, nullptr, window);
    ASSERT_TRUE(e) << want.kind;
    GameRawInputV1 got = raw(*e);
    want.struct_size = sizeof want;
    want.sequence = got.sequence;
    want.timestamp_ns = got.timestamp_ns;
    EXPECT_EQ(memcmp(&got, &want, sizeof got), 0) << want.kind;
  }
  EXPECT_FALSE(MakeSdlEvent({.kind = GAME_RAW_TEXT}, nullptr, window));
  EXPECT_FALSE(MakeSdlEvent({.kind = GAME_RAW_SAFE_AREA}, nullptr, window));

  TouchTracker touches;
  for (float x = 0; x < 300; x += 0.7f) {
    GameRawInputV1 touch{.kind = GAME_RAW_TOUCH, .flags = GAME_RAW_FLAG_DOWN, .button = 1, .x = x};
    batch.Clear();
    ASSERT_TRUE(TranslateTouchEvent(*MakeSdlEvent(touch, nullptr, window), window, touches, batch));
    touches.Up(1);
    ASSERT_GE(batch.records()[0].x, x);
    ASSERT_LT(batch.records()[0].x, x + 0.01f);
  }
}

// ---- coarse input ----

class GameEventsTest : public testing::Test {
 protected:
  // Each record as "code=value", pointers as "p=value".
  std::string text(const std::vector<Input>& records) {
    std::string all;
    for (const Input& r : records)
      if (r)
        all += (r->kind == GAME_INPUT_POINTER ? "p" : std::to_string(r->code)) + "=" +
               std::to_string(int(r->value)) + " ";
    return all;
  }
  std::string key(SDL_Keycode code, bool down, bool repeat = false) {
    SDL_Event e{};
    e.key = {.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP,
             .key = code,
             .down = down,
             .repeat = repeat};
    return text({TranslateKeyboardEvent(e, sequence, state)});
  }
  std::string button(bool down) {
    SDL_Event e{};
    e.button = {.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP,
                .button = SDL_BUTTON_LEFT,
                .down = down};
    Input pointer = TranslatePointerEvent(e, 1, 2, sequence, state);
    return text({pointer, TranslateMouseButtonEvent(e, sequence, state)});
  }
  std::string finger(uint64_t id, bool down) {
    SDL_Event e{};
    e.tfinger = {.type = down ? SDL_EVENT_FINGER_DOWN : SDL_EVENT_FINGER_UP, .fingerID = id};
    Input second = TranslateSecondFinger(e, sequence, state);
    Input pointer = TranslatePointerEvent(e, 1, 2, sequence, state);
    return text({second, pointer, TranslateFingerEvent(e, sequence, state)});
  }

  uint64_t sequence = 1;
  DesktopInputState state;
};

TEST_F(GameEventsTest, OneActionForAllThatHoldsIt) {
  EXPECT_EQ(key(SDLK_SPACE, false), "") << "never seen pressed";
  EXPECT_EQ(key(SDLK_SPACE, true), "1=1 ");
  EXPECT_EQ(key(SDLK_SPACE, true, true), "");
  EXPECT_EQ(button(true), "p=1 1=1 ");
  EXPECT_EQ(key(SDLK_SPACE, false), "");
  EXPECT_EQ(button(false), "p=0 1=0 ");
  EXPECT_EQ(sequence, 6);
}

TEST_F(GameEventsTest, OtherKeys) {
  EXPECT_EQ(key(SDLK_R, true) + key(SDLK_R, false) + key(SDLK_M, true), "2=1 3=1 ");
  EXPECT_EQ(key(SDLK_ESCAPE, true), "");
  state.pause_enabled = true;
  EXPECT_EQ(key(SDLK_ESCAPE, true) + key(SDLK_P, true), "5=1 5=1 ");
}

TEST_F(GameEventsTest, FirstFingerPointsTheOthersAreOneAction) {
  EXPECT_EQ(finger(1, true), "p=1 1=1 ");
  EXPECT_EQ(finger(2, true), "4=1 ");
  EXPECT_EQ(finger(3, true), "");
  EXPECT_EQ(finger(2, false), "");
  EXPECT_EQ(finger(3, false), "4=0 ");
  EXPECT_EQ(finger(1, false), "p=0 1=0 ");
}

TEST_F(GameEventsTest, ReleaseLetsGoOfEverythingOnce) {
  key(SDLK_RIGHT, true);
  finger(1, true);
  finger(2, true);
  EXPECT_EQ(text({CancelDesktopInput(sequence, state), CancelSecondFinger(sequence, state)}),
            "1=0 4=0 ");
  EXPECT_EQ(text({CancelDesktopInput(sequence, state), CancelSecondFinger(sequence, state)}), "");
}

TEST_F(GameEventsTest, MovesBecomeOneUntilSomethingElseHappens) {
  std::vector<GameInputV1> list;
  SDL_Event e{};
  e.motion.type = SDL_EVENT_MOUSE_MOTION;
  auto move = [&](float x) {
    AppendPointerMotion(list, *TranslatePointerMotion(e, x, 0, sequence, state));
  };
  for (int x = 1; x <= 20; ++x) move(float(x));
  ASSERT_EQ(list.size(), 1);
  EXPECT_EQ(list[0].x, 20);
  EXPECT_EQ(list[0].sequence, 1);
  list.push_back(WriteAction(GAME_ACTION_PRIMARY, true, sequence));
  move(5);
  EXPECT_EQ(list.size(), 3);
}

}  // namespace
}  // namespace game_runtime
