#include "zerovura/tfmx/tfmx.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zerovura/tfmx/player.h"

namespace zerovura::tfmx {
namespace {

using Bytes = std::vector<uint8_t>;
using Commands = std::vector<uint32_t>;

// The samples are four waves of a sine; this loops them, at a period of 428.
const Commands kSine = {0x02000000, 0x03000040, 0x0E000040, 0x08000000, 0x01000000, 0x07000000};
constexpr uint32_t kEnd = 0xF0000000, kStop = 0xF4000000;
constexpr uint32_t kNote = 0x18000000;  // starts macro 0

Bytes samples() {
  Bytes all;
  for (int i = 0; i < 4; i++)
    for (uint8_t b : music::SineWave()) all.push_back(b);
  return all;
}

// Its lines begin with 0xEFFE or have a word for each track; other tracks are off.
struct Tune {
  std::vector<std::vector<int>> lines = {{0}};
  std::vector<Commands> patterns = {{kNote, kStop}};
  std::vector<Commands> macros = {kSine};
  int tempo = 5;
  bool tables = false;  // at offsets of its own

  music::Data file() const {
    music::FileWriter file;
    file.text("TFMX-SONG ").at(16).text("  a song", 40).fill(40, ' ').text("by\tme", 40).fill(120);
    file.at(320).be<uint16_t>(lines.size() - 1).at(384).be<uint16_t>(tempo);
    if (tables) file.at(464).be<uint32_t>(2048).be<uint32_t>(1024).be<uint32_t>(1536);
    for (size_t i = 0; i < lines.size(); i++) {
      file.at(2048 + 16 * i);
      for (size_t track = 0; track < 8; track++)
        file.be<uint16_t>(track < lines[i].size() ? lines[i][track] : 0xFF00);
    }
    size_t at = 4096;
    auto write = [&](size_t table, const std::vector<Commands>& programs) {
      for (size_t i = 0; i < programs.size(); i++) {
        file.at(table + 4 * i).be<uint32_t>(at).at(at);
        for (uint32_t c : programs[i]) file.be<uint32_t>(c);
        at = file.position();
      }
    };
    write(1024, patterns);
    write(1536, macros);
    return file.file();
  }
  music::Opened open() const { return Module::Parse(file(), samples()); }
};

std::vector<int> seven(int slow) { return {kCommandLine, 3, 1, slow & 0xFF}; }

TEST(TFMX, PlaysATone) {
  const struct {
    const char* what;
    Tune tune;
    music::Tone tone;
  } cases[] = {
      {"a note", {}, {0, 258.97, -9.1}},
      {"in the second voice", {.patterns = {{kNote | 1 << 8, kStop}}}, {1, 258.97, -9.1}},
      {"an octave higher", {.lines = {{0x000C}}}, {0, 517.9, -9.1}},
      {"half as loud", {.lines = {{kCommandLine, 4, 0, 32}, {0}}}, {0, 258.97, -15.1}},
      {"mixed into another voice",
       {.lines = {seven(0), {0}}, .patterns = {{kNote | 5 << 8, kStop}}},
       {0, 258.8, -9.2}},
      {"mixed at another speed",
       {.lines = {seven(-32), {0}}, .patterns = {{kNote | 7 << 8, kStop}}},
       {0, 258.8, -9.2}},
  };
  for (auto& c : cases) {
    const music::Sound sound =
        music::Play(c.tune.open(), 2, 0, {.Length = std::chrono::seconds(2)}).cut(0.5, 1.5);
    music::CheckTone(c.what, sound, c.tone, 0.4, 0.2);
  }
}

// A register of the first voice after each tick.
std::vector<int> after(const Tune& tune, size_t ticks, bool volumes = false) {
  auto music = tune.open();
  paula::Paula chip(4, 44100, paula::Model::NoFilters);
  Player player(static_cast<const Module&>(**music), 0, &chip);
  std::vector<int> values;
  while (values.size() < ticks) {
    player.step();
    values.push_back(int(volumes ? chip.Voices[0].volume : chip.Voices[0].period));
  }
  return values;
}

TEST(TFMX, RunsMacrosAndEffects) {
  // After a note of 428, these commands.
  auto macro = [](Commands rest) {
    rest.insert(rest.begin(), {0x08000000, 0x01000000});
    rest.push_back(0x07000000);
    return Tune{.macros = {rest, {0x09180000, 0x07000000}}};
  };
  const struct {
    const char* what;
    Tune tune;
    std::vector<int> want;
    bool volumes = false;
  } cases[] = {
      {"vibrato",
       macro({0x0C040002}),
       {428, 430, 432, 434, 436, 434, 432, 430, 428, 430, 432, 434, 436, 438}},
      {"down", macro({0x0B010010}), {428, 454, 482}},
      {"up, every second tick", macro({0x0B02FFF0}), {428, 428, 401, 401, 375}},
      {"a loop, twice",
       macro({0x08070000, 0x080C0000, 0x05020002}),
       {428, 286, 214, 286, 214, 286, 214, 214}},
      {"a loop, once", macro({0x080C0000, 0x08000000, 0x05010002}), {428, 214, 428, 214, 428, 428}},
      {"a detuned note", macro({0x0800000A}), {428, 444}},
      {"a wait", macro({0x04000001, 0x09000000}), {428, 428, 428, 1710}},
      {"a jump for high notes",
       macro({0x1C170005, 0x09000000, 0x07000000, 0x090C0000}),
       {428, 856}},
      {"a wait for the key", macro({0x14000002, 0x09000000}), {428, 428, 428, 1710}},
      {"a wait for the sample", macro({0x1A000002, 0x09000000}), {428, 428, 1710}},
      {"a call of another macro", macro({0x15010000, 0x09000000}), {428, 428, 428}},
      {"a period", macro({0x17000190}), {428, 400}},
      {"a volume, 64 at most", macro({0x0E0000C8}), {0, 64}, true},
      {"an envelope", macro({0x0E00000A, 0x0F040000}), {0, 6, 2, 0, 0}, true},
      {"a slide to another note",
       {.patterns = {{kNote, 0xF3000000, 0xE4000040, kStop}}, .tempo = 0},
       {428, 321, 240, 214}},
      {"a slide to the note that is there",
       {.patterns = {{kNote, 0xF3000000, 0xD8000040, kStop}}, .tempo = 0},
       {428, 428, 428}},
  };
  for (auto& c : cases) EXPECT_EQ(after(c.tune, c.want.size(), c.volumes), c.want) << c.what;
}

TEST(TFMX, MeasuresItsSongs) {
  const Commands wait = {0xF3090000, kEnd};  // ten steps
  const struct {
    const char* what;
    Tune tune;
    double length;
    bool loops = true;
  } cases[] = {
      {"a stop", {.patterns = {{0xF3090000, kStop}}, .tempo = 1}, 0.42, false},
      {"a tempo in ticks", {.patterns = {wait}, .tempo = 1}, 0.42},
      {"a tempo in beats", {.patterns = {wait}, .tempo = 125}, 0.22},
      {"a faster one", {.patterns = {wait}, .tempo = 150}, 11 / 60.},
      {"lines that repeat",
       {.lines = {{0}, {kCommandLine, 1, 0, 3}}, .patterns = {wait}, .tempo = 0},
       0.82},
      {"lines that do not",
       {.lines = {{0}, {kCommandLine, 1, 0, 0}}, .patterns = {wait}, .tempo = 0},
       0.22},
      {"an end", {.lines = {{0}, {kCommandLine, 0}}, .patterns = {wait}, .tempo = 0}, 0.22},
      {"another tempo",
       {.lines = {{0}, {kCommandLine, 2, 1, 0}, {0}}, .patterns = {wait}, .tempo = 0},
       0.6},
      {"a loop of a pattern", {.patterns = {{0xF3090000, 0xF1020000, kEnd}}, .tempo = 0}, 0.62},
      {"a pattern that calls another",
       {.patterns = {{0xF8010000, kEnd}, {0xF3090000, 0xF9000000}}, .tempo = 0},
       0.22},
      {"without a wait it never ends", {.patterns = {{0xF2000000}}}, -1e-9, false},
  };
  for (auto& c : cases)
    music::CheckLength(c.what, (*c.tune.open())->info().Songs[0], c.length, c.loops, 0.0101);
}

// Tracks that never wait, beside one that brings a line at once, and a tempo of 13,000 ticks a
// second: all of it would take ten times as long as it lasts.
TEST(TFMX, TicksOfDamagedSongsAreShort) {
  auto music = Tune{.lines = {{0, 0, 0, 0, 0, 0, 0, 0x0100}, {kCommandLine, 2, 0, 0x7FFF}},
                    .patterns = {{0xF2000000}, {kEnd}}}
                   .open();
  Player player(static_cast<const Module&>(**music), 0, nullptr);
  player.step();
  EXPECT_LT(player.commands(), 10'000);
  EXPECT_LE(player.rate(), 1000);
}

TEST(TFMX, FindsItsOtherFile) {
  const std::pair<std::string, std::string> names[] = {
      {"mdat.Tune", "smpl.Tune"}, {"MDAT.Tune", "SMPL.Tune"}, {"song.Tfx", "song.sam"},
      {"A.SAM", "A.TFX"},         {"x.mdat", "x.smpl"},       {"song.mod", ""},
  };
  for (auto& [name, want] : names) EXPECT_EQ(Pair(name), want);

  const music::Data mdat = Tune().file();
  const Bytes smpl = samples();
  const auto sound = std::make_shared<const Bytes>(smpl);
  auto loud = [](const music::Opened& music) {
    return music::Play(music, 0.5, 0, {.Length = std::chrono::seconds(1)}).peak(0) > 0.3;
  };
  music::MemoryFolder folder({{"smpl.tune", smpl}, {"song.tfx", *mdat}});
  EXPECT_TRUE(loud(Module::OpenPair(mdat, "MDAT.Tune", &folder)));
  EXPECT_TRUE(loud(Module::OpenPair(sound, "song.sam", &folder)));
  EXPECT_EQ(Module::OpenPair(sound, "Other.sam", &folder).err().text(),
            "this is a TFMX samples file: its music data file \"Other.tfx\" is not beside it");
  EXPECT_EQ(Module::OpenPair(sound, "song", &folder).err().text(),
            "not a TFMX music data file, and not named as a TFMX samples file (smpl.*)");

  const std::tuple<std::string, music::Folder*, std::string> missing[] = {
      {"mdat.x", &folder, "smpl.x"},
      {"song", &folder, "the samples file (smpl.*)"},
      {"", nullptr, "the samples file"}};
  for (auto& [name, where, want] : missing) {
    auto music = Module::OpenPair(mdat, name, where);
    EXPECT_EQ((*music)->info().Missing, std::vector<std::string>{want});
    EXPECT_FALSE(loud(music));
  }
}

TEST(TFMX, ReadsItsHeader) {
  auto music = Tune{.tables = true}.open();
  EXPECT_EQ((*music)->info().Comment, "a song\nby me");
  EXPECT_EQ((*music)->info().Channels, 4);
  EXPECT_EQ((*Tune{.lines = {seven(0), {0}}}.open())->info().Channels, 7);

  // Song 5 has an end before its start, and the first one must not.
  auto changed = [](size_t at, int value, size_t size = 1 << 20) {
    Bytes file = *Tune().file();
    file[at] = uint8_t(value);
    file.resize(std::min(file.size(), size));
    return Module::Parse(std::make_shared<const Bytes>(file), {});
  };
  EXPECT_EQ((*changed(256 + 2 * 5, 1))->info().Songs.size(), 1);
  const std::pair<music::Opened, std::string> cases[] = {
      {changed(0, 't'), "not a TFMX music data file: no \"TFMX-SONG\" at its start"},
      {changed(0, 'T', 511), "the TFMX header is cut short"},
      {changed(0, 'T', 2000), "the TFMX header's tables are outside the file"},
      {changed(256, 1), "the first song's trackstep is outside the file"},
      {changed(464, 1), "the TFMX header's tables are outside the file"}};
  for (auto& [opened, text] : cases) EXPECT_EQ(opened.err().text(), text);
}

TEST(TFMX, GivesTheSameSamplesHoweverItIsRead) {
  const Tune tune{
      .lines = {seven(0), {0, 0x010C}},
      .patterns = {{kNote, 0xF3020000, kNote | 3 << 8, kStop},
                   {kNote | 4 << 8, 0xF3010000, kNote | 6 << 8, 0xF3090000, 0xF1000000}}};
  music::CheckStream(**tune.open());
}

TEST(TFMX, SurvivesDamage) {
  init();
  const Tune tune{.lines = {seven(0), {0, 0x010C}, {kCommandLine, 1, 0, 3}},
                  .patterns = {{kNote, 0xF3020000, kNote | 3 << 8, kEnd},
                               {kNote | 4 << 8, 0xF3010000, 0xF1000000}},
                  .tables = true};
  music::MemoryFolder folder({{"song.sam", samples()}});
  music::CheckDamage(music::All()[0], tune.file(), &folder, 100);
}

}  // namespace
}  // namespace zerovura::tfmx
