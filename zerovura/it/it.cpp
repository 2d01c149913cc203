// A song is as long as it takes to come to a row for the second time. To find out, a silent
// player goes through it; pattern loops repeat rows too, so those don't count.

#include "zerovura/it/it.h"

#include <algorithm>

#include "zerovura/it/mixer.h"

namespace zerovura::it {

// The tables, patterns and usedChannels must be filled in first, as measure() plays the whole
// module to get the length. Names are added by number, so empty ones between others stay and only
// those at the end go.
void Module::describe() {
  info_ = {.Format = "it", .Title = h.songName, .Comment = message, .Songs = {measure()}};
  for (int i = 0; i < kChannels; i++) info_.Channels += usedChannels[i] && !(h.chnlPan[i] & 0x80);
  std::vector<std::string>& names = info_.Instruments;
  if (h.flags & Header::InstrumentMode) {
    for (int i = 0; i < h.insNum; i++) names.push_back(ins[i].name);
  } else {
    for (int i = 0; i < h.smpNum; i++) names.push_back(smp[i].name);
  }
  while (!names.empty() && names.back().empty()) names.pop_back();
}

music::Song Module::measure() const {
  constexpr int64_t kRate = music::DefaultSampleRate;
  music::Measuring work;
  Player player(*this, kRate, true);
  // Rows have 16 bits, so position << 16 | row is unique: row 5 of position 2 is bit 131077.
  std::vector<bool> visited(orders.size() << 16);  // each row of each position
  int64_t frames = 0, entries = 0;
  while (frames < 3600 * kRate && work.Tick(player.entries - entries)) {
    entries = player.entries;
    player.update();
    if (player.newRow) {
      // A proxy into the vector, not a copied bool: assigning to it below marks the row.
      auto seen = visited[player.currentOrder << 16 | player.currentRow];
      if (seen) return {.Length = music::Seconds(double(frames) / kRate), .Loops = true};
      seen = true;
    }
    frames += player.tickFrames();
  }
  return {};
}

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info_, song)) return err;
  music::RenderOptions possible = options;
  // The frame count below must use this rate, not the one asked for, or the length would be off.
  possible.SampleRate = std::clamp(options.Rate(), HqDriver::kMinRate, HqDriver::kMaxRate);
  const int64_t rate = possible.SampleRate;
  const music::Duration length = info_.Songs[0].Length;
  // keep owns the module, so start can still build players from it after the caller has let go.
  auto start = [this, keep = shared_from_this(), rate] {
    auto player = std::make_shared<Player>(*this, rate);
    auto driver = std::make_shared<HqDriver>(*this, rate);
    // update() moves on by a tick before the driver mixes it. Copies of this function share one
    // player and go on where the other stopped.
    return std::make_unique<music::Blocks>([player, driver] {
      player->update();
      return driver->mixSamples(*player);
    });
  };
  return music::NewStream(rate, possible.Frames(length, length), "it", start);
}

void init() {
  music::Register({.Name = "it",
                   .Description = "Impulse Tracker module",
                   .Extensions = {".it"},
                   .Prefixes = {"it."},
                   .MIME = "audio/x-it",
                   .Magic = {"IMPM"},
                   .Open = Module::Parse});
}

}  // namespace zerovura::it
