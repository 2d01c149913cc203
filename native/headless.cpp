// A phone may start the application only to take a call. Then there is no window, and perhaps
// never will be: the core runs all the same, told that it is paused, and its requests are
// served as far as they can be. A window that comes is opened as if the program had just
// started, around the core that runs already.
//
// On a desktop this happens only when automation plays it.

#include "native/headless.h"

#include <fmt/format.h>

#include "native/calls/telephony.h"
#include "native/host.h"
#include "native/platform.h"
#include "native/requests/applier.h"
#include "native/sdl_failure.h"

namespace game_runtime {
namespace {

constexpr int kPumpMs = 100;

class Headless {
 public:
  explicit Headless(Host& host) : host_(host) {
    gAppEvents = [this](const SDL_Event& event) {
      if (SDL_IsMainThread()) AppEvent(event);
    };
  }
  ~Headless() { gAppEvents = nullptr; }

  // False when the run ends before a window comes.
  bool Wait() {
    for (;;) {
      SDL_Event event;
      while (SDL_PollEvent(&event)) AppEvent(event);
      if (ended_) fmt::print(stderr, "The app ended before a window scene connected\n");
      if (ended_ || host_.failed) return false;
      if (host_.applier) host_.applier->CollectAnswers(host_.batch);
      if (host_.applier && !host_.DrainRequests()) {
        if (!host_.failed)
          fmt::print(stderr,
                     "The bridge quit (status {}) before a window scene connected: no window is "
                     "made, and the host ends with its status\n",
                     host_.status);
        return false;
      }
      if (WindowConnected()) return true;
      if (!PumpPlatform(kPumpMs / 1000.0)) SDL_Delay(kPumpMs);
    }
  }

 private:
  void AppEvent(const SDL_Event& event) {
    switch (event.type) {
      case SDL_EVENT_QUIT:
        ended_ = true;
        break;
      case SDL_EVENT_TERMINATING:
        // The system may not let the program run on to its ordinary end.
        ended_ = true;
        host_.telephony->StopScript();
        if (host_.game) host_.Check(game_destroy(host_.game), "game_destroy");
        host_.game = 0;
        break;
      case SDL_EVENT_LOW_MEMORY:
        if (host_.game)
          host_.SendLifecycle(GAME_LIFECYCLE_LOW_MEMORY, "game_lifecycle(low memory)");
        break;
      case SDL_EVENT_WILL_ENTER_FOREGROUND:
      case SDL_EVENT_DID_ENTER_FOREGROUND:
        foreground_ = true;
        break;
    }
  }

  bool WindowConnected() const {
    const HeadlessLaunch& launch = HeadlessLaunch::Shared();
    return (!launch.Headless() || launch.SceneConnected()) &&
           (!host_.agreed.simulated || foreground_);
  }

  Host& host_;
  bool ended_ = false;
  bool foreground_ = false;  // seen since the start
};

}  // namespace

HeadlessLaunch& HeadlessLaunch::Shared() {
  static HeadlessLaunch launch;
  return launch;
}

bool HeadlessLaunch::Enter() {
  if (entered_) {
    scene_connected_ = true;
    return false;
  }
  entered_ = true;
  headless_ = requested_;
  return true;
}

void HeadlessLaunch::Leave() { entered_ = headless_ = false; }

bool HeadlessWait(Host& host) {
  fmt::print(stderr,
             "Launched in the background: running headless, with no window until a window scene "
             "connects\n");
  if (!CreateGame(host)) return false;
  SDL_SetAtomicInt(&gBackground, 1);
  if (host.pause.WillEnterBackground().paused &&
      !host.SendLifecycle(GAME_LIFECYCLE_PAUSE, "game_lifecycle(pause)"))
    return false;
  if (!Headless(host).Wait()) return false;

  ResumeEventPump();
  fmt::print(stderr, "A window scene connected: starting video and attaching the window\n");
  if (SDL_InitSubSystem(SDL_INIT_VIDEO)) return true;
  SdlFailed("SDL_InitSubSystem(video)");
  return host.Fail();
}

}  // namespace game_runtime
