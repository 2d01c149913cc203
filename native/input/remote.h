// The remote control of a television. A desktop has none: its records come from automation.
#pragma once

#include <vector>

#include "native/input/raw_batch.h"

namespace game_runtime {

// Whether automation plays a machine with a remote control.
bool PretendRemote(bool automation);

bool ValidRemoteRecord(const GameRawInputV1& record);

class RemoteQueue {
 public:
  void Inject(const GameRawInputV1& record);  // an invalid record, or one too many, is dropped
  void Drain(RawInputBatch& batch);

 private:
  std::vector<GameRawInputV1> waiting_;
};

}  // namespace game_runtime
