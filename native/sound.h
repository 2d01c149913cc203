// Who plays the game's sounds, and on what.
//
// A core with a player of its own is given the sound device; nothing here ever ends the run.
// Main thread only.
#pragma once

#include <SDL3/SDL.h>

#include <cstdint>
#include <string>

namespace game_runtime {

// Lets SDL play into the void from now on.
bool SilentAudio();

class Sound {
 public:
  void Open();  // SDL's sound, the silent one where there is no other
  void Start(uint64_t game, uint64_t core_capabilities, const std::string& manifest);
  void Suspend(bool suspend);
  void DeviceChanged(const SDL_AudioDeviceEvent& event);

 private:
  bool StartCore(const std::string& manifest);

  bool available_ = false;
  bool core_plays_ = false;
  uint64_t game_ = 0;
  uint64_t last_change_ms_ = 0;  // 0: none yet
};

}  // namespace game_runtime
