// The kernel's audio device on the host's sound.
//
// A guest writes signed 16-bit samples of two channels, at the speed it has set. They become
// floats at the volume of the moment, in pieces of 5 ms, and are pushed into a stream that
// takes no more than 100 ms ahead; the guest's process sleeps meanwhile, so that a note ends
// its write. Reading is the same the other way round, from the host's microphone.
//
// The kernel lets one process at a time move sound, but volumes and devices change at any
// moment, and the host may suspend its sound or take it away. Locks are held for neither a
// write nor a read nor a sleep.

#include <algorithm>
#include <mutex>

#include "audio/stream.h"
#include "base/bytes.h"
#include "base/once.h"
#include "pkg/gui/gui.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"
#include "zoruduzo/player/sdl3/sdl3.h"

namespace gui {
namespace {

using namespace std::chrono_literals;
using base::Err;
using kern::Error;
using kern::Errorf;
namespace sdl3 = zoruduzo::player::sdl3;

constexpr int kChannels = 2;
constexpr size_t kFrame = 2 * kChannels;  // bytes
constexpr auto kLatency = 100ms, kPoll = 5ms;
constexpr int kMinSpeed = 1000, kMaxSpeed = 192000;
// At the end a guest waits this long for its sound to be heard.
constexpr auto kDrain = 2000ms, kTail = 50ms;
// The main thread mostly needs this long to find another sound server.
constexpr auto kFind = 200ms;

struct Playing {
  std::mutex mu;
  std::shared_ptr<zoruduzo::player::Output> out;  // none: there is no sound
  std::shared_ptr<audio::Stream> stream;          // while the device is open
  std::shared_ptr<audio::Stream> last;            // plays out after that
  bool suspended = false;
  bool searching = false;  // somebody waits for another sound server, and nothing is open
  int speed = 44100;
  kern::Volume volume{100, 100};
  std::vector<uint8_t> carry;  // the beginning of a frame
};
Playing& playing() { return base::sole<Playing>(); }

struct Recording {
  std::mutex mu;
  bool allowed = false;
  std::function<void(bool on)> use;
  uint32_t in = 0, out = 0;  // the chosen devices
  std::shared_ptr<sdl3::Recorder> recorder;
};
Recording& recording() { return base::sole<Recording>(); }

void raise(const Err& err) {
  if (err) Error(err.text());
}

// Sleeps, unless a note comes.
Err audiosleep(std::chrono::nanoseconds time) {
  return kern::Waserrorfn(
      [&] { kern::Hostwait(-1, 0, std::chrono::ceil<std::chrono::milliseconds>(time)); });
}

void closerecorder(Recording& r) {  // r.mu is held
  if (!r.recorder) return;
  r.recorder->Close();
  r.recorder = nullptr;
  if (r.use) r.use(false);
}

void stoprecording() {
  Recording& r = recording();
  std::lock_guard lock(r.mu);
  closerecorder(r);
}

// ---- Playing ----

void audiodevopen() {
  Playing& p = playing();
  std::unique_lock lock(p.mu);
  if (p.stream) Error(kern::Einuse);
  if (!p.out) Error("no audio support");
  auto open = [&] { return audio::NewStream(p.out, {p.speed, kChannels, kLatency}); };
  base::Result<std::shared_ptr<audio::Stream>> stream = Err();
  if (!sdl3::Lost()) stream = open();
  if (sdl3::Lost()) {
    stream = Err();  // nothing may be open while the main thread looks for another server
    p.searching = true;
    Err err;
    for (int tries = 0; p.searching && !err && tries < 5; tries++) {
      lock.unlock();
      err = audiosleep(kFind);
      lock.lock();
    }
    p.searching = false;
    raise(err);
    stream = open();
  }
  raise(stream.err());
  p.stream = *stream;
  if (p.suspended) p.stream->Suspend();
  p.carry.clear();
}

// Until its last sound is heard only Installaudioout can end the stream.
void audiodevclose() {
  stoprecording();
  Playing& p = playing();
  std::unique_lock lock(p.mu);
  const auto last = p.last = std::exchange(p.stream, nullptr);
  lock.unlock();
  if (last) last->Drain(kDrain, kTail);
  lock.lock();
  p.last = nullptr;
}

std::vector<float> tofloat(std::span<const uint8_t> bytes, kern::Volume volume) {
  std::vector<float> samples(bytes.size() / 2);
  for (size_t i = 0; i < samples.size(); i++)
    samples[i] = float(int16_t(base::le<uint16_t>(&bytes[i * 2]))) / 32768 *
                 float(i % 2 ? volume.right : volume.left) / 100;
  return samples;
}

int64_t audiodevwrite(kern::Bytes data) {
  Playing& p = playing();
  std::unique_lock lock(p.mu);
  const auto stream = p.stream;
  if (!stream) Error("audio device not open");
  std::vector<uint8_t> bytes = std::exchange(p.carry, {});
  bytes.insert(bytes.end(), data.begin(), data.end());
  const auto whole = bytes.end() - bytes.size() % kFrame;
  p.carry.assign(whole, bytes.end());
  lock.unlock();

  for (std::span<const uint8_t> left(bytes.begin(), whole); !left.empty();) {
    lock.lock();
    const int speed = p.speed;
    const kern::Volume volume = p.volume;
    lock.unlock();
    const auto piece =
        left.first(std::min(left.size(), speed * size_t(kPoll / 1ms) / 1000 * kFrame));
    raise(stream->Write(tofloat(piece, volume), speed, kPoll, audiosleep));
    left = left.subspan(piece.size());
  }
  return std::ssize(data);
}

void audiodevsetvol(int what, int left, int right) {
  Playing& p = playing();
  std::lock_guard lock(p.mu);
  if (what == kern::Vaudio) {
    if (left >= 0) p.volume.left = std::min(left, 100);
    if (right >= 0) p.volume.right = std::min(right, 100);
  } else if (what == kern::Vspeed) {
    const int speed = left >= 0 ? left : right;
    if (speed < kMinSpeed || speed > kMaxSpeed)
      Errorf("speed {} out of range {}-{}", speed, kMinSpeed, kMaxSpeed);
    p.speed = speed;
  }
}

kern::Volume audiodevgetvol(int what) {
  Playing& p = playing();
  std::lock_guard lock(p.mu);
  if (what == kern::Vaudio) return p.volume;
  if (what == kern::Vspeed) return {p.speed, p.speed};
  return {-1, -1};
}

// ---- Recording ----

constexpr std::string_view kMicrophoneoff = "the microphone is off for this connection";

// The open recorder, or a new one.
std::shared_ptr<sdl3::Recorder> openrecorder(int speed) {
  Recording& r = recording();
  std::lock_guard lock(r.mu);
  if (!r.allowed) Error(kMicrophoneoff);
  if (r.recorder) return r.recorder;
  auto recorder = sdl3::Record(r.in, speed, kChannels);
  raise(recorder.err());
  r.recorder = *recorder;
  if (r.use) r.use(true);
  return r.recorder;
}

int64_t audiodevread(kern::Buffer buf) {
  Playing& p = playing();
  std::unique_lock lock(p.mu);
  if (!p.stream) Error("audio device not open");
  const int speed = p.speed;
  lock.unlock();

  if (buf.size() < kFrame) Error("read of less than a frame");
  const auto [bytes, err] = openrecorder(speed)->Read(buf, audiosleep);
  raise(err);
  return bytes;
}

// ---- Devices ----

void audiodevchoose(bool in, uint32_t id) {
  const auto devices = in ? sdl3::RecordingDevices() : sdl3::PlaybackDevices();
  if (id && !std::ranges::count(devices, id, &sdl3::DeviceInfo::ID))
    Errorf("no audio device {}", id);

  // What is open stays where it is.
  Playing& p = playing();
  Recording& r = recording();
  std::scoped_lock lock(p.mu, r.mu);
  if (in) {
    if (!r.allowed) Error(kMicrophoneoff);
    r.in = id;
  } else if (p.out && r.out != id) {
    p.out = std::make_shared<sdl3::Output>(id);
    r.out = id;
  }
}

std::string audiodevlist() {
  Recording& r = recording();
  std::unique_lock lock(r.mu);
  const uint32_t in = r.in, out = r.out;
  const bool allowed = r.allowed;
  lock.unlock();

  std::string text;
  auto list = [&](std::string_view direction, uint32_t chosen,
                  std::vector<sdl3::DeviceInfo> devices) {
    devices.insert(devices.begin(), {0, "default"});
    for (const auto& [id, name] : devices)
      text += fmt::format("{} {} {} {}\n", direction, id, id == chosen ? "*" : "-", name);
  };
  list("out", out, sdl3::PlaybackDevices());
  if (allowed) list("in", in, sdl3::RecordingDevices());
  return text;
}

std::string audiodevchosen() {
  Recording& r = recording();
  std::lock_guard lock(r.mu);
  return fmt::format("out {}\n", r.out) + (r.allowed ? fmt::format("in {}\n", r.in) : "");
}

}  // namespace

void Installaudioout(std::shared_ptr<zoruduzo::player::Output> out) {
  Playing& p = playing();
  std::lock_guard lock(p.mu);
  p.out = std::move(out);
  if (!p.out) {
    for (const auto& stream : {p.stream, p.last})
      if (stream) stream->Close();
    return;
  }
  kern::Audiodevopen = audiodevopen;
  kern::Audiodevclose = audiodevclose;
  kern::Audiodevread = audiodevread;
  kern::Audiodevwrite = audiodevwrite;
  kern::Audiodevsetvol = audiodevsetvol;
  kern::Audiodevgetvol = audiodevgetvol;
  kern::Audiodevlist = audiodevlist;
  kern::Audiodevchosen = audiodevchosen;
  kern::Audiodevchoose = audiodevchoose;
}

Err Audiosuspend(bool suspend) {
  Playing& p = playing();
  std::lock_guard lock(p.mu);
  p.suspended = suspend;
  if (!p.stream) return {};
  if (!suspend) return p.stream->Resume();
  p.stream->Suspend();
  return {};
}

Err Audioreopen() {
  Playing& p = playing();
  std::lock_guard lock(p.mu);
  return p.stream ? p.stream->Reopen(p.suspended) : Err();
}

void Findaudio() {
  Playing& p = playing();
  Recording& r = recording();
  // With both locks nobody opens anything.
  const std::unique_lock play(p.mu, std::try_to_lock), record(r.mu, std::try_to_lock);
  if (!play || !record || !p.out || !std::exchange(p.searching, false)) return;
  sdl3::Restart();
  p.out = std::make_shared<sdl3::Output>();  // the devices have new numbers
  r.in = r.out = 0;
}

void Setrecording(bool allowed, std::function<void(bool on)> use) {
  Recording& r = recording();
  std::lock_guard lock(r.mu);
  closerecorder(r);
  r.allowed = allowed;
  r.use = std::move(use);
}

}  // namespace gui
