// The application's own events: going to the background, coming back, losing the focus.
#pragma once

#include <SDL3/SDL.h>

#include <functional>

namespace game_runtime {

// 1 while the application is in the background; any thread may look.
extern SDL_AtomicInt gBackground;

// An SDL event watch that keeps gBackground up to date.
bool SDLCALL WatchBackground(void*, SDL_Event* event);

// Takes these events at once, on systems that do not wait for the next frame. Empty when
// nothing runs; main thread only.
extern std::function<void(const SDL_Event&)> gAppEvents;

// Whether the game stands still, and what changes with each event.
class PauseState {
 public:
  struct Action {
    bool paused = false, resumed = false;  // the sound goes with them
    bool release_input = false;            // the keys held will be released unseen
  };

  explicit PauseState(bool pause_on_focus_loss) : pause_on_focus_loss_(pause_on_focus_loss) {}

  Action FocusGained();
  Action FocusLost();
  Action WillEnterBackground();
  Action DidEnterForeground();
  Action Event(const SDL_Event& event);

  bool Paused() const { return focus_lost_ || background_; }
  bool Background() const { return background_; }

 private:
  Action Change(bool& what, bool value, bool release_input);

  bool pause_on_focus_loss_;
  bool focus_lost_ = false;
  bool background_ = false;
};

}  // namespace game_runtime
