// A module of AHX or HivelyTracker in memory. It holds no samples: instruments describe how a
// few simple waves change.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "zerovura/music/music.h"

namespace zerovura::hvl {

inline constexpr int kMostChannels = 16;
inline constexpr int kMostSteps = 64;  // of a track

struct Position {
  std::array<uint8_t, kMostChannels> track{};
  std::array<int8_t, kMostChannels> transpose{};
};

struct Effect {
  uint8_t fx = 0, param = 0;
};

struct Step {
  uint8_t note = 0;        // 0: none
  uint8_t instrument = 0;  // 0: none
  std::array<Effect, 2> effects;
};

struct Envelope {
  int16_t attackframes = 0, attackvolume = 0;
  int16_t decayframes = 0, decayvolume = 0;
  int16_t sustainframes = 0;
  int16_t releaseframes = 0, releasevolume = 0;
};

// Of the list that an instrument runs through.
struct Entry {
  uint8_t note = 0;
  uint8_t waveform = 0;  // 0 keeps it; else one more than its number
  bool fixed = false;    // the note is not transposed
  std::array<Effect, 2> effects;
};

struct Instrument {
  std::string name;
  uint8_t volume = 0;
  uint8_t wavelength = 0;  // 0 to 5: waves of 4 << wavelength samples
  uint8_t filterlower = 0, filterupper = 0, filterspeed = 0;
  uint8_t squarelower = 0, squareupper = 0, squarespeed = 0;
  uint8_t vibratodelay = 0, vibratospeed = 0, vibratodepth = 0;
  bool hardcutrelease = false;
  uint8_t hardcutframe = 0;
  Envelope envelope;
  uint8_t speed = 0;  // of its list
  std::vector<Entry> list;
};

struct Tune : music::Music {
  static music::Result<std::shared_ptr<Tune>> Parse(std::span<const uint8_t> file);

  // What lies outside of the module is empty.
  const Position& position(int64_t number) const;
  const Step& step(int track, int64_t number) const;

  std::string title;
  bool ahx = false;
  int version = 0;
  int channels = 4;
  int multiplier = 1;  // calls of the player in 1/50 s, 1 to 4
  std::vector<Position> positions;
  int restart = 0;  // the position after the last
  int tracklength = 0;
  std::vector<std::array<Step, kMostSteps>> tracks;
  std::vector<Instrument> instruments;  // from 1 on; the first is empty
  std::vector<uint16_t> subsongs;       // the positions at which the other songs begin
  int mixgain = 256;                    // in 1/256
  int stereo = 4;                       // 0 to 4: from the middle to the sides

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  // Measures the songs and fills what info() tells.
  void describe();

 private:
  music::Song measure(int64_t song, int64_t repeats, int64_t most) const;

  music::Info info_;
};

void init();

}  // namespace zerovura::hvl
