// The device moves a chunk of sound every 10 ms. Tests count samples, so it keeps its pace on
// a busy machine, too: after a late chunk the next come at once, until the time is made up for.

#include "native/calls/loopback_voice.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "base/task.h"

namespace game_runtime {

using namespace std::chrono_literals;

void LoopbackVoiceBackend::Describe(GameVoiceStatusV1& status) {
  status.available_effects =
      GAME_VOICE_ECHO_CANCELLATION | GAME_VOICE_NOISE_SUPPRESSION | GAME_VOICE_GAIN_CONTROL;
  status.routes = 1u << GAME_VOICE_ROUTE_DEFAULT | 1u << GAME_VOICE_ROUTE_SPEAKER;
  status.route = route_;
  if (!thread_.joinable()) return;
  if (gate_.VoiceMayRun()) status.state |= GAME_VOICE_STATE_RUNNING;
  status.effects = effects_;
  if (proximity_ && route_ == GAME_VOICE_ROUTE_DEFAULT) status.flags = GAME_VOICE_FLAG_PROXIMITY;
}

Outcome LoopbackVoiceBackend::Open(const GameVoiceConfigV1& config, VoiceIO& io) {
  effects_ = config.effects;
  proximity_ = config.flags & GAME_VOICE_FLAG_PROXIMITY;
  route_ = config.route == GAME_VOICE_ROUTE_SPEAKER ? config.route : GAME_VOICE_ROUTE_DEFAULT;
  stop_ = false;
  const uint32_t chunk = std::max(config.sample_rate / 100, 1u);
  thread_ = base::spawn("loopback voice", [this, chunk, &io] { Run(chunk, io); });
  return {};
}

void LoopbackVoiceBackend::Close() {
  stop_ = true;
  if (thread_.joinable()) thread_.join();
}

Outcome LoopbackVoiceBackend::SetRoute(uint32_t route) {
  if (route != GAME_VOICE_ROUTE_DEFAULT && route != GAME_VOICE_ROUTE_SPEAKER)
    return {GAME_STATUS_UNSUPPORTED, "the loopback has no such route"};
  route_ = route;
  return {};
}

Outcome LoopbackVoiceBackend::SetEffects(uint32_t effects) {
  effects_ = effects;
  return {};
}

void LoopbackVoiceBackend::Run(uint32_t chunk, VoiceIO& io) {
  std::vector<float> samples(chunk);
  for (auto due = std::chrono::steady_clock::now(); !stop_;) {
    if (gate_.VoiceMayRun()) {
      io.Render(samples.data(), chunk);
      const float gain = effects_ & GAME_VOICE_ECHO_CANCELLATION ? 0 : 0.5f;
      for (float& sample : samples) sample *= gain;
      io.Captured(samples.data(), chunk);
    }
    std::this_thread::sleep_until(due += 10ms);
  }
}

}  // namespace game_runtime
