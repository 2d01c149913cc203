/*
 * Checks the conversion of MUS scores to MIDI, first event by event and then by ear. Small scores
 * are built in memory behind a valid header, converted and printed as text, so that ticks, status
 * and data bytes can be compared at a glance, as can the messages for bad input. A second test
 * registers the format, opens a score through it and compares its sound with that of a MIDI file
 * written by hand.
 */
#include "zerovura/mus/mus.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "zerovura/midi/files_test.h"
#include "zerovura/midi/midi.h"

namespace zerovura::mus {
namespace {

using midi::Bytes;

music::FileWriter score(const Bytes& events, std::vector<int> instruments = {}) {
  // The score begins at 16 plus two bytes per instrument. Without instruments the first event is
  // byte 16, which is where the positions in the expected messages come from.
  music::FileWriter file;
  file.text("MUS\x1A").le<uint16_t>(events.size()).le<uint16_t>(16 + 2 * instruments.size());
  file.fill(4).le<uint16_t>(instruments.size()).le<uint16_t>(0);
  for (int i : instruments) file.le<uint16_t>(i);
  return file.bytes(events);
}

// The events as text, each with its tick.
std::string converted(const Bytes& events) {
  auto file = Convert(*score(events).file());
  if (!file) return file.err().text();
  std::string text;
  for (const midi::Event& e : file->Tracks[0].Events)
    text += fmt::format("{}:{:02x}{}{:02x} ", e.Tick, e.Status, e.Data.empty() ? "" : ".",
                        fmt::join(e.Data, "."));
  return text;
}

TEST(MUS, BecomesMIDI) {
  const std::pair<Bytes, std::string> cases[] = {
      {{0x13, 60, 0x10, 60, 0x1F, 35, 0x60},
       "0:b0.7b.00 0:90.3c.7f 0:b1.7b.00 0:91.3c.7f 0:99.23.7f 0:ff "},
      {{0x90, 60 | 0x80, 90, 0x81, 12, 0x10, 61, 0x00, 61, 0x60},
       "0:b0.7b.00 0:90.3c.5a 140:90.3d.5a 140:80.3d.00 140:ff "},
      {{0x2F, 128, 0x2F, 255, 0x60}, "0:e9.00.40 0:e9.40.7f 0:ff "},
      {{0x3F, 10, 0x4F, 0, 5, 0x4F, 3, 200, 0x60}, "0:b9.78.00 0:c9.05 0:b9.07.7f 0:ff "},
      {{0x3F, 9}, "MUS system event 9 at byte 17: only 10 to 14 exist"},
      {{0x4F, 10, 1}, "MUS controller 10 at byte 17: only 0 to 9 exist"},
      {{0x5F}, "MUS event type 5 at byte 16: no such event"},
      {{0x9F, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, "a MUS delay is too long"},
      {{0x1F, 60}, "the MUS score is cut short"},
      {{0x1F}, "the MUS score is cut short"},
  };
  for (auto& [events, want] : cases) EXPECT_EQ(converted(events), want);
  // Offset 6 holds the start of the score; 99 lies beyond this file of 16 bytes.
  EXPECT_EQ(Convert(*score({}).at(6).le<uint16_t>(99).file()).err().text(),
            "the MUS score starts past the end of the file");
  EXPECT_EQ(Convert(Bytes(16)).err().text(), "not a MUS score: no MUS header");
}

TEST(MUS, SoundsAsTheSameMIDI) {
  init();
  const music::Format format = music::All()[0];
  // The first note lasts 128 + 12 = 140 ticks and 70 more follow its release: 210 ticks at 140 a
  // second are the 1.5 seconds expected below.
  const Bytes events = {0x40, 0, 73, 0x90, 69, 0x81, 12, 0x80, 69, 70, 0x60};
  auto mus = music::OpenAs(format, score(events, {0, 135, 200}).file());
  EXPECT_EQ(
      (*mus)->info().Instruments,
      (std::vector<std::string>{"Acoustic Grand Piano", "Percussion key 35", "Instrument 200"}));
  EXPECT_EQ((*mus)->info().Songs[0].Length, std::chrono::milliseconds(1500));

  // The same notes without the controller 123 that the converter puts before a channel's first
  // event, which must make no difference to the sound.
  const auto data = midi::smf(0, 70,
                              {{{{0, {0xC0, 73}},
                                 {0, {0x90, 69, 127}},
                                 {140, {0x80, 69, 0}},
                                 {70, midi::meta(0x2F, "")}}}})
                        .file();
  const music::Opened smf(std::make_shared<midi::Music>(*midi::Parse(*data, data), "smf"));
  const music::Sound a = music::Play(mus), b = music::Play(smf);
  EXPECT_EQ(a.sides[0], b.sides[0]);
  // Note 69 is the A of 440 Hz.
  EXPECT_NEAR(a.cut(0.3, 1).pitch(0), 440, 0.1);
  music::CheckDamage(format, score(events).file());
}

}  // namespace
}  // namespace zerovura::mus
