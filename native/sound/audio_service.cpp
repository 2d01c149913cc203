// Main thread and audio thread share nothing but a ring of events: the one writes an event
// and then raises the counter of events written, the other handles it and then raises the
// counter of events read. So the audio thread never waits, and it allocates nothing.

#include "native/sound/audio_service.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <utility>

#include "base/words.h"
#include "native/sound/sound_file.h"

namespace game_runtime {
namespace {

// The check for finite values is needed because clamp would pass NaN on into the mix. Infinity
// becomes silence, not full volume.
float Clamp(float volume) { return std::isfinite(volume) ? std::clamp(volume, 0.f, 1.f) : 0; }

}  // namespace

// ---- the main thread ----

Err AudioService::Initialize(const std::string& manifest) {
  // The stream goes first: while it is open, the audio thread may be reading sounds_.
  CloseStream();
  sounds_.clear();
  if (Err err = LoadManifest(manifest)) return err;
  return OpenStream();
}

Err AudioService::LoadManifest(const std::string& path) {
  std::ifstream manifest(path);
  if (!manifest) return base::errorf("cannot open audio manifest: {}", path);

  std::string line;
  // Comments and empty lines count too, so the row in an error is the line in the file.
  for (int row = 1; std::getline(manifest, line); ++row) {
    if (line.ends_with('\r')) line.pop_back();
    if (line.empty() || line[0] == '#') continue;

    std::istringstream fields(line);
    std::string id, file, voices, more;
    fields >> id >> file >> voices;
    // An unreadable number becomes 0, which is refused below just like a written 0. Id 0 has to
    // stay free, since in a volume event it means no particular sound.
    const uint32_t number = base::number<uint32_t>(id).value_or(0);
    const uint32_t limit = base::number<uint32_t>(voices).value_or(0);
    if (!number || !limit || limit > std::size(voices_) || fields >> more ||
        sounds_.contains(number))
      return base::errorf("invalid audio manifest row {}", row);

    // File names are relative to the manifest's folder, not to the working directory.
    auto samples = LoadSound((std::filesystem::path(path).parent_path() / file).string());
    if (!samples) return samples.err();
    sounds_.emplace(number, Sound{std::move(*samples), limit});
  }
  return {};
}

Err AudioService::OpenStream() {
  stream_ = SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &kMixSpec, &Fill, this);
  if (!stream_) return base::errorf("audio device unavailable: {}", SDL_GetError());
  // SDL opens such a stream paused. While suspended it is left so, and Suspend(false) starts it
  // later.
  if (suspended_ || SDL_ResumeAudioStreamDevice(stream_)) return {};
  Err err = base::errorf("cannot start audio output: {}", SDL_GetError());
  CloseStream();
  return err;
}

void AudioService::CloseStream() {
  if (!stream_) return;
  SDL_PauseAudioStreamDevice(stream_);
  SDL_DestroyAudioStream(std::exchange(stream_, nullptr));
}

// Voices, volume and unread events are kept, so the sound goes on from where the old stream left
// it.
Err AudioService::Reopen() {
  CloseStream();
  return sounds_.empty() ? Err("audio resources are not loaded") : OpenStream();
}

bool AudioService::Suspend(bool suspend) {
  // Remembered even without a stream, so that one opened later starts in the right state.
  suspended_ = suspend;
  if (!stream_) return false;
  return suspend ? SDL_PauseAudioStreamDevice(stream_) : SDL_ResumeAudioStreamDevice(stream_);
}

void AudioService::Shutdown() {
  CloseStream();
  sounds_.clear();
  voices_.fill({});
  volume_ = 1;
  // With the stream closed no audio thread runs, so the main thread may write its counter and
  // voices. Making the counters equal drops the events not yet read.
  read_ = written_.load();
  suspended_ = false;
}

bool AudioService::Apply(const GameAudioEventV1& event) {
  if (!stream_ || event.struct_size != sizeof event || event.reserved ||
      event.kind < GAME_AUDIO_PLAY || event.kind > GAME_AUDIO_RESUME_LOOP)
    return false;
  // Relaxed is enough for the thread's own counter. The other one needs acquire, so that a slot is
  // reused only after the audio thread has finished with it.
  const uint32_t written = written_.load(std::memory_order_relaxed);
  // The counters run on and may wrap; the unsigned difference stays right. With written at 2 and
  // read at 4294967295 it is 3. A full ring refuses the event instead of waiting.
  if (written - read_.load(std::memory_order_acquire) == kMaxEvents) return false;
  events_[written % kMaxEvents] = event;
  // The release makes the event visible before the counter that announces it. Raised earlier, it
  // could let the audio thread read a half-written event.
  written_.store(written + 1, std::memory_order_release);
  return true;
}

// ---- the audio thread ----

void AudioService::Fill(void* service, SDL_AudioStream* stream, int wanted, int) {
  auto& self = *static_cast<AudioService*>(service);
  // A frame is two floats, 8 bytes: 4096 wanted bytes are 512 frames. The cap keeps the mix inside
  // mixed_.
  const size_t frames = std::min(size_t(std::max(wanted, 0)) / (2 * sizeof(float)), kMaxFrames);
  float* const out = self.mixed_.data();
  std::fill_n(out, 2 * frames, 0.f);

  self.DrainPendingEvents();
  for (Voice& voice : self.voices_)
    if (voice.active && !voice.paused) self.Mix(voice, out, frames);
  // Voices are summed without a limit, so 0.8 and 0.7 make 1.5, which is cut to 1 here.
  for (size_t i = 0; i < 2 * frames; ++i) out[i] = std::clamp(out[i], -1.f, 1.f);

  SDL_PutAudioStreamData(stream, out, int(2 * frames * sizeof(float)));
}

// Adds the voice to the buffer, in runs that end with the sound or with the buffer.
void AudioService::Mix(Voice& voice, float* out, size_t frames) const {
  auto found = sounds_.find(voice.sound);
  voice.active = found != sounds_.end();
  if (!voice.active) return;

  const Sound& sound = found->second;
  const float gain = voice.volume * volume_;
  // A loop of 100 frames at position 90, asked for 30, adds a run of 10, returns to 0 and adds 20
  // more. A sound that ends exactly with the buffer stays active until the next Mix.
  while (frames) {
    if (voice.position >= sound.Frames()) {
      voice.position = 0;
      voice.active = voice.loop;
      if (!voice.active) return;
    }
    const size_t run = std::min<size_t>(frames, sound.Frames() - voice.position);
    const float* in = sound.samples.data() + 2 * size_t(voice.position);
    for (size_t i = 0; i < 2 * run; ++i) out[i] += in[i] * gain;
    voice.position += uint32_t(run);
    out += 2 * run;
    frames -= run;
  }
}

void AudioService::DrainPendingEvents() {
  // Read once: events that arrive during the loop wait for the next Fill.
  const uint32_t written = written_.load(std::memory_order_acquire);
  uint32_t read = read_.load(std::memory_order_relaxed);
  for (; read != written; ++read) Process(events_[read % kMaxEvents]);
  read_.store(read, std::memory_order_release);
}

template <class Change>
void AudioService::ForLoop(uint32_t loop, Change change) {
  // Voices that play once have loop 0, so asking for loop 0 finds all of those.
  for (Voice& voice : voices_)
    if (voice.active && voice.loop == loop) change(voice);
}

void AudioService::Process(const GameAudioEventV1& event) {
  const float volume = Clamp(event.volume);
  switch (event.kind) {
    case GAME_AUDIO_PLAY:
      Play(event.sound_id, 0, volume);
      break;
    case GAME_AUDIO_START_LOOP:
      Play(event.sound_id, event.loop_id, volume);
      break;
    case GAME_AUDIO_STOP_LOOP:  // loop 0: all that play once
      ForLoop(event.loop_id, [](Voice& voice) { voice.active = false; });
      break;
    case GAME_AUDIO_SET_VOLUME:
      // A loop id takes precedence over a sound id. With neither, the event sets the volume that
      // multiplies every voice.
      if (event.loop_id) {
        ForLoop(event.loop_id, [&](Voice& voice) { voice.volume = volume; });
      } else if (event.sound_id) {
        for (Voice& voice : voices_)
          if (voice.active && voice.sound == event.sound_id) voice.volume = volume;
      } else {
        volume_ = volume;
      }
      break;
    case GAME_AUDIO_STOP_ALL:
      voices_.fill({});
      break;
    case GAME_AUDIO_PAUSE_LOOP:
    case GAME_AUDIO_RESUME_LOOP:
      // Without this check loop 0 would pause every sound that plays once.
      if (event.loop_id)
        ForLoop(event.loop_id,
                [&](Voice& voice) { voice.paused = event.kind == GAME_AUDIO_PAUSE_LOOP; });
      break;
  }
}

void AudioService::Play(uint32_t sound, uint32_t loop, float volume) {
  auto found = sounds_.find(sound);
  if (found == sounds_.end()) return;
  // Done before the count below, so that the loop's old voice does not use up the limit and block
  // its own restart.
  if (loop) ForLoop(loop, [](Voice& voice) { voice.active = false; });  // it starts again
  auto playing = [&](const Voice& voice) { return voice.active && voice.sound == sound; };
  // At the limit, or with no free voice, the new sound is dropped; none that is playing is cut off
  // for it.
  if (std::ranges::count_if(voices_, playing) >= found->second.voice_limit) return;
  auto free = std::ranges::find(voices_, false, &Voice::active);
  // The whole voice is replaced, so no position or pause is left over from the sound before.
  if (free != voices_.end())
    *free = {.sound = sound, .loop = loop, .volume = volume, .active = true};
}

}  // namespace game_runtime
