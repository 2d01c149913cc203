// What a player plays on.
#pragma once

#include <memory>
#include <span>

#include "base/error.h"

namespace zoruduzo::player {

using base::Err;
using base::Result;

// How Drain ends on a paused device.
inline constexpr base::ErrorValue ErrPaused{"the audio device is paused"};

// An open device, which runs until it is paused. Any task may call it, and Close ends the
// calls that wait.
struct Device {
  struct Written {
    int64_t frames = 0;  // valid with an error too
    Err err;
  };

  virtual ~Device() = default;
  // The device's own, not those that were asked for.
  virtual int64_t Rate() const = 0;
  virtual int64_t Channels() const = 0;
  // Queues whole frames, and waits while the queue is full.
  virtual Written Write(std::span<const float> samples) = 0;
  virtual int64_t Buffered() = 0;  // frames queued
  virtual Err Pause() = 0;
  virtual Err Resume() = 0;
  virtual Err Flush() = 0;  // drops what is queued
  virtual Err Drain() = 0;  // waits until nothing is queued
  virtual Err Close() = 0;
};

struct Output {
  virtual ~Output() = default;
  virtual Result<std::shared_ptr<Device>> Open(int64_t rate, int64_t channels) = 0;
};

}  // namespace zoruduzo::player
