// Scream Tracker 3's modules, as one of the two sound cards played them that they were
// written for.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::s3m {

struct Header {
  std::string name;
  int ordnum = 0, insnum = 0, patnum = 0;
  int flags = 0;
  int cwtv = 0;  // the program that wrote it, and its version
  int ffv = 0;   // 1: samples are signed
  uint8_t globalvol = 0, initspeed = 0, inittempo = 0;
  uint8_t mastermul = 0;   // the volume; its highest bit says stereo
  uint8_t ultraclick = 0;  // voices of the Gravis Ultrasound
  uint8_t defaultpan252 = 0;
  std::array<uint8_t, 32> channel = {};  // for each of the patterns' channels, the player's
};

struct Sample {
  uint8_t typ = 0;  // 1: samples; more: an instrument of the AdLib card, which nobody plays
  uint32_t length = 0, lbeg = 0, lend = 0;  // bytes
  uint8_t vol = 0;
  bool looped = false;
  uint32_t c2spd = 8363;  // the rate of middle C
  uint16_t guspos = 0;
  std::string name;
  // Behind the length stand 512 bytes more: the loop again, or a fade to silence. The cards
  // read on there.
  std::vector<int8_t> data;
};

enum class Card { Ultrasound, SoundBlaster };

class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  Header h;
  std::array<uint8_t, 257> order;                  // 254 is skipped, and 255 ends the song
  std::array<std::vector<uint8_t>, 101> patterns;  // packed
  std::array<Sample, 100> ins;
  std::array<uint8_t, 32> defaultpan = {};
  s3m::Card card = Card::Ultrasound;

 private:
  music::Err readInstrument(std::span<const uint8_t> file, size_t at, Sample& s) const;
  void chooseCard();
  void describe();

  music::Info info_;
};

void init();  // registers the format

}  // namespace zerovura::s3m
