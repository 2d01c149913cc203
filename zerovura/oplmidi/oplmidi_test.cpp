/*
 * Feeds messages to a synth and compares the register writes it reports, as text, in their exact
 * order; no sound is rendered. The bank is built in memory, with levels and transpositions chosen
 * so that the expected bytes can be worked out by hand. Within a test the synth keeps its voices
 * and channel settings from message to message, so its steps can't be reordered. The last test
 * covers bank files of the wrong length and the search for a bank in a folder.
 */
#include "zerovura/oplmidi/oplmidi.h"

#include <fmt/format.h>

#include "zerovura/music/players_test.h"

namespace zerovura::oplmidi {

using Bytes = std::vector<uint8_t>;

// Every program is a plain tone at full level, 12 semitones up; program 1 adds both operators.
// The drum of key 40 plays key 69.
static Bytes tmb() {
  Bytes file;
  for (int i = 0; i < 256; i++) {
    // The synth takes 12 off each note, so 12 here makes a program play the very key, and the drum
    // sounds note 57, block 4 with 577.
    const int transpose = i == 128 + 40 ? 69 : i < 128 ? 12 : 60;
    for (int b : {0x01, 0x21, 0x4A, 0x80, 0x00, 0xF0, 0x0F, 0x0F, 0, 0, int(i == 1), transpose, 0})
      file.push_back(uint8_t(b));
  }
  return file;
}
static std::shared_ptr<const Bank> bank() { return *ReadTMB(tmb()); }

// What the messages write to the chip.
static std::string writes(Synth& synth, const std::vector<Bytes>& messages) {
  // Each call sets a new listener, so the text holds the writes of these messages alone.
  std::string text;
  synth.Writes = [&](int reg, int data) { text += fmt::format("{:02x}={:02x} ", reg, data); };
  for (const Bytes& message : messages) synth.Message(message);
  if (!text.empty()) text.pop_back();
  return text;
}

TEST(OPLMIDI, Writes) {
  Synth synth(bank(), 44100);
  struct Case {
    const char* what;
    Bytes message;
    const char* want;
  };
  // All cases share one synth: the volume and bend cases touch the two voices begun before them,
  // and the drum gets the fourth voice.
  for (const Case& c : std::initializer_list<Case>{
           {"a note sets up its voice",
            {0x90, 48, 127},
            "a0=00 b0=00 80=ff 60=00 80=0f 20=01 e0=00 40=4a "
            "c0=00 43=3f 83=ff 63=f0 83=0f 23=21 e3=00 43=93 a0=57 b0=31"},
           {"the next voice",
            {0x90, 49, 1},
            "a1=00 b1=00 81=ff 61=00 81=0f 21=01 e1=00 41=4a "
            "c1=00 44=3f 84=ff 64=f0 84=0f 24=21 e4=00 44=a9 a1=6b b1=31"},
           {"volume", {0xB0, 7, 127}, "43=81 44=a0"},
           {"bend down", {0xE0, 0, 0}, "a0=63 b0=2e a1=87 b1=2e"},
           {"bend in steps of 1/32", {0xE0, 0, 66}, "a0=58 b0=31 a1=6c b1=31"},
           {"no bend", {0xE0, 0, 64}, "a0=57 b0=31 a1=6b b1=31"},
           {"velocity 0 ends a note", {0x90, 48, 0}, "b0=11"},
           {"a key that is up", {0x80, 48, 0}, ""},
           {"programs change with the next note", {0xC0, 1}, ""},
           {"added operators both have a volume",
            {0x90, 0, 127},
            "a2=00 b2=00 82=ff 62=00 82=0f 22=01 e2=00 42=4a "
            "c2=01 45=3f 85=ff 65=f0 85=0f 25=21 e5=00 45=81 42=4b a2=57 b2=21"},
           {"a drum",
            {0x99, 40, 64},
            "a3=00 b3=00 88=ff 68=00 88=0f 28=01 e8=00 48=4a "
            "c3=00 4b=3f 8b=ff 6b=f0 8b=0f 2b=21 eb=00 4b=9e a3=41 b3=32"},
           {"system messages", {0xF0, 1}, ""},
       })
    EXPECT_EQ(writes(synth, {c.message}), c.want) << c.what;
}

TEST(OPLMIDI, Voices) {
  Synth synth(bank(), 44100);
  writes(synth, {{0x99, 40, 100}});
  // With the drum in voice 0 these eight take the rest.
  for (uint8_t key = 60; key < 68; key++) writes(synth, {{0x90, key, 100}});
  // The drum gives way, then nobody does.
  EXPECT_TRUE(writes(synth, {{0x90, 80, 100}}).starts_with("b0=12 a0=00"));
  EXPECT_EQ(writes(synth, {{0x90, 81, 100}}), "");
  // All notes end, the oldest first, and their voices are taken again in that order.
  EXPECT_TRUE(writes(synth, {{0xB0, 123, 0}}).starts_with("b1="));
  // Voice 1 was freed first. It still has the timbre, so its first write is the volume in 0x44.
  EXPECT_TRUE(writes(synth, {{0x90, 80, 100}}).starts_with("44="));
}

TEST(OPLMIDI, ResetIsOfOneChannel) {
  Synth synth(bank(), 44100);
  writes(synth, {{0xC0, 1}, {0xB0, 6, 12}, {0x90, 48, 127}, {0x91, 48, 127}});
  // Just voice 0 ends; the note on channel 1 sounds on until its own note-off.
  EXPECT_EQ(writes(synth, {{0xB0, 121, 0}}), "b0=11");
  EXPECT_EQ(writes(synth, {{0x81, 48, 0}}), "b1=11");
  // The program stays, and the range of bends is as at the start.
  writes(synth, {{0xE0, 0, 0}, {0x90, 48, 127}});
  // Two semitones down from 48 is 46, in block 3 with 611, hence 2e. A range still at 12 would end
  // in 2d.
  EXPECT_TRUE(writes(synth, {{0xE0, 0, 0}}).ends_with("b2=2e"));
}

TEST(OPLMIDI, Banks) {
  // One byte short and one too many.
  for (size_t size : {3327, 3329}) {
    Bytes file = tmb();
    file.resize(size);
    EXPECT_EQ(ReadTMB(file).err().text(),
              fmt::format("oplmidi: a TMB file of {} bytes: it is 3328", size));
  }
  struct Case {
    std::map<std::string, Bytes> files;
    bool found;
  };
  // A TMB file of the wrong length must not hide a good one, and the ending has to be at the very
  // end of the name.
  for (const Case& c : {Case{{{"a.tmb", {1, 2}}, {"PIANO.TMB", tmb()}}, true},
                        Case{{{"x.tmb.bak", tmb()}}, false}, Case{{}, false}}) {
    music::MemoryFolder folder(c.files);
    EXPECT_EQ(bool(FindBank(folder)), c.found);
  }
}

}  // namespace zerovura::oplmidi
