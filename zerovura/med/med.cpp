// What a module tells about itself, and its songs as streams.

#include "zerovura/med/med.h"

#include <algorithm>

#include "zerovura/internal/paula/ticks.h"
#include "zerovura/internal/powerpacker/powerpacker.h"
#include "zerovura/med/player.h"
#include "zerovura/med/reader.h"

namespace zerovura::med {
namespace {

// Whether it unpacks to an OctaMED module. Others are known by their mark.
bool Probe(Bytes data) {
  // Plain modules return false here and are found by the marks that init registers.
  if (!powerpacker::IsPacked(data)) return false;
  auto file = powerpacker::Unpack(data);
  return file && marked(*file, "MMD", '0', '3');
}

}  // namespace

// Needs the instruments and at least one song in place. Fills starts_ and info_.Songs in step, as
// Render looks up both with the same number.
void Module::describe() {
  info_ = {.Format = "med",
           .Title = Songs[0].Name,
           .Comment = Songs[0].Comment,
           .Channels = Songs[0].Tracks,
           .Missing = Missing};
  for (const Instrument& in : Instruments) info_.Instruments.push_back(in.Name);
  music::Measuring work;
  for (size_t i = 0; i < Songs.size(); i++) {
    const Measured song = measure(int64_t(i), work);
    starts_.push_back(song.start);
    info_.Songs.push_back({Songs[i].Name, song.length, song.loops});
  }
}

// Plays the song without sound, up to its end or the first row that comes again.
Module::Measured Module::measure(int64_t song, music::Measuring& work) const {
  // With no chip the player only keeps time. The songs share work, which can end the loop early,
  // as can an hour of play.
  Player player(*this, song, nullptr);
  double time = 0;
  while (time < 3600 && !player.stopped() && work.Tick(player.commands())) {
    player.step(time);
    if (player.stopped()) break;
    // The tick just begun is not counted: four rows of six ticks at 0.02 s are back at the first
    // row after 0.48 s, and that is the length.
    if (player.looped()) return {music::Seconds(time), music::Seconds(player.loopAt()), true};
    time += player.tickSeconds();
  }
  return {music::Seconds(time), {}, false};
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info_, song)) return err;
  const int64_t rate = options.Rate();
  const music::Song& s = info_.Songs[song];
  // A song of 10 s that goes back to second 4 has 6 s to play again.
  const music::Duration again = s.Loops ? s.Length - starts_[song] : music::Duration(0);
  // Each call makes a new chip and player, so a restart shares no state with the play before. keep
  // holds the module, which must therefore be owned by a shared_ptr.
  auto start = [this, keep = shared_from_this(), song, rate] {
    const int64_t tracks = Songs[song].Tracks;
    auto chip = std::make_shared<paula::Paula>(tracks, rate, paula::Model::A1200);
    auto player = std::make_shared<Player>(*this, song, chip.get());
    chip->MinPeriod = player->lowestPeriod();
    // Up to four tracks get a gain of 0.5, and eight get 0.25.
    const float gain = 2 / float(std::max<int64_t>(4, tracks));
    return std::make_unique<paula::Ticks>(chip, gain, [rate, player] {
      // The step comes first, as it may stop the song; 0 tells that, and otherwise the result is
      // the tick's length in frames.
      player->step();
      return player->stopped() ? 0 : double(rate) * player->tickSeconds();
    });
  };
  return music::NewStream(rate, options.Frames(s.Length, again), "med", start);
}

void init() {
  music::Register({.Name = "med",
                   .Description = "MED or OctaMED module",
                   .Extensions = {".med", ".mmd0", ".mmd1", ".mmd2", ".mmd3", ".mmd"},
                   .Prefixes = {"med.", "mmd0.", "mmd1.", "mmd2.", "mmd3."},
                   .MIME = "audio/x-med",
                   .Magic = {"MMD0", "MMD1", "MMD2", "MMD3", "MED\2", "MED\3", "MED\4"},
                   .Probe = Probe,
                   .OpenIn = [](const music::Data& data, const std::string&,
                                music::Folder* folder) { return ParseIn(data, folder); }});
}

}  // namespace zerovura::med
