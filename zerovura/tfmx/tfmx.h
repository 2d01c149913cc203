// TFMX modules: a file of music data (mdat) and one of samples (smpl) beside it.
#pragma once

#include <string>
#include <vector>

#include "zerovura/music/song.h"

namespace zerovura::tfmx {

struct Song {
  int Start = 0, End = 0;  // lines of the trackstep
  int Tempo = 0;
};

class Module : public music::Music {
 public:
  // Without samples it is silent.
  static music::Opened Parse(const music::Data& mdat, std::span<const uint8_t> smpl);
  // Whichever of the two files this is, the other one is looked for in the folder.
  static music::Opened OpenPair(const music::Data& data, const std::string& name,
                                music::Folder* folder);

  music::Info info() const override { return info_; }
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  std::vector<Song> Songs;
  std::vector<int8_t> samples;
  bool sevenV = false;  // four of the voices are mixed into one of the chip's

  // Big-endian, from the music data; `outside` where it does not reach.
  uint16_t word(uint64_t at) const;
  uint32_t command(uint64_t at, uint32_t outside) const;
  uint64_t trackstep = 0;                  // where it lies
  std::vector<uint32_t> patterns, macros;  // where each lies, or 0

 private:
  static music::Result<std::shared_ptr<Module>> read(const music::Data& mdat,
                                                     std::span<const uint8_t> smpl);
  bool isSevenV() const;
  void describe();

  music::Data mdat_;
  music::Info info_;
};

// The name of the file that belongs to this one; empty when the name tells none.
std::string Pair(const std::string& name);

void init();  // registers the format

}  // namespace zerovura::tfmx
