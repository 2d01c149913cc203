// Plays a stream on an output, on a task of its own.
//
// Any task may call a player. Play, Stop, Load and Close wait for each other, and all but
// Play for a read of the stream that is under way; the others never wait for it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "zoruduzo/format/format.h"
#include "zoruduzo/internal/resample/resample.h"
#include "zoruduzo/player/device.h"
#include "zoruduzo/player/render.h"

namespace zoruduzo::player {

enum State { Stopped, Playing, Paused };

class Player {
 public:
  explicit Player(std::shared_ptr<Output> out);
  ~Player();

  // Heard from the next 20 ms on.
  Settings settings() const;
  void Set(Settings settings);
  void SetMode(Mode mode);

  // Stops, and takes this stream in place of the one before; the settings of channels were
  // for that one. After an error it stays.
  Err Load(std::shared_ptr<format::Stream> stream);
  // From the stream's beginning, or on from a pause or an error; at first paused, if so asked.
  Err Play(bool paused = false);
  void Pause();  // only what plays
  void Stop();   // and back to the beginning
  Err Close();   // gives up the stream and the device

  State state() const;
  Err err() const;  // why the playing has stopped; nothing after an ordinary end
  // Until the playing has stopped, a pause included. False when the time ran out.
  bool Wait(std::chrono::nanoseconds limit);
  std::chrono::nanoseconds Buffered() const;  // sound that the device has and will play

 private:
  void stop();
  Err release();
  void rewind();

  // The playing task.
  void run();
  Err play();
  Err change(format::Info& info, Rendering& rendering);
  void reopen(const format::Info& info, Rendering& rendering);
  bool proceed();
  Rendering::Wanted wanted() const;
  Err write(std::vector<float>& samples);
  void drain();

  const std::shared_ptr<Output> out_;

  // Held through the whole of Play, Stop, Load and Close.
  std::mutex control_;
  std::thread task_;

  // Belong to the playing task; to the holder of control_ when there is none. The device is
  // changed under mu_ too, and others use it under mu_.
  std::shared_ptr<format::Stream> stream_;
  std::shared_ptr<Device> device_;
  std::optional<resample::Resampler> resampler_;  // to the device's rate and channels
  double volume_ = 1;                             // at the end of what was written

  // Guards the rest. Taken before a device's own lock, and never held while the stream is
  // read or the device written.
  mutable std::mutex mu_;
  std::condition_variable cond_;
  Rendering::Wanted settings_ = std::make_shared<Settings>();  // replaced, never changed
  State state_ = Stopped;
  Err err_;
  bool stopping_ = false;  // the playing task is to end
  bool running_ = false;   // it has not ended yet
  uint64_t runs_ = 0;      // playing tasks so far
};

}  // namespace zoruduzo::player
