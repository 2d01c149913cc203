// The voice and call services of a run: which there are, and how the core gets them. Main
// thread only.
#pragma once

#include <cstdint>
#include <memory>

#include "native/abi_check.h"
#include "native/calls/call_service.h"
#include "native/calls/voice_service.h"

namespace game_runtime {

class Telephony {
 public:
  // Starts what the core can use, and adds it to what the host offers.
  void Start(Agreement& agreed);
  // Lends the services to the core, which must give them back before this is destroyed; then
  // runs automation's script. False when the script has a fault.
  bool Connect(uint64_t game, const Agreement& agreed);
  void StopScript();

 private:
  std::unique_ptr<VoiceService> voice_;
  std::unique_ptr<CallService> made_;
  CallService* calls_ = nullptr;  // that one, or the system's
};

}  // namespace game_runtime
