// Each event is offered to the translators that may know it (events.h, steering.h), in an
// order that matters: a steering key is nothing else, and the pointer must look at the state
// before the button changes it.

#include "native/input/game_input.h"

#include <algorithm>

#include "native/capabilities.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

// A place in the window, in the core's viewport.
std::optional<SDL_FPoint> InViewport(SDL_Renderer* renderer, float x, float y) {
  SDL_FPoint place;
  // Without a place the callers leave out the pointer record, but a button or finger still reaches
  // the main action.
  if (!SDL_RenderCoordinatesFromWindow(renderer, x, y, &place.x, &place.y)) return {};
  return place;
}

}  // namespace

GameInput::GameInput(uint64_t core, uint64_t host)
    : pointer_motion_(SendsPointerMotion(core, host)), steers_(SendsSteering(core, host)) {
  // Two copies, because the keyboard reads the one in desktop_ and the Start button the one in
  // steering_.
  desktop_.pause_enabled = steering_.pause_enabled = SendsPause(core, host);
}

// Pads that were unplugged have left the list by then, so they are not closed twice.
GameInput::~GameInput() { std::ranges::for_each(pads_, SDL_CloseGamepad); }

void GameInput::Push(const Input& input) {
  if (input) records_.push_back(*input);
}

void GameInput::Translate(const SDL_Event& event, SDL_Window* window, SDL_Renderer* renderer) {
  SDL_WindowID ours = SDL_GetWindowID(window);
  switch (event.type) {
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      if (event.key.windowID == ours) Key(event);
      break;
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      // Reading motion.windowID also serves button events, as SDL keeps the window ID at the same
      // place in both structs.
      if (event.motion.windowID == ours) Mouse(event, renderer);
      break;
    case SDL_EVENT_FINGER_DOWN:
    case SDL_EVENT_FINGER_UP:
    case SDL_EVENT_FINGER_MOTION:
      Finger(event, window, renderer);
      break;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
    case SDL_EVENT_GAMEPAD_ADDED:
    case SDL_EVENT_GAMEPAD_REMOVED:
      Gamepad(event);
      break;
  }
}

void GameInput::Key(const SDL_Event& event) {
  if (steers_ && TranslateSteeringKey(event, steering_)) return;
  Push(TranslateKeyboardEvent(event, sequence_, desktop_));
}

void GameInput::Move(const SDL_Event& event, std::optional<SDL_FPoint> place) {
  if (!place || !pointer_motion_) return;
  // A move takes a number even if it merges into the one before: moves 5 and 6 become one record
  // numbered 5, and the next record gets 7. So the numbers rise but may have gaps.
  if (Input moved = TranslatePointerMotion(event, place->x, place->y, sequence_, desktop_))
    AppendPointerMotion(records_, *moved);
}

void GameInput::Mouse(const SDL_Event& event, SDL_Renderer* renderer) {
  if (event.type == SDL_EVENT_MOUSE_MOTION)
    return Move(event, InViewport(renderer, event.motion.x, event.motion.y));
  if (auto place = InViewport(renderer, event.button.x, event.button.y))
    Push(TranslatePointerEvent(event, place->x, place->y, sequence_, desktop_));
  Push(TranslateMouseButtonEvent(event, sequence_, desktop_));
}

void GameInput::Finger(const SDL_Event& event, SDL_Window* window, SDL_Renderer* renderer) {
  int width, height;
  std::optional<SDL_FPoint> place;
  // SDL gives fingers as parts of the window's size, so they are scaled first: 0.5 across a window
  // 800 wide is 400.
  if (SDL_GetWindowSize(window, &width, &height))
    place = InViewport(renderer, event.tfinger.x * float(width), event.tfinger.y * float(height));
  if (event.type == SDL_EVENT_FINGER_MOTION) return Move(event, place);

  if (pointer_motion_) Push(TranslateSecondFinger(event, sequence_, desktop_));
  if (place) {
    Input pointer = TranslatePointerEvent(event, place->x, place->y, sequence_, desktop_);
    // Only a core with pointer motion gets the flag; for others the record keeps flags of 0.
    if (pointer && pointer_motion_) pointer->flags = GAME_INPUT_FLAG_TOUCH;
    Push(pointer);
  }
  // Runs even without a place, and after the pointer: on a lift it clears desktop_.finger, without
  // which FirstFinger would not know the finger.
  Push(TranslateFingerEvent(event, sequence_, desktop_));
}

void GameInput::Gamepad(const SDL_Event& event) {
  if (event.type == SDL_EVENT_GAMEPAD_REMOVED) {
    SDL_Gamepad* pad = SDL_GetGamepadFromID(event.gdevice.which);
    // A pad that is not open gives null, which is not in pads_, so nothing is closed.
    if (std::erase(pads_, pad)) SDL_CloseGamepad(pad);
  } else if (!steers_) {
    return;
  } else if (event.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN) {
    Push(TranslateGamepadStart(event, sequence_, steering_.pause_enabled));
  } else if (!SDL_GetGamepadFromID(event.gdevice.which)) {
    // Reached only for a pad that is not open yet, so that one pad is not opened and listed twice.
    if (SDL_Gamepad* pad = SDL_OpenGamepad(event.gdevice.which))
      pads_.push_back(pad);
    else
      SdlFailed("SDL_OpenGamepad");
  }
}

void GameInput::Steer(SDL_Window* window) {
  if (!steers_) return;
  std::vector<PadReading> readings;
  // Without the focus the readings stay empty, so a stick does not steer from the background; the
  // held keys still go in.
  if (SDL_GetWindowFlags(window) & SDL_WINDOW_INPUT_FOCUS)
    for (SDL_Gamepad* pad : pads_)
      readings.push_back(ReadPad(SDL_GetGamepadAxis(pad, SDL_GAMEPAD_AXIS_LEFTX),
                                 SDL_GetGamepadAxis(pad, SDL_GAMEPAD_AXIS_LEFTY),
                                 SDL_GetGamepadAxis(pad, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER),
                                 SDL_GetGamepadButton(pad, SDL_GAMEPAD_BUTTON_SOUTH)));
  ReportSteering(CombineSteering(steering_.held, readings), steering_, records_, sequence_);
}

void GameInput::Release() {
  Push(CancelDesktopInput(sequence_, desktop_));
  if (pointer_motion_) Push(CancelSecondFinger(sequence_, desktop_));
  // No record is written for this here; the next Steer passes on that no key is held.
  steering_.held = 0;
}

}  // namespace game_runtime
