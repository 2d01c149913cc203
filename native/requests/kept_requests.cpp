// Some requests of the core cannot be carried out without a window, and some not in the
// background. They are kept and replayed, except those that lose nothing by being done at
// once: quitting, or asking a device that needs no window.
//
// A host without a window may run for days while the core goes on setting titles and cursors,
// so what is kept is the state to be reached, not the road to it. Two things are more than
// state: a toggle of full screen turns round what was kept before it, and reading the
// clipboard must find what was put there before and not after.

#include "native/requests/kept_requests.h"

#include <algorithm>

namespace game_runtime {
namespace {

// Requests for the same thing have the same slot.
uint32_t Slot(uint32_t kind) {
  bool cursor = kind == GAME_REQUEST_RESET_CURSOR || kind == GAME_REQUEST_SET_SYSTEM_CURSOR;
  return cursor ? GAME_REQUEST_SET_CURSOR : kind;
}

enum class HeadlessHandling {
  kAtOnce,
  kLatest,      // waits for a window; a later request may replace it
  kInOrder,     // waits for a window
  kForeground,  // waits for a window in the foreground
};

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

}  // namespace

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

bool KeptHostRequests::Toggles(const GameHostRequestV1& request) const {
  return can_toggle_ && request.kind == GAME_REQUEST_SET_FULLSCREEN &&
         request.flags & GAME_FULLSCREEN_TOGGLE;
}

// The kept request that this one replaces.
std::vector<KeptRequest>::iterator KeptHostRequests::Find(const GameHostRequestV1& request) {
  if (HeadlessHandlingFor(request.kind) != HeadlessHandling::kLatest) return kept_.end();
  for (auto it = kept_.end(); it != kept_.begin();) {
    const GameHostRequestV1& old = (--it)->request;
    if (request.kind == GAME_REQUEST_SET_CLIPBOARD && old.kind == GAME_REQUEST_GET_CLIPBOARD) break;
    bool same_surface =
        request.kind != GAME_REQUEST_SET_SURFACE_DISPLAY || request.value == old.value;
    if (Slot(old.kind) == Slot(request.kind) && same_surface) return it;
  }
  return kept_.end();
}

void KeptHostRequests::Keep(const GameHostRequestV1& request, std::span<const uint8_t> payload) {
  KeptRequest latest{request, {payload.begin(), payload.end()}};
  if (auto found = Find(request); found != kept_.end()) {
    KeptRequest old = std::move(*found);
    kept_.erase(found);
    if (Toggles(request)) {
      if (Toggles(old.request)) return;  // back where it was
      latest = std::move(old);
      latest.request.value = !latest.request.value;
    }
  }
  kept_.push_back(std::move(latest));
}

std::vector<KeptRequest> KeptHostRequests::Take(bool background) {
  auto first = std::stable_partition(kept_.begin(), kept_.end(), [&](const KeptRequest& kept) {
    return HeadlessKeeps(kept.request.kind, true, background);
  });
  std::vector<KeptRequest> taken(std::make_move_iterator(first),
                                 std::make_move_iterator(kept_.end()));
  kept_.erase(first, kept_.end());
  return taken;
}

}  // namespace game_runtime
