// Some requests of the core cannot be carried out without a window, and some not in the
// background. They are kept and replayed, except those that lose nothing by being done at
// once: quitting, or asking a device that needs no window.

#include "native/capabilities.h"

namespace game_runtime {

HeadlessHandling HeadlessHandlingFor(uint32_t kind) {
  switch (kind) {
    case GAME_REQUEST_SET_TITLE:
    case GAME_REQUEST_SET_WINDOW_SIZE:
    case GAME_REQUEST_SET_WINDOW_POSITION:
    case GAME_REQUEST_SET_MINIMUM_SIZE:
    case GAME_REQUEST_SET_FULLSCREEN:
    case GAME_REQUEST_SHOW_WINDOW:
    case GAME_REQUEST_SET_CURSOR:
    case GAME_REQUEST_RESET_CURSOR:
    case GAME_REQUEST_WARP_MOUSE:
    case GAME_REQUEST_SET_CLIPBOARD:
    case GAME_REQUEST_SET_TEXT_INPUT:
    case GAME_REQUEST_SET_SURFACE_DISPLAY:
    case GAME_REQUEST_SET_REMOTE_MENU:
    case GAME_REQUEST_SET_SYSTEM_CURSOR:
      return HeadlessHandling::kLatest;
    case GAME_REQUEST_GET_CLIPBOARD:
    case GAME_REQUEST_INJECT_INPUT:
      return HeadlessHandling::kInOrder;
    case GAME_REQUEST_READBACK:
    case GAME_REQUEST_CHOOSE_FOLDER:
    case GAME_REQUEST_TAKE_PHOTO:
    case GAME_REQUEST_GET_DEPTH:
    case GAME_REQUEST_SET_TORCH:
      return HeadlessHandling::kForeground;
    default:
      return HeadlessHandling::kAtOnce;
  }
}

bool HeadlessKeeps(uint32_t kind, bool has_window, bool in_background) {
  switch (HeadlessHandlingFor(kind)) {
    case HeadlessHandling::kAtOnce:
      return false;
    case HeadlessHandling::kForeground:
      return !has_window || in_background;
    default:
      return !has_window;
  }
}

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

}  // namespace game_runtime
