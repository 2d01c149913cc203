// Sound that an application pushes, as it makes it, to an output.
//
// Samples are interleaved floats with 1.0 as full scale. Each batch has its own rate, and
// the sound goes on without a gap where the rate changes. Any task may call a stream.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>

#include "zoruduzo/player/player.h"

namespace audio {

using base::Err;
using base::Result;
using std::chrono::nanoseconds;

struct StreamConfig {
  int64_t Rate = 0;       // of the first batch, most likely: 1000 to 768000
  int64_t Channels = 0;   // 1 to 8
  nanoseconds Latency{};  // how much may be queued; 0 stands for 100 ms
};

inline constexpr base::ErrorValue ErrStreamClosed{"audio: stream is closed"};

class PcmQueue;

class Stream {
 public:
  ~Stream();

  // Queues whole frames at once.
  Err Put(std::span<const float> frames, int64_t rate);
  // Queues whole frames as the latency allows; while there is no room it calls
  // wait(poll), whose error ends the write.
  using Wait = std::function<Err(nanoseconds)>;
  Err Write(std::span<const float> frames, int64_t rate, nanoseconds poll, const Wait& wait);

  nanoseconds Buffered();  // sound that is still to be heard
  Err err();               // why nothing is heard any more

  void Suspend();  // keeps what is queued
  Err Resume();
  // The output has changed. Keeps what is queued, and plays it unless it is to stay suspended.
  Err Reopen(bool suspended = false);

  // Ends the stream: lets it play out for at most `timeout`, and the device for `tail`.
  Err Drain(nanoseconds timeout, nanoseconds tail);
  // Ends the stream now, and a Drain that is under way.
  Err Close();

 private:
  friend Result<std::shared_ptr<Stream>> NewStream(std::shared_ptr<zoruduzo::player::Output> out,
                                                   StreamConfig cfg);
  using Player = zoruduzo::player::Player;

  Stream(std::shared_ptr<zoruduzo::player::Output> out, StreamConfig cfg);
  Err start(bool suspended = false);

  const std::shared_ptr<zoruduzo::player::Output> out_;
  const StreamConfig cfg_;
  const std::shared_ptr<PcmQueue> queue_;

  std::mutex mu_;                   // taken before the queue's and the player's
  std::shared_ptr<Player> player_;  // none after a failed Reopen
  bool closed_ = false;
};

Result<std::shared_ptr<Stream>> NewStream(std::shared_ptr<zoruduzo::player::Output> out,
                                          StreamConfig cfg);

}  // namespace audio
