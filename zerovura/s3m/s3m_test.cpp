#include "zerovura/s3m/s3m.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zerovura/s3m/player.h"

namespace zerovura::s3m {
namespace {

using Bytes = std::vector<uint8_t>;
using music::FileWriter;

struct Entry {  // of the first pattern; its command is a letter
  int row, channel, note, ins, vol;
  char cmd = '@';
  int info = 0;
};

// Its two samples are looped sines.
struct Song {
  std::vector<Entry> cells;
  std::vector<int> order = {0};
  int patterns = 1;
  Card card = Card::Ultrasound;
  int master = 48, speed = 6, tempo = 125, flags = 0, voices = 16;
  int typ = 1, loop = 1;
  std::vector<int> channels = {0, 1, 8, 9};
  Bytes wave = music::SineWave();
  int length = 0;  // where it is not the true one

  FileWriter write() const {
    FileWriter file;
    file.text("a song", 28).u8(26, 16).at(32).le<uint16_t>(order.size()).le<uint16_t>(2);
    file.le<uint16_t>(patterns).le<uint16_t>(flags).le<uint16_t>(0x1320).le<uint16_t>(1);
    file.text("SCRM").u8(64, speed, tempo, master, voices).at(64).fill(32, 255).at(64);
    for (int c : channels) file.u8(c);
    file.at(96);
    for (int o : order) file.u8(o);
    file.le<uint16_t>(0x10).le<uint16_t>(0x15);
    for (int i = 0; i < patterns; i++) file.le<uint16_t>(0x20 + i * 0x80);
    for (int i = 0; i < 2; i++) {
      const size_t at = 0x100 + 0x50 * i;
      file.at(at).u8(typ).at(at + 14).le<uint16_t>(0x1000);
      file.le<uint32_t>(length ? length : wave.size()).le<uint32_t>(0).le<uint32_t>(wave.size());
      file.u8(64, 0, 0, loop).le<uint32_t>(8363).at(at + 40);
      file.le<uint16_t>(card == Card::SoundBlaster ? i : 100 + i);
      file.at(at + 48).text(i ? "" : "sine");
    }
    for (int i = 0; i < patterns; i++) {
      const size_t at = 0x200 + i * 0x800;
      file.at(at + 2);
      for (int row = 0; row < 64; row++) {
        for (auto& e : cells)
          if (!i && e.row == row)
            file.u8(0xE0 | e.channel, e.note, e.ins, e.vol, e.cmd - '@', e.info);
        file.u8(0);
      }
      const size_t end = file.position();
      file.at(at).le<uint16_t>(end - at);
    }
    return file.at(0x10000).bytes(wave);
  }
  music::Opened open() const { return Module::Parse(write().file()); }
};

constexpr int kC4 = 0x40;

TEST(S3M, PlaysATone) {
  const Entry note{0, 0, kC4, 1, 255};
  const Card sb = Card::SoundBlaster;
  const struct {
    const char* what;
    Song song;
    double pitch, left, right;
  } cases[] = {
      {"Ultrasound", {.cells = {note}}, 259.1, -11.7, -12.3},
      {"half as loud", {.cells = {{0, 0, kC4, 1, 32}}}, 259.1, -17.7, -18.3},
      {"Sound Blaster", {.cells = {note}, .card = sb}, 261.3, -11.6, -11.6},
      {"in stereo", {.cells = {note}, .card = sb, .master = 128 + 48}, 258.2, -42.1, -11.6},
      {"on the other side",
       {.cells = {{0, 0, kC4, 1, 255, 'S', 0xA1}}, .card = sb, .master = 128 + 48},
       258.2,
       -11.6,
       -42.1},
      {"AdLib", {.cells = {note}, .typ = 2}, 0, -200, -200},
  };
  for (auto& c : cases) {
    const music::Sound sound = music::Play(c.song.open(), 2).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(c.left < -40 ? 1 : 0), c.pitch, 0.3) << c.what;
    EXPECT_NEAR(sound.level(0), c.left, 0.2) << c.what;
    EXPECT_NEAR(sound.level(1), c.right, 0.2) << c.what;
  }
}

// What the cards see of the first channel after each tick.
std::vector<int> after(const Song& song, size_t ticks, bool volumes = false) {
  auto music = song.open();
  Player player(static_cast<const Module&>(**music), 44100);
  std::vector<int> values;
  while (values.size() < ticks) {
    player.tick();
    values.push_back(volumes ? player.channel(0).avol : player.channel(0).aspd);
  }
  return values;
}

TEST(S3M, RunsCommands) {
  using Values = std::vector<int>;
  auto c4 = [](char cmd, int info) { return Entry{0, 0, kC4, 1, 255, cmd, info}; };
  auto next = [](char cmd, int info, int note = 255) {
    return Entry{1, 0, note, 0, 255, cmd, info};
  };
  const std::pair<std::vector<Entry>, Values> periods[] = {
      {{c4('J', 0x37)}, {1712, 1440, 1140, 1712, 1440, 1140}},
      {{c4('E', 4)}, {1712, 1728, 1744}},
      {{c4('E', 0xF2)}, {1720, 1720}},
      {{c4('E', 0xE2)}, {1714, 1714}},
      {{c4('E', 0xE0)}, {1712, 1712}},
      {{c4('F', 4), next('F', 0)}, {1712, 1696, 1680, 1664, 1648, 1632, 1632, 1616}},
      {{c4('A', 3), next('G', 0x20, 0x44)}, {1712, 1712, 1712, 1712, 1584, 1456}},
      {{c4('H', 0x48)}, {1712, 1712, 1736, 1757, 1770, 1775}},
      {{c4('S', 0xD2)}, {0, 0, 1712}},
  };
  for (auto& [cells, want] : periods)
    EXPECT_EQ(after({.cells = cells}, want.size()), want) << cells[0].cmd << cells[0].info;

  const std::pair<std::vector<Entry>, Values> volumes[] = {
      {{{0, 0, kC4, 1, 64}}, {63, 63}},
      {{c4('D', 0x04)}, {63, 59, 55}},
      {{c4('D', 0x0F)}, {48, 33, 18, 3, 0, 0}},
      {{c4('D', 0xF4)}, {59, 59}},
      {{{0, 0, kC4, 1, 32, 'D', 0x1F}}, {33, 33}},
      {{{0, 0, kC4, 1, 32, 'D', 0x20}}, {32, 34, 36}},
      {{c4('I', 0x10)}, {63, 63, 0, 63, 63, 0}},
      {{{0, 0, kC4, 1, 32, 'Q', 0x92}}, {32, 32, 33, 33, 34, 34}},
      {{{0, 0, kC4, 1, 32, 'R', 0x88}}, {32, 32, 43, 47, 43, 32}},
      {{c4('@', 0), next('@', 0, 254)}, {63, 63, 63, 63, 63, 63, 0}},
  };
  for (auto& [cells, want] : volumes)
    EXPECT_EQ(after({.cells = cells}, want.size(), true), want) << cells[0].cmd << cells[0].info;
}

TEST(S3M, MeasuresItsSongs) {
  auto row = [](int row, char cmd, int info, int channel = 0) {
    return Entry{row, channel, 255, 0, 255, cmd, info};
  };
  const struct {
    const char* what;
    Song song;
    double length;
    bool loops = true;
  } cases[] = {
      {"Ultrasound", {}, 7.680},
      {"Sound Blaster", {.card = Card::SoundBlaster}, 7.675},
      {"a loop", {.cells = {row(4, 'S', 0xB0), row(7, 'S', 0xB2)}}, 8.64},
      {"rows of one tick", {.cells = {row(4, 'S', 0xB0), row(7, 'S', 0xB2)}, .speed = 1}, 1.44},
      {"a jump to nowhere", {.cells = {row(15, 'B', 255)}}, 7.58},
      {"slow", {.cells = {row(0, 'T', 0x20)}}, 20.21},
      {"a late row", {.cells = {row(0, 'S', 0xE2)}}, 7.92},
      {"a break", {.cells = {row(15, 'C', 0x32)}, .order = {0, 1}, .patterns = 2}, 5.76},
      {"an early end", {.order = {0, 254, 255, 0}}, 7.68},
      {"no positions", {.order = {}}, 7.68},
      {"skipped ones only", {.order = {254}}, 7.68},
      {"no tempo", {.card = Card::SoundBlaster, .tempo = 32}, -1e-9, false},
  };
  for (auto& c : cases)
    music::CheckLength(c.what, (*c.song.open())->info().Songs[0], c.length, c.loops, 0.006);
}

// Each row is repeated often, and has to be found again behind all those before it.
TEST(S3M, MeasuresForALimitedTime) {
  Song song{.order = std::vector<int>(150), .speed = 1};
  for (int row = 0; row < 64; row++)
    for (int i = 0; i < 150; i++) song.cells.push_back({row, 0, 255, 0, 255, 'S', 0xBF});
  EXPECT_LT((*song.open())->info().Songs[0].Length, music::Duration());
}

TEST(S3M, ReadsItsFile) {
  auto music = Song().open();
  const auto& m = static_cast<const Module&>(**music);
  const music::Info info = m.info();
  EXPECT_EQ(info.Title, "a song");
  EXPECT_EQ(info.Instruments, std::vector<std::string>{"sine"});
  EXPECT_EQ(info.Channels, 4);
  for (int i = 0; i < 512; i++) ASSERT_EQ(m.ins[0].data[32 + i], m.ins[0].data[i % 32]);

  const Song once{.loop = 0, .wave = {1, 2, 10}};
  auto plain = once.open();
  const auto& data = static_cast<const Module&>(**plain).ins[0].data;
  EXPECT_EQ(std::vector<int>(data.begin() + 3, data.begin() + 8),
            (std::vector<int>{10, 6, 2, 0, 0}));

  // A sample longer than the tracker's memory; and 64 KB are all that anybody looks at.
  const Song large{.wave = Bytes(200'000, 1)};
  auto big = large.open();
  EXPECT_EQ(static_cast<const Module&>(**big).ins[0].data.size(), 64'513);

  // An instrument without a place is empty, whatever the file begins with.
  auto nowhere = Module::Parse(Song().write().at(0).u8(1).at(97).le<uint16_t>(0).file());
  ASSERT_TRUE(nowhere) << nowhere.err().text();
  EXPECT_EQ(static_cast<const Module&>(**nowhere).ins[0].typ, 0);
  EXPECT_EQ((*nowhere)->info().Instruments, std::vector<std::string>());

  const std::string text = Song{.typ = 2}.open() ? (*Song{.typ = 2}.open())->info().Comment : "";
  EXPECT_EQ(text, "Its AdLib instruments are not played.");

  auto refused = [](FileWriter file) { return Module::Parse(file.file()).err().text(); };
  const std::string limits = "s3m: more orders, instruments or patterns than Scream Tracker has";
  EXPECT_EQ(refused(Song().write().at(44).text("SCRX")), "s3m: not a Scream Tracker 3 module");
  EXPECT_EQ(refused(Song().write().at(32).le<uint16_t>(257)), limits);
  EXPECT_EQ(refused(Song().write().at(34).le<uint16_t>(100)), limits);
  EXPECT_EQ(refused(Song().write().at(0x100 + 13).u8(1)),
            "s3m: a sample starts after the end of the file");
}

TEST(S3M, GivesTheSameSamplesHoweverItIsRead) {
  for (Card card : {Card::Ultrasound, Card::SoundBlaster}) {
    const Song song{.cells = {{0, 0, kC4, 1, 32, 'J', 0x37},
                              {0, 2, 0x47, 2, 40, 'H', 0x48},
                              {3, 0, 0x35, 1, 50, 'Q', 0x13}},
                    .card = card};
    music::CheckStream(**song.open());
  }
}

TEST(S3M, SurvivesDamage) {
  init();
  for (Card card : {Card::Ultrasound, Card::SoundBlaster}) {
    const Song song{.cells = {{0, 0, kC4, 1, 32, 'O', 0x01},
                              {1, 2, 0x47, 2, 40, 'S', 0xB1},
                              {2, 1, 0x50, 1, 60, 'B', 0}},
                    .card = card};
    music::CheckDamage(music::All()[0], song.write().file(), nullptr, 50, 200);
  }
}

}  // namespace
}  // namespace zerovura::s3m
