// A second of sound from songs that keep their players busy: every voice plays, and notes
// begin all the time.

#include <benchmark/benchmark.h>

#include "base/bytes.h"
#include "zerovura/music/music.h"
#include "zerovura/oplmidi/oplmidi.h"
#include "zerovura/sf2/synth.h"
#include "zerovura/zerovura.h"
#include "zoruduzo/zoruduzo.h"

using base::ByteWriter;
using namespace zerovura;

// Four voices play the samples of a Future Composer module.
static std::vector<uint8_t> fc() {
  ByteWriter file;
  file.text("SMOD").be<uint32_t>(13);
  for (uint32_t offset : {0x100, 0x200, 0x300}) file.be<uint32_t>(offset).be<uint32_t>(0);
  file.be<uint32_t>(0x400).be<uint32_t>(0).be<uint16_t>(500).be<uint16_t>(0).be<uint16_t>(500);
  file.bytes.resize(100);
  for (uint8_t transpose : {0, 4, 7, 12}) file.add(std::array<uint8_t, 3>{0, transpose, 0});
  file.bytes.push_back(6);  // ticks a row
  file.bytes.resize(0x100);
  for (uint8_t row = 0; row < 32; row++)
    file.add(std::array<uint8_t, 2>{uint8_t(20 + row % 12), 0});
  file.bytes.resize(0x200);
  file.add(std::array<uint8_t, 4>{0xE2, 0, 0, 0xE1});
  file.bytes.resize(0x300);
  file.add(std::array<uint8_t, 7>{1, 0, 2, 4, 0, 64, 0xE1});
  file.bytes.resize(0x400);
  for (int i = 0; i < 1000; i++) file.bytes.push_back(uint8_t(i * i));
  return file.bytes;
}

// Sixteen voices of HivelyTracker, with changing squares and filters.
static std::vector<uint8_t> hvl() {
  ByteWriter file;
  file.text("HVL").add(std::array<uint8_t, 13>{1, 0, 0, 0, 1, 12 << 2, 0, 32, 0, 1, 0, 50, 2});
  for (uint8_t voice = 0; voice < 16; voice++) file.add(std::array<uint8_t, 2>{0, voice});
  for (uint8_t step = 0; step < 32; step++)
    file.add(std::array<uint8_t, 5>{uint8_t(20 + step % 12), 1, 0, 0, 0});
  file.add(std::array<uint8_t, 22>{64, 4 << 3 | 5, 1, 64, 1, 64, 255, 1, 64, 0, 0,
                                   0,  1,          0, 4,  8, 1,  31,  1, 63, 1, 1});
  file.add(std::array<uint8_t, 5>{4, 3, 1, 0x11, 0});
  return file.bytes;
}

// Four voices of a ProTracker module of 300 KB: a note and an effect in each row.
static std::vector<uint8_t> mod() {
  constexpr int kPatterns = 40;
  std::vector<uint8_t> file(1084 + kPatterns * 1024 + 2 * 2 * 65500);
  for (size_t sample : {0, 1}) {
    uint8_t* head = &file[20 + 30 * sample];
    base::putbe<uint16_t>(head + 22, 65500);
    head[25] = 64;
    base::putbe<uint16_t>(head + 28, 65000);
  }
  file[950] = kPatterns;
  for (int i = 0; i < kPatterns; i++) file[952 + i] = uint8_t(i);
  std::ranges::copy(std::string_view("M.K."), file.begin() + 1080);
  for (size_t cell = 0; cell < kPatterns * 256; cell++) {
    uint8_t* note = &file[1084 + cell * 4];
    note[0] = 1;
    note[1] = uint8_t(cell * 7);
    note[2] = uint8_t(0x10 + cell % 2 * 0x14);  // arpeggio or vibrato
    note[3] = 0x47;
  }
  for (size_t i = 1084 + kPatterns * 1024; i < file.size(); i++) file[i] = uint8_t(i * i / 64);
  return file;
}

// 32 channels of an Impulse Tracker module, with vibrato or slides in each row.
static std::vector<uint8_t> it() {
  constexpr size_t kSample = 0x100, kSound = 0x200, kLength = 20000, kPattern = 0x10000;
  ByteWriter file;
  file.text("IMPM");
  file.bytes.resize(32);
  for (uint16_t word : {2, 0, 1, 1, 0x214, 0x214, 9, 0}) file.le<uint16_t>(word);
  file.add(std::array<uint8_t, 5>{128, 30, 6, 125, 128});
  file.bytes.resize(64);
  for (int i = 0; i < 64; i++) file.bytes.push_back(uint8_t(i));
  file.bytes.resize(192, 64);
  file.le<uint16_t>(0).le<uint32_t>(kSample).le<uint32_t>(kPattern);
  file.bytes.resize(kSample + 17);
  file.add(std::array<uint8_t, 3>{64, 0x13, 64});
  file.bytes.resize(kSample + 46);
  file.le<uint16_t>(1).le<uint32_t>(kLength).le<uint32_t>(100).le<uint32_t>(kLength);
  file.le<uint32_t>(22050).le<uint32_t>(0).le<uint32_t>(0).le<uint32_t>(kSound);
  file.bytes.resize(kSound);
  for (uint32_t i = 0; i < kLength; i++) file.le<uint16_t>(uint16_t(i * i / 64));
  file.bytes.resize(kPattern);
  file.le<uint16_t>(64 * (32 * 6 + 1)).le<uint16_t>(64).le<uint32_t>(0);
  for (int row = 0; row < 64; row++) {
    for (int channel = 0; channel < 32; channel++)
      file.add(std::array<uint8_t, 6>{uint8_t(0x81 + channel), 11,
                                      uint8_t(45 + (row + channel) % 24), 1,
                                      uint8_t(channel % 2 ? 8 : 5), 0x24});
    file.bytes.push_back(0);
  }
  return file.bytes;
}

// A tune of the Commodore 64 whose three voices sound, with a note in each call.
static std::vector<uint8_t> sid() {
  ByteWriter file;
  file.text("PSID").be<uint16_t>(2).be<uint16_t>(124).be<uint16_t>(0x1000).be<uint16_t>(0x1000);
  file.be<uint16_t>(0x1001).be<uint16_t>(1).be<uint16_t>(1);
  file.bytes.resize(124);
  file.bytes.push_back(0x60);  // RTS
  for (uint8_t voice : {0, 7, 14})
    for (auto [reg, value] :
         {std::pair(1, 0x20 + voice), {5, 0}, {6, 0xF0}, {4, 0x21}, {23, 0xF7}, {24, 0x1F}}) {
      const auto at = uint8_t(reg < 7 ? reg + voice : reg);
      file.add(std::array<uint8_t, 5>{0xA9, uint8_t(value), 0x8D, at, 0xD4});  // LDA, STA
    }
  file.bytes.push_back(0x60);
  return file.bytes;
}

// FastTracker 2 on 32 channels, with an arpeggio on each.
static std::vector<uint8_t> xm() {
  ByteWriter file;
  file.text("Extended Module: ");
  file.bytes.resize(58);
  file.le<uint16_t>(0x104).le<uint32_t>(276).le<uint16_t>(1).le<uint16_t>(0).le<uint16_t>(32);
  file.le<uint16_t>(1).le<uint16_t>(1).le<uint16_t>(1).le<uint16_t>(6).le<uint16_t>(125);
  file.bytes.resize(336);
  file.le<uint32_t>(9);
  file.bytes.push_back(0);
  file.le<uint16_t>(64).le<uint16_t>(64 * 32 * 5);
  for (int cell = 0; cell < 64 * 32; cell++)
    file.add(std::array<uint8_t, 5>{uint8_t(40 + cell % 25), 1, 0, 0, 0x47});
  const size_t instrument = file.bytes.size();
  file.le<uint32_t>(263);
  file.bytes.resize(instrument + 27);
  file.le<uint16_t>(1).bytes.resize(instrument + 263);
  file.le<uint32_t>(10000).le<uint32_t>(0).le<uint32_t>(10000);
  file.add(std::array<uint8_t, 6>{64, 0, 1, 128, 0, 0}).bytes.resize(instrument + 303);
  for (int i = 0; i < 10000; i++) file.bytes.push_back(uint8_t(i * i / 64));
  return file.bytes;
}

// Scream Tracker 3 on an Ultrasound, with 16 channels.
static std::vector<uint8_t> s3m() {
  ByteWriter file;
  file.bytes.resize(32);
  file.le<uint16_t>(1).le<uint16_t>(1).le<uint16_t>(1).le<uint16_t>(0).le<uint16_t>(0x1320);
  file.le<uint16_t>(1).text("SCRM").add(std::array<uint8_t, 5>{64, 6, 125, 48, 16});
  file.bytes.resize(64);
  for (int i = 0; i < 32; i++) file.bytes.push_back(uint8_t(i < 16 ? i : 255));
  file.bytes.push_back(0);
  file.le<uint16_t>(0x10).le<uint16_t>(0x20).bytes.resize(0x100);
  file.bytes.push_back(1);
  file.bytes.resize(0x10E);
  file.le<uint16_t>(0x400).le<uint32_t>(10000).le<uint32_t>(0).le<uint32_t>(10000);
  file.add(std::array<uint8_t, 4>{64, 0, 0, 1}).le<uint32_t>(8363).bytes.resize(0x200);
  file.le<uint16_t>(2 + 64 * (16 * 5 + 1));
  for (int row = 0; row < 64; row++) {
    for (int c = 0; c < 16; c++)
      file.add(std::array<uint8_t, 5>{uint8_t(0xA0 | c), uint8_t(0x30 + (row + c) % 12), 1,
                                      'J' - '@', 0x47});
    file.bytes.push_back(0);
  }
  file.bytes.resize(0x4000);
  for (int i = 0; i < 10000; i++) file.bytes.push_back(uint8_t(i * i / 64));
  return file.bytes;
}

static void ready() {
  [[maybe_unused]] static const bool once = (zoruduzo::init(), zerovura::init(), true);
}

static void play(benchmark::State& state, const char* name, std::vector<uint8_t> file) {
  ready();
  for (const music::Format& format : music::All()) {
    if (format.Name != name) continue;
    auto song = music::OpenAs(format, std::make_shared<const std::vector<uint8_t>>(file));
    if (!song) return state.SkipWithError(song.err().text().c_str());
    auto stream = (*song)->Render(0, {.Length = std::chrono::hours(100)});
    std::vector<float> block(2 * 882);
    for (auto _ : state)
      for (int i = 0; i < 50; i++) (*stream)->Read(block);
  }
}
BENCHMARK_CAPTURE(play, fc, "fc", fc());
BENCHMARK_CAPTURE(play, hvl, "hvl", hvl());
BENCHMARK_CAPTURE(play, mod, "mod", mod());
BENCHMARK_CAPTURE(play, sid, "sid", sid());
BENCHMARK_CAPTURE(play, it, "it", it());
BENCHMARK_CAPTURE(play, xm, "xm", xm());
BENCHMARK_CAPTURE(play, s3m, "s3m", s3m());

// Messages play on a synthesizer and its notes are held.
static void synth(benchmark::State& state, const music::SynthFactory& factory,
                  std::vector<std::vector<uint8_t>> messages) {
  const auto synth = factory(44100);
  for (auto& message : messages) synth->Message(message);
  std::vector<float> block(2 * 882);
  for (auto _ : state)
    for (int i = 0; i < 50; i++) synth->Render(block);
}

static std::vector<std::vector<uint8_t>> notes(int count) {
  std::vector<std::vector<uint8_t>> messages;
  for (int i = 0; i < count; i++)
    messages.push_back({uint8_t(0x90 + i / 9 % 9), uint8_t(36 + i * 5 % 48), 100});
  return messages;
}

// Both operators of each voice are heard, with tremolo and vibrato.
static music::SynthFactory opl2() {
  std::vector<uint8_t> bank;
  for (int i = 0; i < 256; i++)
    bank.insert(bank.end(), {0xE1, 0xE2, 8, 0, 0xF4, 0xF4, 0x45, 0x45, 0, 1, 7, 0, 0});
  return oplmidi::NewSynth(*oplmidi::ReadTMB(bank));
}
BENCHMARK_CAPTURE(synth, opl2, opl2(), notes(9));

// One sample, whose loop is read at all pitches.
static music::SynthFactory wavetable() {
  sf2::Bank bank;
  for (int i = 0; i < 40000; i++) bank.data.push_back(int16_t(i * i / 64));
  bank.Samples.push_back({.End = 40000, .LoopStart = 10000, .LoopEnd = 40000, .Rate = 44100});
  sf2::Zone zone;
  zone.Sample = &bank.Samples[0];
  zone.put(sf2::genSampleModes, sf2::loopAlways);
  bank.Instruments.push_back({.Zones = {zone}});
  const auto shared = std::make_shared<sf2::Bank>(std::move(bank));
  sf2::Zone all;
  all.Instrument = &shared->Instruments[0];
  shared->Presets.push_back({.bank = shared.get(), .Zones = {all}});
  shared->byProg[0] = &shared->Presets[0];
  return sf2::NewBanks({shared});
}
BENCHMARK_CAPTURE(synth, wavetable, wavetable(), notes(64));

static void openmod(benchmark::State& state) {
  ready();
  const auto file = std::make_shared<const std::vector<uint8_t>>(mod());
  for (const music::Format& format : music::All())
    if (format.Name == "mod")
      for (auto _ : state) benchmark::DoNotOptimize(music::OpenAs(format, file));
}
BENCHMARK(openmod);

BENCHMARK_MAIN();
