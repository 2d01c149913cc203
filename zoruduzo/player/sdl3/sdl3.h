// The host's sound, through SDL: playing, recording, and what there is to do it on.
//
// The program starts and ends SDL's audio; all streams are closed before it ends. Any task
// may call anything here. A device's number 0 stands for the host's default one.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "zoruduzo/player/device.h"

struct SDL_AudioStream;

namespace zoruduzo::player::sdl3 {

class Output final : public player::Output {
 public:
  explicit Output(uint32_t device = 0) : device_(device) {}
  // The device queues a tenth of a second. It keeps its own rate and channels.
  Result<std::shared_ptr<Device>> Open(int64_t rate, int64_t channels) override;

 private:
  uint32_t device_;
};

struct DeviceInfo {
  uint32_t ID;
  std::string Name;  // empty when it has none
};
// Nothing while the sound server hangs.
std::vector<DeviceInfo> PlaybackDevices();
std::vector<DeviceInfo> RecordingDevices();

// Whether a sound could not be heard because the sound server has gone.
bool Lost();
// Then starts SDL's audio anew, as SDL does not look for another server. Lost stays true while
// there is none. Main thread only, when no stream is open.
void Restart();

struct Destroy {
  void operator()(SDL_AudioStream* stream) const;
};
using StreamHandle = std::unique_ptr<SDL_AudioStream, Destroy>;

inline constexpr base::ErrorValue ErrRecorderClosed{"SDL3 audio: recorder closed"};

// Sound that is being recorded.
class Recorder {
 public:
  Recorder(StreamHandle stream, int64_t channels);

  struct Count {
    int64_t bytes = 0;
    Err err;
  };
  // Gives whole frames of signed 16-bit samples, least significant byte first. Until there
  // is one it calls `wait` again and again, whose error ends the read.
  using Wait = std::function<Err(std::chrono::milliseconds)>;
  Count Read(std::span<uint8_t> buf, const Wait& wait);
  void Close();

 private:
  const int64_t frame_;  // bytes
  std::mutex mu_;
  StreamHandle stream_;  // under mu_; none once closed
};

Result<std::shared_ptr<Recorder>> Record(uint32_t device, int64_t rate, int64_t channels);

}  // namespace zoruduzo::player::sdl3
