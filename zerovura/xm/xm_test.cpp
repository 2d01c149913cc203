#include "zerovura/xm/xm.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zerovura/xm/player.h"

namespace zerovura::xm {
namespace {

using Bytes = std::vector<uint8_t>;
using music::FileWriter;

struct Entry {  // a cell of the first pattern
  int row, channel;
  Cell cell;
};

// Its instrument 1 has one sample, which is a looped sine.
struct Song {
  std::vector<Entry> cells;
  std::vector<int> order = {0};
  int version = 0x104, channels = 2, patterns = 1, rows = 64;
  int flags = 1, speed = 125, tempo = 6, restart = 0;
  int pan = 128, typ = 1, relative = 0;
  std::function<void(FileWriter&, size_t)> instrument;  // changes its header
  Bytes wave = music::SineWave();
  int claimed = 0;  // the sample's length, where it is not the true one
  int loop = 0;     // how much of the sample repeats, where that is not all

  void writeInstrument(FileWriter& file) const {
    const size_t at = file.position();
    file.le<uint32_t>(263).text("sine ", 22).u8(0).le<uint16_t>(1).le<uint32_t>(40);
    if (instrument) instrument(file, at);
    file.at(at + 263);
    const int size = claimed ? claimed : int(wave.size());
    file.le<uint32_t>(size).le<uint32_t>(0).le<uint32_t>(loop ? loop : wave.size());
    file.u8(64, 0, typ, pan, relative, 0).text("wave", 22);
  }
  void writePatterns(FileWriter& file) const {
    for (int i = 0; i < patterns; i++) {
      std::vector<Cell> all(i ? 0 : rows * channels);
      for (auto& e : cells)
        if (!i) all[e.row * channels + e.channel] = e.cell;
      Bytes packed;
      for (const Cell& c : all) {
        const uint8_t fields[] = {c.ton, c.instr, c.vol, c.effTyp, c.eff};
        const size_t mask = packed.size();
        packed.push_back(0x80);
        for (int f = 0; f < 5; f++) {
          if (!fields[f]) continue;
          packed[mask] |= 1 << f;
          packed.push_back(fields[f]);
        }
      }
      if (version == 0x102) {
        file.le<uint32_t>(8).u8(0, rows - 1);
      } else {
        file.le<uint32_t>(9).u8(0).le<uint16_t>(rows);
      }
      file.le<uint16_t>(packed.size()).bytes(packed);
    }
  }
  void writeSample(FileWriter& file) const {
    uint8_t last = 0;
    for (uint8_t s : wave) file.u8(s - std::exchange(last, s));
  }
  FileWriter write() const {
    FileWriter file;
    file.text("Extended Module: ").text("a song", 20).u8(26).text("a tracker", 20);
    file.le<uint16_t>(version).le<uint32_t>(276).le<uint16_t>(order.size()).le<uint16_t>(restart);
    file.le<uint16_t>(channels).le<uint16_t>(patterns).le<uint16_t>(1).le<uint16_t>(flags);
    file.le<uint16_t>(tempo).le<uint16_t>(speed);
    for (int o : order) file.u8(o);
    file.at(336);
    if (version == 0x104) writePatterns(file);
    writeInstrument(file);
    if (version != 0x104) writePatterns(file);
    writeSample(file);
    return file;
  }
  music::Opened open() const { return Module::Parse(write().file()); }
};

constexpr uint8_t E = 14;
const Cell kC4{49, 1};

TEST(XM, PlaysATone) {
  const struct {
    const char* what;
    Song song;
    double pitch, left, right;
  } cases[] = {
      {"linear", {.cells = {{0, 0, kC4}}}, 261.3, -24.2, -24.2},
      {"periods", {.cells = {{0, 0, kC4}}, .flags = 0}, 261.3, -24.2, -24.2},
      {"version 1.02", {.cells = {{0, 0, kC4}}, .version = 0x102}, 261.3, -24.2, -24.2},
      {"version 1.03, an octave up",
       {.cells = {{0, 0, kC4}}, .version = 0x103, .relative = 12},
       522.7,
       -24.2,
       -24.2},
      {"on the left", {.cells = {{0, 0, kC4}}, .pan = 0}, 261.3, -21.2, -200},
      {"half as loud", {.cells = {{0, 0, {49, 1, 0x30}}}}, 261.3, -30.2, -30.2},
  };
  for (auto& c : cases) {
    const music::Sound sound = music::Play(c.song.open(), 2).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(0), c.pitch, 0.3) << c.what;
    EXPECT_NEAR(sound.level(0), c.left, 0.15) << c.what;
    EXPECT_NEAR(sound.level(1), c.right, 0.15) << c.what;
  }
}

TEST(XM, StaysInItsLoops) {
  // What lies behind them is not heard.
  for (int typ : {1, 2}) {
    std::vector<float> heard[2];
    for (uint8_t behind : {0x7F, 0x80}) {
      Song song{.cells = {{0, 0, kC4}}, .typ = typ, .loop = 32};
      song.wave.resize(32);
      song.wave.resize(100, behind);
      heard[behind >> 7] = music::Play(song.open(), 1).sides[0];
    }
    EXPECT_EQ(heard[0], heard[1]) << typ;
  }
}

// A value of the first channel's current voice in each tick, from its mix alone: how loud it
// is, or how fast its sample goes relative to C-4, in semitones.
std::vector<int> heard(const Song& song, size_t ticks, bool volumes) {
  auto music = song.open();
  Player player(static_cast<const Module&>(**music), 44100);
  std::vector<int> values;
  while (values.size() < ticks) {
    player.tick();
    const Voice& v = player.voice(0);
    if (volumes) {
      values.push_back(v.sType & Voice::kStopped ? -1 : v.sVol ? (v.sVol + 1) / 4 : 0);
    } else {
      values.push_back(int(std::lround(12 * std::log2(v.sFrq / 12428.))));
    }
  }
  return values;
}

TEST(XM, RunsEffects) {
  using Values = std::vector<int>;
  auto c4 = [](uint8_t effect, uint8_t param, uint8_t volume = 0) {
    return Entry{0, 0, {49, 1, volume, effect, param}};
  };
  struct Case {
    const char* what;
    std::vector<Entry> cells;
    Values want;
  };
  const Case notes[] = {
      {"arpeggio", {c4(0, 0x47)}, {0, 7, 4, 0, 7, 4}},
      {"up", {c4(1, 16)}, {0, 1, 2, 3, 4, 5}},  // 64 are a semitone
      {"down", {c4(2, 32)}, {0, -2, -4, -6, -8, -10}},
      {"fine up", {c4(E, 0x1F), {1, 0, {0, 0, 0, E, 0x10}}}, {1, 1, 1, 1, 1, 1, 2}},
      {"extra fine down", {c4(33, 0x2F), {1, 0, {0, 0, 0, 33, 0x2F}}}, {0, 0, 0, 0, 0, 0, 0}},
      {"up to a note", {c4(0, 0), {1, 0, {53, 0, 0, 3, 32}}}, {0, 0, 0, 0, 0, 0, 0, 2, 4, 4, 4, 4}},
      {"down to a note by the volume column",
       {c4(0, 0), {1, 0, {45, 0, 0xF2}}},
       {0, 0, 0, 0, 0, 0, 0, -2, -4, -4, -4, -4}},
      {"to a note by semitones",
       {c4(E, 0x31), {1, 0, {53, 0, 0, 3, 24}}},
       {0, 0, 0, 0, 0, 0, 0, 1, 3, 4, 4, 4}},
      {"a late note", {c4(E, 0xD3), {0, 0, {61, 1, 0, E, 0xD3}}}, {0, 0, 0, 12, 12, 12}},
  };
  for (auto& [what, cells, want] : notes)
    EXPECT_EQ(heard({.cells = cells}, want.size(), false), want) << what;

  const Case volumes[] = {
      {"set", {c4(12, 32)}, {32, 32}},
      {"set after the volume column", {c4(12, 64, 0x30)}, {64, 64}},  // the column comes first
      {"slide down", {c4(10, 0x04)}, {64, 60, 56, 52, 48, 44}},
      {"slide up", {c4(10, 0x20, 0x20)}, {16, 18, 20}},
      {"slide by the volume column", {c4(0, 0, 0x64)}, {64, 60, 56}},
      {"fine slide by the volume column", {c4(0, 0, 0x84)}, {60, 60}},
      {"fine slide", {c4(E, 0xB4)}, {60, 60}},
      {"cut", {c4(E, 0xC2)}, {64, 64, 0, 0}},
      {"tremolo", {c4(7, 0x48, 0x30)}, {32, 32, 44, 54, 61, 63}},
      {"global", {c4(16, 32)}, {32, 32}},
      {"global slide", {c4(17, 0x04)}, {64, 60, 56}},
      {"tremor", {c4(29, 0x10)}, {64, 64, 64, 0, 64, 64}},
      {"key off in a later tick", {c4(20, 2)}, {64, 64, 0}},
      {"again, and louder", {c4(27, 0x92, 0x20)}, {16, 16, 16, 16}},
      {"key off", {c4(0, 0), {1, 0, {97}}}, {64, 64, 64, 64, 64, 64, 0}},
      {"key off beside a note", {c4(0, 0), {1, 0, {50, 0, 0, 20, 0}}}, {64, 64, 64, 64, 64, 64, 0}},
  };
  for (auto& [what, cells, want] : volumes)
    EXPECT_EQ(heard({.cells = cells}, want.size(), true), want) << what;
}

TEST(XM, FollowsEnvelopes) {
  auto envelope = [](std::vector<std::array<int, 2>> points, int flags, int sustain, int fade) {
    return [=](FileWriter& file, size_t at) {
      file.at(at + 129);
      for (auto [x, y] : points) file.le<uint16_t>(x).le<uint16_t>(y);
      file.at(at + 225).u8(points.size()).at(at + 227).u8(sustain, 0, 1);
      file.at(at + 233).u8(flags).at(at + 239).le<uint16_t>(fade);
    };
  };
  const std::vector<Entry> cells = {{0, 0, kC4}, {1, 0, {97}}};
  const struct {
    const char* what;
    std::function<void(FileWriter&, size_t)> instrument;
    std::vector<int> volumes;
  } cases[] = {
      {"to silence", envelope({{0, 64}, {4, 0}}, 1, 0, 0), {64, 48, 32, 16, 0, 0}},
      {"sustained",
       envelope({{0, 64}, {2, 32}, {4, 0}}, 3, 1, 0),
       {64, 48, 32, 32, 32, 32, 32, 16, 0}},
      {"looped", envelope({{0, 64}, {2, 32}, {4, 0}}, 5, 0, 0), {64, 48, 64, 48, 64, 48}},
      {"fading", envelope({{0, 64}}, 1, 0, 0x2000), {64, 64, 64, 64, 64, 64, 48, 32, 16, 0}},
  };
  for (auto& [what, change, want] : cases)
    EXPECT_EQ(heard({.cells = cells, .instrument = change}, want.size(), true), want) << what;
}

TEST(XM, LoopsSamples) {
  // Forwards a ramp sounds once in its length, to and fro once in twice as much.
  Bytes ramp(64);
  for (int i = 0; i < 64; i++) ramp[i] = uint8_t(i * 3 - 96);
  const double pitch = 8363 / 64.;
  for (auto [typ, want] : {std::pair(1, pitch), {2, pitch / 2}}) {
    const Song song{.cells = {{0, 0, kC4}}, .typ = typ, .wave = ramp};
    EXPECT_NEAR(music::Play(song.open(), 2).cut(0.5, 2).pitch(0), want, 0.2);
  }
  const Song once{.cells = {{0, 0, kC4}}, .typ = 0, .wave = Bytes(8363, 50)};
  const auto sound = music::Play(once.open(), 2);
  EXPECT_GT(sound.cut(0.9, 0.99).peak(0), 0.02);
  EXPECT_EQ(sound.cut(1.03, 2).peak(0), 0);
}

TEST(XM, GoesThroughLongSamplesAtTheSlowestStep) {
  // Slides far down from no note at all; the note that follows has no pitch of its own.
  Song song{.typ = 0, .relative = -49, .claimed = 70'000};
  for (int row = 0; row < 6; row++) song.cells.push_back({row, 0, {0, 0, 0, 2, 255}});
  song.cells.push_back({6, 0, {0, 0, 0, 2, 7}});
  song.cells.push_back({7, 0, kC4});
  auto music = song.open();
  Player player(static_cast<const Module&>(**music), 44100);
  for (int tick = 0; tick < 7 * 6 + 1; tick++) player.tick();
  ASSERT_EQ(player.voice(0).sFrq, 1);
  EXPECT_EQ(music::Play(music, 1).seconds(), 1);
}

TEST(XM, MeasuresItsSongs) {
  const struct {
    const char* what;
    Song song;
    double length;
    bool loops = true;
  } cases[] = {
      {"plain", {}, 7.68},
      {"a delayed row", {.cells = {{0, 0, {0, 0, 0, E, 0xE2}}}}, 7.92},
      {"a stop", {.cells = {{0, 0, {0, 0, 0, 15, 0}}}}, 0.02, false},
      {"a loop",
       {.cells = {{16, 0, {0, 0, 0, E, 0x60}}, {31, 0, {0, 0, 0, E, 0x62}}},
        .order = {0, 1},
        .patterns = 2},
       17.28},
      {"a loop at speed 1",
       {.cells = {{4, 0, {0, 0, 0, E, 0x60}}, {7, 0, {0, 0, 0, E, 0x62}}}, .tempo = 1},
       1.44},
      {"a jump and a break",
       {.cells = {{15, 0, {0, 0, 0, 11, 1}}, {15, 1, {0, 0, 0, 13, 0x10}}},
        .order = {0, 1},
        .patterns = 2},
       16 * .12 + 54 * .12},
      {"speed 0", {.tempo = 0}, 1.28},
      {"tempo 0", {.speed = 0}, 7.68},
      {"a restart position", {.order = {0, 0}, .restart = 1}, 15.36},
  };
  for (auto& c : cases)
    music::CheckLength(c.what, (*c.song.open())->info().Songs[0], c.length, c.loops, 1e-3);

  // Rates that are too low are raised, and the song stays as long.
  const auto stream = (*Song().open())->Render(0, {.SampleRate = 10});
  EXPECT_EQ((*stream)->info().Frames, int64_t(7.68 * 250));
}

TEST(XM, ReadsItsFile) {
  auto music = Song().open();
  const music::Info info = (*music)->info();
  EXPECT_EQ(info.Title + "|" + info.Comment, "a song|Made with a tracker");
  EXPECT_EQ(info.Instruments, std::vector<std::string>{"sine"});
  EXPECT_EQ(info.Channels, 2);

  // A stated length of two gigabytes costs no memory, and plays silence.
  const Song cut{.cells = {{0, 0, kC4}}, .typ = 0, .claimed = 0x7FFFFFFF};
  EXPECT_EQ(music::Play(cut.open(), 1).cut(0.1, 1).peak(0), 0);

  auto changed = [](size_t at, std::initializer_list<int> bytes, int size = 1 << 20) {
    FileWriter file = Song{.cells = {{0, 0, kC4}}}.write();
    file.at(at);
    for (int b : bytes) file.u8(b);
    file.raw().resize(std::min<size_t>(size, file.raw().size()));
    return Module::Parse(file.file()).err().text();
  };
  const std::string counts = "xm: a version or count FastTracker 2 does not read";
  EXPECT_EQ(changed(0, {'e'}), "xm: not a FastTracker 2 module");
  EXPECT_EQ(changed(0, {'E'}, 336), "xm: the file ends in its header");
  EXPECT_EQ(changed(58, {5, 1}), counts);
  EXPECT_EQ(changed(68, {3}), counts);
  EXPECT_EQ(changed(68, {34}), counts);
  EXPECT_EQ(changed(70, {1, 1}), counts);
  EXPECT_EQ(changed(72, {129}), counts);
  EXPECT_EQ(changed(60, {0xFF, 0xFF}), "xm: the file ends in its header");
  EXPECT_EQ(changed(336 + 7, {0xFF, 0xFF}), "xm: a pattern's data is longer than the pattern");
  EXPECT_EQ(changed(0, {'E'}, 336 + 9), "xm: the file ends in a pattern");
  const size_t instrument = 336 + 9 + 128 + 2;
  EXPECT_EQ(changed(instrument, {3, 0}), "xm: an instrument header is too short");
  EXPECT_EQ(changed(instrument + 27, {17}), "xm: an instrument has more than 16 samples");
  EXPECT_EQ(changed(0, {'E'}, int(instrument) + 270),
            "xm: the file ends in an instrument's sample headers");
}

TEST(XM, GivesTheSameSamplesHoweverItIsRead) {
  const Song song{.cells = {{0, 0, {49, 1, 0, 0, 0x47}},
                            {0, 1, {56, 1, 0xB4, 4, 0x48}},
                            {3, 0, {40, 1, 0, 27, 0x92}}},
                  .typ = 2};
  music::CheckStream(**song.open());
}

TEST(XM, SurvivesDamage) {
  init();
  const Song song{.cells = {{0, 0, {49, 1, 0, 9, 1}},
                            {1, 1, {56, 1, 0xB4, 21, 9}},
                            {2, 0, {40, 1, 0, E, 0x61}}},
                  .version = 0x103,
                  .typ = 2};
  music::CheckDamage(music::All()[0], song.write().file(), nullptr, 100, 300);
}

}  // namespace
}  // namespace zerovura::xm
