#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"
#include "zerovura/sid/player.h"

namespace zerovura::sid {
namespace {

using Bytes = std::vector<uint8_t>;

// A triangle of 440 Hz, which begins in the init routine.
const Bytes kTone = {0xA9, 0x45, 0x8D, 0x00, 0xD4, 0xA9, 0x1D, 0x8D, 0x01, 0xD4, 0xA9,
                     0x00, 0x8D, 0x05, 0xD4, 0xA9, 0xF0, 0x8D, 0x06, 0xD4, 0xA9, 0x0F,
                     0x8D, 0x18, 0xD4, 0xA9, 0x11, 0x8D, 0x04, 0xD4, 0x60};
// Behind it, a routine that changes the gate in every 16th call.
const Bytes kGate = {0xE6, 0x02, 0xA5, 0x02, 0x29, 0x10, 0x4A, 0x4A,
                     0x4A, 0x4A, 0x09, 0x10, 0x8D, 0x04, 0xD4, 0x60};

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

struct File {
  Bytes code = kTone;
  int flags = 0x24;  // PAL, 8580
  int play = 0x101E;
  int speed = 0;
  int version = 2;
  std::string magic = "PSID";
  int load = 0x1000, init = 0x1000;
  int songs = 1, start = 1;
  int second = 0, third = 0;
  int offset = 0x7C;

  music::FileWriter write() const {
    music::FileWriter file;
    file.text(magic).be<uint16_t>(version).be<uint16_t>(offset).be<uint16_t>(load);
    file.be<uint16_t>(init).be<uint16_t>(play).be<uint16_t>(songs).be<uint16_t>(start);
    file.be<uint32_t>(speed).text("A\x80\x81 song ", 32).text("me", 32).text("now", 32);
    if (version > 1) file.be<uint16_t>(flags).be<uint16_t>(0).u8(second, third);
    return file.bytes(code);
  }
  music::Opened open() const { return Tune::Parse(write().file()); }
};

const Tune& tune(const music::Opened& opened) {
  static const Tune none;
  EXPECT_TRUE(opened) << opened.err().text();
  return opened ? static_cast<const Tune&>(**opened) : none;
}

TEST(SID, PlaysATone) {
  const music::Sound sound = music::Play(File().open(), 1.5).cut(0.5, 1.5);
  for (int side : {0, 1}) {
    EXPECT_NEAR(sound.pitch(side), 440, 0.05);
    EXPECT_NEAR(sound.level(side), -21.8, 0.1);
  }
  // Of two chips, the first one is on the left only.
  const music::Sound two = music::Play(File{.version = 3, .second = 0x42}.open(), 1).cut(0.5, 1);
  EXPECT_NEAR(two.level(0), -21.8 + 3, 0.1);
  EXPECT_LT(two.level(1), -90);
}

TEST(SID, CallsThePlayRoutineOnTime) {
  const File gate{.code = kTone + kGate, .play = 0x101F};
  for (auto [flags, speed, seconds] :
       {std::tuple(0x24, 0, 0.638), {0x28, 0, 0.535}, {0x24, 1, 0.533}}) {
    File file = gate;
    file.flags = flags;
    file.speed = speed;
    const auto begins = music::Play(file.open(), 3).begins(0, -40, 0.1);
    ASSERT_GE(begins.size(), 4);
    EXPECT_NEAR(begins[3] - begins[2], seconds, 0.002);
  }
}

TEST(SID, IsSilentWithoutAGate) {
  Bytes code = kTone;
  code[26] = 0x10;
  EXPECT_LT(music::Play(File{.code = code}.open(), 1).cut(0.2, 1).level(0), -90);
}

// What can't return, and what halts the processor, still plays what the chip was told.
TEST(SID, PlaysWhatNeverReturns) {
  for (const Bytes& end : {Bytes{0x4C, 0x1E, 0x10}, Bytes{0x02}}) {
    Bytes code = kTone;
    code.pop_back();
    const music::Sound sound = music::Play(File{.code = code + end}.open(), 0.5);
    EXPECT_NEAR(sound.pitch(0), 440, 0.5);
  }
}

TEST(SID, RunsInterruptsOfTunes) {
  // The handler counts frames and switches the gate; it comes by the usual vector.
  Bytes code = kTone;
  code.pop_back();
  // LDA #<h, STA $0314, LDA #>h, STA $0315, RTS; h: the gate, then the system's way out.
  code = code + Bytes{0xA9, 0x29, 0x8D, 0x14, 0x03, 0xA9, 0x10, 0x8D, 0x15, 0x03, 0x60};
  Bytes gate = kGate;
  gate.pop_back();
  code = code + gate + Bytes{0x4C, 0x31, 0xEA};
  const File rsid{.code = Bytes{0x00, 0x10} + code, .play = 0, .magic = "RSID", .load = 0};
  const auto begins = music::Play(rsid.open(), 3).begins(0, -40, 0.1);
  ASSERT_GE(begins.size(), 4);
  EXPECT_NEAR(begins[3] - begins[2], 32 * 16422 / 985248., 0.002) << "by the timer";
}

TEST(SID, GivesTheSameSamplesHoweverItIsRead) {
  const File file{.code = kTone + kGate, .play = 0x101F};
  auto music = file.open();
  auto straight = (*music)->Render(0, {}), other = (*music)->Render(0, {});
  const music::Sound all = music::Play(**straight, 4);
  for (int64_t frame : {0, 1, 1000, 44100, 100'000, 130'000}) {
    ASSERT_FALSE((*other)->SeekFrame(frame));
    const music::Sound part = music::Play(**other, 0.2);
    for (size_t i = 0; i < part.sides[0].size(); i++)
      ASSERT_NEAR(part.sides[0][i], all.sides[0][frame + i], 1e-6) << frame << " + " << i;
  }
  std::vector<float> block(2 * 777);
  ASSERT_FALSE((*other)->SeekFrame(0));
  for (int64_t at = 0; at < 44100; at += 777) {
    (*other)->Read(block);
    for (int i = 0; i < 777; i++) ASSERT_EQ(block[2 * i], all.sides[0][at + i]);
  }

  auto dense = (*music)->Render(0, {.SampleRate = 768'000});
  for (int64_t frame = 0; frame < 20'000; frame += 777) ASSERT_FALSE((*dense)->SeekFrame(frame));
}

// Owed cycles end where single ones do, whether somebody listens or not.
TEST(Chip, OwesExactly) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; round++) {
    const Model model = round % 2 ? Model::MOS6581 : Model::MOS8580;
    Chip single(model, 985248), heard(model, 985248), skipped(model, 985248);
    skipped.beginSkip();
    for (int turn = 0; turn < 5; turn++) {
      for (int n = 0; n < 10; n++) {
        const int reg = random() % 25;
        const auto v = uint8_t(random() % 3 ? random() : reg % 7 == 4 ? 0x81 : 0);
        for (Chip* chip : {&single, &heard, &skipped}) chip->write(reg, v);
      }
      std::vector<double> want(random() % (random() % 2 ? 100 : 50'000)), sound;
      for (double& value : want) value = single.clock();
      for (Chip* chip : {&heard, &skipped}) {
        chip->owe(std::ssize(want));
        ASSERT_EQ(chip->read(28), single.read(28)) << round;
        ASSERT_EQ(chip->read(27), single.read(27)) << round << ": after another read";
      }
      heard.play([&](size_t, double value) { sound.push_back(value); });
      ASSERT_TRUE(sound == want) << round;
    }
  }
}

TEST(Chip, RaisesAndLowersItsEnvelope) {
  Chip chip(Model::MOS6581, 985248);
  auto after = [&](int cycles) {
    for (int i = 0; i < cycles; i++) chip.clock();
    return int(chip.read(28));
  };
  chip.write(14 + 6, 0xF0);
  chip.write(14 + 4, 1);
  EXPECT_EQ(after(2294), 254);
  EXPECT_EQ(after(1), 255);
  chip.write(14 + 4, 0);
  EXPECT_EQ(after(162 * 9), 93);
  EXPECT_EQ(after(39 * 18), 54);
  EXPECT_EQ(after(100'000), 0);
  chip.write(14 + 5, 0x90);
  chip.write(14 + 4, 1);
  EXPECT_EQ(after(977 * 256), 255) << "about a quarter of a second";
  EXPECT_EQ(chip.read(25), 0xFF);
  EXPECT_EQ(chip.read(0), 1) << "the last value that was written";
}

TEST(C64, HasItsMemoryInBanks) {
  C64 m(true);
  m.sids.push_back({0xD400, Chip(Model::MOS6581, 1e6)});
  m.sids.push_back({0xD420, Chip(Model::MOS6581, 1e6)});
  m.Write(0xE000, 1);
  m.Write(0xD440, 7);  // the first chip again
  m.Write(0xD420, 9);
  const struct {
    int port, rom, io;
  } cases[] = {{0x37, 0x60, 7}, {0x36, 0x60, 7}, {0x35, 1, 7}, {0x34, 1, 0}, {0x30, 1, 0}};
  for (auto& c : cases) {
    m.Write(1, uint8_t(c.port));
    EXPECT_EQ(m.Read(0xE000), c.rom) << c.port;
    EXPECT_EQ(m.Read(0xD400), c.io) << c.port;
  }
  m.Write(1, 0x37);
  EXPECT_EQ(m.Read(0xD420), 9);
  EXPECT_EQ(m.Read(0xDE00), 0);

  int cycles = 0;
  for (; !(m.vic.irqFlags & 1); cycles++) m.clock(1);
  EXPECT_EQ(cycles, 312 * 63);
}

TEST(Timer, Underflows) {
  for (int64_t step : {1, 16421, 16422}) {
    Timer t{.counter = 0x4025, .latch = 0x4025, .ctrl = 1};
    int64_t underflows = 0;
    for (int64_t at = 0; at < 16421; at += step) underflows += t.clock(step);
    EXPECT_EQ(underflows, 1);
    EXPECT_EQ(t.counter, 0x4025);
  }
  Timer zero{.counter = 0, .latch = 0, .ctrl = 1};
  EXPECT_EQ(zero.clock(0), 0) << "no cycles, no change";

  // An interrupt is acknowledged by being read; until then no other one comes.
  C64 m(true);
  m.Write(0xDD04, 10);
  m.Write(0xDD05, 0);
  m.Write(0xDD0D, 0x81);
  m.Write(0xDD0E, 0x11);
  m.clock(10);
  EXPECT_TRUE(std::exchange(m.cpu.nmi, false));
  m.clock(10);
  EXPECT_FALSE(m.cpu.nmi);
  EXPECT_EQ(m.Read(0xDD0D), 0x81);
  EXPECT_EQ(m.Read(0xDD0D), 0);
  m.clock(1);  // the line falls
  m.clock(9);
  EXPECT_TRUE(m.cpu.nmi);
}

TEST(Tune, ReadsItsHeader) {
  auto music = File{.start = 2}.open();
  const music::Info info = (*music)->info();
  EXPECT_EQ(info.Title + "|" + info.Author + "|" + info.Released, "A€ song|me|now");
  EXPECT_EQ(info.DefaultSong, 0);
  EXPECT_EQ(info.Channels, 3);
  EXPECT_EQ((*(*music)->Render(0, {}))->info().Frames, 180 * 44100);
  EXPECT_TRUE(is((*music)->Render(1, {}).err(), music::ErrNoSong));

  // Texts and lengths of version 5.
  File five{.code = kTone + Bytes{0x01, 0x30, 0x05, 0x00}, .flags = 0x424, .version = 5};
  const music::Info long5 = (*five.open())->info();
  EXPECT_EQ(long5.Released, "now");
  EXPECT_EQ(long5.Songs[0].Length, std::chrono::milliseconds(90'500));

  const File speeds{.speed = int(0x80000080), .songs = 40};
  EXPECT_TRUE(tune(speeds.open()).timed(39));
  EXPECT_FALSE(tune(speeds.open()).timed(38 - 32));
  File first = speeds;
  first.version = 1;
  first.offset = 0x76;
  EXPECT_TRUE(tune(first.open()).timed(39));
  EXPECT_FALSE(tune(first.open()).timed(38));
}

TEST(Tune, FindsItsChips) {
  using List = std::vector<uint16_t>;
  const std::tuple<int, int, int, List> cases[] = {
      {3, 0x42, 0, {0xD400, 0xD420}},
      {3, 0x41, 0x44, {0xD400}},
      {4, 0x42, 0x42, {0xD400, 0xD420}},
      {4, 0x41, 0x42, {0xD400, 0xD420}},
      {4, 0x42, 0xE0, {0xD400, 0xD420, 0xDE00}},
      {5, 0x04, 0, {0xD400, 0xD420, 0xD440, 0xD460}},
      {5, 0x52, 0, {0xD400, 0xD420}},
      {5, 0x36, 0, {0xD400, 0xD500, 0xD600, 0xD700, 0xDE00, 0xDF00}},
      {5, 0x02, 0x50, {0xD400, 0xD500}},
  };
  for (auto& [version, second, third, want] : cases)
    EXPECT_EQ(tune(File{.version = version, .second = second, .third = third}.open()).SIDs, want);

  using Pans = std::vector<Pan>;
  const Pan l = Pan::left, r = Pan::right, c = Pan::centre;
  const std::pair<int, Pans> pans[] = {
      {0x00, {l, r, l, r}}, {0x40, {l, c, r, l}}, {0x80, {c, c, l, r}}, {0xC0, {c, c, c, c}}};
  for (auto& [flags, want] : pans)
    EXPECT_EQ(tune(File{.flags = flags, .version = 5, .second = 4}.open()).Pans, want);
}

TEST(Tune, RefusesWhatItCantPlay) {
  const std::pair<File, std::string> cases[] = {
      {{.magic = "XSID"}, "sid: not a SID file"},
      {{.version = 6}, "sid: PSID version 6"},
      {{.version = 1, .magic = "RSID"}, "sid: RSID version 1"},
      {{.offset = 0x76}, "sid: data offset 0x76 for version 2"},
      {{.songs = 0}, "sid: 0 songs"},
      {{.flags = 1},
       "sid: Compute!'s Sidplayer MUS data needs an external player, which zerovura does not have"},
      {{.flags = 2, .magic = "RSID"},
       "sid: an RSID tune in C64 BASIC needs the BASIC ROM, which zerovura does not have"},
      {{.flags = 0x800, .version = 5},
       "sid: the tune needs an FM OPL chip (SFX Sound Expander), which zerovura does not emulate"},
      {{.version = 5, .second = 0x72}, "sid: multi-SID configuration 0x72"},
      {{.version = 5, .second = 0x01}, "sid: multi-SID configuration 0x01"},
      {{.version = 5, .second = 0x3F}, "sid: 15 SIDs do not fit configuration 0x3f"},
      {{.code = {1, 2}, .flags = 0x400, .version = 5}, "sid: shorter than its song length table"},
      {{.magic = "RSID"},
       "sid: an RSID tune with a load or play address or speed bits, which RSID forbids"},
      {{.code = {0, 7, 1}, .play = 0, .magic = "RSID", .load = 0},
       "sid: an RSID tune loading at $0700, below $07E8"},
      {{.code = {1}, .load = 0}, "sid: no load address in the data"},
      {{.code = {}}, "sid: no C64 data"},
  };
  for (auto& [file, text] : cases) EXPECT_EQ(file.open().err().text(), text);
  auto cut = [](size_t size) {
    Bytes bytes = *File().write().file();
    bytes.resize(size);
    return Tune::Parse(std::make_shared<const Bytes>(bytes)).err().text();
  };
  EXPECT_EQ(cut(117), "sid: too short for a SID header");
  EXPECT_EQ(cut(120), "sid: data offset 0x7c for version 2");
  EXPECT_EQ(tune(File{.code = Bytes(100), .load = 0xFFF0, .init = 0xFFF0}.open()).Data.size(), 16);
}

TEST(SID, SurvivesDamage) {
  init();
  const File file{.code = kTone + kGate, .play = 0x101F, .version = 5, .second = 0x02};
  music::CheckDamage(music::All()[0], file.write().file(), nullptr, 10, 30, 0.02);
}

}  // namespace
}  // namespace zerovura::sid
