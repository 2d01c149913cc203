/*
 * Queues injected remote-control records until the batch collects them. Inject drops what
 * ValidRemoteRecord refuses and stamps the rest; Drain copies them into the batch in order of
 * arrival and empties the queue.
 */
#include "native/input/remote.h"

#include <SDL3/SDL.h>

#include "native/environment.h"

namespace game_runtime {

constexpr size_t kMaxWaiting = 4096;

bool PretendRemote(bool automation) { return automation && Environment("GAME_HOST_REMOTE") == "1"; }

bool ValidRemoteRecord(const GameRawInputV1& record) {
  if (record.kind != GAME_RAW_REMOTE || record.button < GAME_REMOTE_SELECT ||
      record.button > GAME_REMOTE_TOUCH)
    return false;
  // A touch that moves carries the motion flag alone; together with GAME_RAW_FLAG_DOWN it fails
  // both tests.
  bool moves = record.flags == GAME_RAW_FLAG_TOUCH_MOTION && record.button == GAME_REMOTE_TOUCH;
  return moves || !(record.flags & ~GAME_RAW_FLAG_DOWN);
}

void RemoteQueue::Inject(const GameRawInputV1& record) {
  if (!ValidRemoteRecord(record) || waiting_.size() == kMaxWaiting) return;
  waiting_.push_back(record);
  // The time of arrival replaces the sender's.
  waiting_.back().timestamp_ns = SDL_GetTicksNS();
}

void RemoteQueue::Drain(RawInputBatch& batch) {
  for (const GameRawInputV1& waiting : waiting_) {
    GameRawInputV1& record = batch.Add(GAME_RAW_REMOTE, waiting.timestamp_ns);
    record.button = waiting.button;
    record.flags = waiting.flags;
    record.x = waiting.x;
    record.y = waiting.y;
  }
  waiting_.clear();
}

}  // namespace game_runtime
