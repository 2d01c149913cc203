#include "api/runtime/voice.h"

#include "api/runtime/host_registry.h"
#include "base/once.h"

namespace runtime {
namespace {

HostRegistry<VoiceHost>& voicehosts() { return base::sole<HostRegistry<VoiceHost>>(); }

}  // namespace

std::shared_ptr<VoiceHost> CurrentVoiceHost() { return voicehosts().Current(); }
void SetVoiceHost(std::shared_ptr<VoiceHost> h) { voicehosts().Set(std::move(h)); }
void RemoveVoiceHost(const std::shared_ptr<VoiceHost>& h) { voicehosts().Remove(h); }
void OnVoiceHostWithdrawn(std::function<void(const std::shared_ptr<VoiceHost>&)> callback) {
  voicehosts().OnWithdrawn(std::move(callback));
}

std::string String(VoiceEffects effects) {
  constexpr std::pair<uint32_t, const char*> names[] = {{EchoCancellation, "echo"},
                                                        {NoiseSuppression, "noise"},
                                                        {GainControl, "gain"},
                                                        {~uint32_t(AllVoiceEffects), "other"}};
  std::string text;
  for (auto [bits, name] : names)
    if (effects & bits) text += text.empty() ? name : fmt::format("+{}", name);
  return text.empty() ? "none" : text;
}

std::string String(VoiceRoute route) {
  constexpr const char* names[] = {"default", "receiver", "speaker", "headset", "bluetooth"};
  return route < std::size(names) ? names[route] : "unknown";
}

}  // namespace runtime
