#include "zerovura/mod/mod.h"

#include <gtest/gtest.h>

#include "zerovura/mod/player.h"
#include "zerovura/music/players_test.h"

namespace zerovura::mod {
namespace {

using Bytes = std::vector<uint8_t>;

struct Cell {
  int row, channel;
  int period, sample, effect;  // the effect with its parameter: 0xC40
  int pattern = 0;
};

// A module whose sample 1 is a looped sine.
struct Song {
  std::vector<Cell> cells;
  Bytes order = {0};
  std::string tag = "M.K.";
  int channels = 4;
  int volume = 64, finetune = 0, loop = 0;  // where the sample's loop starts, in words
  Bytes sample = music::SineWave();

  music::Data file() const {
    music::FileWriter file;
    const size_t patterns = std::ranges::max(order) + 1;
    file.text("a song", 20).text("sine", 22).be<uint16_t>(sample.size() / 2);
    file.u8(finetune, volume).be<uint16_t>(loop).be<uint16_t>(sample.size() / 2 - loop);
    file.at(950).u8(order.size(), 127).bytes(order).at(1080).text(tag);
    for (const Cell& c : cells) {
      file.at(1084 + 4 * ((c.pattern * 64 + c.row) * channels + c.channel));
      file.u8((c.sample & 0xF0) | c.period >> 8, c.period, c.sample << 4 | c.effect >> 8, c.effect);
    }
    return file.at(1084 + patterns * 64 * channels * 4).bytes(sample).file();
  }
  music::Opened open() const { return Module::Parse(file()); }
};

music::Format format() {
  init();
  return music::All()[0];
}

TEST(MOD, PlaysATone) {
  const struct {
    Song song;
    int side;
    double pitch, level;
  } cases[] = {
      {{.cells = {{0, 0, 428, 1, 0}}}, 0, 258.97, -9.1},
      {{.cells = {{0, 0, 428, 1, 0xC20}}}, 0, 258.97, -15.1},
      {{.cells = {{0, 1, 428, 1, 0}}}, 1, 258.97, -9.1},
      {{.cells = {{0, 0, 428, 1, 0}}, .tag = "8CHN", .channels = 8}, 0, 258.97, -15.1},
      {{.cells = {{0, 0, 56, 1, 0}}}, 0, 1979.3, -9.1},
      {{.cells = {{0, 0, 428, 1, 0}}, .finetune = 7}, 0, 3546895. / 407 / 32 * 1, -9.1},
  };
  for (auto& c : cases) {
    const music::Sound sound = music::Play(c.song.open(), 2).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(c.side), c.pitch, 0.4);
    EXPECT_NEAR(sound.level(c.side), c.level, 0.15);
    EXPECT_EQ(sound.peak(1 - c.side), 0);
  }
}

TEST(MOD, BeginsNotesOnTime) {
  for (int speed : {6, 3}) {
    Song song{.cells = {{0, 1, 0, 0, 0xF00 + speed}}};
    for (int row = 0; row < 64; row += 4) {
      song.cells.push_back({row, 0, 428, 1, 0});
      song.cells.push_back({row + 2, 0, 0, 0, 0xC00});
    }
    const auto begins = music::Play(song.open(), 2).begins(0);
    ASSERT_GE(begins.size(), 4);
    // A command of its speed counts its own row's first tick twice.
    for (size_t i = 1; i < begins.size(); i++)
      EXPECT_NEAR(begins[i] - begins[i - 1], 0.08 * speed, 1e-3) << i;
  }
}

// The first voice's register after each tick.
std::vector<int> after(const Song& song, size_t ticks, bool volumes = false) {
  auto music = song.open();
  paula::Paula chip(song.channels, 44100, paula::Model::NoFilters);
  chip.MinPeriod = kExtendedPeriod;
  Player player(static_cast<const Module&>(**music), &chip);
  std::vector<int> values;
  while (values.size() < ticks) {
    player.step();
    values.push_back(int(volumes ? chip.Voices[0].volume : chip.Voices[0].period));
  }
  return values;
}

TEST(MOD, MovesThePitch) {
  // What the second row does to a note of 428 with this effect in the first, and with these.
  const struct {
    const char* what;
    std::vector<Cell> cells;
    std::vector<int> want;
    int finetune = 0;
  } cases[] = {
      {"arpeggio", {{0, 0, 428, 1, 0x037}}, {428, 360, 285, 428, 360, 285}},
      {"vibrato", {{0, 0, 428, 1, 0x448}}, {428, 428, 434, 439, 442, 443}},
      {"up", {{0, 0, 428, 1, 0x105}}, {428, 423, 418, 413, 408, 403}},
      {"down", {{0, 0, 428, 1, 0x205}}, {428, 433, 438, 443, 448, 453}},
      {"up once", {{0, 0, 428, 1, 0xE15}}, {423, 423, 423, 423, 423, 423}},
      {"down once", {{0, 0, 428, 1, 0xE25}}, {433, 433}},
      {"up to the limit", {{0, 0, 115, 1, 0x101}}, {113, 113}},
      {"up beyond 0", {{0, 0, 116, 1, 0xF02}, {1, 0, 0, 0, 0x1FF}}, {113, 113, 113, 3954}},
      {"toward a note, with the speed that it remembers",
       {{0, 0, 428, 1, 0xF03}, {1, 0, 381, 0, 0x314}, {2, 0, 0, 0, 0x300}},
       {428, 428, 428, 428, 408, 388, 388, 381, 381}},
      {"toward a note in semitones",
       {{0, 0, 428, 1, 0xE31}, {1, 0, 339, 0, 0x330}},
       {428, 428, 428, 428, 428, 428, 428, 360, 339, 339}},
      {"an arpeggio beyond its row of the table", {{0, 0, 113, 1, 0x0F0}}, {114, 563}, 15},
      {"a note above the table", {{0, 0, 56, 1, 0}}, {56, 56}},
      {"a note below the table, finetuned", {{0, 0, 1712, 1, 0}}, {1628, 1628}, 7},
      {"a finetune of the row's own", {{0, 0, 428, 1, 0xE57}}, {407, 407}},
  };
  for (auto& c : cases) {
    Song song{.cells = c.cells, .finetune = c.finetune};
    EXPECT_EQ(after(song, c.want.size()), c.want) << c.what;
  }
}

TEST(MOD, MovesTheVolume) {
  const struct {
    const char* what;
    std::vector<Cell> cells;
    std::vector<int> want;
  } cases[] = {
      {"a slide down", {{0, 0, 428, 1, 0xA02}}, {64, 62, 60, 58, 56, 54}},
      {"a slide up",
       {{0, 0, 428, 1, 0xC20}, {1, 0, 0, 0, 0xA70}},
       {32, 32, 32, 32, 32, 32, 32, 39, 46, 53}},
      {"cut after two ticks", {{0, 0, 428, 1, 0xEC2}}, {64, 64, 0, 0}},
      {"down once", {{0, 0, 428, 1, 0xEB4}}, {60, 60}},
      {"tremolo",
       {{0, 0, 428, 1, 0xC20}, {1, 0, 0, 0, 0x788}},
       {32, 32, 32, 32, 32, 32, 32, 32, 54, 63, 54, 32}},
  };
  for (auto& [what, cells, want] : cases)
    EXPECT_EQ(after({.cells = cells}, want.size(), true), want) << what;
}

TEST(MOD, MeasuresItsSongs) {
  const struct {
    const char* what;
    std::vector<Cell> cells;
    Bytes order;
    double length;
    bool loops = true;
  } cases[] = {
      {"64 rows", {}, {0}, 7.68},
      {"a speed of 0 ends it", {{16, 0, 0, 0, 0xF00}}, {0}, 1.92, false},
      {"twice the tempo", {{0, 0, 0, 0, 0xFFA}}, {0}, 3.85},
      {"a held row", {{4, 0, 0, 0, 0xE60}, {5, 0, 0, 0, 0xEE2}, {7, 0, 0, 0, 0xE62}}, {0}, 9.36},
      {"on to row 32", {{15, 0, 0, 0, 0xD32}}, {0, 1}, 5.76},
      {"a jump and then a row", {{15, 0, 0, 0, 0xB01}, {15, 1, 0, 0, 0xD16}}, {0, 1}, 7.68},
      {"a row and then a jump", {{15, 1, 0, 0, 0xB01}, {15, 0, 0, 0, 0xD16}}, {0, 1}, 9.60},
      {"a loop of a row that is left", {{0, 0, 0, 0, 0xB00}, {0, 1, 0, 0, 0xE61}}, {0}, 0.24},
  };
  for (auto& c : cases) {
    auto music = Song{.cells = c.cells, .order = c.order}.open();
    music::CheckLength(c.what, (*music)->info().Songs[0], c.length, c.loops, 0.006);
  }

  // The song comes back to a row that a pattern loop repeats: it repeats from its first time.
  const Song loop{.cells = {{20, 0, 0, 0, 0xE60},
                            {21, 0, 0, 0, 0xE62},
                            {0, 0, 0, 0, 0xB00, 1},
                            {0, 1, 0, 0, 0xD20, 1}},
                  .order = {0, 1}};
  auto music = loop.open();
  auto stream = (*music)->Render(0, {.Repeats = 1});
  EXPECT_NEAR(double((*stream)->info().Frames) / 44100, 2 * 8.28 - 2.4, 0.01);
  EXPECT_TRUE(is((*music)->Render(1, {}).err(), music::ErrNoSong));
}

TEST(MOD, StartsAndRepeatsSamples) {
  // 1024 bytes, loud in their second half, and no loop.
  Song song{.cells = {{0, 0, 428, 1, 0}}, .sample = Bytes(1024)};
  for (size_t i = 512; i < 1024; i++) song.sample[i] = uint8_t(i & 8 ? 100 : -100);
  song.loop = 512;
  auto loud = [&](std::vector<Cell> cells) {
    song.cells = std::move(cells);
    const music::Sound sound = music::Play(song.open(), 0.3);
    double frames = 0;
    for (float s : sound.sides[0]) frames += std::abs(s) > 0.2;
    return frames / 44100;
  };
  const double byte = 428 / 3546895.;
  EXPECT_NEAR(loud({{0, 0, 428, 1, 0}}), 512 * byte, 0.003);
  EXPECT_NEAR(loud({{0, 0, 428, 1, 0x903}}), 256 * byte, 0.003);
  EXPECT_NEAR(loud({{0, 0, 428, 1, 0x905}}), 0, 0.003) << "beyond the sample: its first word";
  EXPECT_NEAR(loud({{0, 0, 428, 1, 0x901}, {1, 0, 0, 0, 0xE95}}), 3 * 512 * byte, 0.005);
}

TEST(MOD, ReadsItsRelatives) {
  const std::pair<std::string, int> tags[] = {{"M!K!", 4}, {"2CHN", 2}, {"10CH", 10},
                                              {"TDZ4", 4}, {"OCTA", 8}, {"32CH", 32}};
  for (auto [tag, channels] : tags)
    EXPECT_EQ((*Song{.tag = tag, .channels = channels}.open())->info().Channels, channels) << tag;

  // Two stored patterns make one of eight channels.
  const Song eight{.cells = {{0, 0, 428, 1, 0}, {0, 1, 214, 1, 0, 1}}, .order = {1}, .tag = "FLT8"};
  auto music = eight.open();
  const auto& module = static_cast<const Module&>(**music);
  EXPECT_EQ(module.Order, Bytes{0});
  EXPECT_EQ(module.Patterns[0][0].Period, 428);
  EXPECT_EQ(module.Patterns[1][5].Period, 214);
  EXPECT_TRUE(std::ranges::equal(module.Samples[0].Data, eight.sample,
                                 [](int8_t a, uint8_t b) { return uint8_t(a) == b; }));

  auto refused = [](music::Data file) { return Module::Parse(file).err().text(); };
  EXPECT_EQ(refused(Song{.tag = "33CH"}.file()), "the module has 33 channels: at most 32 can play");
  EXPECT_EQ(refused(Song{.tag = "00CH"}.file()),
            "not a MOD module: no format tag, and not a 15-sample one");
  Bytes cut = *Song().file();
  cut[950] = 129;
  EXPECT_EQ(refused(std::make_shared<const Bytes>(cut)),
            "the module's song is 129 positions long: it must be 1 to 128");
  cut[950] = 1;
  cut.resize(1084 + 1023);
  EXPECT_EQ(refused(std::make_shared<const Bytes>(cut)), "the module is cut short in its patterns");
}

TEST(MOD, ReadsModulesOfFifteenSamples) {
  auto open = [](int tempo, std::vector<std::pair<int, int>> effects) {
    music::FileWriter file;
    file.text("old", 20).text("one", 22).be<uint16_t>(2500).u8(0, 64);
    file.be<uint16_t>(1000).be<uint16_t>(1000).at(470).u8(1, tempo).at(600);
    for (auto [effect, param] : effects) file.u8(0, 0, effect, param);
    return Module::Parse(file.at(1624).fill(5000, 9).file());
  };
  auto module = [](const music::Opened& music) { return static_cast<const Module&>(**music); };
  for (auto [tempo, bpm] :
       {std::pair(0, 125), {1, 61}, {119, 120}, {120, 125}, {121, 122}, {220, 727}, {221, 125}})
    EXPECT_EQ(module(open(tempo, {})).Tempo, bpm) << tempo;
  const Sample sample = module(open(0, {})).Samples[0];
  EXPECT_EQ(sample.Data.size(), 4000);
  EXPECT_EQ(sample.LoopStart, 0);

  using Effects = std::vector<std::pair<int, int>>;
  const std::pair<Effects, Effects> cases[] = {
      {{{1, 0x37}, {2, 0x50}, {2, 0x05}}, {{0, 0x37}, {2, 5}, {1, 5}}},
      {{{1, 0x37}, {0xD, 5}, {0xC, 9}}, {{1, 0x37}, {0xA, 5}, {0xC, 9}}},
      {{{0xD, 5}, {0xF, 0}, {0xE, 0x81}, {0xE, 0x11}}, {{0xD, 0}, {0, 0}, {0, 0}, {0xE, 0x11}}},
  };
  for (auto& [old, now] : cases) {
    const Module m = module(open(0, old));
    for (size_t i = 0; i < now.size(); i++) {
      EXPECT_EQ(m.Patterns[0][i].Effect, now[i].first);
      EXPECT_EQ(m.Patterns[0][i].Param, now[i].second);
    }
  }
}

TEST(MOD, GivesTheSameSamplesHoweverItIsRead) {
  Song song{.cells = {{0, 0, 428, 1, 0x448}, {0, 1, 340, 1, 0xEF9}, {2, 0, 0, 0, 0xE91}}};
  music::CheckStream(**song.open());
}

TEST(MOD, SurvivesDamage) {
  // Also a loop that begins behind the sample, whose bytes are turned over.
  Song song{.cells = {{0, 0, 428, 1, 0xEFF}, {1, 0, 0, 0, 0xE61}, {1, 1, 0, 0, 0xB00}},
            .order = {0, 1}};
  song.loop = 16;
  music::CheckDamage(format(), song.file(), nullptr, 200);
}

}  // namespace
}  // namespace zerovura::mod
