// A system announces that it sends the application away, and once more when it is gone; both
// mean the same here, so every change is compared with what was, and only a real one has an
// effect.

#include "native/app_events.h"

namespace game_runtime {

SDL_AtomicInt gBackground;
std::function<void(const SDL_Event&)> gAppEvents;

bool SDLCALL WatchBackground(void*, SDL_Event* event) {
  switch (event->type) {
    case SDL_EVENT_WILL_ENTER_BACKGROUND:
    case SDL_EVENT_DID_ENTER_BACKGROUND:
      SDL_SetAtomicInt(&gBackground, 1);
      break;
    case SDL_EVENT_WILL_ENTER_FOREGROUND:
    case SDL_EVENT_DID_ENTER_FOREGROUND:
      SDL_SetAtomicInt(&gBackground, 0);
      break;
  }
  return true;
}

PauseState::Action PauseState::Change(bool& what, bool value, bool release_input) {
  bool before = Paused();
  what = value;
  return {!before && Paused(), before && !Paused(), release_input};
}

PauseState::Action PauseState::FocusGained() { return Change(focus_lost_, false, false); }
PauseState::Action PauseState::FocusLost() {
  return Change(focus_lost_, pause_on_focus_loss_, true);
}
PauseState::Action PauseState::WillEnterBackground() { return Change(background_, true, true); }
PauseState::Action PauseState::DidEnterForeground() { return Change(background_, false, false); }

PauseState::Action PauseState::Event(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_WILL_ENTER_BACKGROUND:
    case SDL_EVENT_DID_ENTER_BACKGROUND:
      return WillEnterBackground();
    case SDL_EVENT_WILL_ENTER_FOREGROUND:
    case SDL_EVENT_DID_ENTER_FOREGROUND:
      return DidEnterForeground();
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
      return FocusGained();
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      return FocusLost();
    default:
      return {};
  }
}

}  // namespace game_runtime
