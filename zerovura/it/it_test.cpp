/*
 * Builds small modules in memory, opens them with Module::Parse and checks what comes out: pitch
 * and level of the sound, measured lengths, names, decoded samples and the texts of errors. Song
 * describes a module; its file() gives the bytes, which some tests overwrite at fixed offsets
 * before parsing, and open() parses them at once. The offsets follow the layout of an Impulse
 * Tracker header, so a change to what Song writes can move those behind the order list. The last
 * tests use extreme loops and damaged files.
 */
#include "zerovura/it/it.h"

#include <gtest/gtest.h>

#include "zerovura/it/modules_test.h"

namespace zerovura::it {
namespace {

// Levels are in dB, with -200 for silence. Half the volume, 32 of 64, takes 6 from -9.1 and gives
// -15.1; so does a globVol of 64 of 128. A sound wholly on the left has 6 more there than one in
// the middle. The pitches of the plain and the there-and-back case fit a loop of 32 values that
// takes 63 steps out and back: 261.34 * 32 / 63 is about 132.75.
TEST(IT, PlaysATone) {
  const Cell c5{0, 60, 1};
  const struct {
    const char* what;
    Song song;
    double pitch, left, right;
  } cases[] = {
      {"plain", {.cells = {c5}}, 261.34, -9.1, -9.1},
      {"high and soft", {.cells = {{0, 72, 1, 32}}}, 522.69, -15.1, -15.1},
      {"on the left", {.cells = {{0, 60, 1, 128}}}, 261.34, -3.1, -200},
      {"surround", {.cells = {{0, 60, 1, -1, "S91"}}}, 261.34, -9.1, -9.1},
      {"mono", {.cells = {c5}, .flags = 0}, 261.34, -3.1, -3.1},
      {"a disabled channel", {.cells = {c5}, .pans = Bytes(64, 0x80 | 32)}, 0, -200, -200},
      // The instrument and the sample together.
      {"a quiet instrument",
       {.cells = {c5}, .instruments = {{.globVol = 64}}},
       261.34,
       -15.1,
       -15.1},
      {"a MIDI device", {.cells = {c5}, .instruments = {{.midiChn = 3}}}, 0, -200, -200},
      // Two versions make room for more channels.
      {"two channels", {.cells = {c5}, .cwtv = 0x214, .cmwt = 0x202}, 261.34, -12.6, -12.6},
      {"eight channels",
       {.cells = {c5, {0, -1, -1, -1, "A06", 7}}, .cwtv = 0x217, .cmwt = 0x200},
       261.34,
       -14,
       -14},
      // The same wave there and back. The loop's first value doesn't come twice.
      {"there and back", {.cells = {c5}, .samples = {{.flags = 0x51}}}, 132.75, -9.1, -9.1},
  };
  for (auto& c : cases) {
    // The first half second is left out, so the start of the note doesn't count.
    const music::Sound sound = music::Play(c.song.open(), 2).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(0), c.pitch, 0.05) << c.what;
    EXPECT_NEAR(sound.level(0), c.left, 0.1) << c.what;
    EXPECT_NEAR(sound.level(1), c.right, 0.1) << c.what;
  }

  // Surround: one side is the other one upside down.
  const music::Sound sound = music::Play(cases[3].song.open(), 1);
  // Levels can't show this, as both sides have -9.1. The case is taken by its index, so a new one
  // must not go in before it.
  for (size_t i = 0; i < sound.sides[0].size(); i++)
    ASSERT_EQ(sound.sides[0][i], -sound.sides[1][i]);
}

// A tick lasts 2.5 / tempo seconds, 0.02 at tempo 125, so 64 rows of 6 ticks make 7.68. The loop
// plays rows 4 to 7 two more times: 8 * 0.12 = 0.96 on top. Both the break and the jump leave
// after 16 rows, 1.92, and play 64 more. In the slowing song row 0 has 32 ticks of 0.02, 0.64 in
// all; in row 1 the tempo falls from 125 to 94, one a tick, which adds 0.7358.
TEST(IT, MeasuresItsSongs) {
  const struct {
    const char* what;
    Song song;
    double length;
  } cases[] = {
      {"plain", {}, 7.68},
      {"a loop", {.cells = {{4, -1, -1, -1, "SB0"}, {7, -1, -1, -1, "SB2"}}}, 8.64},
      {"a delayed row", {.cells = {{9, -1, -1, -1, "SE3"}}}, 8.04},
      {"a longer row", {.cells = {{9, -1, -1, -1, "S63"}}}, 7.74},
      {"a break behind the end",
       {.cells = {{15, -1, -1, -1, "C50"}}, .order = {0, 1, 255, 255}, .patterns = 2},
       9.60},
      {"a jump",
       {.cells = {{15, -1, -1, -1, "B01"}}, .order = {0, 254, 1, 255, 255}, .patterns = 2},
       9.60},
      {"tempo 150", {.cells = {{0, -1, -1, -1, "T96"}}}, 6.40},
      {"speed 3", {.cells = {{0, -1, -1, -1, "A03"}}}, 3.84},
      {"slower and slower",
       {.cells = {{0, -1, -1, -1, "A20"}, {1, -1, -1, -1, "T01"}}, .rows = 2},
       1.3758},
      {"no such pattern", {.order = {150, 255, 255}}, 7.68},
      // Tempo 150 in a song with instruments, and a command without a sample to its note.
      {"an instrument without a sample",
       {.cells = {{0, 60, 1, -1, "T96"}}, .instruments = {{.smpNoteTable = {}}}},
       6.40},
      // More than an hour of rows that last five seconds.
      {"too long", {.cells = {{0, -1, -1, -1, "AFF"}}, .order = Bytes(20)}, -1},
  };
  for (auto& c : cases) {
    auto music = c.song.open();
    ASSERT_TRUE(music) << music.err().text();
    // The length of -1 stands for a song that measure() gives up on after an hour: it is passed as
    // just below zero, and without a loop.
    music::CheckLength(c.what, (*music)->info().Songs[0], std::max(c.length, -1e-9), c.length > 0,
                       0.005);
  }
}

// The song lasts 7.68 seconds, and part of a frame is dropped: 7.68 * 32769 = 251665.92 gives
// 251665. Two repeats make three passes, but a Length that is given decides alone.
TEST(IT, RendersAtItsOwnRates) {
  auto music = Song().open();
  const struct {
    music::RenderOptions options;
    int64_t rate, frames;
  } cases[] = {
      {{}, 44100, 338688},
      {{.SampleRate = 22050}, 32769, 251665},
      {{.SampleRate = 1000000}, 768000, 5898240},
      {{.Repeats = 2}, 44100, 3 * 338688},
      {{.Length = std::chrono::seconds(2), .Repeats = 2}, 44100, 88200},
  };
  for (auto& c : cases) {
    auto stream = (*music)->Render(0, c.options);
    EXPECT_EQ((*stream)->info().SampleRate, c.rate);
    EXPECT_EQ((*stream)->info().Frames, c.frames);
  }
  // There is one song, number 0, so CheckSong turns this down.
  EXPECT_FALSE((*music)->Render(1, {}));
}

TEST(IT, ReadsAHead) {
  // Channels 0, 63 and 9 have notes; 9 is muted below, which leaves two.
  Song song{.cells = {{0, 60, 1}, {1, 60, 1, -1, "", 63}, {1, 60, 1, -1, "", 9}}};
  song.pans[9] = 0x80;
  music::Info info = (*song.open())->info();
  EXPECT_EQ(info.Title, "a song");
  EXPECT_EQ(info.Channels, 2);
  EXPECT_EQ(info.Instruments, std::vector<std::string>{"sine"});
  // With instruments in the file their names replace those of the samples.
  song.instruments.resize(2);
  EXPECT_EQ((*song.open())->info().Instruments, (std::vector<std::string>{"lead", "lead"}));

  // A message with lines; what would lie behind the file's end isn't there.
  music::Data file = song.file();
  music::FileWriter more;
  // The text goes behind the old end of the file. Byte 46 gets the Message flag, 54 the length and
  // 58 minus 4 the offset, which is the old size. The length claims 9000 bytes where ten follow;
  // the carriage return becomes a new line and the spaces at the end go.
  more.bytes(*file).text("one\rtwo  ").at(46).u8(1).at(54).le<uint16_t>(9000);
  more.le<uint32_t>(file->size());
  EXPECT_EQ((*Module::Parse(more.file()))->info().Comment, "one\ntwo");
}

TEST(IT, RefusesWhatItCannotPlay) {
  // Overwrites bytes of a file that would otherwise open, and returns the error's text, which is
  // empty if the module is accepted.
  auto refused = [](size_t at, Bytes bytes, const Song& song = {}) {
    return Module::Parse(music::FileWriter().bytes(*song.file()).at(at).bytes(bytes).file())
        .err()
        .text();
  };
  const std::string_view many =
      "it: more orders, instruments, samples or patterns than Impulse Tracker has";
  EXPECT_EQ(refused(0, {'i'}), "it: not an Impulse Tracker module");
  // The counts are little-endian words: 2, 1 is 258 orders, over the 256 there is room for.
  EXPECT_EQ(refused(32, {2, 1}), many);
  EXPECT_EQ(refused(34, {101}), many);
  EXPECT_EQ(refused(36, {101}), many);
  EXPECT_EQ(refused(38, {201}), many);
  // The order list starts at 192, and 255 ends it, here at once. A list of nothing but 254, which
  // is skipped, has no pattern either.
  EXPECT_EQ(refused(192, {255}), "it: the order list has no pattern to play");
  EXPECT_EQ(refused(32, {1}), "it: the order list has no pattern to play");
  EXPECT_EQ(refused(0, {}, {.order = Bytes(256, 254)}),
            "it: the order list has no pattern to play");
  // The offsets follow three orders, at 195. This makes the first one at least 65536, far behind
  // the end.
  EXPECT_EQ(refused(195, {0, 0, 1}), "it: the file ends early");

  // Samples may name the same sound, but not more of it than a file of this size can hold.
  const std::string_view large = "it: a sample longer than the file can hold";
  EXPECT_EQ(refused(0, {}, {.samples = {{.length = 1 << 20}}}), large);
  EXPECT_EQ(refused(0, {}, {.samples = std::vector<SampleHead>(90, {.length = 2000})}), large);
  EXPECT_EQ(refused(0, {}, {.samples = std::vector<SampleHead>(90, {.length = 1000})}), "");
}

// Values of 8 bits are multiplied by 256; without a sign 128 is taken off first, so 1 gives -127 *
// 256 = -32512. In stereo the whole left side comes before the right. A packed block starts with
// its size, 3; the bytes 1, 2, 0 then hold two 9-bit values, lowest bits first, both 1. Summed
// once they are 1 and 2, summed twice 1 and 3. A way of storing that isn't supported leaves the
// sample empty but the module still opens.
TEST(IT, ReadsSamples) {
  const struct {
    const char* what;
    int flags, cvt;
    Bytes sound;
    std::vector<int16_t> left, right = {};
  } cases[] = {
      {"8 bits", 0x01, 1, {0x80, 1}, {-32768, 256}},
      {"8 bits without a sign", 0x01, 0, {0x80, 1}, {0, -32512}},
      {"16 bits", 0x03, 1, {1, 0x80, 2, 0}, {-32767, 2}},
      {"16 bits without a sign", 0x03, 0, {1, 0x80, 2, 0}, {1, -32766}},
      {"stereo", 0x05, 1, {1, 2, 3, 4}, {256, 512}, {768, 1024}},
      // Ways to store it that Impulse Tracker doesn't have.
      {"high byte first", 0x01, 3, {1, 2}, {}},
      {"differences", 0x01, 5, {1, 2}, {}},
      // Blocks of 9 bits a value: differences, and differences of those.
      {"packed", 0x09, 1, {3, 0, 1, 2, 0}, {256, 512}},
      {"packed differences", 0x09, 5, {3, 0, 1, 2, 0}, {256, 768}},
      {"packed in stereo", 0x0D, 1, {3, 0, 1, 2, 0, 3, 0, 2, 0, 0}, {256, 512}, {512, 512}},
  };
  for (auto& c : cases) {
    auto music =
        Song{.samples = {{.flags = c.flags, .cvt = c.cvt, .length = 2}}, .sound = c.sound}.open();
    const auto& s = static_cast<const Module&>(**music).smp[0];
    EXPECT_EQ(s.data[0], c.left) << c.what;
    EXPECT_EQ(s.data[1], c.right) << c.what;
  }
}

TEST(IT, ReadsOldInstruments) {
  // In the older layout the nodes stand at 504, a byte for each tick and magnitude.
  const Song song{.cells = {{0, 60, 1}}, .instruments = {{}}};
  const music::Data file = song.file();
  // With instruments in the file, the first offset behind the three orders is that of an
  // instrument.
  const size_t at = base::leat<uint32_t>(*file, 195);
  music::FileWriter old;
  // A format version of 0x100 at 42 selects the old layout. Its fade-out of 100 is read as 200.
  // The envelope falls from 64 to 0 in 10 ticks, 0.2 seconds, and 255 ends its nodes, hence loud
  // before 0.05 and silent from 0.25.
  old.bytes(*file).at(42).le<uint16_t>(0x100).at(at + 17).u8(1, 0, 0, 0, 0).at(at + 24);
  old.le<uint16_t>(100).u8(2, 1).at(at + 504).u8(0, 64, 10, 0, 255, 255);
  auto music = Module::Parse(old.file());
  const Instrument& ins = static_cast<const Module&>(**music).ins[0];
  EXPECT_EQ(ins.fadeOut, 200);
  EXPECT_EQ(ins.nna, 2);
  EXPECT_EQ(ins.dct, 1);
  EXPECT_EQ(ins.volEnv.num, 2);
  EXPECT_EQ(ins.volEnv.node(1).tick, 10);
  const music::Sound sound = music::Play(music, 1);
  EXPECT_GT(sound.cut(0, 0.05).level(0), -20);
  EXPECT_LT(sound.cut(0.25, 1).level(0), -80);
}

TEST(IT, EndsVoicesWithoutClicks) {
  // A sample of one loud value has an end that would be heard.
  const Song song{.cells = {{0, 60, 1}},
                  .samples = {{.flags = Sample::HasData, .length = 3000}},
                  .sound = Bytes(3000, 127)};
  const music::Sound sound = music::Play(song.open(), 2);
  // With steps below 0.02, coming down from 0.45 takes at least 23 frames. The peak is checked
  // too, since silence would pass this loop.
  for (size_t i = 1; i < sound.sides[0].size(); i++)
    ASSERT_LT(std::abs(sound.sides[0][i] - sound.sides[0][i - 1]), 0.02) << i;
  EXPECT_GT(sound.peak(0), 0.45);
  EXPECT_LT(sound.cut(1.9, 2).peak(0), 1e-6);
}

TEST(IT, PlaysAnyLoop) {
  // Tiny ones, some beyond the sample, far higher than anybody hears; and slides to the ends.
  for (int flags : {0x11, 0x51, 0x13, 0x57})
    for (auto [begin, end] :
         std::initializer_list<std::pair<uint32_t, uint32_t>>{{0, 5},
                                                              {0, 4},
                                                              {7, 8},
                                                              {30, 35},
                                                              {20, 0x7FFFFFFF},
                                                              {0xFFFFFFF0, 5},
                                                              {3, 0xFFFFFFFF}}) {
      // Note 119 is 59 semitones above 60, so it asks for about 30 times c5Speed, some 270 million
      // values a second. That passes a loop of five values over a thousand times in each frame at
      // 44100.
      Song song{.cells = {{0, 119, 1}, {1, -1, -1, -1, "FDF"}, {20, -1, -1, -1, "EDF"}},
                .samples = {{.flags = flags, .begin = begin, .end = end}},
                .c5Speed = 9000000};
      const music::Sound sound = music::Play(song.open(), 4);
      EXPECT_LE(sound.peak(0), 1);
    }
}

TEST(IT, KeepsAPingPongLoopInTune) {
  for (uint32_t length : {5, 6, 9}) {
    Song song{.cells = {{0, 60, 1}},
              .samples = {{.flags = 0x51, .length = length, .end = length}},
              .c5Speed = 4000};
    // The two halves lie on opposite sides of zero, so one trip out and back is one wave. Five
    // values take 9 steps, which is 444.4 Hz; counting an end twice would give 400.
    for (size_t i = 0; i < length; i++) song.sound[i] = i < length / 2 ? 0x90 : 0x70;
    EXPECT_NEAR(music::Play(song.open(), 1).pitch(0), 4000. / (2 * length - 1), 0.1) << length;
  }
}

TEST(IT, GivesTheSameSamplesHoweverItIsRead) {
  // randVol and randPan make notes differ at random, so the same samples can only come again if
  // each player draws the same numbers.
  const Song song{.cells = {{0, 60, 1, -1, "H48"},
                            {2, 67, 1, -1, "SD2", 1},
                            {4, 62, 1, 200, "D04"},
                            {6, 64, 1, -1, "Z30"},
                            {8, 64, 1, -1, "Q32"}},
                  .instruments = {{.nna = 3, .fadeOut = 20, .randVol = 50, .randPan = 40}},
                  .samples = {{.flags = 0x51}}};
  music::CheckStream(**song.open());
}

TEST(IT, SurvivesDamage) {
  // Has to come first, as All()[0] below is the format registered here.
  init();
  Instrument ins{.nna = 3, .dct = 1, .dca = 1, .fadeOut = 20, .randVol = 50, .filterCutoff = 0xC0};
  ins.volEnv = {.flags = 3, .num = 3, .loopEnd = 2, .nodes = {{{64, 0}, {20, 5}, {64, 10}}}};
  // The second sample is compressed and has a sustain loop, so damage reaches the unpacking as
  // well. Four rows of two ticks keep each run short.
  Song song{.cells = {{0, 60, 1, -1, "H48"},
                      {1, 67, 1, 200, "SD2", 1},
                      {1, 62, 1, -1, "G08"},
                      {2, 64, 2, 193, "Q32"},
                      {3, kOff, -1, -1, "O01"},
                      {3, 50, 2, -1, "L04", 2}},
            .samples = {{.flags = 0x51}, {.flags = 0x39, .susEnd = 20}},
            .speed = 2,
            .rows = 4};
  music::CheckDamage(music::All()[0], song.file(), nullptr, 200, 300);
  // The same song again in instrument mode, where envelopes, filters and the handling of duplicate
  // notes come in.
  song.instruments = {ins, ins};
  music::CheckDamage(music::All()[0], song.file(), nullptr, 200, 600);
}

}  // namespace
}  // namespace zerovura::it
