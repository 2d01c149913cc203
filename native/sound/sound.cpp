// Sound is worth having but never worth stopping for. When the machine has no output, SDL's
// silent driver takes its place, so that the core's player keeps its time. When the core has no
// player, or its player fails, the host's own takes over.
//
// Plugging in a headset makes several device events in a row; the first one is acted upon.

#include "native/sound/sound.h"

#include <fmt/format.h>

#include <string_view>

#include "api/include/game_api.h"

namespace game_runtime {

constexpr uint64_t kDeviceChangeGuardMs = 999;

bool SilentAudio() {
  SDL_QuitSubSystem(SDL_INIT_AUDIO);
  if (!SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "dummy", SDL_HINT_OVERRIDE)) return false;
  if (SDL_InitSubSystem(SDL_INIT_AUDIO)) return true;
  fmt::print(stderr, "Silent audio output unavailable: {}\n", SDL_GetError());
  return false;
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
  core_plays_ = core_capabilities & GAME_CAPABILITY_AUDIO_SERVICE && StartCore();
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

  const char* driver = SDL_GetCurrentAudioDriver();
  bool silent = driver && std::string_view(driver) == "dummy";
  if (!silent && SilentAudio() && initialize() == GAME_STATUS_OK) {
    fmt::print(stderr, "No audio output (status {}): playing silently\n", status);
    return true;
  }
  fmt::print(stderr, "Tavric audio service unavailable (status {}): no sound\n", status);
  return false;
}

void Sound::Suspend(bool suspend) {
  if (core_plays_) game_audio_service_suspend_v1(game_, suspend);
  player_.Suspend(suspend);  // also for the day that it takes over
}

void Sound::Play(std::span<const GameAudioEventV1> sounds) {
  if (core_plays_) return;
  for (const GameAudioEventV1& sound : sounds) player_.Apply(sound);
}

void Sound::DeviceChanged(const SDL_AudioDeviceEvent& event) {
  uint64_t now = SDL_GetTicks();
  if (event.recording || (last_change_ms_ && now - last_change_ms_ <= kDeviceChangeGuardMs)) return;
  last_change_ms_ = now;

  Err err;
  if (core_plays_) {
    GameStatus status = game_audio_service_reopen_v1(game_);
    if (status == GAME_STATUS_OK) return;
    fmt::print(stderr, "Tavric audio output unavailable (status {}): playing silently\n", status);
    core_plays_ = false;
    err = player_.Initialize(manifest_);
  } else {
    err = player_.Reopen();
  }
  if (err) fmt::print(stderr, "Audio output unavailable: {}\n", err.text());
}

}  // namespace game_runtime
