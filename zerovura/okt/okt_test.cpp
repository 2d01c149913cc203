/*
 * Builds small modules in memory and checks the reader and the player on them. `Song` describes a
 * module and writes its chunks; its defaults make a plain song of one pattern, so a case states
 * just what differs. Tones and loop tails are checked on rendered sound, pitch and volume through
 * `after`, which steps a player by hand and reads the chip's registers. Song lengths come from
 * what Parse has measured.
 */
#include "zerovura/okt/okt.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zerovura/okt/player.h"

namespace zerovura::okt {
namespace {

using Bytes = std::vector<uint8_t>;

struct Entry {  // of the first pattern
  int row, channel;
  Cell cell;
};

// Its first sample is a looped sine.
struct Song {
  std::vector<Entry> cells;
  std::array<int, 4> mixed = {};
  int type = 2;
  int rows = 64, speed = 6;
  int patterns = 1;
  Bytes order = {0, 255};
  int length = 1;
  Bytes sound = music::SineWave();
  uint32_t stated = 0;              // the sample's length, where it is not the true one
  int loopstart = 0, looplen = 16;  // words

  music::Data file() const {
    int channels = 4;
    for (int m : mixed) channels += m != 0;
    music::FileWriter file;
    file.text("OKTASONG").text("CMOD").be<uint32_t>(8);
    for (int m : mixed) file.be<uint16_t>(m);
    file.text("SAMP").be<uint32_t>(32).text("sine  ", 20);
    file.be<uint32_t>(stated ? stated : sound.size()).be<uint16_t>(loopstart);
    file.be<uint16_t>(looplen).be<uint16_t>(64).be<uint16_t>(type);
    file.text("SPEE").be<uint32_t>(2).be<uint16_t>(speed);
    file.text("PLEN").be<uint32_t>(2).be<uint16_t>(length);
    file.text("PATT").be<uint32_t>(order.size()).bytes(order);
    for (int i = 0; i < patterns; i++) {
      file.text("PBOD").be<uint32_t>(2 + rows * channels * 4).be<uint16_t>(rows);
      const size_t start = file.position();
      for (auto [row, channel, cell] : cells) {
        // The later patterns stay empty.
        if (i) break;
        file.at(start + (row * channels + channel) * 4);
        file.u8(cell.Note, cell.Sample, cell.Effect, cell.Param);
      }
      // Reaches up to the last byte, so that the body is as long as its header states even with
      // few cells.
      file.at(start + rows * channels * 4 - 1).fill(1);
    }
    return file.text("SBOD").be<uint32_t>(sound.size()).bytes(sound).file();
  }
  music::Opened open() const { return Module::Parse(file()); }
};

// Note 13 has period 428 and the wave is 32 bytes long, so a PAL Amiga plays it at 3546895 / 428 /
// 32 = 258.97 Hz. Half the volume is 6 dB less, and so is one of eight channels, whose gain is
// 0.25 instead of 0.5. A level of -200 stands for silence. By 0.5 s, where the cut begins, a wave
// without a loop has long ended.
TEST(Oktalyzer, PlaysATone) {
  const struct {
    const char* what;
    Song song;
    music::Tone tone;
  } cases[] = {
      {"a note", {.cells = {{0, 0, {13, 0}}}}, {0, 258.97, -9.1}},
      {"on the right", {.cells = {{0, 1, {13, 0}}}}, {1, 258.97, -9.1}},
      {"half as loud", {.cells = {{0, 0, {13, 0, 31, 32}}}}, {0, 258.97, -15.1}},
      {"a sample for shared voices", {.cells = {{0, 0, {13, 0}}}, .type = 0}, {0, 0, -200}},
      {"one of eight channels",
       {.cells = {{0, 1, {13, 0}}}, .mixed = {1, 1, 1, 1}, .type = 0},
       {0, 258.97, -15.1}},
      {"a sample for both kinds has no loop in a shared voice",
       {.cells = {{0, 1, {13, 0}}}, .mixed = {1, 1, 1, 1}},
       {0, 0, -200}},
      {"a sample for other voices",
       {.cells = {{0, 1, {13, 0}}}, .mixed = {1, 1, 1, 1}, .type = 1},
       {0, 0, -200}},
  };
  for (auto& [what, song, tone] : cases)
    music::CheckTone(what, music::Play(song.open(), 2).cut(0.5, 1.5), tone);
}

// A voice's register after each tick.
std::vector<double> after(const Song& song, size_t ticks, int voice = 0, bool volumes = false) {
  // Has to stay for the whole function, since `module` and the player refer to what it owns.
  auto music = song.open();
  const auto& module = static_cast<const Module&>(**music);
  paula::Paula chip(std::ssize(module.Channels), 44100, paula::Model::NoFilters);
  Player player(module, &chip);
  std::vector<double> values;
  while (values.size() < ticks) {
    player.step();
    const auto& v = chip.Voices[voice];
    values.push_back(volumes ? double(v.volume) : v.period);
  }
  return values;
}

// Arpeggio 0x37 goes 3 and 7 semitones up: 428, 360, 285. The fourth tick has no step and leaves
// the period alone, hence 285 twice. Effect 10 counts its first digit downwards and turns it up by
// octaves: 5 becomes 7, and 14 becomes 10. A channel without a note has period 0, which the limit
// raises to 113.
TEST(Oktalyzer, MovesThePitch) {
  const struct {
    const char* what;
    std::vector<Entry> cells;
    std::vector<double> want;
    std::array<int, 4> mixed = {};
  } cases[] = {
      {"arpeggio", {{0, 0, {13, 0, 12, 0x37}}}, {428, 360, 285, 285, 360, 285}},
      {"arpeggio that begins below", {{0, 0, {13, 0, 10, 0x57}}}, {428, 285, 285, 285, 285, 285}},
      {"arpeggio from far below", {{0, 0, {13, 0, 10, 0xE0}}}, {428, 240, 240, 240, 240, 240}},
      {"up", {{0, 0, {13, 0, 1, 10}}}, {418, 408, 398}},
      {"down", {{0, 0, {13, 0, 2, 10}}}, {438, 448, 458}},
      {"up to the limit", {{0, 0, {13, 0, 1, 200}}}, {228, 113, 113}},
      {"up by notes", {{0, 0, {13, 0, 30, 2}}}, {381, 339, 302}},
      {"down by notes", {{0, 0, {13, 0, 13, 2}}}, {480, 538, 604}},
      {"up by notes, once", {{0, 0, {13, 0, 17, 2}}}, {381, 381, 381}},
      {"down by notes, once", {{0, 0, {13, 0, 21, 2}}}, {480, 480, 480}},
      {"the highest note of a shared voice", {{0, 0, {36, 0}}}, {127}, {1, 0, 0, 0}},
      {"no note", {}, {113}},
  };
  for (auto& c : cases) {
    Song song{.cells = c.cells, .mixed = c.mixed, .type = c.mixed[0] ? 0 : 1};
    EXPECT_EQ(after(song, c.want.size()), c.want) << c.what;
  }
}

// 0x4F does nothing in the first tick and takes 15 in each later one: 64, 49, 34. 0x6F acts in the
// first tick alone, and takes 14.
TEST(Oktalyzer, MovesTheVolume) {
  const std::pair<int, std::vector<double>> cases[] = {
      {0x20, {32, 32}},     {0x40, {64, 64}},     {0x4F, {64, 49, 34}}, {0x50, {64, 64}},
      {0x6F, {50, 50, 50}}, {0x6E, {50, 50, 50}}, {0x60, {64, 64}},     {0x80, {64, 64}},
  };
  for (auto& [param, want] : cases)
    EXPECT_EQ(after({.cells = {{0, 0, {13, 0, 31, uint8_t(param)}}}}, want.size(), 0, true), want)
        << param;

  // Of two that share a voice, the second one counts.
  const Song pair{.cells = {{0, 0, {13, 0, 31, 10}}, {0, 1, {13, 0, 31, 0x42}}},
                  .mixed = {1, 0, 0, 0},
                  .type = 0};
  // The 10 in the first channel is passed over, and 0x42 in the second takes 2 a tick from both.
  for (int voice : {0, 1})
    EXPECT_EQ(after(pair, 3, voice, true), (std::vector<double>{64, 62, 60})) << voice;
}

// Row 4 comes at tick 20, or 0.4 s. The tail of 3200 bytes lasts 3200 * 428 / 3546895 = 0.386 s,
// so the sound ends just before 0.8 s.
TEST(Oktalyzer, EndsALoopWithItsTail) {
  Song song{.cells = {{0, 0, {13, 0}}, {4, 0, {0, 0, 27, 0}}}, .speed = 5};
  for (int i = 0; i < 100; i++)
    for (uint8_t b : music::SineWave()) song.sound.push_back(b);
  const auto sound = music::Play(song.open(), 2);
  // 0.4 s of the loop, the rest of a pass, and 100 waves.
  EXPECT_GT(sound.cut(0.6, 0.7).level(0), -10);
  EXPECT_GT(sound.cut(0.75, 0.78).level(0), -10);
  EXPECT_LT(sound.cut(0.8, 2).level(0), -60);
}

// A length is rows * speed * 20 ms, as in 64 * 6 * 0.02 = 7.68 s. Speed 32 is out of range and
// leaves 3 in place. The jump comes after 4 rows, so 4 + 64 rows make 408 ticks, or 8.16 s. The
// order with 254 and 255 in it plays two patterns: the one takes no time, the other ends the list.
TEST(Oktalyzer, MeasuresItsSongs) {
  const struct {
    const char* what;
    Song song;
    double length;
    bool loops = true;
  } cases[] = {
      {"64 rows", {}, 7.68},
      {"missing patterns", {.patterns = 2, .order = {0, 254, 1, 255, 1}, .length = 9}, 15.36},
      {"a speed, and one that does not exist",
       {.cells = {{0, 0, {0, 0, 28, 3}}, {1, 0, {0, 0, 28, 32}}}},
       3.84},
      {"a jump",
       {.cells = {{3, 0, {0, 0, 25, 1}}}, .patterns = 2, .order = {0, 1}, .length = 2},
       8.16},
      {"no pattern", {.order = {7}}, 0, false},
      {"no positions", {.length = 0}, 0, false},
  };
  for (auto& c : cases) {
    auto music = c.song.open();
    const music::Song song = (*music)->info().Songs[0];
    EXPECT_EQ(song.Length, music::Duration(int64_t(c.length * 1e9 + 0.5))) << c.what;
    EXPECT_EQ(song.Loops, c.loops) << c.what;
  }
}

TEST(Oktalyzer, ReadsWhatIsThere) {
  // A sample of 4 GiB has the bytes that are there, and no loop beyond them.
  const Song song{.stated = 0xFFFFFFFF, .loopstart = 20};
  // The loop covers bytes 40 to 72, within the stated length but beyond the 32 bytes that exist.
  auto music = song.open();
  const auto& module = static_cast<const Module&>(**music);
  EXPECT_EQ(module.Samples[0].Data.size(), 32);
  EXPECT_EQ(module.Samples[0].LoopLen, 0);
  EXPECT_EQ((*music)->info().Instruments, std::vector<std::string>{"sine"});

  auto refused = [](std::string_view text) {
    return Module::Parse(music::FileWriter().text(text).file()).err().text();
  };
  EXPECT_EQ(refused("OKTASON"), "okt: not an Oktalyzer module");
  EXPECT_EQ(refused("OKTASONG"), "okt: no channel setup (CMOD chunk)");
}

TEST(Oktalyzer, GivesTheSameSamplesHoweverItIsRead) {
  const Song song{.cells = {{0, 0, {13, 0, 12, 0x37}}, {0, 1, {20, 0, 2, 1}}, {5, 0, {0, 0, 27}}}};
  music::CheckStream(**song.open());
}

TEST(Oktalyzer, SurvivesDamage) {
  // Has to come first, as All()[0] is the format it registers.
  init();
  const Song song{.cells = {{0, 0, {13, 0, 12, 0x37}}, {1, 0, {0, 0, 25, 1}}, {1, 1, {0, 0, 27}}},
                  .mixed = {0, 1, 0, 0},
                  .rows = 4,
                  .patterns = 2,
                  .order = {0, 1},
                  .length = 2};
  music::CheckDamage(music::All()[0], song.file(), nullptr, 400);
}

}  // namespace
}  // namespace zerovura::okt
