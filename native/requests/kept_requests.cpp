// A host without a window may run for days while the core goes on setting titles and cursors,
// so what is kept is the state to be reached, not the road to it. Two things are more than
// state: a toggle of full screen turns round what was kept before it, and reading the
// clipboard must find what was put there before and not after.

#include "native/requests/kept_requests.h"

#include <algorithm>

#include "native/capabilities.h"

namespace game_runtime {
namespace {

// Requests for the same thing have the same slot.
uint32_t Slot(uint32_t kind) {
  bool cursor = kind == GAME_REQUEST_RESET_CURSOR || kind == GAME_REQUEST_SET_SYSTEM_CURSOR;
  return cursor ? GAME_REQUEST_SET_CURSOR : kind;
}

}  // namespace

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
