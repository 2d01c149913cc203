// The host may take its voice service back at any moment, on its own thread. Until that call
// returns its functions can still be called, and not afterwards. So the open connection is
// closed right there, and closing waits for the samples that are on their way.

#include "audio/voice.h"

namespace audio {
namespace {

using Host = std::shared_ptr<runtime::VoiceHost>;

// The open connection. Its lock is held for a moment only, never while the host is called.
struct Open {
  std::mutex mu;
  std::weak_ptr<Voice> voice;
  Host host;  // whose it is; none: there is no connection
};

void withdrawn(const Host& host);

Open& open() {
  static auto* o = [] {
    runtime::OnVoiceHostWithdrawn(withdrawn);
    return new Open;
  }();
  return *o;
}

void withdrawn(const Host& host) {
  std::shared_ptr<Voice> voice;
  {
    std::lock_guard lock(open().mu);
    if (open().host == host) voice = open().voice.lock();
  }
  if (voice) voice->Close();
}

}  // namespace

Result<std::shared_ptr<Voice>> OpenVoice(const runtime::VoiceHostConfig& config) {
  Open& o = open();
  const Host host = runtime::CurrentVoiceHost();
  if (!host) return Err("audio: the host has no voice service", runtime::ErrUnsupported);
  std::shared_ptr<Voice> voice;
  {
    std::lock_guard lock(o.mu);
    if (o.host) return Err("audio: there is a voice connection already");
    voice.reset(new Voice(host));
    o.host = host;
    o.voice = voice;
  }
  std::shared_lock io(voice->io_);
  // Taken back before the connection was known, nobody would close it.
  const bool gone = voice->closed_ || runtime::CurrentVoiceHost() != host;
  const Err err = gone ? Err(runtime::ErrWithdrawn) : host->Open(config);
  io.unlock();
  if (!err) return voice;
  voice->Close();
  return err;
}

size_t Voice::Play(std::span<const float> samples) {
  std::shared_lock io(io_);
  return closed_ ? 0 : host_->Play(samples);
}

size_t Voice::Capture(std::span<float> samples, std::chrono::nanoseconds wait) {
  std::shared_lock io(io_);
  return closed_ ? 0 : host_->Capture(samples, wait);
}

Err Voice::Close() {
  std::lock_guard control(control_);
  if (closed_.exchange(true)) return {};
  std::lock_guard io(io_);
  const Err err = host_->Close();
  std::lock_guard lock(open().mu);
  open().host = nullptr;
  return err;
}

}  // namespace audio
