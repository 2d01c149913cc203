// A voice device without a device, for tests: what is played into it comes back at half the
// strength, or as silence when the echo is to be cancelled.
#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

#include "native/calls/call_audio_gate.h"
#include "native/calls/voice_service.h"

namespace game_runtime {

class LoopbackVoiceBackend : public VoiceBackend {
 public:
  explicit LoopbackVoiceBackend(CallAudioGate& gate) : gate_(gate) {}
  ~LoopbackVoiceBackend() override { Close(); }

  void Describe(GameVoiceStatusV1& status) override;
  Outcome Open(const GameVoiceConfigV1& config, VoiceIO& io) override;
  void Close() override;
  Outcome SetRoute(uint32_t route) override;
  Outcome SetEffects(uint32_t effects) override;

 private:
  void Run(uint32_t chunk, VoiceIO& io);

  CallAudioGate& gate_;
  std::thread thread_;
  std::atomic<bool> stop_ = false;
  std::atomic<uint32_t> effects_ = 0;
  uint32_t route_ = GAME_VOICE_ROUTE_DEFAULT;
  bool proximity_ = false;
};

}  // namespace game_runtime
