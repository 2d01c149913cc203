// Standard MIDI Files: tracks of events, and the order and the times in which they play.
#pragma once

#include <vector>

#include "zerovura/music/music.h"

namespace zerovura::midi {

struct Event {
  uint64_t Tick = 0;   // from the start of its track
  uint8_t Status = 0;  // of a message, also where the file leaves it out; or 0xF0, 0xF7, 0xFF
  uint8_t Meta = 0;    // what an event of status 0xFF is
  std::span<const uint8_t> Data;  // behind the status; of the file's bytes

  bool message() const { return Status < 0xF0; }
};

struct Track {
  std::vector<Event> Events;
};

struct Timed {
  double Time;  // seconds
  const Event* event;
};

struct Sequence {
  std::vector<Timed> Events;
  double Length = 0;
};

struct File {
  static constexpr size_t kMostEvents = 1 << 22;

  int Format = 0;         // 0 to 2; of the last kind, each track is a song
  uint16_t Division = 0;  // ticks a quarter note; or frames a second, and their ticks
  std::vector<Track> Tracks;
  music::Data bytes;  // which the events are part of

  int64_t songs() const { return Format == 2 ? std::ssize(Tracks) : 1; }
  // Its events are the file's, which must stay where it is.
  Sequence Song(int64_t n) const;
};

// `data` is a part of `bytes`.
music::Result<File> Parse(std::span<const uint8_t> data, music::Data bytes);

}  // namespace zerovura::midi
