// Songs that find the sounds they play on in a file beside them.

#include <algorithm>

#include "zerovura/midi/files_test.h"
#include "zerovura/midi/midi.h"
#include "zerovura/oplmidi/oplmidi.h"

namespace zerovura::midi {

TEST(MIDI, PlaysOnABankBesideIt) {
  oplmidi::init();
  init();
  // All programs are one plain tone; the empty operator in front of it is silent.
  Bytes bank;
  for (int i = 0; i < 256; i++)
    bank.insert(bank.end(), {0x01, 0x21, 0x3F, 0, 0, 0xF0, 0x0F, 0x0F, 0, 0, 0, 0, 0});
  music::MemoryFolder folder({{"BANK.TMB", bank}});

  const auto formats = music::All();
  const auto format = std::ranges::find(formats, "smf", &music::Format::Name);
  ASSERT_NE(format, formats.end());
  const auto song = smf(0, 96, {{{{0, {0x90, 69, 127}}, {960, {0x80, 69, 0}}}}}).file();
  const music::Sound sound =
      music::Play(music::OpenAsIn(*format, song, "a.mid", &folder), 4).cut(1, 4);
  for (int side : {0, 1}) {
    EXPECT_NEAR(sound.pitch(side), 437.7, 0.5);  // as near as the chip comes
    // 19 steps of 0.75 dB below the loudest tone of the chip
    EXPECT_NEAR(sound.peak(side), 4088 / 32768. * std::exp2(-19 / 8.), 0.001);
  }
}

}  // namespace zerovura::midi
