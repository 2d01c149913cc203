/*
 * Checks the reading, playing and measuring of AHX and HVL modules that are built in memory. A
 * Module describes a file in plain fields and writes its bytes, which go either straight to
 * Tune::Parse or through the registered format, as a user's file would. Tests of the player's
 * rules step it call by call and compare one value of voice 0 with a list; others render sound and
 * measure its pitch, level or note beginnings. The expected numbers rest on the defaults: six
 * frames a row, eight rows a track and one call a frame.
 */
#include <gtest/gtest.h>

#include "zerovura/hvl/replay.h"
#include "zerovura/music/players_test.h"

namespace zerovura::hvl {
namespace {

music::Format format() {
  init();
  // This relies on init registering ahx first. The hvl entry has the same Open function, so HVL
  // modules can be opened through this one too.
  return music::All()[0];
}

// An instrument at full volume from the first frame on, whose list begins with a triangle.
Instrument loud() {
  // The wave length is a power of two: 4 << 3 = 32 samples, which the pitches expected in
  // PlaysATone depend on.
  Instrument i{.name = "loud", .volume = 64, .wavelength = 3};
  i.envelope = {.attackframes = 1,
                .attackvolume = 64,
                .decayframes = 1,
                .decayvolume = 64,
                .sustainframes = 255,
                .releaseframes = 1,
                .releasevolume = 64};
  i.filterlower = 1;
  i.filterupper = 63;
  i.speed = 1;
  // Note 1 of a list leaves the step's note as it is; 5 would be four semitones higher. With speed
  // 1, an entry lasts one call.
  i.list = {{.note = 1, .waveform = 1}};
  return i;
}

// What a file says, and the file. Position 0 plays track 1 in one channel and the empty track
// 0 in the others.
struct Module {
  bool ahx = true;
  int version = 1;
  int channel = 0, channels = 4;
  int multiplier = 1;
  int tracklength = 8;
  std::vector<Step> steps;  // of track 1
  std::vector<Instrument> instruments = {loud()};
  int positions = 1, restart = 0;
  std::vector<uint16_t> subsongs;
  int transpose = 0, mixgain = 100, stereo = 4;

  // Builds the file front to back: header, subsongs, positions, track 1, instruments, names. The
  // two bytes at offset 4 are written as zero and filled in last, when the place of the names is
  // known.
  music::Data file() const {
    music::FileWriter file;
    file.text(ahx ? "THX" : "HVL").u8(version).be<uint16_t>(0);
    // The bit 0x80 says that track 0 is not stored, which is why only track 1 is written below.
    // Two bits hold the multiplier less one and the low bits the top of the position count:
    // multiplier 3 and 1000 positions give 0xC3, 0xE8.
    file.u8(0x80 | (multiplier - 1) << 5 | positions >> 8, positions);
    // HVL puts the channels beyond four above a restart position of ten bits.
    file.be<uint16_t>(ahx ? restart : (channels - 4) << 10 | restart);
    // These are bytes 10 to 13. HVL has two more, the gain at 14 and the stereo separation at 15;
    // RefusesWhatItCannotRead changes some of them by these offsets.
    file.u8(tracklength, 1, instruments.size(), subsongs.size());
    if (!ahx) file.u8(mixgain, stereo);
    for (uint16_t first : subsongs) file.be<uint16_t>(first);
    for (int p = 0; p < positions; p++)
      for (int c = 0; c < channels; c++)
        file.u8(p == 0 && c == channel, p == 0 && c == channel ? transpose : 0);
    for (int i = 0; i < tracklength; i++) {
      const Step s = i < std::ssize(steps) ? steps[i] : Step();
      const auto [a, b] = s.effects;
      // Three bytes hold 6 bits of note, 6 of instrument, 4 of effect and 8 of parameter. Note 60,
      // instrument 2 and effect C40 become F0 2C 40. There is no room for a second effect, so it
      // is dropped.
      if (ahx)
        file.u8(s.note << 2 | s.instrument >> 4, s.instrument << 4 | a.fx, a.param);
      else if (i < std::ssize(steps))
        file.u8(s.note, s.instrument, a.fx << 4 | b.fx, a.param, b.param);
      else
        file.u8(0x3F);
    }
    for (const Instrument& i : instruments) {
      const Envelope& e = i.envelope;
      // Only the low five bits of filterspeed fit above the wave length; the sixth goes to the top
      // bit of the filterlower byte. For 0x35 with wave length 5 and lower limit 100 the two bytes
      // are 0xAD and 0xE4.
      file.u8(i.volume, i.filterspeed << 3 | i.wavelength, e.attackframes, e.attackvolume,
              e.decayframes, e.decayvolume, e.sustainframes, e.releaseframes, e.releasevolume);
      file.fill(3).u8(i.filterlower | (i.filterspeed & 0x20) << 2, i.vibratodelay,
                      i.hardcutrelease << 7 | i.hardcutframe << 4 | i.vibratodepth, i.vibratospeed,
                      i.squarelower, i.squareupper, i.squarespeed, i.filterupper, i.speed,
                      i.list.size());
      for (const Entry& entry : i.list) {
        const auto [a, b] = entry.effects;
        // An AHX list entry has three bits for an effect, so 12 and 15 are stored as 6 and 7. HVL
        // entries have the room to store them as they are.
        auto packed = [](int fx) { return fx == 12 ? 6 : fx == 15 ? 7 : fx; };
        if (ahx)
          file.u8(packed(b.fx) << 5 | packed(a.fx) << 2 | entry.waveform >> 1,
                  entry.waveform << 7 | entry.fixed << 6 | entry.note, a.param, b.param);
        else
          file.u8(a.fx, b.fx << 3 | entry.waveform, entry.fixed << 6 | entry.note, a.param,
                  b.param);
      }
    }
    // Taken before the title is written, since the offset in the header points at the title and
    // the instrument names follow it.
    const size_t names = file.position();
    file.text("A title  ", 10);
    for (const Instrument& i : instruments) file.text(i.name, i.name.size() + 1);
    return file.at(4).be<uint16_t>(uint16_t(names)).file();
  }
  music::Opened open() const { return music::OpenAs(format(), file()); }
};

constexpr uint8_t kNote = 37;  // period 428

Step step(uint8_t note, uint8_t instrument, uint8_t fx = 0, uint8_t param = 0, Effect second = {}) {
  return {note, instrument, {{{fx, param}, second}}};
}

TEST(Tune, IsReadInBothFormats) {
  // Neighbouring fields get different values, so that a read from the wrong byte or bit shows.
  // Both formats must give the same instrument back.
  Instrument odd{.name = "odd\x85 \xA0", .volume = 33, .wavelength = 5};
  odd.envelope = {1, 2, 3, 4, 5, 6, 7};
  odd.filterlower = 100;
  odd.filterupper = 62;
  odd.filterspeed = 0x35;
  odd.squarelower = 10;
  odd.squareupper = 20;
  odd.squarespeed = 30;
  odd.vibratodelay = 40;
  odd.vibratospeed = 50;
  odd.vibratodepth = 6;
  odd.hardcutrelease = true;
  odd.hardcutframe = 7;
  odd.speed = 80;
  odd.list = {{.note = 60, .waveform = 4, .fixed = true, .effects = {{{12, 99}, {15, 98}}}},
              {.note = 1, .effects = {{{4, 0x1F}, {}}}}};
  for (bool ahx : {true, false}) {
    // Some values lie just outside: with 1000 positions the last is 999, yet restart is 1001 and
    // the second subsong begins at 1000.
    Module module{.ahx = ahx,
                  .version = 0,
                  .multiplier = 3,
                  .tracklength = 64,
                  .steps = {{.note = 60, .instrument = 2, .effects = {{{0xC, 0x40}, {0, 0}}}}},
                  .instruments = {loud(), odd},
                  .positions = 1000,
                  .restart = 1001,
                  .subsongs = {999, 1000},
                  .transpose = -3};
    auto read = Tune::Parse(*module.file());
    ASSERT_TRUE(read) << read.err().text();
    const Tune& t = **read;
    EXPECT_EQ(t.title, "A title");
    EXPECT_EQ(t.ahx, ahx);
    EXPECT_EQ(t.multiplier, 3);
    // A restart past the end becomes the last position. A subsong past the end becomes 0 in AHX,
    // while HVL keeps it.
    EXPECT_EQ(t.restart, 999);
    EXPECT_EQ(t.subsongs, (std::vector<uint16_t>{999, uint16_t(ahx ? 0 : 1000)}));
    EXPECT_EQ(t.position(0).track[0], 1);
    EXPECT_EQ(t.position(0).transpose[0], -3);
    // Positions, tracks and rows outside the module read as empty ones, here position 1000, track
    // 2 and row 64.
    EXPECT_EQ(t.position(1000).track[0], 0);
    const Step& step = t.step(1, 0);
    EXPECT_EQ(step.note, 60);
    EXPECT_EQ(step.instrument, 2);
    EXPECT_EQ(step.effects[0].fx, 0xC);
    EXPECT_EQ(step.effects[0].param, 0x40);
    EXPECT_EQ(t.step(2, 0).note + t.step(1, 64).note + t.step(0, 0).note, 0);

    ASSERT_EQ(t.instruments.size(), 3u);
    const Instrument& i = t.instruments[2];
    // The control byte 0x85 is dropped and the Latin-1 byte 0xA0 comes out as UTF-8.
    EXPECT_EQ(i.name, "odd \u00A0");
    const int got[] = {
        i.volume,       i.wavelength,   i.filterlower,           i.filterupper,
        i.filterspeed,  i.squarelower,  i.squareupper,           i.squarespeed,
        i.vibratodelay, i.vibratospeed, i.vibratodepth,          i.hardcutrelease,
        i.hardcutframe, i.speed,        i.envelope.attackframes, i.envelope.releasevolume};
    const int want[] = {33, 5, 100, 62, 0x35, 10, 20, 30, 40, 50, 6, 1, 7, 80, 1, 7};
    EXPECT_TRUE(std::ranges::equal(got, want));
    const auto& [first, second] = std::tie(i.list[0], i.list[1]);
    EXPECT_TRUE(first.fixed);
    EXPECT_EQ(first.note, 60);
    EXPECT_EQ(first.waveform, 4);
    EXPECT_EQ(first.effects[0].fx, 12);
    EXPECT_EQ(first.effects[1].fx, 15);
    EXPECT_EQ(first.effects[1].param, 98);
    EXPECT_EQ(second.effects[0].param, ahx ? 0xF : 0x1F);  // old AHX has small ones
  }
}

TEST(Tune, RefusesWhatItCannotRead) {
  auto refused = [](Module module, std::pair<size_t, int> change = {}) {
    auto bytes = *module.file();
    // Offset 0 stands for no change, so the first byte of the file cannot be altered this way.
    if (change.first) bytes[change.first] = uint8_t(change.second);
    return Tune::Parse(bytes).err().text();
  };
  const Module hvl{.ahx = false};
  const std::string nomodule = "hvl: not an AHX or HVL module", cut = "hvl: the file is cut short";
  // A module that is accepted gives an empty text, which shows that the refusals after it come
  // from the changed byte alone.
  EXPECT_EQ(refused({}), "");
  EXPECT_EQ(refused({}, {3, 3}), nomodule);
  EXPECT_EQ(refused(hvl, {3, 2}), nomodule);
  EXPECT_EQ(refused({}, {2, 'Y'}), nomodule);
  EXPECT_EQ(refused(hvl, {15, 5}), "hvl: stereo separation 5 is not 0 to 4");
  // The channels beyond four sit above the low two bits of byte 8: 52 is 13 << 2, hence 17
  // channels. 48 makes 16, which is allowed, but the file has positions for just four and so runs
  // short.
  EXPECT_EQ(refused(hvl, {8, 52}), "hvl: 17 channels; HivelyTracker has at most 16");
  EXPECT_EQ(refused(hvl, {8, 48}), cut);
  EXPECT_EQ(refused({.positions = 1001}),
            "hvl: 1001 positions, 8 steps a track, 1 instruments: "
            "more than HivelyTracker reads");
  // 65 rows or 65 instruments would also need more data than there is. The answer must not be the
  // one for a short file, so the counts have to be judged before the data.
  EXPECT_NE(refused({}, {10, 65}), cut);
  EXPECT_NE(refused({}, {12, 65}), cut);
  EXPECT_EQ(refused({.positions = 0}), "hvl: the module has no positions");
  // Fifteen zero bytes have no valid beginning either, but the length is judged first.
  EXPECT_EQ(Tune::Parse(std::vector<uint8_t>(15)).err().text(), cut);
  auto bytes = *Module{.instruments = {loud(), loud()}}.file();
  const size_t names = base::be<uint16_t>(&bytes[4]);
  // Takes away all names and also the last byte of the second instrument's list.
  bytes.resize(names - 1);
  EXPECT_EQ(Tune::Parse(bytes).err().text(), cut);
}

TEST(Waves, FollowTheirRules) {
  const Waves& waves = Waves::get();
  auto values = [](const int8_t* wave, int n) { return std::vector<int>(wave, wave + n); };
  // The first argument is the filter, with 32 for none, and the second gives a length of 4 << n
  // samples.
  EXPECT_EQ(values(waves.triangle(32, 0), 4), (std::vector<int>{0, 127, 0, -128}));
  EXPECT_EQ(values(waves.triangle(32, 1), 8),
            (std::vector<int>{0, 64, 127, 64, 0, -64, -128, -64}));
  // With 4 << 5 = 128 samples the peak is a quarter of the way in, at 32, and the trough at 96.
  EXPECT_EQ(waves.triangle(32, 5)[32], 127);
  EXPECT_EQ(waves.triangle(32, 5)[96], -128);
  // Four samples from -128 to 127 are three steps of 85.
  EXPECT_EQ(values(waves.sawtooth(32, 0), 4), (std::vector<int>{-128, -43, 42, 127}));
  // A square of width n is high for 2n of its 128 samples, so 32 is the even one with 64.
  for (int width : {1, 32})
    EXPECT_EQ(std::count(waves.square(32, width), waves.square(32, width) + 128, 127), width * 2);
  EXPECT_EQ(waves.noise(32)[0], 127);
  // Low passes smooth a square, more the lower they are; high passes keep its edges.
  auto swing = [&](int filter) {
    // Takes the largest jump between neighbouring samples. An unfiltered square goes from -128 to
    // 127 at once, which is 255; a low pass spreads the edge over several samples.
    const int8_t* wave = waves.square(filter, 32);
    int most = 0;
    for (int i = 1; i < 128; i++) most = std::max(most, std::abs(wave[i] - wave[i - 1]));
    return most;
  };
  EXPECT_LT(swing(1), swing(16));
  EXPECT_LT(swing(16), swing(31));
  EXPECT_EQ(swing(32), 255);
  EXPECT_GT(swing(63), 120);

  const Panning& panning = Panning::get();
  EXPECT_EQ(panning.left[0], 254);
  EXPECT_EQ(panning.right[255], 254);
  // In the middle both sides get 180 and not half of 254, so the power stays about the same: 2 *
  // 180 * 180 is 64800, and 254 * 254 is 64516.
  EXPECT_EQ(panning.left[128], 180);
  EXPECT_EQ(panning.right[128], 180);
  EXPECT_EQ(panning.left[255] + panning.right[0], 0);
}

TEST(Player, PlaysATone) {
  // Pitch is the PAL Amiga clock over period and wave length: 3546895 / 428 / 32 = 258.97 Hz.
  // Twelve semitones up halve the period and double that, and more calls a frame must not change
  // it. Half the volume or half the gain lowers the level by 6 dB, from -10.8 to -16.8.
  const struct {
    const char* what;
    Module module;
    int side;
    double pitch, level;
  } cases[] = {
      {"a note", {.steps = {{kNote, 1}}}, 0, 258.97, -10.8},
      {"on the right", {.channel = 1, .steps = {{kNote, 1}}}, 1, 258.97, -10.8},
      {"four calls", {.multiplier = 4, .steps = {{kNote, 1}}, .transpose = 12}, 0, 517.94, -10.8},
      {"half as loud", {.steps = {{kNote, 1, {{{0xC, 32}, {}}}}}}, 0, 258.97, -16.8},
      {"half the gain", {.ahx = false, .steps = {{kNote, 1}}, .mixgain = 50}, 0, 258.97, -16.8},
  };
  for (const auto& c : cases) {
    Module module = c.module;
    // With 64 rows of six calls the note is not struck again inside the stretch that is measured,
    // even at four calls a frame, where the track lasts 1.92 s.
    module.tracklength = 64;
    music::Sound sound = music::Play(module.open(), 2).cut(0.5, 1.5);
    EXPECT_NEAR(sound.pitch(c.side), c.pitch, 0.1) << c.what;
    EXPECT_NEAR(sound.level(c.side), c.level, 0.1) << c.what;
    // With stereo separation at its highest, next to nothing may reach the other side.
    EXPECT_LT(sound.level(1 - c.side), -55) << c.what;
  }
}

TEST(Player, BeginsNotesInTime) {
  for (uint8_t speed : {6, 3}) {
    Module module{.tracklength = 64, .steps = {step(kNote, 1, 0xF, speed)}};
    // Notes start on every fourth row and are silenced two rows later, so that each one begins out
    // of silence and can be found. Row 0 also sets the speed.
    for (int i = 1; i < 64; i++)
      module.steps.push_back(i % 4 == 0   ? step(kNote, 1)
                             : i % 4 == 2 ? step(0, 0, 0xC, 0)
                                          : Step());
    const std::vector<double> begins = music::Play(module.open(), 3).begins(0);
    // Four rows of `speed` frames of 20 ms are speed * 0.08 s. At speed 6 notes are 0.48 s apart
    // and seven begin within 3 s; at speed 3 they are 0.24 s apart and thirteen do.
    ASSERT_EQ(begins.size(), speed == 6 ? 7u : 13u);
    for (size_t i = 0; i < begins.size(); i++)
      EXPECT_NEAR(begins[i], double(i) * speed * 0.08, 0.001);
  }
}

// What a voice has after each call.
template <class Value>
std::vector<int> after(const Module& module, size_t calls, Value value) {
  // The player is driven without mixing, so what is read is what Call alone has set. The first
  // value is the one after the first call, and the voice is that of channel 0, where Module puts
  // track 1 unless told otherwise.
  auto tune = Tune::Parse(*module.file());
  Player player(**tune, 0, 44100);
  std::vector<int> values;
  while (values.size() < calls) {
    player.Call();
    values.push_back(int(value(player.voices[0])));
  }
  return values;
}

struct Row {
  const char* what;
  Module module;
  // Its size also sets how many calls are made.
  std::vector<int> want;
};

Instrument with(std::vector<Entry> list, uint8_t speed = 1) {
  Instrument i = loud();
  i.list = std::move(list);
  i.speed = speed;
  return i;
}

TEST(Player, ChangesThePeriod) {
  Instrument vibrato = loud();
  vibrato.vibratodepth = 4;
  vibrato.vibratospeed = 8;
  vibrato.vibratodelay = 1;
  auto list = [](std::vector<Entry> entries) {
    return Module{.steps = {step(kNote, 1)}, .instruments = {with(std::move(entries))}};
  };
  // Six calls play the first row, so an effect on the second shows from the seventh value on,
  // unless effect F shortens the rows. In the slide toward a note, rows last two calls: 418 and
  // 408 come from speed 10, then parameter 0 keeps that speed, and the slide ends at 404, the next
  // note's period, instead of going on to 398. The fixed note 13 gives 1712 whatever the step's
  // note is. A slide in a list's last entry runs for a second call, while a following entry ends
  // it after one.
  const Row cases[] = {
      {"up",
       {.steps = {step(kNote, 1), step(0, 0, 1, 10)}},
       {428, 428, 428, 428, 428, 428, 418, 408}},
      {"down",
       {.steps = {step(kNote, 1), step(0, 0, 2, 10)}},
       {428, 428, 428, 428, 428, 428, 438, 448}},
      {"toward a note, at the speed before",
       {.steps = {step(kNote, 1, 0xF, 2), step(kNote + 1, 0, 3, 10), step(0, 0, 3, 0)}},
       {428, 428, 418, 408, 404, 404}},
      {"up once and down once",
       {.steps = {step(kNote, 1, 0xF, 1), step(0, 0, 0xE, 0x15), step(0, 0, 0xE, 0x23)}},
       {428, 423, 426}},
      {"a note delayed by two frames",
       {.steps = {step(kNote, 1, 0xF, 4), step(kNote + 12, 0, 0xE, 0xD2)}},
       {428, 428, 428, 428, 428, 428, 214, 214}},
      {"vibrato",
       {.steps = {step(kNote, 1)}, .instruments = {vibrato}},
       {428, 428, 433, 435, 433, 428, 422}},
      {"notes of the list, and a fixed one",
       list({{1, 1}, {5}, {8}, {13, 0, true}}),
       {428, 339, 285, 1712, 1712}},
      {"the list jumps", list({{1, 1}, {5, 0, false, {{{5, 0}, {}}}}}), {428, 339, 428, 339, 428}},
      {"a slide in the list", list({{1, 1, false, {{{1, 10}, {}}}}}), {418, 408, 408}},
      {"a slide that an entry ends", list({{1, 1, false, {{{2, 10}, {}}}}, {}}), {438, 438, 438}},
  };
  for (auto& [what, module, want] : cases)
    EXPECT_EQ(after(module, want.size(), [](auto& v) { return v.audioperiod; }), want) << what;
}

TEST(Player, ChangesTheVolume) {
  // soft rises to 64 in two frames, falls to 32 in two, holds for one and fades to 0 in two: 32,
  // 64, 48, 32, 32, 16, 0. In `release` the fade takes the two frames of hardcutframe, not the
  // single one of the envelope's own release.
  Instrument soft = loud(), cut = loud(), release = loud();
  soft.envelope = {2, 64, 2, 32, 1, 2, 0};
  cut.hardcutframe = 2;
  release.hardcutframe = 2;
  release.hardcutrelease = true;
  release.envelope.releasevolume = 0;
  auto list = [](uint8_t param) {
    return Module{.steps = {step(kNote, 1)},
                  .instruments = {with({{1, 1}, {0, 0, false, {{{12, param}, {}}}}})}};
  };
  // Effect C has three ranges of 0 to 64: from 0 for the note, from 0x50 for all channels and from
  // 0xA0 for the channel. So 0x60 is 16 for all channels, 0x90 is their highest, 64, and 0xA8 is 8
  // for the channel. 0x95 lies between two ranges and changes nothing. In a list the same numbers
  // hold, and they show from the second call on, as they stand in the second entry.
  const Row cases[] = {
      {"an envelope",
       {.steps = {step(kNote, 1)}, .instruments = {soft}},
       {32, 64, 48, 32, 32, 16, 0, 0}},
      {"a slide", {.steps = {step(kNote, 1, 0xA, 0x02)}}, {62, 60, 58}},
      {"the note's", {.steps = {step(kNote, 1, 0xC, 0x10)}}, {16, 16}},
      {"all channels', at its highest", {.steps = {step(kNote, 1, 0xC, 0x90)}}, {64, 64}},
      {"all channels'", {.steps = {step(kNote, 1, 0xC, 0x60)}}, {16, 16}},
      {"the channel's", {.steps = {step(kNote, 1, 0xC, 0xA8)}}, {8, 8}},
      {"nothing", {.steps = {step(kNote, 1, 0xC, 0x95)}}, {64, 64}},
      {"cut after two frames", {.steps = {step(kNote, 1, 0xE, 0xC2)}}, {64, 64, 0, 0}},
      {"down once, up once",
       {.steps = {step(kNote, 1, 0xE, 0xB4), step(0, 0, 0xE, 0xA2)}},
       {60, 60, 60, 60, 60, 60, 62}},
      {"cut two frames before the next note",
       {.steps = {step(kNote, 1), step(kNote, 1)}, .instruments = {cut}},
       {64, 64, 64, 64, 0, 0, 64}},
      {"released two frames before the next note",
       {.steps = {step(kNote, 1), step(kNote, 1)}, .instruments = {release}},
       {64, 64, 64, 64, 32, 0, 64}},
      {"the note's, from the list", list(32), {64, 32, 32}},
      {"all channels', from the list", list(80 + 16), {64, 16, 16}},
      {"the channel's, from the list", list(160 + 8), {64, 8, 8}},
  };
  for (auto& [what, module, want] : cases)
    EXPECT_EQ(after(module, want.size(), [](auto& v) { return v.audiovolume; }), want) << what;
}

TEST(Player, SweepsFilterAndSquare) {
  auto values = [](int lower, int upper, Effect first, Effect second, auto value) {
    // One entry starts the sweep, and as no other follows, the sweep goes on by itself for all
    // eight calls.
    Instrument i = with({{1, 3, false, {{first, second}}}});
    i.wavelength = 5;
    i.filterspeed = 4;
    i.filterlower = i.squarelower = uint8_t(lower);
    i.filterupper = i.squareupper = uint8_t(upper);
    return after({.ahx = false, .steps = {step(kNote, 1)}, .instruments = {i}}, 8, value);
  };
  using Values = std::vector<int>;
  // In effect 4 the high digit moves the filter and the low one the square: 1 sets out upward and
  // F downward. The filter starts at 32, so 0x10 gives 33 and then turns at the upper limit.
  // Started at 36, above both limits, it first comes down to 30 and only then swings between 30
  // and 33; the square does the same from 8, below its limits.
  auto filter = [](auto& v) { return v.filter.at; };
  auto square = [](auto& v) { return v.square.at; };
  // From wherever they are to the limits, and back and forth between them.
  EXPECT_EQ(values(30, 33, {4, 0x10}, {}, filter), (Values{33, 32, 31, 30, 31, 32, 33, 32}));
  EXPECT_EQ(values(30, 33, {4, 0xF0}, {}, filter), (Values{31, 30, 31, 32, 33, 32, 31, 30}));
  EXPECT_EQ(values(30, 33, {0, 36}, {4, 0x10}, filter), (Values{35, 34, 33, 32, 31, 30, 31, 32}));
  EXPECT_EQ(values(10, 12, {3, 8}, {4, 1}, square), (Values{9, 10, 11, 12, 11, 10, 11, 12}));
}

TEST(Player, ModulatesWithARing) {
  // Two triangles of one pitch multiply to one of twice the frequency.
  Module module{.ahx = false,
                .tracklength = 64,
                .steps = {step(kNote, 1)},
                .instruments = {with({{1, 1, false, {{{7, 0x81}, {}}}}})}};
  music::Sound sound = music::Play(module.open(), 1).cut(0.5, 1);
  // A wave multiplied by itself is never negative, so it has a constant part. That is taken out
  // before the pitch is measured, which should be 2 * 258.97 Hz.
  double mean = 0;
  for (float& sample : sound.sides[0]) mean += sample / double(sound.sides[0].size());
  for (float& sample : sound.sides[0]) sample -= float(mean);
  EXPECT_NEAR(sound.pitch(0), 517.94, 1);
}

TEST(Tune, MeasuresItsSongs) {
  // Gives each song's length in frames, with an l if it loops and -1 if it was not measured.
  auto lengths = [](const Module& module) {
    std::string text;
    auto music = module.open();
    for (const music::Song& song : (*music)->info().Songs)
      text += fmt::format(
          "{}{} ", song.Length.count() < 0 ? -1 : song.Length / std::chrono::milliseconds(20),
          song.Loops ? "l" : "");
    return text;
  };
  // Two positions of eight rows of six calls are 96, and at three calls a frame 32 frames. Speed 0
  // on the second row stops the song after 6 + 1. Speed 3 there gives 6 + 7 * 3 + 24 = 51. Effect
  // D ends the position after one row and enters the next at the row given: 6 + 4 * 6 = 30, but a
  // row past the track's end means row 0, so 6 + 48 = 54. Effect B skips position 1, again 6 + 48.
  EXPECT_EQ(lengths({.positions = 2}), "96l ");
  EXPECT_EQ(lengths({.multiplier = 3, .positions = 2}), "32l ");
  EXPECT_EQ(lengths({.steps = {step(0, 0), step(0, 0, 0xF, 0)}, .positions = 2}), "7 ");
  EXPECT_EQ(lengths({.steps = {step(0, 0), step(0, 0, 0xF, 3)}, .positions = 2}), "51l ");
  EXPECT_EQ(lengths({.steps = {step(0, 0, 0xD, 4)}, .positions = 2}), "30l ");
  EXPECT_EQ(lengths({.steps = {step(0, 0, 0xD, 0x64)}, .positions = 2}), "54l ");
  EXPECT_EQ(lengths({.steps = {step(0, 0, 0xB, 2)}, .positions = 3}), "54l ");
  EXPECT_EQ(lengths({.positions = 3, .subsongs = {1, 2}}), "144l 96l 48l ");
  // 64 steps of 255 frames in 100 positions: the hours for measuring are soon over.
  EXPECT_EQ(lengths({.tracklength = 64,
                     .steps = {step(0, 0, 0xF, 255)},
                     .positions = 100,
                     .subsongs = {0, 0, 0}}),
            "180000l 180000l -1 -1 ");

  // A restart at position 1 means that each repeat adds 48 frames and not 96.
  auto music = Module{.positions = 2, .restart = 1}.open();
  const music::Info info = (*music)->info();
  EXPECT_EQ(info.Format + "," + info.Title + "," + info.Instruments[0], "ahx,A title,loud");
  auto frames = [&](music::RenderOptions options) {
    return (*(*music)->Render(0, options))->info().Frames;
  };
  EXPECT_EQ(frames({}), 96 * 882);
  EXPECT_EQ(frames({.Repeats = 2}), (96 + 2 * 48) * 882);
  // A rate of 100 is raised to 200, which is four samples a frame.
  EXPECT_EQ(frames({.SampleRate = 100}), 96 * 4);
  EXPECT_EQ(frames({.Length = std::chrono::seconds(1)}), 44100);
  EXPECT_TRUE(is((*music)->Render(1, {}).err(), music::ErrNoSong));
  // 48 calls at four a frame are 12 frames, each of 4 * (441 / 4) = 440 samples.
  EXPECT_EQ((*(*Module{.multiplier = 4}.open())->Render(0, {.SampleRate = 22050}))->info().Frames,
            12 * 440);
}

TEST(Tune, GivesTheSameSamplesHoweverItIsRead) {
  // List entries last five calls and a frame has three, so waves also change in the middle of a
  // frame, while filter and square are being swept.
  Instrument noisy = with({{1, 4}, {8, 3, false, {{{4, 0x11}, {}}}}, {13, 2}}, 5);
  Module module{.ahx = false,
                .channels = 16,
                .multiplier = 3,
                .steps = {step(kNote, 1), step(40, 2, 0x7, 30), step(50, 1, 1, 3, {4, 0x50})},
                .instruments = {noisy, loud()},
                .mixgain = 250,
                .stereo = 2};
  music::CheckStream(**module.open());
  // A song that stops goes on in silence.
  module.steps = {step(kNote, 1), step(0, 0, 0xF, 0)};
  music::CheckStream(**module.open());
}

TEST(Tune, SurvivesDamage) {
  // The list jumps back to its start, so it goes round without end. Effect B in the third step
  // names position 3, past the last one, even before a byte is damaged.
  const Instrument full = with(
      {{1, 4, false, {{{7, 0x85}, {4, 0x11}}}}, {8, 3, false, {{{5, 0}, {3, 9}}}}, {13, 2}}, 2);
  for (bool ahx : {true, false})
    music::CheckDamage(format(),
                       Module{.ahx = ahx,
                              .steps = {step(kNote, 1), step(40, 1, 0x3, 30), step(50, 1, 0xB, 3),
                                        step(50, 1, 0xE, 0xD3)},
                              .instruments = {full},
                              .positions = 3,
                              .subsongs = {1}}
                           .file(),
                       nullptr, 1000, 500);
}

}  // namespace
}  // namespace zerovura::hvl
