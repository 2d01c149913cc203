// FastTracker 2's modules, versions 1.02 to 1.04.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::xm {

struct Cell {
  uint8_t ton = 0;    // 1 to 96; 97 releases the key
  uint8_t instr = 0;  // 1 to 128
  uint8_t vol = 0, effTyp = 0, eff = 0;

  bool operator==(const Cell&) const = default;
};

struct Sample {
  std::string name;
  int32_t len = 0, repS = 0, repL = 0;  // bytes, for samples of 16 bits too
  uint8_t vol = 64, typ = 0, pan = 128;
  int8_t fine = 0, relTon = 0;
  // As far as the file has them, and one more behind the loop or the end, which the mixer
  // looks at. Those of 8 bits lie in the upper half.
  std::vector<int16_t> data;

  static constexpr uint8_t kForward = 1, kPingPong = 2, kLoop = 3, kWide = 16;
  int shift() const { return typ & kWide ? 1 : 0; }
};

struct Envelope {
  static constexpr uint8_t kOn = 1, kSustain = 2, kLoop = 4;

  std::array<std::array<int16_t, 2>, 12> points = {};  // tick, value up to 64
  uint8_t count = 0, sustain = 0, loopStart = 0, loopEnd = 0, typ = 0;

  bool on() const { return typ & kOn; }
  // Points that do not exist are 0.
  int16_t x(int i) const { return i >= 0 && i < 12 ? points[i][0] : 0; }
  int16_t y(int i) const { return i >= 0 && i < 12 ? points[i][1] : 0; }
};

struct Instrument {
  std::string name;
  std::array<uint8_t, 96> ta = {};  // the sample for each note
  Envelope volume, panning;
  uint8_t vibTyp = 0, vibSweep = 0, vibDepth = 0, vibRate = 0;
  uint16_t fadeOut = 0;
  bool mute = false;
  int antSamp = 0;
  std::array<Sample, 16> samp;
};

struct Pattern {
  int rows = 64;
  std::vector<Cell> cells;  // row by row; none: they are all empty
};

class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  std::string name, tracker;
  int len = 0, repS = 0;       // positions, and the one after the last
  int antChn = 2;              // even, 2 to 32
  bool linear = false;         // periods count in steps of pitch
  int speed = 125, tempo = 6;  // beats a minute, and ticks a row
  std::array<uint8_t, 256> songTab = {};
  std::array<Pattern, 256> patt;
  std::vector<std::unique_ptr<Instrument>> instr;  // the first one is silent; some are missing

 private:
  class Reader;
  void describe();

  music::Info info_;
};

void init();  // registers the format

}  // namespace zerovura::xm
