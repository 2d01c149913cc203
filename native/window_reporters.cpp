// A core hears only of what it has asked for: a reporter exists when both sides want it. Most
// of what they tell goes with the raw input; the safe area of the viewport is an event of its
// own, for cores that take no raw input.

#include "native/window_reporters.h"

#include <fmt/format.h>

#include "native/capabilities.h"
#include "native/environment.h"
#include "native/host.h"

namespace game_runtime {

WindowReporters::WindowReporters(Host& host) : host_(host) {
  if (host.Both(SendsSystemTheme)) {
    theme_.emplace();
    SDL_SystemTheme theme;
    if (host.agreed.automation && ParseTheme(Environment("GAME_HOST_SYSTEM_THEME"), theme))
      theme_->Override(theme);
    theme_->Initial(host.batch);
  }
  if (host.Both(SendsSafeArea)) safe_area_.emplace(host.window).Initial(host.batch);
  if (host.Both(SendsSoftKeyboard)) keyboard_.emplace(host.window).Initial(host.batch);
  if (host.Both(SendsFold)) fold_.emplace(host.window).Initial(host.batch);
  if (host.Both(SendsExternalDisplays)) {
    int count = 0;
    Allocated<SDL_DisplayID> all(SDL_GetDisplays(&count));
    fmt::print(stderr, "External displays: SDL has {} display(s), the window is on {}\n", count,
               SDL_GetDisplayForWindow(host.window));
    displays_.emplace(host.window).Poll(host.batch);
  }
  if (host.Both(SendsVirtualSafeArea))
    viewport_.emplace([&host] {
      auto convert = [&host](float x, float y, float* viewport_x, float* viewport_y) {
        return SDL_RenderCoordinatesFromWindow(host.renderer, x, y, viewport_x, viewport_y);
      };
      return VirtualSafeArea(WindowSafePoints(host.window), convert, int(host.viewport.w),
                             int(host.viewport.h));
    });
}

void WindowReporters::Translate(const SDL_Event& event) {
  if (theme_) theme_->Translate(event, host_.batch);
}

bool WindowReporters::Poll() {
  if (safe_area_) safe_area_->Poll(host_.batch);
  if (keyboard_) keyboard_->Poll(host_.batch);
  if (fold_) fold_->Poll(host_.batch);
  if (displays_) displays_->Poll(host_.batch);
  GameLifecycleV1 event;
  return !viewport_ || !viewport_->Poll(event) ||
         host_.Check(game_lifecycle(host_.game, &event), "game_lifecycle(safe area)");
}

void WindowReporters::Inject(const GameRawInputV1& record) {
  const bool down = record.flags & GAME_RAW_FLAG_DOWN;
  switch (record.kind) {
    case GAME_RAW_SYSTEM_THEME:
      if (theme_) theme_->Override(ThemeFromFlags(record.flags));
      break;
    case GAME_RAW_SAFE_AREA:
      if (safe_area_) safe_area_->Override(RectOf(record));
      break;
    case GAME_RAW_SOFT_KEYBOARD:
      if (keyboard_) keyboard_->Override({down, RectOf(record)});
      break;
    case GAME_RAW_FOLD:
      if (fold_) fold_->Override(FoldFromRecord(record));
      break;
    case GAME_RAW_EXTERNAL_DISPLAY:
      if (displays_) displays_->Inject(record);
      break;
    case GAME_RAW_REMOTE:
      if (host_.Both(SendsRemote)) host_.remote.Inject(record);
      break;
  }
}

}  // namespace game_runtime
