// A push may have started the program, so the call service runs before there is a core, and
// keeps what has come until it asks.

#include "native/calls/telephony.h"

#include <SDL3/SDL.h>
#include <fmt/format.h>

#include "native/capabilities.h"
#include "native/environment.h"
#include "native/platform.h"

namespace game_runtime {
namespace {

// The script sends the application away, and back, as the system would.
void PushAppEvents(const std::string& verb) {
  auto push = [](SDL_EventType type) {
    SDL_Event event{};
    event.type = type;
    SDL_PushEvent(&event);
  };
  if (verb == "terminate") {
    push(SDL_EVENT_TERMINATING);
  } else if (verb == "background") {
    push(SDL_EVENT_WILL_ENTER_BACKGROUND);
    push(SDL_EVENT_DID_ENTER_BACKGROUND);
  } else {
    push(SDL_EVENT_WILL_ENTER_FOREGROUND);
    push(SDL_EVENT_DID_ENTER_FOREGROUND);
  }
}

}  // namespace

void Telephony::Start(Agreement& agreed) {
  uint64_t offer = 0;
  if (agreed.core & GAME_CAPABILITY_VOICE) {
    std::string driver = Environment("SDL_AUDIO_DRIVER");
    if (driver.empty()) driver = Environment("SDL_AUDIODRIVER");
    voice_ = MakeVoiceService(Environment("GAME_HOST_VOICE"), driver, agreed.automation);
    if (voice_) offer |= GAME_CAPABILITY_VOICE;
  }
  if (agreed.core & GAME_CAPABILITY_CALLS) {
    const std::string name = Environment("GAME_HOST_CALLS");
    if (name.empty()) calls_ = StartedCallService();
    if (calls_) {
      calls_->SetBackgroundLaunch(agreed.background_launch);
    } else if ((made_ = MakeCallService(name, agreed.automation, 0))) {
      calls_ = made_.get();
      calls_->Start(agreed.background_launch);
    }
    offer |= CallsCapabilities(calls_);
  }
  agreed.host |= HostCapabilitiesFor(offer, agreed.version);
}

bool Telephony::Connect(uint64_t game, const Agreement& agreed) {
  if (voice_ && HandsVoice(agreed.core, agreed.host))
    CheckStatus(game, game_voice_host_v1(game, voice_->Table()), "game_voice_host_v1");
  if (!calls_) return true;
  if (HandsCalls(agreed.core, agreed.host)) {
    calls_->SetBridgeVersion(agreed.version);
    CheckStatus(game, game_calls_host_v1(game, calls_->Table()), "game_calls_host_v1");
  }

  const std::string script = Environment("GAME_HOST_CALLS_SCRIPT");
  if (!agreed.automation || script.empty()) return true;
  auto steps = ParseCallScript(script);
  if (steps)
    calls_->RunScript(std::move(*steps), PushAppEvents);
  else
    fmt::print(stderr, "GAME_HOST_CALLS_SCRIPT: {}\n", steps.err().text());
  return bool(steps);
}

void Telephony::StopScript() {
  if (calls_) calls_->StopScript();
}

}  // namespace game_runtime
