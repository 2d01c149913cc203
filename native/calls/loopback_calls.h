// A telephone system without a telephone, for tests: it agrees to every call, turns the steps
// of a script into pushes and into what a user would do, and switches the sound for the
// loopback voice. Nothing leaves the process.
#pragma once

#include <mutex>
#include <set>

#include "native/calls/call_audio_gate.h"
#include "native/calls/call_service.h"

namespace game_runtime {

class LoopbackCallBackend : public CallBackend {
 public:
  explicit LoopbackCallBackend(CallAudioGate& gate) : gate_(gate) {}
  ~LoopbackCallBackend() override;

  void Start(CallSink& sink) override;
  void Describe(GameCallsStatusV1& status) override;
  Outcome ReportIncoming(const CallInfo& call) override { return Add(call.uuid); }
  Outcome StartOutgoing(const CallInfo& call) override;
  Outcome ReportOutgoing(const Uuid& uuid, uint32_t) override { return Known(uuid); }
  Outcome Update(const CallInfo& call) override { return Known(call.uuid); }
  Outcome ReportEnded(const Uuid& uuid, uint32_t reason) override;
  Outcome Request(const Uuid& uuid, uint32_t kind, uint32_t value,
                  const std::string& text) override;
  void Inject(const CallScriptStep& step) override;

 private:
  Outcome Known(const Uuid& uuid);
  Outcome Add(const Uuid& uuid);
  bool Remove(const Uuid& uuid);  // false when it was not known
  void Activate(const Uuid& uuid);
  void UserAction(const Uuid& uuid, uint32_t kind, uint32_t value, const std::string& text);
  void InjectPush(const CallScriptStep& step);

  CallAudioGate& gate_;
  CallSink* sink_ = nullptr;

  // Held while the gate changes, so that the two agree; never while the sink is called.
  std::mutex mu_;
  std::set<Uuid> calls_;
  Uuid current_{};  // what the script's user has on the screen
  CallRefusal refusal_ = CallRefusal::kOff;
};

}  // namespace game_runtime
