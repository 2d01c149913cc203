#include "zerovura/midi/midi.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "zerovura/midi/files_test.h"

namespace zerovura::midi {
namespace {

constexpr uint8_t kFlute = 73;

music::Opened open(const music::FileWriter& file, const char* format = "smf",
                   music::Folder* folder = nullptr) {
  init();
  for (const music::Format& f : music::All())
    if (f.Name == format) return music::OpenAsIn(f, file.file(), "song", folder);
  return music::Err("no such format");
}

double length(const music::Opened& music, int64_t song = 0) {
  return double((*music)->info().Songs[song].Length.count()) / 1e9;
}

TEST(MIDI, TimesItsEvents) {
  const struct {
    const char* what;
    int type, division;
    std::vector<TestTrack> tracks;
    double length;
  } cases[] = {
      {"a tempo of another track",
       1,
       96,
       {{{{0, tempo(500'000)}, {192, tempo(250'000)}}}, {{{384, {0x90, 60, 100}}}}},
       1.5},
      {"a tempo of 0",
       1,
       96,
       {{{{0, tempo(0)}, {192, tempo(1'000'000)}}}, {{{96, {0x90, 60, 9}}}}},
       1.0},
      {"29.97 pictures a second", 0, 0xE328, {{{{11'988, {0x90, 60, 100}}}}}, 10},
      {"25 pictures a second", 0, 0xE728, {{{{1000, tempo(1)}, {1000, {0x90, 60, 100}}}}}, 2},
      {"nothing", 0, 96, {{}}, 0},
      {"143 years", 0, 1, {{{{0, tempo(0xFFFFFF)}, {0xFFFFFFF, {0x90, 60, 100}}}}}, 4503599342.2},
  };
  for (auto& c : cases)
    EXPECT_NEAR(length(open(smf(c.type, c.division, c.tracks))), c.length, 0.1 * (c.length > 99))
        << c.what;

  const auto second =
      open(smf(2, 96, {{{{0, meta(3, "one")}}}, {{{0, meta(3, "two")}, {96, {0xC0, 1}}}}}));
  EXPECT_EQ((*second)->info().Songs[1].Name, "two");
  EXPECT_EQ(length(second, 1), 0.5);
}

// Notes begin at their frame, whatever stands between them.
TEST(MIDI, PlaysNotesOnTime) {
  const auto music = open(smf(1, 96,
                              {{{{0, tempo(500'000)}}},
                               {{{0, {0xC0, 115}},
                                 {0, {0x90, 69, 127}},
                                 {24, {0xF0, 2, 1, 0xF7}},
                                 {0, {69, 0}},
                                 {72, {69, 127}},
                                 {200, {69, 0}}}}}));
  const music::Sound sound = music::Play(music);
  const auto begins = sound.begins(0, -60, 0.02);
  ASSERT_EQ(begins.size(), 2);
  EXPECT_NEAR(begins[1] - begins[0], 0.5, 1.5 / 44100);
}

// A synthesizer that only remembers what it is told.
struct Recorder : music::Synth {
  explicit Recorder(std::string& log) : log(log) {}
  void Message(std::span<const uint8_t> m) override {
    log += fmt::format("{}:{:02x} ", frames, fmt::join(m, "."));
  }
  void Render(std::span<float> samples) override {
    frames += std::ssize(samples) / 2;
    std::ranges::fill(samples, 0);
  }
  std::string& log;
  int64_t frames = 0;
};

// What a synthesizer hears when a song is sought from 10 ms to 500, behind the call for silence.
std::string toldBySeek(const TestTrack& track) {
  const auto music = open(smf(0, 100, {track}));
  std::string log;
  auto stream = (*music)->Render(
      0, {.SampleRate = 1000, .Synth = [&](int64_t) { return std::make_unique<Recorder>(log); }});
  std::vector<float> block(2 * 10);
  (*stream)->Read(block);
  log.clear();
  EXPECT_FALSE((*stream)->SeekFrame(500));
  std::string silence;
  for (int ch = 0; ch < 16; ch++) silence += fmt::format("10:b{:x}.78.00 ", ch);
  EXPECT_TRUE(log.starts_with(silence)) << log;
  return log.substr(std::min(log.size(), silence.size()));
}

TEST(MIDI, SeeksIntoHeldNotes) {
  EXPECT_EQ(toldBySeek({{{0, {0xC0, 5}},
                         {10, {0x90, 60, 100}},
                         {10, {0x90, 62, 90}},
                         {10, {0x80, 60, 0}},
                         {0, {0x91, 64, 80}},
                         {0, {0x92, 65, 80}},
                         {5, {0xB1, 123, 0}},
                         {0, {0xB2, 120, 0}},
                         {5, {0xB0, 7, 50}},
                         {160, {0x80, 62, 0}}}}),
            "10:b1.7b.00 10:b2.78.00 10:b0.07.32 10:90.3e.5a ");
  const std::pair<Bytes, std::string> resets[] = {
      {{0xF0, 5, 0x7E, 0x7F, 9, 1, 0xF7}, "10:f0.7e.7f.09.01.f7 "},
      {{0xF0, 5, 0x7E, 0x7F, 9, 3, 0xF7}, "10:f0.7e.7f.09.03.f7 "},
      {{0xF0, 10, 0x41, 16, 0x42, 18, 0x40, 0, 0x7F, 0, 0x41, 0xF7},
       "10:f0.41.10.42.12.40.00.7f.00.41.f7 "},
      {{0xF0, 8, 0x43, 16, 0x4C, 0, 0, 0x7E, 0, 0xF7}, "10:f0.43.10.4c.00.00.7e.00.f7 "},
  };
  for (const auto& [reset, told] : resets)
    EXPECT_EQ(toldBySeek({{{10, {0x90, 60, 100}}, {10, reset}, {180, {0x80, 60, 0}}}}), told);
}

TEST(MIDI, DescribesItself) {
  const auto music = open(smf(1, 96,
                              {{{{0, meta(3, "Title")},
                                 {0, meta(2, "me")},
                                 {0, meta(1, std::string(100, 'a'))},
                                 {0, meta(1, "b")}}},
                               {{{0, {0xC1, 0}}, {0, {0xC2, 0}}, {0, {0xC3, 127}}}},
                               {{{0, {0xC9, 3}}}}}));
  const music::Info info = (*music)->info();
  EXPECT_EQ(info.Title + info.Copyright, "Titleme");
  EXPECT_EQ(info.Comment, std::string(100, 'a') + "\nb");
  EXPECT_EQ(info.Instruments,
            (std::vector<std::string>{"Acoustic Grand Piano", "Gunshot", "Drums"}));
  EXPECT_EQ(info.Channels, 4);
}

TEST(MIDI, RefusesWhatCantBeMIDI) {
  auto track = [](Bytes body) {
    music::FileWriter file = smf(0, 96, {});
    file.text("MTrk").be<uint32_t>(1000).bytes(body);
    return Parse(*file.file(), file.file());
  };
  const std::pair<Bytes, std::string> bad[] = {
      {{0, 60}, "track 1: data byte 0x3C at byte 1 of the track with no status before it"},
      {{0, 0x90, 60, 0x91},
       "track 1: a status byte 0x91 inside a channel message at byte 2 of the track"},
      {{0, 0xF4}, "track 1: status byte 0xF4 at byte 1 of the track is not allowed in a MIDI file"},
  };
  for (auto& [body, text] : bad) EXPECT_EQ(track(body).err().text(), text);

  // What is cut short keeps what stands before the cut.
  const struct {
    const char* what;
    Bytes body;
    size_t events;
  } cut[] = {
      {"in a message", {0, 0x90, 60, 1, 0, 60}, 1},
      {"in a time", {0, 0x90, 60, 1, 0x80}, 1},
      {"in a text", {0, 0x90, 60, 1, 0, 0xFF, 1, 9}, 2},
      {"behind the track's end", {0, 0xFF, 0x2F, 0, 0, 0x90, 60, 1}, 1},
      {"before a text", {0, 0x90, 60, 1, 0, 0xFF}, 1},
      {"a time that is too long", {0x80, 0x80, 0x80, 0x80, 0, 0x90, 60, 1}, 0},
  };
  for (auto& [what, body, events] : cut)
    EXPECT_EQ((*track(body)).Tracks[0].Events.size(), events) << what;

  auto text = [](music::FileWriter file) { return Parse(*file.file(), file.file()).err().text(); };
  const std::vector<TestTrack> one(1);
  EXPECT_EQ(text(smf(3, 96, one)), "MIDI file type 3: only types 0, 1 and 2 exist");
  EXPECT_EQ(text(smf(0, 0, one)), "the MIDI file's time division is 0");
  EXPECT_EQ(text(smf(0, 0xE700, one)), "the MIDI file's time division is 0");
  EXPECT_EQ(
      text(smf(0, 0xE601, one)),
      "the MIDI file's SMPTE time division has 26 frames a second: only 24, 25, 29 and 30 exist");
  EXPECT_EQ(text(smf(0, 96, {})), "the MIDI file has no tracks");
  EXPECT_EQ(text(smf(0, 96, one).at(4).be<uint32_t>(5)),
            "the MThd header is 5 bytes: it must hold 6");
  EXPECT_EQ(text(smf(0, 96, one).at(0).text("X")), "not a Standard MIDI File: no MThd header");
}

TEST(MIDI, OpensManySongsQuickly) {
  EXPECT_EQ((*open(smf(2, 96, std::vector<TestTrack>(300'000))))->info().Songs.size(), 300'000);
}

TEST(RMI, ReadsItsTexts) {
  const auto song = smf(0, 96, {{{{0, meta(3, "track")}, {0, meta(1, "text")}}}}).file();
  auto rmi = [&](const std::string& name) {
    music::FileWriter file;
    file.text("RIFF").le<uint32_t>(10'000).text("RMIDLIST").le<uint32_t>(4 + 8 + 8 + 8 + 4);
    file.text("INFOINAM").le<uint32_t>(7).text(name, 8).text("ICMT").le<uint32_t>(3).text("abc", 4);
    file.text("data").le<uint32_t>(song->size()).bytes(*song).fill(song->size() % 2);
    file.text("LIST").le<uint32_t>(6);
    return file.text("DLS xy");
  };
  const music::Info info = (*open(rmi("name"), "rmi"))->info();
  EXPECT_EQ(info.Title + "|" + info.Comment, "name|abc\ntext");
  EXPECT_EQ((*open(rmi(""), "rmi"))->info().Title, "track");
  const Bytes dls = ParseRMI(rmi("").file())->DLS;
  EXPECT_EQ(std::string(dls.begin(), dls.end()), std::string("RIFF\6\0\0\0DLS xy", 14));
  for (const music::Data& file :
       {rmi("").at(8).text("X").file(), music::FileWriter().text("RIFFRMID").file()})
    EXPECT_EQ(ParseRMI(file).err().text(), "not a RIFF MIDI file: no RIFF RMID header");
  EXPECT_EQ(ParseRMI(rmi("").at(4).le<uint32_t>(40).file()).err().text(),
            "the RIFF MIDI file has no data chunk");
}

TEST(MIDI, GivesTheSameSamplesHoweverItIsRead) {
  const auto music = open(smf(0, 96,
                              {{{{0, {0xC0, kFlute}},
                                 {0, {0x90, 69, 127}},
                                 {50, {0xE0, 0, 60}},
                                 {50, {0x90, 72, 99}},
                                 {400, {0x80, 69, 0}}}}}));
  // Seeks strike held notes anew, so only blocks are compared.
  auto a = (*music)->Render(0, {}), b = (*music)->Render(0, {});
  const music::Sound all = music::Play(**a);
  std::vector<float> block(2 * 333);
  for (size_t at = 0; at < all.sides[0].size(); at += 333) {
    const auto n = (*b)->Read(block).frames;
    for (int i = 0; i < n; i++) ASSERT_EQ(block[2 * i], all.sides[0][at + i]);
  }
}

TEST(MIDI, SurvivesDamage) {
  const auto file =
      smf(1, 96, {{{{0, tempo(9)}}}, {{{0, {0x90, 60, 1}}, {9, {61, 2}}, {9, meta(1, "a")}}}});
  open(file);
  for (const music::Format& f : music::All()) music::CheckDamage(f, file.file());
}

}  // namespace
}  // namespace zerovura::midi
