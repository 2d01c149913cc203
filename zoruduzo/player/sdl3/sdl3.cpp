// SDL moves the sound on a thread of its own; we fill its queues and empty them. Samples go
// through unchanged, at the device's own rate and channels: converting them is the player's
// work, which it does better.
//
// SDL takes a whole period from a queue and fills up what is missing with silence. A sound that
// begins with little would break off at once, so a period of silence goes before it, in which
// the rest arrives.
//
// SDL does not say when it has taken something from a queue. A writer that finds it full
// looks again when a quarter should have been played: often enough for the sound, and
// seldom enough to cost nothing. The stream's lock is free meanwhile, and a change by
// another task ends the wait.
//
// When the last device is unplugged, SDL keeps a queue for the next one that comes, and until
// then nothing in it moves. So that nobody waits for that, we empty it at the usual pace. We do
// so too when SDL has asked for no sound for some seconds: it does not notice that PipeWire ends.
//
// SDL opens a stream when the sound server has answered, and closes it when that takes its next
// piece. The latter may take two seconds, and comes never when the server has suspended its output.
// Meanwhile SDL does not even tell the devices' names. So a task of its own makes such a call, and
// others wait for that only for a while. Until it is done no further stream can be opened: SDL
// would wait too.

#include "zoruduzo/player/sdl3/sdl3.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <optional>
#include <system_error>

#include "base/sync.h"
#include "base/task.h"

namespace zoruduzo::player::sdl3 {
namespace {

using base::errorf;

constexpr base::ErrorValue kClosed{"SDL3 audio: device is closed"};
constexpr base::ErrorValue kHangs{"SDL3 audio: the sound server hangs or is suspended"};
constexpr std::chrono::milliseconds kPatience(500);

// When SDL asked for sound the last time, in milliseconds. A device may have to wake up first.
std::atomic<int64_t> asked = 0;
constexpr int64_t kSlowest = 5000;
int64_t now() { return int64_t(SDL_GetTicks()); }

std::atomic<int> hanging = 0;  // calls that are not done yet, and nobody waits for them
std::atomic<bool> lost = false;
std::mutex listing;  // held while the devices are listed, and while there are none

// What SDL played with when there was nothing to play on for the first time.
const std::string& server() {
  static const std::string name = [] {
    const char* driver = SDL_GetCurrentAudioDriver();
    return driver ? driver : "";
  }();
  return name;
}

// There is nothing to play on. With a sound server that can only be the server's end.
void lose() {
  if (server() != "alsa") lost = true;
}

Err sdlerror(std::string_view doing) { return errorf("SDL3 audio: {}: {}", doing, SDL_GetError()); }

// Makes a call that may wait for the sound server, on a task of its own. Nothing: it takes longer
// than that, and what it gives in the end is dropped.
template <class T>
std::optional<T> intime(std::chrono::milliseconds limit, std::function<T()> call) {
  const auto answer = std::make_shared<base::Answer<T>>();
  auto task = [=] {
    std::optional<T> result = call();
    SDL_CleanupTLS();  // what SDL keeps for a task that is not its own
    if (answer->put(*result)) return;
    result.reset();
    hanging--;
  };
  try {
    base::spawn("sound server", task).detach();
  } catch (const std::system_error&) {  // there are no more tasks
    task();
  }
  auto [end, result] = answer->wait(limit);
  if (end == base::Answer<T>::End::timeout) hanging++;
  return std::move(result);
}

template <class T>
using Opened = Result<std::shared_ptr<T>>;

template <class T>
Opened<T> opened(std::function<Opened<T>()> open) {
  for (int tries = 200; hanging > 0; tries--) {
    if (!tries) return kHangs;
    SDL_Delay(10);
  }
  return intime(std::chrono::milliseconds(kSlowest), std::move(open)).value_or(kHangs);
}

StreamHandle openstream(SDL_AudioDeviceID device, SDL_AudioSpec spec) {
  return StreamHandle(SDL_OpenAudioDeviceStream(device, &spec, nullptr, nullptr));
}

class Playback final : public Device {
 public:
  Playback(StreamHandle stream, const SDL_AudioSpec& device, int period)
      : rate_(device.freq),
        channels_(device.channels),
        period_(period),
        stream_(std::move(stream)) {}

  int64_t Rate() const override { return rate_; }
  int64_t Channels() const override { return channels_; }
  Written Write(std::span<const float> samples) override;
  int64_t Buffered() override;
  Err Pause() override { return pause(true); }
  Err Resume() override { return pause(false); }
  Err Flush() override;
  Err Drain() override;
  Err Close() override;

 private:
  void wait(std::unique_lock<std::mutex>& lock, int64_t frames);
  bool gone() const { return !paused_ && now() > asked + kSlowest; }
  Err pause(bool on);
  int64_t bytes(int64_t frames) const { return frames * channels_ * int64_t(sizeof(float)); }

  const int64_t rate_, channels_, period_;
  std::mutex mu_;
  StreamHandle stream_;  // under mu_; none once closed
  bool paused_ = false;  // under mu_
  std::condition_variable changed_;
};

Device::Written Playback::Write(std::span<const float> samples) {
  if (samples.size() % channels_)
    return {0, Err("SDL3 audio: write is not a whole number of frames")};
  const int64_t limit = std::max<int64_t>(rate_ / 10, 256), all = samples.size() / channels_;
  std::unique_lock lock(mu_);
  for (int64_t done = 0;;) {
    if (!stream_) return {done, kClosed};
    int queued = SDL_GetAudioStreamQueued(stream_.get());
    if (queued < 0) return {done, sdlerror("query queued audio")};
    if (!queued && !done && all && all < period_) {
      const std::vector<float> silence(std::min(period_, limit / 2) * channels_);
      queued = int(silence.size() * sizeof(float));
      if (!SDL_PutAudioStreamData(stream_.get(), silence.data(), queued))
        return {done, sdlerror("queue playback samples")};
    }
    const int64_t frames = std::min(limit - queued / bytes(1), all - done);
    if (frames > 0) {
      if (!SDL_PutAudioStreamData(stream_.get(), &samples[done * channels_], int(bytes(frames))))
        return {done, sdlerror("queue playback samples")};
      done += frames;
    }
    if (done == all) return {done};
    wait(lock, gone() ? limit : limit / 4);
  }
}

int64_t Playback::Buffered() {
  std::lock_guard lock(mu_);
  if (!stream_ || gone()) return 0;
  return std::max(SDL_GetAudioStreamQueued(stream_.get()), 0) / bytes(1);
}

// Waits for the time in which the device plays so many frames, or until somebody changes
// something.
void Playback::wait(std::unique_lock<std::mutex>& lock, int64_t frames) {
  changed_.wait_for(lock, std::chrono::milliseconds(1 + frames * 1000 / rate_));
  if (stream_ && gone()) SDL_ClearAudioStream(stream_.get());
}

Err Playback::pause(bool on) {
  std::lock_guard lock(mu_);
  if (!stream_) return kClosed;
  if (paused_ == on) return {};
  if (!(on ? SDL_PauseAudioStreamDevice : SDL_ResumeAudioStreamDevice)(stream_.get()))
    return sdlerror(on ? "pause device" : "resume device");
  paused_ = on;
  asked = now();
  changed_.notify_all();
  return {};
}

Err Playback::Flush() {
  std::lock_guard lock(mu_);
  if (!stream_) return kClosed;
  changed_.notify_all();
  return SDL_ClearAudioStream(stream_.get()) ? Err() : sdlerror("clear queued audio");
}

Err Playback::Drain() {
  std::unique_lock lock(mu_);
  // On a device whose rate has changed SDL keeps the last frames until it knows what follows.
  if (stream_) SDL_FlushAudioStream(stream_.get());
  for (;;) {
    if (!stream_) return kClosed;
    const int queued = SDL_GetAudioStreamQueued(stream_.get());
    if (queued < 0) return sdlerror("query queued audio");
    if (!queued) return {};
    if (paused_) return Err("SDL3 audio: cannot drain a paused device", ErrPaused);
    wait(lock, queued / bytes(1));
  }
}

Err Playback::Close() {
  std::lock_guard lock(mu_);
  stream_ = nullptr;
  changed_.notify_all();
  return {};
}

Opened<Device> openplayback(uint32_t id, int rate) {
  StreamHandle stream =
      openstream(id ? id : SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, {SDL_AUDIO_F32LE, 2, rate});
  if (!stream) {
    const Err err = sdlerror("open playback device");
    lose();
    return err;
  }

  SDL_AudioSpec input, device;
  if (!SDL_GetAudioStreamFormat(stream.get(), &input, &device))
    return sdlerror("query playback format");
  input = {SDL_AUDIO_F32LE, device.channels, device.freq};
  if (!SDL_SetAudioStreamFormat(stream.get(), &input, nullptr))
    return sdlerror("set float input format");
  if (device.freq <= 0 || device.channels <= 0)
    return Err("SDL3 audio: device returned an invalid format");
  int period = 0;
  if (!SDL_GetAudioDeviceFormat(SDL_GetAudioStreamDevice(stream.get()), &input, &period))
    return sdlerror("query playback period");
  if (!period) lose();
  asked = period ? now() : now() - kSlowest - 1;
  SDL_SetAudioStreamGetCallback(
      stream.get(), [](void*, SDL_AudioStream*, int, int) { asked = now(); }, nullptr);
  if (!SDL_ResumeAudioStreamDevice(stream.get())) return sdlerror("start playback device");
  return std::shared_ptr<Device>(std::make_shared<Playback>(std::move(stream), device, period));
}

// SDL keeps what it has recorded until somebody reads it. A guest that goes on to do something
// else would fill the host's memory. So this, called when more has come, drops all at some length.
void SDLCALL dropunread(void*, SDL_AudioStream* stream, int, int) {
  constexpr int64_t kSeconds = 10;
  SDL_AudioSpec spec;
  if (SDL_GetAudioStreamFormat(stream, nullptr, &spec) &&
      SDL_GetAudioStreamAvailable(stream) > kSeconds * spec.freq * SDL_AUDIO_FRAMESIZE(spec))
    SDL_ClearAudioStream(stream);
}

using Devices = std::vector<DeviceInfo>;

Devices devices(SDL_AudioDeviceID* (*list)(int* count)) {
  auto find = [=] {
    std::lock_guard lock(listing);
    int count = 0;
    const std::unique_ptr<SDL_AudioDeviceID, decltype(&SDL_free)> ids(list(&count), SDL_free);
    Devices all;
    for (int i = 0; ids && i < count; i++) {
      const char* name = SDL_GetAudioDeviceName(ids.get()[i]);
      all.push_back({ids.get()[i], name ? name : ""});
    }
    return all;
  };
  return intime<Devices>(kPatience, find).value_or(Devices());
}

}  // namespace

void Destroy::operator()(SDL_AudioStream* stream) const {
  intime<bool>(kPatience, [=] {
    SDL_DestroyAudioStream(stream);
    return true;
  });
}

Result<std::shared_ptr<Device>> Output::Open(int64_t rate, int64_t channels) {
  if (rate <= 0 || rate > INT32_MAX || channels <= 0)
    return errorf("SDL3 audio: invalid requested format {} Hz, {} channels", rate, channels);
  return opened<Device>([=, device = device_] { return openplayback(device, int(rate)); });
}

bool Lost() { return lost; }

void Restart() {
  if (hanging > 0) return;
  auto start = [](const char* name) {
    std::lock_guard lock(listing);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
    SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, name, SDL_HINT_OVERRIDE);
    return SDL_InitSubSystem(SDL_INIT_AUDIO);
  };
  lost = !start(server().c_str()) || PlaybackDevices().empty();
  if (lost) start("dummy");
}

std::vector<DeviceInfo> PlaybackDevices() { return devices(SDL_GetAudioPlaybackDevices); }
std::vector<DeviceInfo> RecordingDevices() { return devices(SDL_GetAudioRecordingDevices); }

Result<std::shared_ptr<Recorder>> Record(uint32_t device, int64_t rate, int64_t channels) {
  if (rate <= 0 || rate > INT32_MAX || channels <= 0 || channels > 8)
    return errorf("SDL3 audio: invalid recording format {} Hz, {} channels", rate, channels);
  return opened<Recorder>([=]() -> Opened<Recorder> {
    StreamHandle stream = openstream(device ? device : SDL_AUDIO_DEVICE_DEFAULT_RECORDING,
                                     {SDL_AUDIO_S16LE, int(channels), int(rate)});
    if (!stream) return sdlerror("open recording device");
    SDL_SetAudioStreamPutCallback(stream.get(), dropunread, nullptr);
    if (!SDL_ResumeAudioStreamDevice(stream.get())) return sdlerror("start recording device");
    return std::make_shared<Recorder>(std::move(stream), channels);
  });
}

Recorder::Recorder(StreamHandle stream, int64_t channels)
    : frame_(channels * 2), stream_(std::move(stream)) {}

Recorder::Count Recorder::Read(std::span<uint8_t> buf, const Wait& wait) {
  const int64_t want = std::ssize(buf) / frame_ * frame_;
  if (!want) return {0, errorf("SDL3 audio: read of {} bytes, less than a frame", buf.size())};
  for (;;) {
    {
      std::lock_guard lock(mu_);
      if (!stream_) return {0, ErrRecorderClosed};
      const int available = SDL_GetAudioStreamAvailable(stream_.get());
      const int64_t take = std::min(want, available / frame_ * frame_);
      const int got =
          take > 0 ? SDL_GetAudioStreamData(stream_.get(), buf.data(), int(take)) : available;
      if (got < 0) return {0, sdlerror("read recording")};
      if (take > 0) return {got, {}};
    }
    if (Err err = wait(std::chrono::milliseconds(5))) return {0, err};
  }
}

void Recorder::Close() {
  std::lock_guard lock(mu_);
  stream_ = nullptr;
}

}  // namespace zoruduzo::player::sdl3
