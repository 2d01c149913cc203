#include "api/runtime/calls.h"

#include "api/runtime/host_registry.h"
#include "base/once.h"
#include "base/text.h"

namespace runtime {
namespace {

HostRegistry<CallsHost>& callshosts() { return base::sole<HostRegistry<CallsHost>>(); }

}  // namespace

std::shared_ptr<CallsHost> CurrentCallsHost() { return callshosts().Current(); }
void SetCallsHost(std::shared_ptr<CallsHost> h) { callshosts().Set(std::move(h)); }
void RemoveCallsHost(const std::shared_ptr<CallsHost>& h) { callshosts().Remove(h); }

std::string String(PushEnvironment environment) {
  return environment == PushSandbox      ? "sandbox"
         : environment == PushProduction ? "production"
                                         : "none";
}

std::string String(CallEventKind kind) {
  constexpr const char* names[] = {"push-token",
                                   "push",
                                   "answer",
                                   "end",
                                   "hold",
                                   "mute",
                                   "dtmf",
                                   "start",
                                   "audio-activated",
                                   "audio-deactivated",
                                   "reset"};
  return kind >= CallEventPushToken && kind <= CallEventReset ? names[kind - CallEventPushToken]
                                                              : "unknown";
}

std::string CallUUID::String() const { return base::uuidtext(bytes); }

}  // namespace runtime
