/*
 * Checks how held keys and sticks become one direction, and when it is reported. The fixture feeds
 * key events into one SteeringState and combines its held bits with pad readings on demand.
 */
#include "native/input/steering.h"

#include <gtest/gtest.h>

#include <cmath>

namespace game_runtime {
namespace {

class SteeringTest : public testing::Test {
 protected:
  // SDL_Event is a union whose members all begin with the type, so setting it through key is
  // enough.
  bool key(SDL_Scancode code, bool down) {
    SDL_Event event{};
    event.key.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
    event.key.scancode = code;
    return TranslateSteeringKey(event, state);
  }
  Steering now(std::vector<PadReading> pads = {}) { return CombineSteering(state.held, pads); }

  SteeringState state;
};

TEST_F(SteeringTest, KeysAndSticksAddUp) {
  EXPECT_FALSE(key(SDL_SCANCODE_R, true));
  EXPECT_TRUE(key(SDL_SCANCODE_LEFT, true));
  EXPECT_EQ(now().x, -1);
  // The key's -1 and the full stick's 1 cancel out.
  EXPECT_EQ(now({ReadPad(32767, 0, 0, false)}).x, 0);
  key(SDL_SCANCODE_D, true);
  EXPECT_EQ(now().x, 0);
  key(SDL_SCANCODE_LEFT, false);
  key(SDL_SCANCODE_W, true);
  EXPECT_NEAR(now().x, std::sqrt(0.5), 1e-6);
  EXPECT_NEAR(now().y, -std::sqrt(0.5), 1e-6);
  EXPECT_FALSE(now().boost);
  key(SDL_SCANCODE_RSHIFT, true);
  EXPECT_TRUE(now().boost);
}

TEST_F(SteeringTest, SticksHaveADeadZone) {
  struct Case {
    int x, y, trigger;
    float wantx;
    bool boost;
  };
  // 3277 on both axes is a length of 0.141, inside the dead zone. The triggers 16383 and 16384 lie
  // just below and just above one half.
  for (const Case& c : {Case{3277, 3277, 0, 0, false}, Case{32767, 0, 16383, 1, false},
                        Case{-32768, 0, 16384, -1, true}, Case{18841, 0, -5, 0.5, false}}) {
    PadReading pad = ReadPad(int16_t(c.x), int16_t(c.y), int16_t(c.trigger), false);
    EXPECT_NEAR(pad.x, c.wantx, 1e-4) << c.x;
    EXPECT_EQ(CombineSteering(0, {&pad, 1}).boost, c.boost) << c.trigger;
  }
}

TEST_F(SteeringTest, OnlyChangesAreReported) {
  std::vector<GameInputV1> list;
  uint64_t sequence = 1;
  ReportSteering({0.5, 0, true}, state, list, sequence);
  ReportSteering({0.5, 0, true}, state, list, sequence);
  ASSERT_EQ(list.size(), 2);
  EXPECT_EQ(list[0].value, 0.5);
  EXPECT_EQ(list[1].code, GAME_ACTION_BOOST);
  ReportSteering({0, 1, true}, state, list, sequence);
  // Replaces the axis record before it, which had number 3; the new one keeps that number.
  ReportSteering({0, 0, true}, state, list, sequence);
  ASSERT_EQ(list.size(), 3) << "an axis takes the place of the one just before";
  EXPECT_EQ(list[2].sequence, 3);
  EXPECT_EQ(list[2].value, 0);
}

}  // namespace
}  // namespace game_runtime
