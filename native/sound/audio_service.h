// The host's own player, for cores that only say which sounds they want to hear.
//
// The sounds come from a manifest, a line each: a number, a file, and how many of it may
// sound at once. The core's events start, stop and change up to 16 voices, which are mixed
// on SDL's audio thread: an event is heard with the next buffer.
//
// All functions but Fill belong to the main thread.
#pragma once

#include <SDL3/SDL.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "api/include/game_api.h"
#include "base/error.h"

namespace game_runtime {

using base::Err;

class AudioService {
 public:
  AudioService() = default;
  AudioService(const AudioService&) = delete;
  ~AudioService() { Shutdown(); }

  // Loads the sounds, then opens the output. After an error there is no output, but the
  // sounds read before it stay for a Reopen.
  Err Initialize(const std::string& manifest);
  // Opens the output anew, as when another device has become the default; what plays plays on.
  Err Reopen();
  bool Suspend(bool suspend);
  // Closes the output and forgets the sounds.
  void Shutdown();

  // False when the event is not valid, nobody would hear it, or 64 others are waiting.
  bool Apply(const GameAudioEventV1& event);

  // SDL's callback, on its audio thread: mixes and hands over the bytes that are wanted.
  static void SDLCALL Fill(void* service, SDL_AudioStream* stream, int wanted, int total);

 private:
  static constexpr uint32_t kMaxEvents = 64;
  static constexpr size_t kMaxFrames = 4096;  // a buffer

  struct Sound {
    std::vector<float> samples;  // as in kMixSpec
    uint32_t voice_limit;
    uint32_t Frames() const { return uint32_t(samples.size() / 2); }
  };
  struct Voice {
    uint32_t sound = 0, loop = 0;  // loop 0: plays once
    uint32_t position = 0;         // the next frame
    float volume = 1;
    bool active = false, paused = false;
  };

  Err LoadManifest(const std::string& path);
  Err OpenStream();
  void CloseStream();

  void DrainPendingEvents();
  void Process(const GameAudioEventV1& event);
  void Play(uint32_t sound, uint32_t loop, float volume);
  template <class Change>
  void ForLoop(uint32_t loop, Change change);
  void Mix(Voice& voice, float* out, size_t frames) const;

  SDL_AudioStream* stream_ = nullptr;
  bool suspended_ = false;
  std::unordered_map<uint32_t, Sound> sounds_;  // changes only while there is no stream

  std::array<GameAudioEventV1, kMaxEvents> events_;
  std::atomic<uint32_t> written_ = 0, read_ = 0;  // events so far

  // The audio thread's, while there is a stream.
  std::array<Voice, 16> voices_;
  float volume_ = 1;
  std::array<float, 2 * kMaxFrames> mixed_;
};

}  // namespace game_runtime
