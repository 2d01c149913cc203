// Host requests that must wait for a window, or for the foreground.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "api/include/game_api.h"

namespace game_runtime {

bool HeadlessKeeps(uint32_t kind, bool has_window, bool in_background);

// A request with its own payload; the record's payload_offset means nothing here.
struct KeptRequest {
  GameHostRequestV1 request;
  std::vector<uint8_t> payload;
};

// Keeps them in order. Of the requests that set something only the newest stays, and takes
// its place at the end. Main thread only.
class KeptHostRequests {
 public:
  // Whether the host can toggle full screen; without that every such request sets it.
  explicit KeptHostRequests(bool toggle) : can_toggle_(toggle) {}

  void Keep(const GameHostRequestV1& request, std::span<const uint8_t> payload);

  // Hands out what can be carried out now that there is a window.
  std::vector<KeptRequest> Take(bool background);

  size_t Size() const { return kept_.size(); }

 private:
  bool Toggles(const GameHostRequestV1& request) const;
  std::vector<KeptRequest>::iterator Find(const GameHostRequestV1& request);

  bool can_toggle_;
  std::vector<KeptRequest> kept_;
};

}  // namespace game_runtime
