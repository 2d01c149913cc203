// Oktalyzer modules: four to eight channels on the Amiga's four voices. Two channels that
// share a voice share its volume too.
#pragma once

#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::okt {

struct Sample {
  std::string Name;
  std::vector<int8_t> Data;
  int Volume = 0;                  // to 64
  int LoopStart = 0, LoopLen = 0;  // in bytes; of length 0: none
  int Type = 0;                    // 0 for shared voices, 1 for others, 2 for both
};

struct Cell {
  uint8_t Note = 0;  // 1 to 36; 0: none
  uint8_t Sample = 0;
  uint8_t Effect = 0, Param = 0;
};
using Row = std::vector<Cell>;  // one for each channel

class Module : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  struct Channel {
    bool Mixed = false;  // it shares a voice
    double Pan = 0;
    int Pair = 0;  // the first channel on its voice
  };
  std::vector<Channel> Channels;
  std::vector<Sample> Samples;
  int Speed = 6;
  std::vector<int> Order;  // pattern numbers; -1 is passed over
  std::vector<std::vector<Row>> Patterns;

 private:
  void measure();

  music::Info info_;
  music::Duration start_{0};  // where the song comes back to
};

void init();  // registers the format

}  // namespace zerovura::okt
