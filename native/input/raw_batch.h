// The raw input of a frame: records and their payloads, on their way to the core.
//
// Everybody on the main thread who has something to tell the core adds a record here. The
// batch stays small when the core is slow to take it: moves of the mouse give way to newer
// ones, but no key, button or answer is ever lost.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "api/include/game_api.h"

namespace game_runtime {

inline constexpr size_t kRawInputPendingCap = 4096;

class RawInputBatch {
 public:
  // A new record with nothing but its kind, time and sequence number, for the caller to fill
  // in; valid until the next one. Sequence numbers rise for the whole run.
  GameRawInputV1& Add(uint32_t kind, uint64_t timestamp_ns);
  void AttachPayload(GameRawInputV1& record, std::span<const uint8_t> bytes);
  void Clear();

  // Compacts when there are more records than the limit, but not again before their number
  // has doubled.
  void Bound(size_t limit = kRawInputPendingCap);
  // Merges neighbours of a kind where only the newest counts, then drops the oldest moves and
  // wheel turns until the limit is met.
  void Compact(size_t limit);

  std::span<GameRawInputV1> records() { return records_; }
  std::span<const GameRawInputV1> records() const { return records_; }
  std::span<const uint8_t> payload() const { return payload_; }

 private:
  void DropOldest(uint32_t kind, size_t limit);

  std::vector<GameRawInputV1> records_;
  std::vector<uint8_t> payload_;
  uint64_t next_sequence_ = 1;
  size_t threshold_ = 0;
};

// Answers a request of the core, now.
GameRawInputV1& AddAnswer(RawInputBatch& batch, uint32_t kind, uint32_t request_id,
                          uint32_t flags = 0);

using SubmitRawInput = std::function<GameStatus(const GameRawInputV1* records, uint32_t count,
                                                const uint8_t* payload, uint32_t payload_bytes)>;

// Hands the batch over: in one call, also an empty one, or in as many as the limits ask for.
// Ends with the first status that is not GAME_STATUS_OK.
GameStatus SubmitRawInputBatch(const RawInputBatch& batch, const SubmitRawInput& submit,
                               uint32_t max_events = GAME_RAW_INPUT_MAX_EVENTS,
                               uint64_t max_payload = GAME_TRANSFER_MAX_PAYLOAD_BYTES);

}  // namespace game_runtime
