// Answers of the platform's devices. A platform may take its time, and answer from any thread;
// the answers wait here for the next frame.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "native/input/raw_batch.h"

namespace game_runtime {

struct DeviceAnswer {
  uint32_t kind;  // GAME_RAW_...
  uint32_t request_id;
  uint32_t flags = 0;
  std::string payload = {};  // as the kind has it, or what went wrong
  uint32_t width = 0, height = 0;
};

// Thread-safe.
class DeviceAnswerQueue {
 public:
  void Post(DeviceAnswer answer);
  void Collect(RawInputBatch& batch);  // on the main thread

 private:
  std::mutex mu_;
  std::vector<DeviceAnswer> answers_;
};

// The process's. Never destroyed, for threads that outlast the host.
DeviceAnswerQueue& DeviceAnswers();

}  // namespace game_runtime
