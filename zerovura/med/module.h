// A MED or OctaMED module in memory. Its readers fill it, for files of any age, and the player
// knows nothing else.
//
// Numbers of the file that a player depends on are within the ranges named here.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::med {

struct Command {
  uint8_t Cmd = 0, Param = 0;
  uint8_t Param2 = 0;  // of command pages
};

struct Cell {
  int16_t Note = 0;   // in semitones from 1 on, the note of period 856; 0: none; -1: note off
  uint8_t Instr = 0;  // from 1 on; 0: none
  std::span<const Command> Cmds;  // of the block's Commands: by their pages, none of them empty
};

struct Block {
  std::string Name;
  int64_t Tracks = 1;       // 1 to 64
  int64_t Rows = 1;         // 1 to 3200
  std::vector<Cell> Cells;  // row by row: Tracks * Rows
  std::vector<Command> Commands;
  bool vol7 = false;  // it has command pages: volumes go to 127
};

using Samples = std::vector<int8_t>;

struct Instrument {
  std::string Name;
  // 0: a sample. 1 to 6: samples for 5, 3, 2, 4, 6 and 7 octaves. 7 to 15: for one octave.
  // -1: synthetic. -2: hybrid. Others below 0 have no data.
  int64_t Type = 0;
  std::vector<Samples> Octaves;        // the highest and shortest first, each twice the one before
  int64_t LoopStart = 0, LoopLen = 0;  // bytes of the first octave; no loop when LoopLen <= 2
  int64_t Volume = 0;                  // 0 to 64
  int64_t Transpose = 0;               // semitones
  int64_t Finetune = 0;
  int64_t Hold = 0, Decay = 0;  // 0 to 255: ticks at full volume, 0 for ever; speed of the fade
  int64_t Global = 64;          // 0 to 64, another volume
  bool Disabled = false;

  // What synthetic and hybrid instruments run, at most 128 bytes each.
  std::vector<uint8_t> VolTable, WaveTable;
  int64_t VolSpeed = 0, WaveSpeed = 0;                // 0 to 255
  std::vector<std::shared_ptr<const Samples>> Waves;  // of a hybrid, the first is its sample
};

struct Song {
  // What the bits of Flags and Flags2 say.
  static constexpr int64_t kHexVolumes = 0x10, kSlidesSkipFirstTick = 0x20, kEightChannels = 0x40;
  static constexpr int64_t kBPM = 0x20, kMixing = 0x80;

  // Entries of Order that are no block.
  static constexpr int64_t kStop = -1, kJump = -65536;  // kJump - n goes on at position n

  std::string Name;
  std::vector<std::shared_ptr<const Block>> Blocks;
  std::vector<int64_t> Order;  // may name blocks that do not exist; they are skipped
  int64_t Tempo = 0;           // 16 bits; Flags and Flags2 say what it means
  int64_t Speed = 1;           // ticks a row, 1 to 32
  int64_t Transpose = 0;       // already part of the notes or instruments
  int64_t Flags = 0, Flags2 = 0;
  std::vector<int64_t> TrackVol;  // 0 to 64, for each track at least
  int64_t MasterVol = 64;         // 1 to 64
  int64_t Tracks = 4;             // 4 to 64
  std::string Comment;
};

struct Module : music::Music {
  int64_t Version = 0;  // 0 to 3, of MMD files
  int64_t Old = 0;      // 2 to 4, of MED files
  std::vector<std::string> Missing;
  bool Packed = false;
  std::vector<Instrument> Instruments;
  std::vector<Song> Songs;  // one at least

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  // Measures the songs and fills what info() tells. Readers call it, last.
  void describe();

 private:
  struct Measured {
    music::Duration length;
    music::Duration start;
    bool loops;
  };
  Measured measure(int64_t song, music::Measuring& work) const;

  music::Info info_;
  std::vector<music::Duration> starts_;  // of each song, where the part begins that repeats
};

}  // namespace zerovura::med
