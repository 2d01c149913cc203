// MIDI files for tests, written event by event.
#pragma once

#include "zerovura/music/players_test.h"

namespace zerovura::midi {

using Bytes = std::vector<uint8_t>;

struct TestTrack {
  struct Entry {
    uint32_t delta;
    Bytes event;  // with its status, or without
  };
  std::vector<Entry> events;
};

inline Bytes number(uint32_t v) {
  Bytes bytes = {uint8_t(v & 0x7F)};
  while (v >>= 7) bytes.insert(bytes.begin(), uint8_t(0x80 | (v & 0x7F)));
  return bytes;
}

inline music::FileWriter smf(int type, int division, const std::vector<TestTrack>& tracks) {
  music::FileWriter file;
  file.text("MThd").be<uint32_t>(6).be<uint16_t>(type).be<uint16_t>(tracks.size());
  file.be<uint16_t>(division);
  for (const TestTrack& track : tracks) {
    Bytes body;
    for (auto& [delta, event] : track.events) {
      const Bytes time = number(delta);
      body.insert(body.end(), time.begin(), time.end());
      body.insert(body.end(), event.begin(), event.end());
    }
    file.text("MTrk").be<uint32_t>(body.size()).bytes(body);
  }
  return file;
}

// A meta event with a text or other data.
inline Bytes meta(int type, const std::string& data) {
  Bytes event = {0xFF, uint8_t(type), uint8_t(data.size())};
  event.insert(event.end(), data.begin(), data.end());
  return event;
}
inline Bytes tempo(uint32_t microseconds) {
  return {0xFF,
          0x51,
          3,
          uint8_t(microseconds >> 16),
          uint8_t(microseconds >> 8),
          uint8_t(microseconds)};
}

}  // namespace zerovura::midi
