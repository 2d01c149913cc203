#include "zerovura/fc/fc.h"

#include "zerovura/fc/replay.h"
#include "zerovura/internal/paula/ticks.h"

namespace zerovura::fc {
namespace {

constexpr double kTicksPerSecond = 49.92040928347244;  // pictures of a PAL screen
constexpr int64_t kMostTicks = 180000;                 // an hour of them
constexpr float kGain = 14336 / 32768.f;               // of a full voice

// How many ticks the song plays until it comes back to its first step; -1 when it does not.
int64_t measure(const std::vector<uint8_t>& file) {
  Player player(file, nullptr);
  for (int64_t ticks = 0; ticks < kMostTicks; ticks++) {
    player.Tick();
    if (player.wrapped()) return ticks;
  }
  return -1;
}

}  // namespace

music::Opened Module::Parse(const music::Data& data) {
  const std::string_view mark = base::textof(*data).substr(0, 4);
  if (mark != "FC14" && mark != "SMOD") return music::Err("fc: not a Future Composer module");

  std::shared_ptr<Module> module(new Module(data));
  const int64_t ticks = measure(*data);
  if (ticks >= 0)
    module->song_ = {.Length = music::Seconds(double(ticks) / kTicksPerSecond), .Loops = true};
  return music::Opened(module);
}

music::Info Module::info() const { return {.Format = "fc", .Songs = {song_}, .Channels = 4}; }

music::Result<std::unique_ptr<music::Stream>> Module::Render(
    int64_t song, const music::RenderOptions& options) const {
  if (music::Err err = music::CheckSong(info(), song)) return err;
  const int64_t rate = options.Rate();
  auto start = [rate, data = data_] {
    auto chip = std::make_shared<Chip>(4, rate, paula::Model::NoFilters);
    auto player = std::make_shared<Player>(*data, chip.get());
    return std::make_unique<paula::Ticks>(chip, kGain, [rate, player] {
      player->Tick();
      return double(rate) / kTicksPerSecond;
    });
  };
  return music::NewStream(rate, options.Frames(song_.Length, song_.Length), "fc", start);
}

void init() {
  music::Register({.Name = "fc",
                   .Description = "Amiga Future Composer module (1.0 to 1.4)",
                   .Extensions = {".fc", ".fc13", ".fc14", ".smod"},
                   .Prefixes = {"fc.", "fc13.", "fc14.", "smod."},
                   .Magic = {"FC14", "SMOD"},
                   .Open = Module::Parse});
}

}  // namespace zerovura::fc
