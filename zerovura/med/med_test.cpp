/*
 * Builds small modules in memory and checks what the player makes of them. A Tune holds a few
 * cells and settings, and module() turns them into a Module with one instrument, a looped sine
 * unless the case changes it, and measures its song. From there the tests go different ways: they
 * play the stream and measure its tone, step a Player on a bare chip and compare a register tick
 * by tick, or read the length that describe() found. A case sets just the fields that matter to
 * it, and the rest keep their defaults.
 */
#include "zerovura/med/med.h"

#include <gtest/gtest.h>

#include "zerovura/med/player.h"
#include "zerovura/med/reader.h"
#include "zerovura/music/players_test.h"

namespace zerovura::med {
namespace {

constexpr int kLoop = -1;  // as long as the sample

// A module made in memory, whose first instrument is a looped sine.
struct Tune {
  // row and track count from 0, instr from 1. A note of 0 is none, and -1 is a note off.
  struct Entry {
    int row, track, note, instr;
    std::vector<Command> commands;
  };
  std::vector<Entry> cells;
  int rows = 4, tracks = 4, blocks = 1;
  std::vector<int64_t> order = {0};
  // With these a tick lasts about 0.02 s and a row six ticks, so the four default rows take 0.48
  // s.
  int64_t tempo = 33, speed = 6, flags = 0, flags2 = 0, version = 1;
  bool vol7 = false;
  int loop = kLoop;
  // Runs after the sine and its loop are set, so it may alter the instrument or replace it whole,
  // as synth does.
  std::function<void(Instrument&)> change;

  std::shared_ptr<Module> module() const {
    auto m = std::make_shared<Module>();
    m->Version = version;
    Instrument sine{.Octaves = {samplesOf(music::SineWave())}, .Volume = 64};
    sine.LoopLen = loop == kLoop ? std::ssize(sine.Octaves[0]) : loop;
    if (change) change(sine);
    m->Instruments.push_back(sine);

    BlockWriter writer(tracks, rows);
    for (int row = 0; row < rows; row++)
      for (int track = 0; track < tracks; track++) {
        Cell cell;
        std::vector<Command> commands;
        for (auto& e : cells) {
          if (e.row != row || e.track != track) continue;
          cell = {.Note = int16_t(e.note), .Instr = uint8_t(e.instr)};
          commands = e.commands;
        }
        writer.add(cell, commands);
      }
    writer.block().vol7 = vol7;
    Song song{.Order = order, .Tempo = tempo, .Speed = speed, .Flags = flags, .Flags2 = flags2};
    song.Blocks.assign(blocks, writer.take());
    song.Tracks = tracks;
    song.TrackVol.assign(tracks, 64);
    m->Songs.push_back(song);
    m->describe();
    return m;
  }
  music::Opened open() const { return music::Opened(module()); }
};

using Values = std::vector<int>;

// A register of the first voice after each tick.
Values after(const Tune& tune, size_t ticks, bool volumes = false) {
  // No sound is rendered: step() writes the registers, and they are read right after it.
  auto module = tune.module();
  paula::Paula chip(tune.tracks, 44100, paula::Model::NoFilters);
  Player player(*module, 0, &chip);
  chip.MinPeriod = player.lowestPeriod();
  Values values;
  while (values.size() < ticks) {
    player.step();
    values.push_back(int(volumes ? chip.Voices[0].volume : chip.Voices[0].period));
  }
  return values;
}

// The size of want also says how many ticks to run.
struct Row {
  const char* what;
  Tune tune;
  Values want;
};

std::vector<Tune::Entry> note(int n, std::vector<Command> commands = {}) {
  return {{0, 0, n, 1, std::move(commands)}};
}

// Levels are in dB: half the volume, 32 of 64, lies 6 below full. One of eight tracks does too, as
// Render's gain goes from 2 / 4 to 2 / 8.
TEST(MED, PlaysATone) {
  const struct {
    const char* what;
    Tune tune;
    music::Tone tone;
  } cases[] = {
      {"a note", {.cells = note(13)}, {0, 258.97, -9.1}},
      {"on the second track", {.cells = {{0, 1, 13, 1}}}, {1, 258.97, -9.1}},
      {"volume in decimal", {.cells = note(13, {{0x0C, 0x32}})}, {0, 258.97, -15.1}},
      {"volume in hex", {.cells = note(13, {{0x0C, 0x20}}), .flags = 0x10}, {0, 258.97, -15.1}},
      {"volume up to 127",
       {.cells = note(13, {{0x0C, 0x3F}}), .flags = 0x10, .vol7 = true},
       {0, 258.97, -15.1}},
      {"an instrument switched off",
       {.cells = note(13), .change = [](Instrument& in) { in.Disabled = true; }},
       {0, 0, -200}},
      {"one of eight tracks", {.cells = note(13), .tracks = 8}, {0, 258.97, -15.1}},
  };
  for (auto& c : cases) {
    Tune tune = c.tune;
    // 64 rows take over 7 s, so the note is not struck again in the part that is measured.
    tune.rows = 64;
    music::CheckTone(c.what, music::Play(tune.open(), 2).cut(0.5, 1.5), c.tone);
  }
}

TEST(MED, RunsCommands) {
  // Note 13 has a period of 428. The arpeggio 0x37 goes through the note, 3 semitones above (360)
  // and 7 above (286). Toward a note, the second row holds 428 for its first tick, falls by 30 to
  // 398, and then stops at the 381 of note 15 rather than pass it at 368.
  const Row periods[] = {
      {"arpeggio", {.cells = note(13, {{0, 0x37}})}, {428, 360, 286, 428, 360, 286}},
      {"up", {.cells = note(13, {{1, 5}})}, {423, 418, 413}},
      {"up, after the first tick", {.cells = note(13, {{1, 5}}), .flags = 0x20}, {428, 423, 418}},
      {"down", {.cells = note(13, {{2, 5}})}, {433, 438, 443}},
      {"up once", {.cells = note(13, {{0x11, 5}})}, {423, 423}},
      {"down once, by 15 at most", {.cells = note(13, {{0x12, 0x25}})}, {443, 443}},
      {"toward a note",
       {.cells = {{0, 0, 13, 1}, {1, 0, 15, 0, {{3, 30}}}}, .speed = 3},
       {428, 428, 428, 428, 398, 381, 381, 381, 381}},
      {"vibrato", {.cells = note(13, {{0x14, 0x48}})}, {428, 434, 439, 442, 443, 442}},
      {"vibrato, doubled", {.cells = note(13, {{0x04, 0x44}})}, {428, 434, 439, 442, 443, 442}},
      {"a finetune of its own note", {.cells = note(13, {{0x15, 7}})}, {407, 407}},
      {"a delayed note", {.cells = note(13, {{0x1F, 0x20}})}, {0, 0, 428}},
      {"above three octaves", {.cells = note(37)}, {214}},
      {"above three octaves, as it is", {.cells = note(37), .flags2 = 0x80, .version = 2}, {107}},
      {"above four octaves, transposed",
       {.cells = note(49),
        .flags2 = 0x80,
        .version = 2,
        .change = [](Instrument& in) { in.Transpose = 1; }},
       {101}},
  };
  for (auto& [what, tune, want] : periods) EXPECT_EQ(after(tune, want.size()), want) << what;

  // In the slide up, one command sets the volume to 10 and the next adds 2 a tick, from the first
  // tick on. Hold 4 keeps 64 for four ticks, and Decay 16 brings it to 0 in five more.
  const Row volumes[] = {
      {"a slide down", {.cells = note(13, {{0x0D, 0x02}})}, {62, 60, 58}},
      {"a slide up", {.cells = note(13, {{0x0C, 0x10}, {0x0A, 0x20}})}, {12, 14, 16}},
      {"cut after two ticks", {.cells = note(13, {{0x18, 2}})}, {64, 64, 0, 0}},
      {"down once", {.cells = note(13, {{0x1B, 4}})}, {60, 60}},
      {"tremolo", {.cells = note(13, {{0x0C, 0x32}, {0x07, 0x88}})}, {32, 32, 54, 63, 54, 32}},
      {"a note off", {.cells = {{0, 0, 13, 1}, {1, 0, -1, 0}}, .speed = 2}, {64, 64, 0}},
      {"held, then fading",
       {.cells = note(13), .change = [](Instrument& in) { in.Hold = 4, in.Decay = 16; }},
       {64, 64, 64, 64, 51, 38, 26, 13, 0, 0}},
  };
  for (auto& [what, tune, want] : volumes) EXPECT_EQ(after(tune, want.size(), true), want) << what;
}

TEST(MED, PlaysTheRightOctave) {
  // Two octaves, the second one twice as long: low notes take that.
  const Tune tune{.cells = note(13), .rows = 64, .change = [](Instrument& in) {
                    in.Type = 3;
                    in.Octaves.emplace_back();
                    // Each sample twice makes a wave twice as long, which sounds an octave lower,
                    // so the pitch tells which octave was taken.
                    for (int8_t s : in.Octaves[0]) in.Octaves[1].insert(in.Octaves[1].end(), 2, s);
                  }};
  EXPECT_NEAR(music::Play(tune.open(), 1).pitch(0), 258.97 / 2, 0.1);
  Tune high = tune;
  high.cells = note(25);
  EXPECT_NEAR(music::Play(high.open(), 1).pitch(0), 258.97, 0.1);
}

TEST(MED, RunsSyntheticInstruments) {
  const auto flat = std::make_shared<const Samples>(128, int8_t(-64));
  auto synth = [&](std::vector<uint8_t> volume, std::vector<uint8_t> wave, int speed = 1) {
    // The lambda copies the programs and flat, as the Tune is used after this call has returned.
    return Tune{.cells = note(37), .rows = 64, .change = [=](Instrument& in) {
                  in = {.Type = -1, .Volume = 64, .VolTable = volume, .WaveTable = wave};
                  in.VolSpeed = speed;
                  in.Waves = {std::make_shared<const Samples>(samplesOf(music::SineWave())), flat};
                }};
  };
  // Bytes up to 0x40 set the volume. Here 0xF2 slides down, 0xF1 waits, 0xFE jumps within the
  // program and 0xFF ends it. In the last case 0xFA in the wave program sends the volume program
  // to its position 2, the 0x30, so 48 follows from the third tick.
  const Row volumes[] = {
      {"a slide", synth({0x40, 0xF2, 1, 0xFF}, {0}), {64, 63, 62, 61}},
      {"a program without an end", synth({0x40, 0xF2, 1}, {0}), {64, 63, 62, 61}},
      {"a loop", synth({0x10, 0x20, 0xFE, 0}, {0}), {16, 32, 16, 32}},
      {"a wait", synth({0x10, 0xF1, 1, 0x20, 0xFF}, {0}), {16, 16, 16, 32, 32}},
      {"half the speed", synth({0x10, 0x20, 0xFF}, {0}, 2), {16, 16, 32, 32}},
      {"a speed of 0", synth({0xF0, 0}, {0}), {64, 64}},
      {"a waveform as envelope", synth({0xF4, 1, 0xFF}, {0}), {16, 16}},
      {"a jump by the other program",
       synth({0x10, 0xFF, 0x30, 0xFF}, {0, 0xFA, 2, 0xFF}),
       {16, 16, 48, 48}},
  };
  for (auto& [what, tune, want] : volumes) EXPECT_EQ(after(tune, want.size(), true), want) << what;

  // 0xFC opens a list of semitones that 0xFD closes: 0, 7 and 12 give 428, 286 and 214. Without
  // 0xFD the end of the program closes it.
  const Row periods[] = {
      {"a slide", synth({0x40, 0xFF}, {0, 0xF2, 3, 0xFF}), {428, 431, 434, 437}},
      {"arpeggio", synth({0x40, 0xFF}, {0xFC, 0, 7, 12, 0xFD, 0, 0xFF}), {428, 286, 214, 428, 286}},
      {"arpeggio without its end", synth({0x40, 0xFF}, {0xFC, 0, 7, 0xFF}), {428, 286, 428, 286}},
      {"vibrato", synth({0x40, 0xFF}, {0xF4, 64, 0xF5, 128, 0xFF}), {428, 428, 439, 443}},
  };
  for (auto& [what, tune, want] : periods) EXPECT_EQ(after(tune, want.size()), want) << what;

  EXPECT_NEAR(music::Play(synth({0x40, 0xFF}, {0, 0xFF}).open(), 1).pitch(0), 258.97, 0.1);
}

TEST(MED, MeasuresItsSongs) {
  const int64_t stop = Song::kStop;
  // Lengths are in seconds. Two rows played three times and the two after them make eight rows,
  // 0.96. The stop in the order comes in the 24th tick, which is then not counted, so 23 ticks
  // make 0.46. In beats a minute a tick lasts 2.5 / tempo, so 125 gives 0.02.
  const struct {
    const char* what;
    Tune tune;
    double length;
    bool loops = true;
  } cases[] = {
      {"four rows", {}, 0.48},
      {"two rows repeat", {.cells = {{0, 0, 0, 0, {{0x16, 0}}}, {1, 0, 0, 0, {{0x16, 2}}}}}, 0.96},
      {"a row held for two more", {.cells = {{0, 0, 0, 0, {{0x1E, 2}}}}}, 0.72},
      {"an end", {.cells = {{1, 0, 0, 0, {{0x0F, 0xFE}}}}}, 0.12, false},
      {"on to the next position", {.cells = {{1, 0, 0, 0, {{0x0F, 0}}}}, .order = {0, 0}}, 0.48},
      {"on to its third row", {.cells = {{1, 0, 0, 0, {{0x1D, 2}}}}, .order = {0, 0}}, 0.48},
      {"half the speed", {.cells = {{0, 0, 0, 0, {{0x09, 3}}}}}, 0.24},
      {"a stop in the order", {.order = {0, stop}}, 0.46, false},
      {"a jump, and a block that does not exist", {.order = {0, 7, Song::kJump - 0}}, 0.48},
      {"a jump to a block that does not exist", {.order = {7, Song::kJump - 0}}, 0, false},
      {"no order", {.order = {}}, 0, false},
      {"an old tempo", {.tempo = 6}, 24 * 2.5 * 6 / 733.8401379310345},
      {"beats a minute", {.tempo = 125, .flags2 = 0x23}, 0.48},
      {"no beats", {.tempo = 0, .flags2 = 0x23}, 24 * 2.5},
      {"very many beats", {.tempo = 65535, .flags2 = 0x3F}, 24 * 2.5 / 2040},
      {"eight channels", {.tempo = 12, .flags = 0x40}, 24 * 2.5 / 99},
      {"eight channels, slowly", {.tempo = 1, .flags = 0x40}, 24 * 2.5 / 179},
  };
  for (auto& c : cases)
    music::CheckLength(c.what, c.tune.module()->info().Songs[0], c.length, c.loops, 0.0101);
}

TEST(MED, GivesTheSameSamplesHoweverItIsRead) {
  // Arpeggio and vibrato change the period from tick to tick, so a read that lost its place would
  // show.
  const Tune tune{.cells = {{0, 0, 13, 1, {{0, 0x37}}}, {1, 1, 25, 1, {{0x14, 0x48}}}}};
  music::CheckStream(*tune.module());
}

}  // namespace
}  // namespace zerovura::med
