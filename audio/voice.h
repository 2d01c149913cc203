// A connection to the host's voice service: speech to and from this device. A process has
// one at a time, and loses it when the host takes its service back.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <span>

#include "api/runtime/voice.h"

namespace audio {

using base::Err;
using base::Result;

// Any task may call it. Once it is closed, no samples move.
class Voice {
 public:
  ~Voice() { Close(); }

  size_t Play(std::span<const float> samples);  // gives how many were accepted
  // Waits for samples no longer than that; gives how many came.
  size_t Capture(std::span<float> samples, std::chrono::nanoseconds wait);

  // Waits for both. The error is the host's; a second Close has none.
  Err Close();

 private:
  friend Result<std::shared_ptr<Voice>> OpenVoice(const runtime::VoiceHostConfig& config);
  explicit Voice(std::shared_ptr<runtime::VoiceHost> host) : host_(std::move(host)) {}

  const std::shared_ptr<runtime::VoiceHost> host_;
  std::shared_mutex io_;  // shared while samples move
  std::mutex control_;    // taken before io_
  std::atomic<bool> closed_ = false;
};

Result<std::shared_ptr<Voice>> OpenVoice(const runtime::VoiceHostConfig& config);

}  // namespace audio
