// A mouse reports a thousand moves a second, and a core that is busy takes none of them. Only
// the latest matters, so neighbours of such a kind merge, and the oldest ones are dropped when
// the batch is still too long. Doubling the threshold after each round keeps the work in
// proportion to what comes in.
//
// Payloads of all records share one buffer, so a batch is handed over as two plain arrays.

#include "native/input/raw_batch.h"

#include <SDL3/SDL.h>

#include <algorithm>

namespace game_runtime {
namespace {

// A newer record of the same kind says it all.
bool Coalescable(uint32_t kind) {
  switch (kind) {
    case GAME_RAW_MOUSE_MOTION:
    case GAME_RAW_MOUSE_WHEEL:
    case GAME_RAW_WINDOW_RESIZED:
    case GAME_RAW_DISPLAY_SCALE:
    case GAME_RAW_SYSTEM_THEME:
      return true;
    default:
      return false;
  }
}

// Answers to requests of the core, which must hear of their failure. An empty success would
// not be valid for some.
bool AnswersRequest(uint32_t kind) {
  return kind == GAME_RAW_CLIPBOARD ||
         (kind >= GAME_RAW_READBACK && kind <= GAME_RAW_BOOKMARK_RESOLVED) ||
         (kind >= GAME_RAW_NOTIFIED && kind <= GAME_RAW_TORCH);
}

// Takes the payload away from a record that cannot be sent with it; false when the record is
// nothing without it.
bool DropPayload(GameRawInputV1& record) {
  record.payload_offset = record.payload_bytes = 0;
  if (AnswersRequest(record.kind)) {
    record.flags = GAME_RAW_FLAG_FAILED;
    record.width = record.height = 0;
  }
  return record.kind != GAME_RAW_TEXT;
}

}  // namespace

GameRawInputV1& RawInputBatch::Add(uint32_t kind, uint64_t timestamp_ns) {
  return records_.emplace_back(GameRawInputV1{.struct_size = sizeof(GameRawInputV1),
                                              .kind = kind,
                                              .sequence = next_sequence_++,
                                              .timestamp_ns = timestamp_ns});
}

void RawInputBatch::AttachPayload(GameRawInputV1& record, std::span<const uint8_t> bytes) {
  record.payload_offset = uint32_t(payload_.size());
  record.payload_bytes = uint32_t(bytes.size());
  payload_.insert(payload_.end(), bytes.begin(), bytes.end());
}

void RawInputBatch::Clear() {
  records_.clear();
  payload_.clear();
  threshold_ = 0;
}

void RawInputBatch::Bound(size_t limit) {
  if (records_.size() <= std::max(limit, threshold_)) return;
  Compact(limit);
  threshold_ = std::max(limit, 2 * records_.size());
}

void RawInputBatch::Compact(size_t limit) {
  size_t kept = 0;
  for (GameRawInputV1 next : records_) {
    bool merge = kept && records_[kept - 1].kind == next.kind && Coalescable(next.kind);
    if (merge && next.kind == GAME_RAW_MOUSE_WHEEL) {
      const GameRawInputV1& last = records_[kept - 1];
      next.wheel_x += last.wheel_x;
      next.wheel_y += last.wheel_y;
      next.wheel_integer_x += last.wheel_integer_x;
      next.wheel_integer_y += last.wheel_integer_y;
    }
    kept += !merge;
    records_[kept - 1] = next;
  }
  records_.resize(kept);
  DropOldest(GAME_RAW_MOUSE_MOTION, limit);
  DropOldest(GAME_RAW_MOUSE_WHEEL, limit);
}

void RawInputBatch::DropOldest(uint32_t kind, size_t limit) {
  size_t excess = records_.size() - std::min(limit, records_.size());
  std::erase_if(records_, [&](const GameRawInputV1& record) {
    bool drop = excess && record.kind == kind;
    excess -= drop;
    return drop;
  });
}

GameRawInputV1& AddAnswer(RawInputBatch& batch, uint32_t kind, uint32_t request_id,
                          uint32_t flags) {
  GameRawInputV1& answer = batch.Add(kind, SDL_GetTicksNS());
  answer.request_id = request_id;
  answer.flags = flags;
  return answer;
}

GameStatus SubmitRawInputBatch(const RawInputBatch& batch, const SubmitRawInput& submit,
                               uint32_t max_events, uint64_t max_payload) {
  auto records = batch.records();
  auto payload = batch.payload();
  if (records.size() <= max_events && payload.size() <= max_payload)
    return submit(records.data(), uint32_t(records.size()), payload.data(),
                  uint32_t(payload.size()));

  std::vector<GameRawInputV1> chunk;
  std::vector<uint8_t> bytes;
  auto flush = [&] {
    GameStatus status = chunk.empty() ? GAME_STATUS_OK
                                      : submit(chunk.data(), uint32_t(chunk.size()), bytes.data(),
                                               uint32_t(bytes.size()));
    chunk.clear();
    bytes.clear();
    return status;
  };
  for (GameRawInputV1 record : records) {
    uint64_t end = uint64_t(record.payload_offset) + record.payload_bytes;
    bool fits = record.payload_bytes <= max_payload && end <= payload.size();
    if (!fits && !DropPayload(record)) continue;
    if (chunk.size() == max_events || bytes.size() + record.payload_bytes > max_payload)
      if (GameStatus status = flush(); status != GAME_STATUS_OK) return status;

    auto own = payload.subspan(record.payload_offset, record.payload_bytes);
    record.payload_offset = uint32_t(bytes.size());
    bytes.insert(bytes.end(), own.begin(), own.end());
    chunk.push_back(record);
  }
  return flush();
}

}  // namespace game_runtime
