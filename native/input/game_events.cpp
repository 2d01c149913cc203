// Space, the right arrow, the left mouse button and the first finger are one action, held as
// long as any of them is. Pressing another one while it is held counts as a press once more,
// except for fingers.

#include "native/input/game_events.h"

#include <algorithm>
#include <utility>

namespace game_runtime {
namespace {

// Bounds the list that TranslateSecondFinger keeps: with ten listed, one more finger is left out,
// and its lift then gives nothing either.
constexpr size_t kMaxExtraFingers = 10;

GameInputV1 WritePointer(float x, float y, bool down, uint64_t& sequence, uint32_t flags = 0) {
  return {.struct_size = sizeof(GameInputV1),
          .kind = GAME_INPUT_POINTER,
          .flags = flags,
          .sequence = sequence++,
          .x = x,
          .y = y,
          .value = down ? 1.f : 0.f};
}

// The main action after a change of what is held.
Input Primary(bool pressed_again, uint64_t& sequence, DesktopInputState& state) {
  bool held = state.space || state.right || state.button || state.finger;
  // The exchange stores the new state whether or not a record follows. With space held, pressing
  // the right arrow leaves held true but sends a second press; letting go of space then sends
  // nothing, and letting go of the arrow sends the release.
  if (std::exchange(state.primary, held) == held && !(held && pressed_again)) return {};
  return WriteAction(GAME_ACTION_PRIMARY, held, sequence);
}

bool LeftButton(const SDL_Event& event) {
  // The type is tested first because event.button is a member of a union and TranslatePointerEvent
  // also passes finger events. Clicks that SDL makes out of touches are left out, or one touch
  // would count as finger and button at once.
  return (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP) &&
         event.button.button == SDL_BUTTON_LEFT && event.button.which != SDL_TOUCH_MOUSEID;
}

bool FirstFinger(const SDL_Event& event, const DesktopInputState& state) {
  // The ID stays in the state after the finger is lifted, so it means something only while finger
  // is true.
  return state.finger && event.tfinger.fingerID == state.first_finger;
}

}  // namespace

GameInputV1 WriteAction(uint32_t code, bool down, uint64_t& sequence) {
  return {.struct_size = sizeof(GameInputV1),
          .kind = GAME_INPUT_ACTION,
          .code = code,
          .sequence = sequence++,
          .value = down ? 1.f : 0.f};
}

Input TranslateKeyboardEvent(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state) {
  // Without this, R, M and the pause keys would be sent again and again while held.
  if (event.key.repeat) return {};
  bool down = event.key.down;
  auto press = [&](uint32_t code) {
    return down ? Input(WriteAction(code, true, sequence)) : std::nullopt;
  };
  switch (event.key.key) {
    case SDLK_R:
      return press(GAME_ACTION_KEY_R);
    case SDLK_M:
      return press(GAME_ACTION_KEY_M);
    case SDLK_ESCAPE:
    case SDLK_P:
      return state.pause_enabled ? press(GAME_ACTION_PAUSE) : std::nullopt;
    case SDLK_SPACE:
    case SDLK_RIGHT: {
      bool& held = event.key.key == SDLK_SPACE ? state.space : state.right;
      // An up whose down was already cancelled finds the flag false and gives nothing, so
      // CancelDesktopInput does not lead to a second release.
      if (std::exchange(held, down) == down) return {};
      return Primary(down, sequence, state);
    }
    default:
      return {};
  }
}

Input TranslateMouseButtonEvent(const SDL_Event& event, uint64_t& sequence,
                                DesktopInputState& state) {
  bool down = event.button.down;
  // LeftButton must come first: it keeps the other buttons from changing state.button.
  if (!LeftButton(event) || std::exchange(state.button, down) == down) return {};
  return Primary(down, sequence, state);
}

Input TranslatePointerEvent(const SDL_Event& event, float x, float y, uint64_t& sequence,
                            const DesktopInputState& state) {
  bool down = event.type == SDL_EVENT_FINGER_DOWN, changed;
  if (LeftButton(event)) {
    down = event.button.down;
    // Compares with the state before the event; once TranslateMouseButtonEvent had run, the two
    // would be equal and the press lost.
    changed = down != state.button;
  } else if (down) {
    changed = !state.finger;
  } else {
    changed = event.type == SDL_EVENT_FINGER_UP && FirstFinger(event, state);
  }
  return changed ? Input(WritePointer(x, y, down, sequence)) : std::nullopt;
}

Input TranslatePointerMotion(const SDL_Event& event, float x, float y, uint64_t& sequence,
                             const DesktopInputState& state) {
  if (event.type == SDL_EVENT_MOUSE_MOTION && event.motion.which != SDL_TOUCH_MOUSEID)
    return WritePointer(x, y, state.button, sequence, GAME_INPUT_FLAG_MOTION);
  if (event.type == SDL_EVENT_FINGER_MOTION && FirstFinger(event, state))
    return WritePointer(x, y, true, sequence, GAME_INPUT_FLAG_MOTION | GAME_INPUT_FLAG_TOUCH);
  return {};
}

Input TranslateFingerEvent(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state) {
  // A finger that is still down does not become the first when the first is lifted; the next one
  // to land does.
  if (event.type == SDL_EVENT_FINGER_DOWN && !state.finger) {
    state.finger = true;
    state.first_finger = event.tfinger.fingerID;
  } else if (event.type == SDL_EVENT_FINGER_UP && FirstFinger(event, state)) {
    state.finger = false;
  } else {
    return {};
  }
  return Primary(false, sequence, state);
}

Input TranslateSecondFinger(const SDL_Event& event, uint64_t& sequence, DesktopInputState& state) {
  auto& extra = state.extra_fingers;
  uint64_t finger = event.tfinger.fingerID;
  bool listed = std::ranges::count(extra, finger);
  if (event.type == SDL_EVENT_FINGER_DOWN) {
    bool second = state.finger && finger != state.first_finger;
    if (!second || listed || extra.size() == kMaxExtraFingers) return {};
    extra.push_back(finger);
    // Only the step from none to one is reported. If two extra fingers land, the first gives a
    // press and the second nothing; lifting one gives nothing, lifting the other the release.
    return extra.size() == 1 ? Input(WriteAction(GAME_ACTION_SECONDARY, true, sequence))
                             : std::nullopt;
  }
  if (event.type != SDL_EVENT_FINGER_UP || !listed) return {};
  std::erase(extra, finger);
  return extra.empty() ? Input(WriteAction(GAME_ACTION_SECONDARY, false, sequence)) : std::nullopt;
}

Input TranslateGamepadStart(const SDL_Event& event, uint64_t& sequence, bool pause_enabled) {
  if (!pause_enabled || event.gbutton.button != SDL_GAMEPAD_BUTTON_START) return {};
  return WriteAction(GAME_ACTION_PAUSE, true, sequence);
}

Input CancelDesktopInput(uint64_t& sequence, DesktopInputState& state) {
  state.space = state.right = state.button = state.finger = false;
  // With the four flags cleared, Primary sends one release if the action was last reported as
  // held, and nothing otherwise.
  return Primary(false, sequence, state);
}

Input CancelSecondFinger(uint64_t& sequence, DesktopInputState& state) {
  if (state.extra_fingers.empty()) return {};
  state.extra_fingers.clear();
  return WriteAction(GAME_ACTION_SECONDARY, false, sequence);
}

void AppendPointerMotion(std::vector<GameInputV1>& list, const GameInputV1& motion) {
  // A press or release between two moves keeps them apart, so their order is kept. Moves of a
  // mouse and of a finger merge too, since the touch flag is not compared.
  AppendLatest(list, motion, [](const GameInputV1& last) {
    return last.kind == GAME_INPUT_POINTER && last.flags & GAME_INPUT_FLAG_MOTION;
  });
}

}  // namespace game_runtime
