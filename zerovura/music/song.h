// The stream that every song becomes, and the limit that songs are measured under.
#pragma once

#include "zerovura/music/music.h"

namespace zerovura::music {

// What a player gives to its stream: frames from the song's start on, in stereo.
struct Renderer {
  virtual ~Renderer() = default;
  // Fills whole frames and gives their number; 0 or less ends the song.
  virtual int64_t Render(std::span<float> samples) = 0;
};

// For players that make sound in blocks: `next` gives one after the other, and an empty one ends
// the song. The player lives in `next`, and a block until the next call.
class Blocks : public Renderer {
 public:
  explicit Blocks(std::function<std::span<const float>()> next) : next_(std::move(next)) {}
  int64_t Render(std::span<float> samples) override;

 private:
  const std::function<std::span<const float>()> next_;
  std::span<const float> rest_;  // of the last one
};

// What some players can do besides: going on without making sound. Gives how many frames.
struct Skipper {
  virtual ~Skipper() = default;
  virtual int64_t Skip(int64_t frames) = 0;
};

// A stream of `frames` frames, with silence after the song's end; below 0 it is as long as
// the song. Seeking back calls `start` for another renderer, which begins at the start. What
// `start` holds lives as long as the stream.
std::unique_ptr<Stream> NewStream(int64_t rate, int64_t frames, std::string codec,
                                  std::function<std::unique_ptr<Renderer>()> start);

// A length of so many seconds.
inline Duration Seconds(double seconds) { return Duration(int64_t(seconds * 1e9)); }

// Songs are measured by playing them silently, and both their tempo and their jumps come
// from the file, so a few bytes could keep a player busy for minutes. All songs of a file
// share one Measuring. When it is used up, the song counts as one without an end.
class Measuring {
 public:
  // Counts a tick that runs so many commands. False: no more.
  bool Tick(int64_t commands) {
    ticks_--;
    commands_ -= commands;
    return ticks_ >= 0 && commands_ >= 0;
  }

 private:
  int64_t ticks_ = 2'000'000;
  int64_t commands_ = 100'000'000;
};

}  // namespace zerovura::music
