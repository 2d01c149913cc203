// The host without a window.
#pragma once

namespace game_runtime {

struct Host;

// Whether the process was started without a window to draw in, and if one has come since.
class HeadlessLaunch {
 public:
  static HeadlessLaunch& Shared();

  void Request() { requested_ = true; }  // by a platform, before main

  // False when the host runs already: then a window has come for it.
  bool Enter();
  void Leave();

  bool Headless() const { return headless_; }
  bool SceneConnected() const { return scene_connected_; }

 private:
  bool requested_ = false, entered_ = false, headless_ = false, scene_connected_ = false;
};

// Runs the core until there is a window to open; false when the run ends before.
bool HeadlessWait(Host& host);

}  // namespace game_runtime
