// Keys push all the way, sticks as far as they are held; both add up to one direction whose
// length is at most 1. The core hears only of changes.

#include "native/input/steering.h"

#include <algorithm>
#include <cmath>

#include "native/input/game_events.h"

namespace game_runtime {
namespace {

// Bits of the held keys.
constexpr uint32_t kSteerLeftKeys = 0x3, kSteerRightKeys = 0xc, kSteerUpKeys = 0x30,
                   kSteerDownKeys = 0xc0, kBoostKeys = 0x700;

// In shares of a full push, measured on the stick's length and not on each axis.
constexpr float kStickDeadZone = 0.15f;
constexpr float kTriggerBoost = 0.5f;

uint32_t SteeringKeyFor(SDL_Scancode key) {
  // The place in this list is the key's bit, so the order must fit the masks above: LEFT and A are
  // bits 0 and 1, which is 0x3; SPACE and both shifts are bits 8 to 10, which is 0x700.
  constexpr SDL_Scancode kKeys[] = {SDL_SCANCODE_LEFT,   SDL_SCANCODE_A,     SDL_SCANCODE_RIGHT,
                                    SDL_SCANCODE_D,      SDL_SCANCODE_UP,    SDL_SCANCODE_W,
                                    SDL_SCANCODE_DOWN,   SDL_SCANCODE_S,     SDL_SCANCODE_SPACE,
                                    SDL_SCANCODE_LSHIFT, SDL_SCANCODE_RSHIFT};
  auto found = std::ranges::find(kKeys, key);
  return found == std::end(kKeys) ? 0 : 1u << (found - kKeys);
}

// -32768 / 32767 is slightly less than -1 and is cut.
float AxisUnit(int16_t raw) { return std::max(float(raw) / 32767, -1.f); }

bool IsSteeringAxis(const GameInputV1& record) {
  return record.kind == GAME_INPUT_AXIS && record.code == GAME_AXIS_STEER;
}

}  // namespace

bool TranslateSteeringKey(const SDL_Event& event, SteeringState& state) {
  // Another key gives 0, which changes no bit and returns false. Whatever is not a key press
  // counts as a release, so only key events may come here.
  uint32_t key = SteeringKeyFor(event.key.scancode);
  if (event.type == SDL_EVENT_KEY_DOWN)
    state.held |= key;
  else
    state.held &= ~key;
  return key;
}

PadReading ReadPad(int16_t x, int16_t y, int16_t trigger, bool button) {
  PadReading pad{AxisUnit(x), AxisUnit(y), std::max(AxisUnit(trigger), 0.f), button};
  float length = std::hypot(pad.x, pad.y);
  // Stretches what lies outside the dead zone to 0 to 1, so there is no jump at its edge: 18841 is
  // 0.575, and 0.425 / 0.85 gives 0.5.
  float wanted = std::clamp((length - kStickDeadZone) / (1 - kStickDeadZone), 0.f, 1.f);
  // A centred stick has length 0, and the test avoids dividing by it.
  float scale = wanted > 0 ? wanted / length : 0;
  pad.x *= scale;
  pad.y *= scale;
  return pad;
}

Steering CombineSteering(uint32_t held, std::span<const PadReading> pads) {
  // Two keys for one direction count once, and opposite directions cancel out.
  auto push = [&](uint32_t less, uint32_t more) {
    return float(!!(held & more) - !!(held & less));
  };
  Steering all{push(kSteerLeftKeys, kSteerRightKeys), push(kSteerUpKeys, kSteerDownKeys),
               bool(held & kBoostKeys)};
  for (const PadReading& pad : pads) {
    all.x += pad.x;
    all.y += pad.y;
    all.boost |= pad.button || pad.trigger >= kTriggerBoost;
  }
  // Only a sum that is too long is shortened: right and up give a length of 1.414 and become 0.707
  // each.
  if (float length = std::hypot(all.x, all.y); length > 1) {
    all.x /= length;
    all.y /= length;
  }
  return all;
}

void ReportSteering(const Steering& now, SteeringState& state, std::vector<GameInputV1>& list,
                    uint64_t& sequence) {
  if (now.x != state.x || now.y != state.y) {
    state.x = now.x;
    state.y = now.y;
    // The value is capped at 1, as rounding can leave the length a trace above it.
    GameInputV1 axis{.struct_size = sizeof axis,
                     .kind = GAME_INPUT_AXIS,
                     .code = GAME_AXIS_STEER,
                     .sequence = sequence++,
                     .x = now.x,
                     .y = now.y,
                     .value = std::min(std::hypot(now.x, now.y), 1.f)};
    AppendLatest(list, axis, IsSteeringAxis);
  }
  if (now.boost != state.boost) {
    state.boost = now.boost;
    list.push_back(WriteAction(GAME_ACTION_BOOST, now.boost, sequence));
  }
}

}  // namespace game_runtime
