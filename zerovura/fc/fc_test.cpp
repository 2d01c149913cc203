#include "zerovura/fc/fc.h"

#include <gtest/gtest.h>

#include "zerovura/fc/replay.h"
#include "zerovura/music/players_test.h"

namespace zerovura::fc {
namespace {

using Bytes = std::vector<uint8_t>;

music::Format format() {
  init();
  return music::All()[0];
}

// A module of one step, whose pattern 1 is for the first voice and pattern 0, which is empty,
// for the others. Its instrument 0 runs these programs; sound 0 is a looped sine.
struct Song {
  bool v14 = false;
  Bytes rows;  // of pattern 1
  Bytes frequency = {0xE2, 0, 0, 0xE1};
  Bytes volume = {1, 0, 0, 0, 0, 64, 0xE1};
  uint8_t speed = 6;
  Bytes columns = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  uint16_t loop = 16;  // words

  music::Data file() const {
    constexpr uint32_t kPatterns = 0x200, kFrequencies = 0x300, kVolumes = 0x400, kSamples = 0x500;
    music::FileWriter file;
    file.text(v14 ? "FC14" : "SMOD").be<uint32_t>(13);
    for (uint32_t offset : {kPatterns, kFrequencies, kVolumes}) file.be<uint32_t>(offset).fill(4);
    file.be<uint32_t>(kSamples).be<uint32_t>(kSamples + 34);
    file.be<uint16_t>(16).be<uint16_t>(0).be<uint16_t>(loop);
    file.at(100).u8(16);  // in 1.4, waveform 0 is as long as the sample
    file.at(v14 ? 180 : 100).bytes(columns).u8(speed);
    file.at(kPatterns + 64).bytes(rows);
    file.at(kFrequencies).bytes(frequency);
    file.at(kVolumes).bytes(volume);
    file.at(kSamples).bytes(music::SineWave()).fill(2).bytes(music::SineWave());
    return file.at(kSamples + 100).fill(1).file();
  }
  music::Opened open() const { return Module::Parse(file()); }
};

TEST(FutureComposer, PlaysAToneAtItsPitchAndLevel) {
  const struct {
    const char* what;
    Song song;
    music::Tone tone;
  } cases[] = {
      {"a note", {.rows = {24, 0}}, {0, 258.97, -10.3}},
      {"in version 1.4", {.v14 = true, .rows = {24, 0}}, {0, 258.97, -10.3}},
      {"a waveform",
       {.v14 = true, .rows = {24, 0}, .frequency = {0xE2, 10, 0, 0xE1}},
       {0, 258.97, -10.3}},
      {"half as loud", {.rows = {24, 0}, .volume = {1, 0, 0, 0, 0, 32, 0xE1}}, {0, 258.97, -16.3}},
      {"an octave higher, in the second voice",
       {.rows = {24, 0}, .columns = {0, 0, 0, 1, 12, 0, 0, 0, 0, 0, 0, 0}},
       {1, 517.94, -10.3}},
      {"a sound that is not started",
       {.rows = {24, 0}, .frequency = {0xE4, 0, 0x80 + 12, 0xE1}},
       {0, 0, -200}},
  };
  for (auto& [what, song, tone] : cases)
    music::CheckTone(what, music::Play(song.open(), 2).cut(0.5, 1.5), tone, 0.1, 0.05);
}

// The first voice's register after each tick, from the first note on.
std::vector<int> after(const Song& song, size_t ticks, bool volumes = false) {
  Chip chip(4, 44100, paula::Model::NoFilters);
  Player player(*song.file(), &chip);
  for (int i = 1; i < song.speed; i++) player.Tick();
  std::vector<int> values;
  while (values.size() < ticks) {
    player.Tick();
    values.push_back(int(volumes ? chip.Voices[0].volume : chip.Voices[0].period));
  }
  return values;
}

TEST(FutureComposer, RunsTheProgramOfTheFrequency) {
  using Values = std::vector<int>;
  const struct {
    const char* what;
    Song song;
    Values want;
  } cases[] = {
      {"transposes, a note of its own, and a loop",
       {.rows = {24, 0}, .frequency = {0, 4, 7, 0x8C, 0xE0, 1}},
       {428, 339, 285, 856, 339, 285, 856}},
      {"the last one stays", {.rows = {24, 0}, .frequency = {0, 12, 0xE1}}, {428, 214, 214}},
      {"a jump to an end mark takes it as a note",
       {.rows = {24, 0}, .frequency = {0, 0xE0, 3, 0xE1}},
       {428, 404}},
      {"a wait", {.rows = {24, 0}, .frequency = {0, 0xE8, 3, 12, 0xE1}}, {428, 428, 428, 428, 214}},
      {"a wait for 0", {.rows = {24, 0}, .frequency = {0, 0xE8, 0, 12, 0xE1}}, {428, 214, 214}},
      {"vibrato begins in the middle and rises",
       {.rows = {36, 0}, .volume = {1, 0, 2, 4, 1, 64, 0xE1}, .speed = 12},
       {214, 218, 222, 222, 218, 214, 210, 206}},
      {"an octave lower it is twice as wide",
       {.rows = {24, 0}, .volume = {1, 0, 2, 4, 0, 64, 0xE1}, .speed = 12},
       {436, 444, 444, 436, 428}},
      {"a bend, every second tick",
       {.rows = {24, 0}, .frequency = {0xEA, 0xF0, 2, 0, 0xE1}},
       {444, 444, 460, 460, 460}},
      {"bent to the limit", {.rows = {1, 0}, .frequency = {0xEA, 0x80, 9, 0, 0xE1}}, {1712, 1712}},
      {"a limit of version 1.4",
       {.v14 = true, .rows = {1, 0}, .frequency = {0xEA, 0x80, 9, 0, 0xE1}},
       {1744, 1744, 1872, 1872}},
      {"portamento, with the speed of the next row",
       {.rows = {24, 0x80, 0, 4}, .speed = 4},
       {424, 420, 416, 412}},
      {"portamento of version 1.4",
       {.v14 = true, .rows = {24, 0x80, 0, 0x24}, .speed = 4},
       {428, 432, 432, 436}},
  };
  for (auto& [what, song, want] : cases) EXPECT_EQ(after(song, want.size()), want) << what;
}

TEST(FutureComposer, RunsTheProgramOfTheVolume) {
  const struct {
    const char* what;
    Bytes program;
    std::vector<int> want;
  } cases[] = {
      {"a loop", {1, 0, 0, 0, 0, 64, 32, 16, 0xE0, 6}, {64, 32, 16, 32, 16}},
      {"half the speed", {2, 0, 0, 0, 0, 64, 32, 0xE1}, {64, 64, 32, 32}},
      {"a wait", {1, 0, 0, 0, 0, 64, 0xE8, 2, 32, 0xE1}, {64, 64, 64, 64, 32}},
      {"a slide down to 0", {1, 0, 0, 0, 0, 20, 0xEA, 0xF6, 5, 0xE1}, {20, 10, 10, 0, 0, 0}},
      {"a slide of no length", {1, 0, 0, 0, 0, 20, 0xEA, 5, 0, 7, 0xE1}, {20, 20, 7, 7}},
  };
  for (auto& [what, program, want] : cases)
    EXPECT_EQ(after({.rows = {24, 0}, .volume = program}, want.size(), true), want) << what;
}

TEST(FutureComposer, MeasuresItsSongs) {
  auto seconds = [](const Song& song) {
    auto music = song.open();
    return double((*music)->info().Songs[0].Length.count()) / 1e9;
  };
  // 32 rows, after those ticks of the first row that begin nothing.
  EXPECT_NEAR(seconds({.speed = 6}), (32 * 6 + 5) / 49.92040928347244, 1e-6);
  EXPECT_NEAR(seconds({.speed = 0}), (32 * 3 + 2) / 49.92040928347244, 1e-6);

  Song song{.v14 = true, .rows = {24, 0, 73, 0}};
  auto music = song.open();
  const music::Info info = (*music)->info();
  EXPECT_EQ(info.Format + std::to_string(info.Channels) + std::to_string(info.Songs.size()),
            "fc41");
  EXPECT_TRUE(info.Songs[0].Loops);
  auto stream = (*music)->Render(0, {.Repeats = 2});
  EXPECT_EQ((*stream)->info().Frames,
            int64_t(double(info.Songs[0].Length.count() * 3) / 1e9 * 44100));
  EXPECT_TRUE(is((*music)->Render(1, {}).err(), music::ErrNoSong));
}

TEST(FutureComposer, TakesWhatHasItsMark) {
  const std::pair<std::string_view, bool> cases[] = {
      {"", false}, {"FC1", false}, {"FC13", false}, {"SMOD", true}, {"FC14", true}};
  for (auto [text, good] : cases) {
    auto music = Module::Parse(music::FileWriter().text(text).file());
    EXPECT_EQ(bool(music), good) << text;
    if (good)
      EXPECT_EQ(music::Play(music, 1).peak(0), 0);
    else
      EXPECT_EQ(music.err().text(), "fc: not a Future Composer module");
  }
}

TEST(FutureComposer, GivesTheSameSamplesHoweverItIsRead) {
  Song song{.rows = {24, 0, 0, 0, 36, 0x80, 0, 5, 0, 0, 12, 0},
            .frequency = {0xE2, 20, 0, 12, 0xE0, 2}};
  auto music = song.open();
  music::CheckStream(**music);
}

TEST(FutureComposer, SurvivesDamage) {
  // Sound 0 holds a pack of sounds.
  Song song{.v14 = true, .rows = {24, 0, 30, 0, 73, 0}, .frequency = {0xE9, 0, 1, 0, 0xE7, 0}};
  Bytes bytes = *song.file();
  std::ranges::copy(std::string_view("SSMP"), bytes.begin() + 0x500);
  music::CheckDamage(format(), std::make_shared<const Bytes>(bytes), nullptr, 200);
}

}  // namespace
}  // namespace zerovura::fc
