// Amiga modules of the ProTracker family: four voices or more play samples, as patterns of
// notes and effects tell them. The oldest ones have 15 samples and no mark.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::mod {

struct Sample {
  std::string Name;
  std::vector<int8_t> Data;
  int Volume = 0;                  // to 64
  int Finetune = 0;                // 8 to 15 stand for -8 to -1
  int LoopStart = 0, LoopLen = 0;  // in bytes
};

struct Note {
  uint16_t Period = 0;  // 0: no note
  uint8_t Sample = 0;   // counts from 1; 0: none
  uint8_t Effect = 0, Param = 0;
};
using Pattern = std::vector<Note>;  // 64 rows with a note for each channel

class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override;
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  std::string Title, Tag;
  int Channels = 4;
  std::vector<Sample> Samples;
  std::vector<uint8_t> Order;  // the song: a pattern at each position
  std::vector<Pattern> Patterns;
  int Tempo = 125;
  bool Soundtracker = false;  // it has 15 samples
  bool Extended = false;      // some notes lie beyond ProTracker's octaves

 private:
  music::Err readPatterns(const std::vector<uint8_t>& file, size_t& at);
  void convertSoundtracker();
  void fixSample(Sample& sample) const;
  void measure();

  music::Song song_;
  music::Duration start_{0};  // where the song comes back to
};

// Whether it can be a module, by its mark or by what its head looks like.
bool probe(std::span<const uint8_t> data);

void init();  // registers the format

}  // namespace zerovura::mod
