// PSID and RSID files: music of the Commodore 64 as the program that plays it.
#pragma once

#include <string>
#include <vector>

#include "zerovura/music/song.h"
#include "zerovura/sid/chip.h"

namespace zerovura::sid {

enum class Pan : uint8_t { centre, left, right };

class Tune : public music::Music {
 public:
  static music::Opened Parse(const music::Data& data);

  music::Info info() const override;
  music::Result<std::unique_ptr<music::Stream>> Render(
      int64_t song, const music::RenderOptions& options) const override;

  bool RSID = false;  // it needs the machine as it is; others bring a routine to be called
  int Version = 0;
  std::string Title, Author, Released;
  int Songs = 1, StartSong = 1;           // the latter from 1 on
  uint16_t Load = 0, Init = 0, Play = 0;  // no Play: it uses interrupts
  std::vector<uint8_t> Data;
  bool PAL = true;
  sid::Model Model = sid::Model::MOS6581;
  std::vector<uint16_t> SIDs = {0xD400};
  std::vector<Pan> Pans = {Pan::centre};

  // Whether a timer gives the song its pace, and not the screen.
  bool timed(int64_t song) const;

 private:
  music::Err readFlags(std::span<const uint8_t> file, size_t& end);
  music::Err multiSID(int second, int third);

  uint32_t speed_ = 0;
  uint16_t flags_ = 0;
  std::vector<music::Duration> lengths_;
};

void init();  // registers the format

}  // namespace zerovura::sid
