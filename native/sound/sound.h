// Who plays the game's sounds, and on what.
//
// A core with a player of its own is given the sound device, for any other the host plays;
// nothing here ever ends the run. Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "native/sound/audio_service.h"

namespace game_runtime {

// Lets SDL play into the void from now on.
bool SilentAudio();

class Sound {
 public:
  void Open();  // SDL's sound, the silent one where there is no other
  void Start(uint64_t game, uint64_t core_capabilities, const std::string& manifest);
  void Suspend(bool suspend);
  void DeviceChanged(const SDL_AudioDeviceEvent& event);
  void Play(std::span<const GameAudioEventV1> sounds);  // what the core wants to be heard
  void Close() { player_.Shutdown(); }                  // before SDL ends

 private:
  bool StartCore();

  bool available_ = false;
  bool core_has_player_ = false;
  bool core_plays_ = false;  // and that has an output
  bool suspended_ = false;
  uint64_t game_ = 0;
  std::string manifest_;
  AudioService player_;             // plays when the core does not
  std::optional<uint64_t> opened_;  // after a change of the devices at this time, in nanoseconds
};

}  // namespace game_runtime
