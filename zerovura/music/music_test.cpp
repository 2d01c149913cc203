#include "zerovura/music/music.h"

#include <gtest/gtest.h>

#include "zerovura/music/fold.h"
#include "zerovura/music/players_test.h"
#include "zoruduzo/format/source.h"

namespace zerovura::music {
namespace {

using namespace std::chrono_literals;

Opened refuse(const Data&) { return Err("no"); }

TEST(Registry, GivesTheLatestOfEachName) {
  Register({.Name = "xm", .Description = "old", .Open = refuse});
  for (const char* name : {"fc", "xm", "ahx"}) Register({.Name = name, .Open = refuse});
  std::string all;
  for (const Format& format : All()) all += format.Name + format.Description + " ";
  EXPECT_EQ(all, "ahx fc xm ");
  EXPECT_DEATH(Register({.Name = "x"}), "music: a format with no name or no Open");
  EXPECT_DEATH(Register({.Open = refuse}), "music: a format with no name or no Open");
}

TEST(Open, TellsWhoseErrorItIs) {
  auto text = [](std::function<Opened(const Data&)> open) {
    return OpenAs({.Name = "hvl", .Description = "a module", .Open = open}, nullptr).err().text();
  };
  EXPECT_EQ(text(refuse), "a module: no");
  EXPECT_EQ(text([](auto&) -> Opened { throw std::runtime_error("x"); }),
            "zerovura failed on this hvl file (a bug in its reader; please report it): x");
  EXPECT_TRUE(text([](auto&) -> Opened { throw std::bad_alloc(); }).starts_with("zerovura failed"));
}

// Gives so many bytes, and then an error.
struct Source : zoruduzo::format::ByteSource {
  int64_t left;
  Err end;
  explicit Source(int64_t left, Err end = zoruduzo::format::EndOfFile) : left(left), end(end) {}
  Count Read(std::span<uint8_t> buf) override {
    const int64_t n = std::min(left, std::ssize(buf));
    left -= n;
    return {n, left ? Err() : end};
  }
  Position Seek(int64_t, zoruduzo::format::Whence) override { return {}; }
};

TEST(ReadFile, TakesUpTo64MiB) {
  Source some(100'000), toomuch(MaxFileSize + 1), broken(10, Err("no disk"));
  auto whole = ReadFile(some);
  ASSERT_TRUE(whole);
  EXPECT_EQ((*whole)->size(), 100'000u);
  EXPECT_EQ(ReadFile(toomuch).err().text(), "the file is over 64 MiB: too big for a music file");
  EXPECT_EQ(ReadFile(broken).err().text(), "reading the music file: no disk");
}

TEST(RenderOptions, GiveTheNumberOfFrames) {
  const struct {
    RenderOptions options;
    Duration length, again;
    int64_t frames;
  } cases[] = {
      {{}, -1ns, 0s, 180 * 44100},
      {{}, 0s, 0s, 0},
      {{.SampleRate = 1000}, 1999999ns, 0s, 1},
      {{.SampleRate = 1000, .Length = 2s, .Repeats = 3}, 5s, 1s, 2000},
      {{.SampleRate = 1000, .Repeats = 3}, 5s, 1s, 8000},
      {{.SampleRate = 1000, .Repeats = 3}, -1ns, 1s, 180000},
      {{.SampleRate = 1, .Repeats = INT64_MAX}, 5s, 2s, 9223372035},
  };
  for (auto& c : cases) EXPECT_EQ(c.options.Frames(c.length, c.again), c.frames);
}

TEST(Songs, AreChecked) {
  Info info{.Songs = {{}}};
  EXPECT_FALSE(CheckSong(info, 0));
  for (int64_t song : {-1, 1}) {
    EXPECT_EQ(CheckSong(info, song).text(), "the file has no song of that number: it has 1");
    EXPECT_TRUE(is(CheckSong(info, song), ErrNoSong));
  }
}

TEST(Folder, GivesOnlyItsOwnFiles) {
  for (const char* bad : {"", ".", "..", "a/b", "a\\b", "c:", "a\tb", "a\x7F"})
    EXPECT_FALSE(IsFileName(bad)) << bad;
  for (const char* good : {"a.b", "...", "Größe", "\xFF"}) EXPECT_TRUE(IsFileName(good)) << good;

  MemoryFolder folder({{"../x", {0}},
                       {"SMPL.a", {1}},
                       {"Smpl.A", {2}},
                       {"smpl.b", {3}},
                       {"\xC3\x84\xFF", {4}},
                       {"../X", {5}}});
  const std::pair<std::string, int> cases[] = {
      {"Smpl.A", 2}, {"smpl.a", 1},        {"SMPL.B", 3}, {"\xC3\xA4\xFF", 4},
      {"x", -1},     {"\xC3\xA4\xFE", -1}, {"../x", -1},  {"smpl", -1}};
  for (auto& [name, want] : cases) {
    auto bytes = ReadNear(&folder, name);
    EXPECT_EQ(bytes ? (*bytes)[0] : -1, want) << name;
    EXPECT_EQ(!bytes, is(bytes.err(), ErrNotExist));
  }
  EXPECT_FALSE(ReadNear(nullptr, "a"));
}

TEST(Fold, MakesLettersOfBothCasesEqual) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Az[", "az["},   {"ÀÖ×Þÿ", "àö×þÿ"},
      {"ĀāĬŸ", "āāĭÿ"}, {"ΣςσΏ", "σσσώ"},
      {"K", "k"},       {"ẞßſ", "ßßs"},
      {"Ꭰꭰ", "ᎠᎠ"}, {"\xF0\x90\x90\x80", "\xF0\x90\x90\xA8"},
      {"İı", "İı"},
  };
  for (auto [text, want] : cases) EXPECT_EQ(fold(text), want) << text;
}

TEST(Banks, AreAskedInOrder) {
  MemoryFolder folder;
  std::string asked;
  auto finder = [&](char name, bool finds) {
    RegisterBankFinder([&asked, name, finds](Folder&) -> SynthFactory {
      asked += name;
      return finds ? [](int64_t) { return std::unique_ptr<Synth>(); } : SynthFactory();
    });
  };
  EXPECT_FALSE(SynthNear(&folder));
  finder('a', false);
  finder('b', true);
  finder('c', true);
  EXPECT_TRUE(SynthNear(&folder));
  EXPECT_FALSE(SynthNear(nullptr));
  EXPECT_EQ(asked, "ab");
}

}  // namespace
}  // namespace zerovura::music
