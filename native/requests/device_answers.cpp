#include "native/requests/device_answers.h"

#include <utility>

#include "base/bytes.h"
#include "base/once.h"

namespace game_runtime {

void DeviceAnswerQueue::Post(DeviceAnswer answer) {
  std::lock_guard lock(mu_);
  answers_.push_back(std::move(answer));
}

void DeviceAnswerQueue::Collect(RawInputBatch& batch) {
  std::vector<DeviceAnswer> answers;
  {
    std::lock_guard lock(mu_);
    answers.swap(answers_);
  }
  for (const DeviceAnswer& answer : answers) {
    GameRawInputV1& record = AddAnswer(batch, answer.kind, answer.request_id, answer.flags);
    record.width = answer.width;
    record.height = answer.height;
    batch.AttachPayload(record, base::bytesof(answer.payload));
  }
}

DeviceAnswerQueue& DeviceAnswers() { return base::sole<DeviceAnswerQueue>(); }

}  // namespace game_runtime
