// All that the core wants to know of its window, told at the start and whenever it changes.
// Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <optional>

#include "native/input/reporters.h"

namespace game_runtime {

struct Host;

class WindowReporters {
 public:
  // Tells how things stand. The host must have its window and the core.
  explicit WindowReporters(Host& host);

  void Translate(const SDL_Event& event);
  // False when the core fails.
  bool Poll();
  // Automation plays a machine that has this.
  void Inject(const GameRawInputV1& record);

  // A display besides the window's own; none when it is not there, or the core does not care.
  const ExternalDisplayInfo* FindDisplay(uint32_t id) const {
    return displays_ ? displays_->Find(id) : nullptr;
  }

 private:
  Host& host_;
  // Those that both sides want.
  std::optional<SystemThemeReporter> theme_;
  std::optional<SafeAreaReporter> safe_area_;
  std::optional<SoftKeyboardReporter> keyboard_;
  std::optional<FoldReporter> fold_;
  std::optional<ExternalDisplayReporter> displays_;
  std::optional<VirtualSafeAreaReporter> viewport_;
};

}  // namespace game_runtime
