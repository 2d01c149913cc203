#include "zerovura/med/reader.h"

#include <gtest/gtest.h>

#include "zerovura/med/med.h"
#include "zerovura/music/players_test.h"

namespace zerovura::med {
namespace {

using File = std::vector<uint8_t>;
using music::FileWriter;

const Module& moduleOf(const music::Opened& opened) {
  static const Module none;
  EXPECT_TRUE(opened) << opened.err().text();
  return opened ? static_cast<const Module&>(**opened) : none;
}
Module parsed(const FileWriter& file, music::Folder* folder = nullptr) {
  return moduleOf(ParseIn(file.file(), folder));
}
std::string refused(const FileWriter& file) { return ParseIn(file.file(), nullptr).err().text(); }

// ---- OctaMED ----

constexpr size_t kSong = 0x100, kBlocks = 0x500, kInstruments = 0x600, kExpansion = 0x700;
constexpr size_t kBlock = 0x800, kSample = 0x1000, kMore = 0x1800;

// One block of a note for instrument 1, which is a looped sine.
FileWriter mmd(char version) {
  FileWriter file;
  file.text("MMD").u8(version).at(8).be<uint32_t>(kSong).at(16).be<uint32_t>(kBlocks);
  file.at(24).be<uint32_t>(kInstruments).at(32).be<uint32_t>(kExpansion);
  file.at(kSong).be<uint16_t>(0).be<uint16_t>(16).at(kSong + 6).u8(64, 0);
  file.at(kSong + 504).be<uint16_t>(1).be<uint16_t>(1);
  file.at(kSong + 764).be<uint16_t>(33).u8(0, 0, 0, 6);
  file.at(kSong + 770).fill(16, 64).u8(64, 1);
  file.at(kBlocks).be<uint32_t>(kBlock).at(kInstruments).be<uint32_t>(kSample);
  file.at(kExpansion + 44).be<uint32_t>(kMore).be<uint32_t>(6);
  if (version == '0') {
    file.at(kBlock).u8(4, 63, 13, 0x10, 0);
  } else {
    file.at(kBlock).be<uint16_t>(4).be<uint16_t>(63).be<uint32_t>(0).u8(13, 1, 0, 0);
  }
  file.at(kSample).be<uint32_t>(32).be<uint16_t>(0).bytes(music::SineWave());
  return file.at(kMore).text("a song").at(0x2000).fill(1);
}

// The same in sections, with one sequence.
FileWriter sections(char version) {
  FileWriter file = mmd(version);
  file.at(kSong + 508).be<uint32_t>(kMore + 0x10).be<uint32_t>(kMore + 0x20).be<uint32_t>(0);
  file.be<uint16_t>(4).be<uint16_t>(1);
  file.at(kMore + 0x10).be<uint32_t>(kMore + 0x40).at(kMore + 0x20).be<uint16_t>(0);
  return file.at(kMore + 0x40 + 40).be<uint16_t>(1).be<uint16_t>(0);
}

TEST(OctaMED, PlaysEveryVersion) {
  for (char version : {'0', '1', '2', '3'}) {
    FileWriter file = version < '2' ? mmd(version) : sections(version);
    if (version == '3') file.at(kBlock + 8).u8(13 + 24);
    auto music = ParseIn(file.file(), nullptr);
    const music::Info info = moduleOf(music).info();
    EXPECT_EQ(info.Title, "a song");
    const music::Sound sound = music::Play(music, 1).cut(0.2, 0.9);
    EXPECT_NEAR(sound.pitch(0), 258.97, 0.1) << version;
    EXPECT_NEAR(sound.level(0), -9.1, 0.1);
  }
}

TEST(OctaMED, ReadsCellsAndTheirPages) {
  auto cell = [](const FileWriter& file) {
    const Module m = parsed(file);
    const Cell c = m.Songs[0].Blocks[0]->Cells[0];
    std::vector<int> all = {c.Note, c.Instr};
    for (auto [cmd, param, param2] : c.Cmds) all.insert(all.end(), {cmd, param, param2});
    return all;
  };
  using All = std::vector<int>;
  EXPECT_EQ(cell(mmd('0').at(kBlock + 2).u8(0xC5, 0x31, 0x20)), (All{5, 51, 1, 0x20, 0}));
  EXPECT_EQ(cell(mmd('1').at(kBlock + 8).u8(0x80, 0, 0, 0)), (All{-1, 0}));
  EXPECT_EQ(cell(mmd('1').at(kSong + 766).u8(-2)), (All{11, 1}));

  // A page, an empty one, and extension bytes for both.
  FileWriter pages = mmd('1');
  pages.at(kBlock + 4).be<uint32_t>(kMore + 0x10).at(kBlock + 8).u8(13, 1, 2, 3);
  pages.at(kMore + 0x1C).be<uint32_t>(kMore + 0x40).be<uint32_t>(kMore + 0x60);
  pages.at(kMore + 0x40).be<uint16_t>(2).be<uint16_t>(0).be<uint32_t>(0x2000).be<uint32_t>(0x2400);
  pages.at(kMore + 0x60).be<uint32_t>(0x2800).at(0x2400).u8(4, 5).at(0x2800).u8(6);
  pages.at(0x2800 + 512).u8(7).at(0x3000).fill(1);
  EXPECT_EQ(cell(pages), (All{13, 1, 2, 3, 6, 4, 5, 7}));
}

TEST(OctaMED, ReadsSamples) {
  auto octaves = [](int type, File body) {
    std::vector<std::vector<int>> all;
    FileWriter file = mmd('1').at(kSample).be<uint32_t>(body.size()).be<uint16_t>(type).bytes(body);
    const Module m = parsed(file);
    for (const Samples& s : m.Instruments[0].Octaves) all.emplace_back(s.begin(), s.end());
    return all;
  };
  using All = std::vector<std::vector<int>>;
  EXPECT_EQ(octaves(0x10, {0x12, 0x34, 0xFF, 0x00}), (All{{0x12, -1}}));
  EXPECT_EQ(octaves(0x50, {1, 0, 1, 0}), (All{{1, 2}}));
  EXPECT_EQ(octaves(0x40, {100, 100}), (All{{100, -56}}));
  EXPECT_EQ(octaves(3, {1, 2, 3, 4, 5, 6, 7}), (All{{1, 2}, {3, 4, 5, 6}}));
  EXPECT_EQ(octaves(0x80, {1, 2}), All{});
  const auto five = octaves(1, File(100));
  EXPECT_EQ(five.size(), 5);
  EXPECT_EQ(five[4].size(), 48);
}

TEST(OctaMED, RefusesOnlyDamagedHeads) {
  const std::pair<FileWriter, std::string> cases[] = {
      {FileWriter().text("MMD0", 51), "not an OctaMED module: no MMD0 to MMD3 header"},
      {mmd('4'), "not an OctaMED module: no MMD0 to MMD3 header"},
      {mmd('0').at(8).be<uint32_t>(40), "the module's song header is outside the file"},
      {mmd('0').at(kSong + 787).u8(64), "the module has 64 instruments: at most 63 exist"},
      {mmd('0').at(kSong + 504).be<uint16_t>(40000), "the song has too many blocks"},
      {mmd('0').at(kSong + 506).be<uint16_t>(300), "the song's play sequence is over 256 long"},
  };
  for (auto& [file, text] : cases) EXPECT_EQ(refused(file), text);

  const Module m = parsed(mmd('1').at(kBlock).be<uint16_t>(65));
  EXPECT_EQ(m.Songs[0].Blocks[0]->Cells.size(), 256);
  const Module synth =
      parsed(mmd('1').at(kSample + 4).be<uint16_t>(-1).at(kSample + 20).be<uint16_t>(65));
  EXPECT_EQ(synth.Instruments[0].Type, -1);
}

TEST(OctaMED, ReadsChainedSongs) {
  FileWriter file = mmd('0');
  file.at(51).u8(1).at(kExpansion).be<uint32_t>(0x2000);
  file.at(0x2000).text("MCN").at(0x2008).be<uint32_t>(kSong).be<uint32_t>(0).be<uint32_t>(kBlocks);
  file.at(0x2100).fill(1);
  EXPECT_EQ(parsed(file).info().Songs.size(), 2);
  EXPECT_EQ(parsed(file.at(0x2000).text("XXX")).info().Songs.size(), 1);
}

// A few KB name one block, one waveform and one sequence thousands of times.
TEST(OctaMED, TakesNoMoreThanAFileCanMean) {
  FileWriter file = mmd('1');
  file.at(kSong + 504).be<uint16_t>(32767).at(16).be<uint32_t>(0x2000).at(0x2000);
  for (int i = 0; i < 32767; i++) file.be<uint32_t>(kBlock);
  const Module m = parsed(file);
  EXPECT_EQ(m.Songs[0].Blocks[0], m.Songs[0].Blocks[32766]);

  FileWriter many = sections('2');
  many.at(kSong + 506).be<uint16_t>(60000).at(kMore + 0x40 + 40).be<uint16_t>(60000);
  EXPECT_LE(parsed(many).Songs[0].Order.size(), 1'000'000);
}

// ---- Before ----

TEST(MED2, Reads) {
  FileWriter file;
  file.text("MED\2").at(44).text("ST-01:Sine ", 40).text("Gone").at(1285).u8(64);
  file.at(1382).be<uint16_t>(32).at(1444).be<uint16_t>(1).at(1546).be<uint16_t>(1);
  file.be<uint16_t>(33).be<uint16_t>(0).be<uint16_t>(6);
  file.at(1574 + 4).be<uint16_t>(428).u8(0x1E, 0x12).be<uint16_t>(0).u8(0x0F, 0);
  file.at(1574 + 1028 - 1).fill(1);

  music::MemoryFolder folder({{"sine", music::SineWave()}});
  auto music = ParseIn(file.file(), &folder);
  const Module& m = moduleOf(music);
  EXPECT_EQ(m.info().Missing, std::vector<std::string>{"Gone"});
  const auto& cells = m.Songs[0].Blocks[0]->Cells;
  EXPECT_EQ(cells[0].Note, 13);
  EXPECT_EQ(cells[0].Cmds[0].Cmd, 13);
  EXPECT_TRUE(cells[1].Cmds.empty());
  EXPECT_NEAR(music::Play(music, 0.1).pitch(0), 258.97, 1);

  EXPECT_EQ(refused(FileWriter(file).at(1546).be<uint16_t>(101)), "the MED2 header is damaged");
  EXPECT_EQ(refused(FileWriter(file).at(1446).u8(5)), "the play sequence names block 5 of 1");
  EXPECT_EQ(refused(FileWriter(file).at(1546).be<uint16_t>(0)),
            "the MED song has an empty play sequence");
  file.raw().pop_back();
  EXPECT_EQ(refused(file), "the MED file ends early");
}

TEST(MED3, Reads) {
  FileWriter file;
  file.text("MED\3").text("none", 5).text("one", 4).fill(30);
  file.be<uint32_t>(3u << 30).u8(0, 64).be<uint32_t>(0).be<uint32_t>(1u << 30).be<uint16_t>(32);
  file.be<uint16_t>(1).be<uint16_t>(1).u8(0).be<uint16_t>(33).u8(2, 8).be<uint16_t>(6).fill(20);
  file.be<uint32_t>(0).be<uint32_t>(0);
  // All rows up to 31 have notes: in the first one track 0, and then none.
  file.u8(0, 0xE1).be<uint16_t>(18).u8(0x80, 0xB1).fill(16);
  file.be<uint32_t>(1u << 30).be<uint32_t>(32).be<uint16_t>(0).bytes(music::SineWave());

  auto music = ParseIn(file.file(), nullptr);
  const Module& m = moduleOf(music);
  EXPECT_EQ(m.Songs[0].Blocks[0]->Cells[0].Note, 11 + 2);
  EXPECT_EQ(m.Songs[0].Blocks[0]->Cells[0].Instr, 2);
  EXPECT_TRUE(m.Missing.empty());
  EXPECT_NEAR(music::Play(music, 0.3).pitch(0), 258.97, 0.5);
  file.raw().pop_back();  // the sample repeats all the same
  EXPECT_NEAR(music::Play(ParseIn(file.file(), nullptr), 0.3).pitch(0), 258.97, 0.5);
  file.raw().resize(110);
  EXPECT_EQ(refused(file), "a MED3 block is damaged");
}

// Instrument 0 lies in the file, synthetic; the others are only named.
FileWriter med4() {
  FileWriter file;
  file.text("MED\4").u8(0xC0, 0xC0, 0x01);
  file.u8(0x7F, 2).text("aa").u8(0x10, 2).text("bb").be<uint16_t>(1).be<uint16_t>(8).u8(0, 0, 1);
  file.u8(0x7F, 2).text("cc");
  file.be<uint16_t>(1).be<uint16_t>(1).u8(0).be<uint16_t>(33).u8(0, 8 | 0x20).be<uint16_t>(9);
  file.fill(20).fill(16, 64).fill(1);
  // Five tracks and one row, with notes for tracks 0 and 4 and a command.
  file.u8(5, 5, 0).be<uint16_t>(7).u8(0xA0).u8(0x88, 0x25, 0x10, 0x03, 0x80, 0x90, 0x60);
  file.be<uint32_t>(1u << 30).be<uint32_t>(0);
  file.be<uint32_t>(26 + 34 + 2).be<uint16_t>(-1);
  file.text(std::string_view("MSH\0", 4)).be<uint16_t>(-1).fill(8).be<uint16_t>(1).be<uint16_t>(1);
  file.u8(1, 1).be<uint16_t>(1).u8(64, 0).be<uint32_t>(28).be<uint16_t>(16).bytes(
      music::SineWave());
  return file.text("ANNO").be<uint32_t>(6).text("a song");
}

TEST(MED4, Reads) {
  auto music = ParseIn(med4().file(), nullptr);
  const Module& m = moduleOf(music);
  ASSERT_EQ(m.Instruments.size(), 16);
  EXPECT_EQ(m.Missing, (std::vector<std::string>{"bb", "cc"}));
  EXPECT_EQ(m.Instruments[1].LoopStart, 2);
  EXPECT_EQ(m.Instruments[1].LoopLen, 16);
  EXPECT_EQ(m.Instruments[1].Transpose, 1);
  EXPECT_EQ(m.Songs[0].Comment, "a song");
  EXPECT_EQ(m.Songs[0].Speed, 5);
  const Block& b = *m.Songs[0].Blocks[0];
  ASSERT_EQ(b.Cells.size(), 5);
  EXPECT_EQ(b.Cells[0].Note * 16 + b.Cells[0].Instr, 0x251);
  EXPECT_EQ(b.Cells[4].Note * 16 + b.Cells[4].Instr, 0x003);
  EXPECT_EQ(b.Cells[0].Cmds[0].Cmd * 256 + b.Cells[0].Cmds[0].Param, 0x906);
  EXPECT_NEAR(music::Play(music, 0.1).pitch(0), 258.97, 1);
}

TEST(MED, LoadsInstrumentFiles) {
  FileWriter svx;
  svx.text("FORM").be<uint32_t>(0).text("8SVXVHDR").be<uint32_t>(8).be<uint32_t>(1000);
  svx.be<uint32_t>(500).text("BODY").be<uint32_t>(2000).fill(2000, 1);
  music::MemoryFolder folder({{"one", svx.raw()}, {"two", {1, 2, 3}}});
  Limits limits(1 << 20);
  Instrument one, two, none;
  EXPECT_TRUE(loadExternal(3, one, "ST-01:ONE ", &folder, limits));
  EXPECT_EQ(one.Octaves[0].size(), 1500);
  EXPECT_EQ(one.LoopStart, 1000);
  EXPECT_EQ(one.LoopLen, 500);
  EXPECT_TRUE(loadExternal(3, two, "two", &folder, limits));
  EXPECT_EQ(two.Octaves[0], (Samples{1, 2, 3}));
  EXPECT_FALSE(loadExternal(3, none, "DH0:x/two", &folder, limits));

  EXPECT_EQ(cString(File{'B', 0xE9, 0xE8, 's', ' ', 0, 'x'}), "B?s");
}

TEST(MED, SurvivesDamage) {
  init();
  const music::Format format = music::All()[0];
  for (const FileWriter& file : {mmd('0'), sections('3'), med4()})
    music::CheckDamage(format, file.file(), nullptr, 100, 200);
}

}  // namespace
}  // namespace zerovura::med
