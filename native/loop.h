// The rhythm of the host: events in, steps of the core, pictures out, sixty times a second.
#pragma once

#include "native/host.h"
#include "native/input/events.h"
#include "native/input/game_input.h"
#include "native/render/external_display.h"
#include "native/step_clock.h"
#include "native/window_reporters.h"

namespace game_runtime {

// Runs on the main thread from the first frame until the user, the system or the core ends
// it. How it ended stands in the Host.
class Loop {
 public:
  explicit Loop(Host& host);
  ~Loop();
  void Run();

 private:
  void Frame();
  void TakeEvents();
  void TranslateRaw(const SDL_Event& event);
  void Dispatch(const SDL_Event& event);
  void AppEvent(const SDL_Event& event);
  void ReplayRequests(const char* since);
  void FitViewport();
  void ShowExternally(uint32_t surface, uint32_t display);

  void Steps();
  bool Step();
  bool TakeSounds();

  void Rest();
  void Show(bool draw);
  bool Changed();
  bool Draw(bool present);

  bool InBackground() const;
  void Stop() { running_ = false; }
  void Need(bool done) { running_ = running_ && done; }  // the run ends with what went wrong

  Host& host_;
  AbiFramebufferSource source_;
  GameInput input_;
  TouchTracker touches_;
  StepClock clock_;
  WindowReporters reporters_;
  ExternalDisplayView external_;  // a framebuffer on another display

  bool running_ = true;
  bool redraw_ = true;
  bool awaits_foreground_;         // since a launch in the background
  uint32_t command_count_ = 0;     // of the last frame drawn
  size_t handled_ = 0, kept_ = 0;  // requests in the background
};

}  // namespace game_runtime
