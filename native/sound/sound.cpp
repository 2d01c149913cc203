// Sound is worth having but never worth stopping for. When the machine has no output, SDL's
// silent driver takes its place, so that the core's player keeps its time. When the core has no
// player, or its player fails, the host's own takes over; a core's player that has lost its
// output tries again with each change of the devices.
//
// Plugging in a headset makes several device events in a row; the first one is acted upon.

#include "native/sound/sound.h"

#include <fmt/format.h>

#include <string_view>

#include "api/include/game_api.h"
#include "native/abi_check.h"

namespace game_runtime {

constexpr uint64_t kDeviceChangeGuardNs = 999'000'000;

bool SilentAudio() {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  if (!SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE)) return false;
  if (SDL_InitSubSystem(SDL_INIT_AUDIO)) return true;
  fmt::print(stderr, "Silent audio output unavailable: {}\n", SDL_GetError());
  return false;
}

static std::string Reason(uint64_t game, GameStatus status) {
  std::string why = CoreError(game);
  return why.empty() ? fmt::format("status {}", status) : why;
}

void Sound::Open() {
  available_ = SDL_InitSubSystem(SDL_INIT_AUDIO);
  if (available_) return;
  fmt::print(stderr, "Audio output unavailable ({}): playing silently\n", SDL_GetError());
  available_ = SilentAudio();
}

void Sound::Start(uint64_t game, uint64_t core_capabilities, const std::string& manifest) {
  game_ = game;
  manifest_ = manifest;
  if (!available_) return;
  core_plays_ = core_has_player_ = core_capabilities & GAME_CAPABILITY_AUDIO_SERVICE && StartCore();
  if (core_plays_) return;
  if (Err err = player_.Initialize(manifest_))
    fmt::print(stderr, "Audio disabled: {}\n", err.text());
}

bool Sound::StartCore() {
  auto initialize = [&] {
    return game_audio_service_initialize_v1(game_, manifest_.data(), uint32_t(manifest_.size()));
  };
  GameStatus status = initialize();
  if (status == GAME_STATUS_OK) return true;
  const std::string why = Reason(game_, status);

  const char* driver = SDL_GetCurrentAudioDriver();
  bool silent = driver && std::string_view(driver) == "dummy";
  if (!silent && SilentAudio() && initialize() == GAME_STATUS_OK) {
    fmt::print(stderr, "No audio output ({}): playing silently\n", why);
    return true;
  }
  fmt::print(stderr, "Tavric audio service unavailable ({}): no sound\n", why);
  return false;
}

void Sound::Suspend(bool suspend) {
  suspended_ = suspend;
  // Both, for the day that one takes over from the other.
  if (core_has_player_) game_audio_service_suspend_v1(game_, suspend);
  player_.Suspend(suspend);
}

void Sound::Play(std::span<const GameAudioEventV1> sounds) {
  if (core_plays_) return;
  for (const GameAudioEventV1& sound : sounds) player_.Apply(sound);
}

void Sound::DeviceChanged(const SDL_AudioDeviceEvent& event) {
  if (event.recording || (opened_ && event.timestamp - *opened_ <= kDeviceChangeGuardNs)) return;
  if (core_has_player_) {
    const GameStatus status = game_audio_service_reopen_v1(game_);
    core_plays_ = status == GAME_STATUS_OK;
    if (!core_plays_)
      fmt::print(stderr, "Tavric audio output unavailable ({}): playing silently\n",
                 Reason(game_, status));
  }
  if (core_plays_) {
    player_.Shutdown();
    player_.Suspend(suspended_);
  } else if (Err err = core_has_player_ ? player_.Initialize(manifest_) : player_.Reopen()) {
    fmt::print(stderr, "Audio output unavailable: {}\n", err.text());
    return;
  }
  opened_ = event.timestamp;
}

}  // namespace game_runtime
