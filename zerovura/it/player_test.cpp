#include "zerovura/it/player.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "zerovura/it/mixer.h"
#include "zerovura/it/modules_test.h"

namespace zerovura::it {
namespace {

// A player whose voices end as the mixer ends them.
struct Playing {
  explicit Playing(const Song& song)
      : music(song.open()),
        module(static_cast<const Module&>(**music)),
        player(module, 44100),
        driver(module, 44100) {}
  void tick(int ticks = 1) {
    for (; ticks; ticks--) {
      player.update();
      driver.mixSamples(player);
    }
  }
  int voices() const {
    return int(std::ranges::count_if(player.sc, [](auto& v) { return v.is(SlaveChn::On); }));
  }

  music::Opened music;
  const Module& module;
  Player player;
  HqDriver driver;
};

// What the first channel's voice has after each tick.
template <typename Field>
std::vector<int> after(const Song& song, size_t ticks, Field field) {
  Playing p(song);
  std::vector<int> values;
  while (values.size() < ticks) {
    p.player.update();
    values.push_back(int(p.player.hc[0].slave->*field));
    p.driver.mixSamples(p.player);
  }
  return values;
}

constexpr int kLinear = Header::StereoOutput | Header::LinearSlides;
constexpr int kGxx = kLinear | Header::CompatibleGxx, kOld = kLinear | Header::OldEffects;

Cell with(std::string cmd, int row = 0) { return {row, 60, 1, -1, std::move(cmd)}; }
Cell only(int row, std::string cmd, int vol = -1) { return {row, -1, -1, vol, std::move(cmd)}; }

TEST(ITPlayer, MovesThePitch) {
  const struct {
    const char* what;
    std::vector<Cell> cells;
    std::vector<int> want;
    int speed = 4, flags = kLinear;
  } cases[] = {
      {"up", {with("F04")}, {8363, 8484, 8607, 8732}},
      {"down", {with("E12")}, {8363, 7836, 7343, 6881}},
      {"down, and on", {with("E12"), only(1, "E00")}, {8363, 7836, 7343, 7343, 6881}, 3},
      {"fine up", {with("FF3")}, {8454, 8454}},
      {"extra fine up", {with("FE3")}, {8385, 8385}},
      {"fine down", {with("EF3")}, {8272, 8272}},
      {"extra fine down", {with("EE3")}, {8340, 8340}},
      {"up by periods", {with("F04")}, {8363, 8441, 8521, 8602}, 4, Header::StereoOutput},
      {"down by periods", {with("E04")}, {8363, 8285, 8208, 8133}, 4, Header::StereoOutput},
      {"arpeggio", {with("J47")}, {8363, 10536, 12530, 8363, 10536, 12530}, 6},
      // Toward a note, which also the volume column can do, with speeds of its own.
      {"up to a note",
       {with(""), {1, 62, -1, -1, "G10"}},
       {8363, 8363, 8363, 8363, 8363, 8363, 8860, 9386, 9387, 9387},
       5},
      {"up to a note by the volume column",
       {with(""), {1, 62, -1, 193 + 4}},
       {8363, 8363, 8363, 8363, 8363, 8363, 8860, 9386, 9387, 9387},
       5},
      {"down to a note",
       {with(""), {1, 58, -1, -1, "G10"}},
       {8363, 8363, 8363, 8363, 8363, 8363, 7893, 7450, 7450, 7450},
       5},
      {"to a note at its own speed",
       {with("E10"), {1, 62, -1, -1, "G04"}, only(2, "E00")},
       {8363, 7893, 7893, 8007, 8007, 7557},
       2,
       kGxx},
      {"to a note at the last speed",
       {with("E10"), {1, 62, -1, -1, "G04"}, only(2, "E00")},
       {8363, 7893, 7893, 8007, 8007, 7892},
       2},
      {"vibrato", {with("H48")}, {8454, 8515, 8577, 8608}},
      {"fine vibrato", {with("U48")}, {8385, 8408, 8415, 8423}},
      {"old vibrato", {with("H48")}, {8363, 8183, 8037, 7950}, 4, kOld},
      {"vibrato by the volume column",
       {with(""), only(1, "", 203 + 8), only(2, "H40")},
       {8363, 8363, 8363, 8363, 8454},
       2},
      // One after the other in the volume column: down and up.
      {"down by the volume column", {with(""), only(1, "", 105 + 1)}, {8363, 8363, 8363, 8243}, 2},
      {"up by the volume column", {with(""), only(1, "", 115 + 1)}, {8363, 8363, 8363, 8484}, 2},
      // Sliding out of all bounds ends the note where it is.
      {"out of bounds",
       {with("F80"), only(1, "F00"), only(2, "F00"), only(3, "F00")},
       {8363, 11931, 11931, 20809, 20809, 81329, 81329, 81329},
       2,
       1},
  };
  for (auto& c : cases) {
    const Song song{.cells = c.cells, .flags = c.flags, .speed = c.speed};
    EXPECT_EQ(after(song, c.want.size(), &SlaveChn::frequency), c.want) << c.what;
  }
}

TEST(ITPlayer, MovesTheVolume) {
  const Cell half{0, 60, 1, 32};
  const struct {
    const char* what;
    std::vector<Cell> cells;
    std::vector<int> want;
    int flags = kLinear;
  } cases[] = {
      {"down", {with("D04")}, {64, 60, 56}},
      {"down by 15", {with("D0F")}, {49, 34, 19}},
      {"up by 15", {half, only(1, "DF0")}, {32, 32, 32, 47, 62, 64}},
      {"up by 15, once", {half, only(1, "DFF")}, {32, 32, 32, 47, 47, 47}},
      {"neither", {half, only(1, "D12")}, {32, 32, 32, 32, 32, 32}},
      {"fine down and up",
       {half, only(1, "DF2"), only(2, "D3F")},
       {32, 32, 32, 30, 30, 30, 33, 33, 33}},
      {"down to 0", {half, only(1, "D0E"), only(2, "D00")}, {32, 32, 32, 32, 18, 4, 4, 0, 0}},
      {"fine, by the volume column",
       {half, only(1, "", 65 + 3), only(2, "", 75 + 1)},
       {32, 32, 32, 35, 35, 35, 34, 34, 34}},
      {"by the volume column",
       {half, only(1, "", 85 + 3), only(2, "", 95)},
       {32, 32, 32, 32, 35, 38, 38, 35, 32}},
      {"with vibrato and portamento",
       {half, only(1, "K04"), only(2, "L40")},
       {32, 32, 32, 32, 28, 24, 24, 28, 32}},
      {"tremolo", {half, only(1, "R48")}, {32, 32, 32, 38, 43, 47}},
      {"old tremolo", {half, only(1, "R48")}, {32, 32, 32, 32, 38, 43}, kOld},
      // On for two ticks, off for one.
      {"tremor", {with("I21"), only(1, "I00")}, {64, 64, 0, 64, 64, 0}},
      {"old tremor", {with("I10"), only(1, "I00")}, {64, 64, 0, 64, 64, 0}, kOld},
      // A count of its own tells when a note starts again, here each second tick.
      {"again, and softer", {with("Q12"), only(1, "Q00")}, {64, 64, 63, 63, 62, 62}},
      {"again, and louder", {half, only(1, "QA1")}, {32, 32, 32, 34, 36, 38}},
      {"again, at two thirds", {half, only(1, "Q61")}, {32, 32, 32, 21, 14, 9}},
      {"again, at three halves", {half, only(1, "QE1")}, {32, 32, 32, 48, 64, 64}},
  };
  for (auto& c : cases) {
    const Song song{.cells = c.cells, .flags = c.flags, .speed = 3};
    EXPECT_EQ(after(song, c.want.size(), &SlaveChn::vol), c.want) << c.what;
  }
}

TEST(ITPlayer, MovesTheVolumeOfAll) {
  const std::pair<std::vector<Cell>, std::vector<int>> cases[] = {
      {{with("V40")}, {64, 64, 64}},
      {{with("M20")}, {64, 64, 64}},
      {{with("W08")}, {128, 120, 112}},
      {{with("WF8"), only(1, "W1F")}, {120, 120, 120, 121, 121, 121}},
      {{with("N04")}, {128, 120, 112}},
      {{with("NF4"), only(1, "N1F")}, {120, 120, 120, 122, 122, 122}},
  };
  for (auto& [cells, want] : cases)
    EXPECT_EQ(after({.cells = cells, .speed = 3}, want.size(), &SlaveChn::finalVol128), want)
        << cells[0].cmd;
}

TEST(ITPlayer, MovesThePan) {
  const std::pair<std::vector<Cell>, std::vector<int>> cases[] = {
      {{with("X00")}, {0, 0}},
      {{with("XFF")}, {64, 64}},
      {{with("S84")}, {17, 17}},
      {{with("S91"), only(1, "P04")}, {100, 100, 100, 100, 100, 100}},
      {{with("P04")}, {32, 36, 40}},
      {{with("P40")}, {32, 28, 24}},
      {{with("PF4"), only(1, "P2F")}, {36, 36, 36, 34, 34, 34}},
      {{with("Y18"), only(1, "Y00")}, {33, 33, 33, 34, 34, 34}},
      {{{0, 60, 1, 128 + 10}}, {10, 10}},
  };
  for (auto& [cells, want] : cases)
    EXPECT_EQ(after({.cells = cells, .speed = 3}, want.size(), &SlaveChn::finalPan), want)
        << cells[0].cmd;
}

TEST(ITPlayer, BeginsAndEndsNotesOnTime) {
  const struct {
    const char* what;
    std::vector<Cell> cells;
    std::vector<int> voices;  // that play after each tick
  } cases[] = {
      {"cut at once", {with("SC0")}, {1, 0, 0}},
      {"cut", {with("SC2")}, {1, 1, 0}},
      {"late", {with("SD0")}, {0, 1, 1}},
      {"later", {with("SD2")}, {0, 0, 1}},
      {"too late", {with("SD3"), {1}}, {0, 0, 0, 0}},
      {"a note that cuts", {with(""), {1, kCut}}, {1, 1, 1, 0}},
      {"a note that releases", {with(""), {1, kOff}}, {1, 1, 1, 1}},
      // Nothing plays that could end.
      {"ends without a note", {{0, kOff, 1}, {1, kCut, 1}, {2, kFade}}, {0, 0, 0, 0, 0, 0, 0, 0}},
      {"no such sample",
       {{0, 60, 2}, {1, 60, 0}, {2, 60, 101, -1, "G01"}},
       {0, 0, 0, 0, 0, 0, 0, 0}},
  };
  for (auto& [what, cells, want] : cases)
    for (bool instruments : {false, true}) {
      Song song{.cells = cells, .speed = 3};
      if (instruments) song.instruments = {{}};
      Playing p(song);
      std::vector<int> voices;
      while (voices.size() < want.size()) {
        p.tick();
        voices.push_back(p.voices());
      }
      EXPECT_EQ(voices, want) << what << (instruments ? " with instruments" : "");
    }
}

TEST(ITPlayer, RepeatsOnlyTheCommandsOfADelayedRow) {
  // The second channel delays the first one's note and fine slide.
  const Song song{.cells = {{0, 60, 1, -1, "DF1"}, {0, -1, -1, -1, "SE2", 1}}, .speed = 1};
  EXPECT_EQ(after(song, 5, &SlaveChn::vol), (std::vector<int>{63, 62, 61, 61, 61}));
}

TEST(ITPlayer, TakesASampleFromItsMiddle) {
  const std::vector<std::pair<std::vector<Cell>, int>> cases = {
      {{with("O01")}, 256}, {{with("SA1"), with("O02", 1)}, 66048}, {{with("OFF")}, 0}};
  for (auto& [cells, want] : cases) {
    Song song{.cells = cells, .samples = {{.flags = 1, .length = 67000}}, .speed = 1};
    if (want == 0) song.samples[0].length = 10000;
    song.sound.resize(67000);
    Playing p(song);
    for (size_t row = 1; row < cells.size(); row++) p.tick();
    p.player.update();
    EXPECT_EQ(p.player.sc[0].samplingPosition, want);
  }
}

TEST(ITPlayer, FollowsEnvelopes) {
  Instrument ins{.fadeOut = 512};
  ins.volEnv = {.flags = Envelope::On | Envelope::Sustain,
                .num = 3,
                .susBegin = 1,
                .susEnd = 1,
                .nodes = {{{64, 0}, {32, 2}, {0, 4}}}};
  Song song{.cells = {{0, 60, 1}, {1, kOff}}, .instruments = {ins}, .speed = 4};
  // Down to the sustained node, and on after the release. Without an envelope it fades.
  EXPECT_EQ(after(song, 8, &SlaveChn::finalVol128),
            (std::vector<int>{128, 96, 64, 64, 64, 32, 0, 0}));

  song.instruments[0].volEnv = {};
  EXPECT_EQ(after(song, 6, &SlaveChn::finalVol128), (std::vector<int>{128, 128, 128, 128, 64, 0}));

  // A pitch envelope is in half semitones; the pan goes as far as there is room.
  ins = {};
  ins.pitchEnv = {.flags = Envelope::On, .num = 2, .nodes = {{{0, 0}, {24, 2}}}};
  ins.panEnv = {.flags = Envelope::On, .num = 2, .nodes = {{{0, 0}, {-32, 2}}}};
  song = {.cells = {{0, 60, 1, 128 + 48}}, .instruments = {ins}};
  EXPECT_EQ(after(song, 4, &SlaveChn::frequency), (std::vector<int>{8363, 11827, 16726, 16726}));
  EXPECT_EQ(after(song, 4, &SlaveChn::finalPan), (std::vector<int>{48, 40, 32, 32}));
}

TEST(ITPlayer, LetsNotesSoundOn) {
  // Four notes in four rows; which voices are left, and how they end.
  const struct {
    const char* what;
    Instrument ins;
    std::array<int, 4> notes;
    int voices;
    uint16_t flag;  // of the first note's voice
  } cases[] = {
      {"cut", {.nna = 0}, {60, 60, 62, 60}, 1, 0},
      {"continue", {.nna = 1}, {60, 60, 62, 60}, 4, 0},
      {"off", {.nna = 2}, {60, 60, 62, 60}, 4, SlaveChn::NoteOff | SlaveChn::Fading},
      {"fade", {.nna = 3}, {60, 60, 62, 60}, 4, SlaveChn::Fading},
      // Notes of the same pitch end each other, or all notes of the instrument.
      {"the same note ends", {.nna = 1, .dct = 1, .dca = 0}, {60, 60, 62, 60}, 2, 0},
      {"the same note fades",
       {.nna = 1, .dct = 1, .dca = 2},
       {60, 60, 62, 60},
       4,
       SlaveChn::Fading},
      {"other notes sound on", {.nna = 1, .dct = 1, .dca = 2}, {60, 61, 62, 63}, 4, 0},
      {"the same instrument is released",
       {.nna = 1, .dct = 3, .dca = 1},
       {60, 61, 62, 63},
       4,
       SlaveChn::NoteOff | SlaveChn::Fading},
      {"the same sample ends", {.nna = 1, .dct = 2, .dca = 0}, {60, 61, 62, 63}, 1, 0},
  };
  for (auto& c : cases) {
    Song song{.instruments = {c.ins}, .speed = 2};
    for (int row = 0; row < 4; row++) song.cells.push_back({row, c.notes[row], 1});
    Playing p(song);
    p.tick(8);
    EXPECT_EQ(p.voices(), c.voices) << c.what;
    const uint16_t ends = SlaveChn::NoteOff | SlaveChn::Fading;
    if (c.voices == 4) {
      EXPECT_EQ(p.player.sc[0].flags & ends, c.flag) << c.what;
    }
  }

  // What is silent never sounds on; and S7x ends what does, or decides for the next one.
  const struct {
    const char* what;
    std::vector<Cell> cells;
    int voices;
  } rows[] = {
      {"silent", {{0, 60, 1, 0}, {1, 60, 1}}, 1},
      {"cut", {{0, 60, 1}, {1, 60, 1}, only(2, "S70")}, 1},
      {"the last note is to end", {{0, 60, 1, -1, "S73"}, {1, 60, 1}}, 1},
      {"the last note is to continue", {{0, 60, 1, -1, "S74"}, {1, 60, 1}}, 2},
  };
  for (auto& [what, cells, voices] : rows) {
    Playing p({.cells = cells, .instruments = {{.nna = 1}}, .speed = 2});
    p.tick(6);
    EXPECT_EQ(p.voices(), voices) << what;
  }
}

TEST(ITPlayer, TakesTheVoiceThatIsMissedLeast) {
  // 256 notes sound on; the quietest is the tenth. The next note takes its voice.
  Song song{.instruments = {{.nna = 1}}, .speed = 1};
  for (int row = 0; row < 6; row++)
    for (int channel = 0; channel < 64; channel++)
      if (row < 4 || channel < row - 3)
        song.cells.push_back({row, 60 + row, 1, row == 0 && channel == 9 ? 5 : 40, "", channel});
  Playing p(song);
  p.tick(4);
  EXPECT_EQ(p.voices(), 256);
  EXPECT_EQ(p.player.sc[9].note, 60);
  p.tick();
  EXPECT_EQ(p.voices(), 256);
  EXPECT_EQ(p.player.sc[9].note, 64);
  EXPECT_EQ(p.player.hc[0].slave, &p.player.sc[9]);
  // Without a free voice a note starts again where it is.
  Song again = song;
  again.cells.push_back({5, -1, -1, -1, "Q01", 20});
  Playing q(again);
  q.tick(6);
  EXPECT_EQ(q.voices(), 256);
  EXPECT_TRUE(q.player.hc[20].voice());
}

TEST(ITPlayer, ReleasesSustainedLoops) {
  const Song song{.cells = {with(""), {1, kOff}},
                  .samples = {{.flags = 0x71, .susBegin = 4, .susEnd = 20}},
                  .speed = 1};
  Playing p(song);
  const SlaveChn& v = p.player.sc[0];
  p.tick();
  EXPECT_EQ(std::tuple(v.loopMode, v.loopBegin, v.loopEnd), std::tuple(SlaveChn::Forward, 4, 20));
  p.tick();
  EXPECT_EQ(std::tuple(v.loopMode, v.loopBegin, v.loopEnd), std::tuple(SlaveChn::PingPong, 0, 32));
}

TEST(ITPlayer, LeavesPingPongLoopsForward) {
  // Whatever way a voice was going: released, it plays to its end; and again, from its start.
  for (int row = 1; row < 12; row++) {
    Song song{.cells = {with(""), {row, kOff}},
              .samples = {{.flags = 0xA1, .length = 3200, .susEnd = 1600}},
              .sound = Bytes(3200, 100),
              .speed = 1,
              .c5Speed = 100'000};
    Playing released(song);
    released.tick(row + 4);
    EXPECT_EQ(released.voices(), 0) << row;

    song.cells[1] = only(row, "Q01");
    song.samples = {{.flags = 0x51, .length = 3200, .begin = 1600, .end = 3200}};
    song.c5Speed = 50'000;
    Playing again(song);
    again.tick(row + 1);
    EXPECT_NEAR(again.player.hc[0].slave->samplingPosition, 1000, 1) << row;
  }
}

TEST(ITPlayer, ControlsFilters) {
  const struct {
    std::string cmd;
    int cutoff, resonance;
    std::string macro = {};  // for SF0
  } cases[] = {
      {"", 127, 0},
      {"Z40", 0x40, 0},
      {"Z85", 127, 40},
      {"Z90", 127, 0},
      {"Z40", 0x21, 0, "F0 F0 00 21"},
      {"Z40", 127, 0x40, "F0F001z"},
      {"Z40", 127, 0, "F0F09090F000z"},
      // F at the space and F0 after it; the second one begins the message.
      {"Z40", 0x40, 0, "F 0F000z"},
      {"Z40", 127, 0, "F0F000zFC"},
      {"Z40", 60, 0, "F0F000n"},
      {"Z40", 64, 0, "F0F000x"},
      {"Z40", 1, 0, "F0F000u"},  // a new note has no volume yet, which is sent as 1
  };
  for (auto& c : cases) {
    Song song{.cells = {with(c.cmd)}, .special = Header::Midi};
    music::FileWriter file;
    const music::Data plain = song.file();
    // The macros follow the tables, where the first sample's head is; so it moves to the end.
    const size_t macros = 192 + 3 + 8;
    MidiData midi = static_cast<const Module&>(**Song().open()).midiData;
    if (!c.macro.empty()) {
      std::fill_n(&midi[kParameterMacros], 32, 0);
      std::ranges::copy(c.macro, &midi[kParameterMacros]);
    }
    const auto moved = uint32_t(midi.size());
    file.bytes({plain->begin(), plain->begin() + macros}).bytes(midi);
    file.bytes({plain->begin() + macros, plain->end()});
    for (size_t at : {size_t(195), size_t(199), macros + moved + 72})
      file.at(at).le<uint32_t>(base::leat<uint32_t>(file.raw(), at) + moved);
    auto music = Module::Parse(file.file());
    ASSERT_TRUE(music);
    Player player(static_cast<const Module&>(**music), 44100);
    player.update();
    EXPECT_EQ(player.filterParameters[0], c.cutoff) << c.cmd << c.macro;
    EXPECT_EQ(player.filterParameters[64], c.resonance) << c.cmd << c.macro;
    EXPECT_EQ(player.filterParameters[1], 127);
  }

  // A closed filter takes from a high note, and hardly from a low one.
  for (auto [note, lost] : {std::pair(36, 1.), {96, 20.}}) {
    Song song{.cells = {{0, note, 1}}, .instruments = {{}}};
    const double open = music::Play(song.open(), 1).level(0);
    song.instruments[0].filterCutoff = 0x80 | 40;
    const double closed = music::Play(song.open(), 1).level(0);
    if (note == 36) {
      EXPECT_NEAR(open - closed, 0, lost);
    } else {
      EXPECT_GT(open - closed, lost);
    }
  }
}

TEST(ITPlayer, VariesNotesByChanceOfItsOwn) {
  Playing none({});
  for (int byte : {0xCA, 0xC6, 0x6B, 0xCF}) EXPECT_EQ(none.player.random(), byte);

  // The first two numbers, signed, are -54 and -58.
  Playing p({.cells = {{0, 60, 1}}, .instruments = {{.randVol = 50, .randPan = 64}}});
  p.tick();
  EXPECT_EQ(p.player.sc[0].smpVol, 128 + 128 * -42 / 199);
  EXPECT_EQ(p.player.sc[0].pan, 32 - 29);
}

TEST(ITPlayer, SwingsSamplesOfTheirOwn) {
  // An automatic vibrato that gets as deep as 2 after a while: up for half of its time.
  const Song song{.cells = {with("")}, .samples = {{.vibrato = {64, 2, 255, 2}}}};
  EXPECT_EQ(after(song, 6, &SlaveChn::frequency),
            (std::vector<int>{8363, 8363, 8363, 8378, 8378, 8363}));
}

}  // namespace
}  // namespace zerovura::it
