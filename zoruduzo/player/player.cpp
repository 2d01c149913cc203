// The playing task takes 20 ms of the stream at a time, renders them for the device's
// speakers, converts them to its rate and writes them to its queue, which is what holds the
// task back. It follows the stream through changes of format, and lets the device play out
// at the end.
//
// A stream may keep the task in a read for as long as it likes: the application's own sound
// comes from one that waits for a guest to write. So what a pause or a question needs is
// under a lock of its own, which the task takes only between its steps.

#include "zoruduzo/player/player.h"

#include <algorithm>
#include <cmath>
#include <system_error>
#include <utility>

#include "base/task.h"

namespace zoruduzo::player {
namespace {

using base::errorf;
using format::Info;

// More than these only comes from broken files.
constexpr int64_t kMaxRate = 20'000'000, kMaxChannels = 256;

bool playable(const Info& info) {
  return info.SampleRate > 0 && info.SampleRate <= kMaxRate && info.Channels > 0 &&
         info.Channels <= kMaxChannels;
}

// 20 ms, but of absurd rates less: they may come with hundreds of channels.
int64_t chunkframes(int64_t rate) { return std::clamp<int64_t>(rate / 50, 64, 16384); }

// Decoders see files from anywhere. One that fails in a way it should not ends the playing,
// not the program.
template <class F>
Err guarded(F&& call) {
  constexpr auto kText = "the decoder failed on this file (a bug; please report it): {}";
  try {
    return call();
  } catch (const std::exception& e) {
    return errorf(kText, e.what());
  } catch (const base::Panicked& e) {
    return errorf(kText, e.text);
  }
}

}  // namespace

Player::Player(std::shared_ptr<Output> out) : out_(std::move(out)) {}

Player::~Player() { Close(); }

// ---- From outside ----

Err Player::Load(std::shared_ptr<format::Stream> stream) {
  std::lock_guard control(control_);
  stop();
  const Info info = stream->info();
  if (!playable(info)) return Err("the audio has no sample rate or channels");
  auto device = out_->Open(info.SampleRate, info.Channels);
  if (!device) return device.err();

  release();
  std::lock_guard lock(mu_);
  stream_ = std::move(stream);
  device_ = *device;
  err_ = {};
  Settings settings = *settings_;
  settings.Channels.clear();
  settings_ = std::make_shared<Settings>(std::move(settings));
  return {};
}

Err Player::Play(bool paused) {
  std::lock_guard control(control_);
  if (!stream_) return Err("no audio is loaded");
  {
    std::lock_guard lock(mu_);
    paused ? device_->Pause() : device_->Resume();
    if (state_ != Stopped) {
      state_ = paused ? Paused : Playing;
      cond_.notify_all();
      return {};
    }
  }
  if (task_.joinable()) task_.join();  // it has stopped by itself

  std::lock_guard lock(mu_);
  try {
    task_ = base::spawn("player", [this] { run(); });
  } catch (const std::system_error& e) {
    return errorf("no task to play on: {}", e.what());
  }
  state_ = paused ? Paused : Playing;
  err_ = {};
  running_ = true;
  runs_++;
  return {};
}

void Player::Pause() {
  std::lock_guard lock(mu_);
  if (state_ != Playing) return;
  state_ = Paused;
  device_->Pause();
}

void Player::Stop() {
  std::lock_guard control(control_);
  stop();
}

Err Player::Close() {
  std::lock_guard control(control_);
  stop();
  return release();
}

void Player::stop() {
  if (!stream_) return;
  {
    std::lock_guard lock(mu_);
    state_ = Stopped;
    stopping_ = true;
    device_->Flush();  // a write that waits for room goes on
    cond_.notify_all();
  }
  if (task_.joinable()) task_.join();
  device_->Flush();   // what that write has queued
  device_->Resume();  // now that nothing is left to be heard
  rewind();
  std::lock_guard lock(mu_);
  stopping_ = false;
}

// The error is the device's.
Err Player::release() {
  std::lock_guard lock(mu_);
  const Err err = device_ ? device_->Close() : Err();
  if (auto* closer = dynamic_cast<format::Closer*>(stream_.get())) closer->Close();
  device_ = nullptr;
  stream_ = nullptr;
  return err;
}

void Player::rewind() {
  guarded([&] { return stream_->SeekFrame(0); });
}

State Player::state() const {
  std::lock_guard lock(mu_);
  return state_;
}

Err Player::err() const {
  std::lock_guard lock(mu_);
  return err_;
}

bool Player::Wait(std::chrono::nanoseconds limit) {
  std::unique_lock lock(mu_);
  const uint64_t run = runs_;
  return cond_.wait_for(lock, limit, [&] { return !running_ || runs_ != run; });
}

std::chrono::nanoseconds Player::Buffered() const {
  std::lock_guard lock(mu_);
  if (!device_) return {};
  return std::chrono::nanoseconds(device_->Buffered() * 1'000'000'000 / device_->Rate());
}

Rendering::Wanted Player::wanted() const {
  std::lock_guard lock(mu_);
  return settings_;
}

Settings Player::settings() const { return *wanted(); }

void Player::Set(Settings settings) {
  if (!(settings.Volume > 0) || !std::isfinite(settings.Volume)) settings.Volume = 0;
  std::lock_guard lock(mu_);
  settings_ = std::make_shared<Settings>(std::move(settings));
}

void Player::SetMode(Mode mode) {
  std::lock_guard lock(mu_);
  Settings settings = *settings_;
  settings.Mode = mode;
  settings_ = std::make_shared<Settings>(std::move(settings));
}

// ---- The playing task ----

void Player::run() {
  const Err err = guarded([&] { return play(); });
  if (!err) rewind();

  std::lock_guard lock(mu_);
  if (!stopping_) {
    state_ = Stopped;
    err_ = err;
  }
  running_ = false;
  cond_.notify_all();
}

// Waits while the player is paused. False when the playing is to end.
bool Player::proceed() {
  std::unique_lock lock(mu_);
  cond_.wait(lock, [&] { return stopping_ || state_ == Playing; });
  return !stopping_;
}

Err Player::play() {
  Info info = stream_->info();
  resampler_.emplace(device_->Channels(), info.SampleRate, device_->Rate());
  Rendering rendering;
  std::vector<float> frames, samples;
  volume_ = wanted()->Volume;
  while (proceed()) {
    frames.resize(chunkframes(info.SampleRate) * info.Channels);
    const auto [n, err] = format::ReadSome(*stream_, frames);
    if (is(err, format::ErrChanged)) {
      if (Err failed = change(info, rendering)) return failed;
      continue;
    }
    const bool last = is(err, format::EndOfFile);
    if (err && !last) return err;

    const auto rendered =
        rendering.render({info.SampleRate, info.Channels, info.ChannelMask, device_->Channels()},
                         wanted(), std::span(frames).first(n * info.Channels));
    samples.clear();
    resampler_->AppendProcess(samples, rendered, false);
    if (last) resampler_->AppendProcess(samples, rendering.rest(), true);
    if (Err failed = write(samples)) return failed;
    if (last) {
      drain();
      break;
    }
  }
  return {};
}

// The stream goes on in another format; `info` is the one before.
Err Player::change(Info& info, Rendering& rendering) {
  const Info old = std::exchange(info, stream_->info());
  if (!playable(info)) return Err("the audio changes to no sample rate or channels");
  if (info.SampleRate != old.SampleRate) {
    std::vector<float> samples = resampler_->Process(rendering.rest(), false);
    auto [tail, next] = resampler_->Change(info.SampleRate);
    resampler_ = std::move(next);
    samples.insert(samples.end(), tail.begin(), tail.end());
    if (Err err = write(samples)) return err;
  }
  if (info.Channels != old.Channels && info.Channels > device_->Channels()) reopen(info, rendering);
  return {};
}

// Looks for a device with more channels. Where there is none, the old one does.
void Player::reopen(const Info& info, Rendering& rendering) {
  auto opened = out_->Open(info.SampleRate, info.Channels);
  if (!opened) return;
  std::shared_ptr<Device> device = *opened;
  if (device->Channels() > device_->Channels()) {
    std::vector<float> tail = resampler_->Process(rendering.rest(), true);
    write(tail);
    drain();
    resampler_.emplace(device->Channels(), info.SampleRate, device->Rate());
    std::lock_guard lock(mu_);
    if (state_ == Paused) device->Pause();
    std::swap(device, device_);
  }
  device->Close();
}

// In pieces, so that a pause or a stop never waits for a long one. The volume changes in a
// straight line through a piece.
Err Player::write(std::vector<float>& samples) {
  const size_t channels = device_->Channels(), piece = chunkframes(device_->Rate()) * channels;
  for (std::span<float> left = samples; !left.empty() && proceed();) {
    const std::span<float> next = left.first(std::min(piece, left.size()));
    const double from = std::exchange(volume_, wanted()->Volume), step = volume_ - from;
    if (from != 1 || step != 0)
      for (size_t i = 0; i < next.size(); i++)
        next[i] *= float(from + step * double(i / channels + 1) / double(next.size() / channels));
    if (Err err = device_->Write(next).err) return err;
    left = left.subspan(next.size());
  }
  return {};
}

// Lets the device play what it has. A pause interrupts that.
void Player::drain() {
  while (proceed())
    if (!is(device_->Drain(), ErrPaused)) return;
}

}  // namespace zoruduzo::player
