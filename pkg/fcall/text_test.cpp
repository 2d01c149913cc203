/*
 * Compares the lines that String() makes of messages, entries and qids with the exact text
 * expected, down to double and trailing spaces. One table covers the ordinary forms and the odd
 * ones, such as absent data, lists shorter than their count and types that are no message. The
 * other tests feed strings with NULs, bad bytes and long names through an Rerror, whose line shows
 * its string last, to check the cleaning and the cut.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "pkg/fcall/fcall.h"

namespace fcall {
namespace {

const std::vector<uint8_t> kLetters(100, 'x'), kBytes = {0, 1, 2, 3, 4, 0xFF};
// Its address gives an empty view that is not null, which prints as '' and not as <no data>.
const uint8_t kNone = 0;

TEST(Text, Messages) {
  const Dir dir{.Type = 'M',
                .Dev = 0xFFFFFFFF,
                .Qid = {1, 0, QTDIR | QTAPPEND | QTEXCL | QTAUTH},
                .Mode = 0755,
                .Atime = 1,
                .Mtime = 0xFFFFFFFE,
                .Length = -3,
                .Name = "a\x80z",
                .Uid = "u",
                .Gid = "g",
                .Muid = "m"};
  // The 6 bytes are the strings: three of "a\x80z" and one each of the others.
  std::vector<uint8_t> stat(STATFIXLEN + 6);
  ASSERT_EQ(ConvD2M(dir, stat), stat.size());
  const std::string entry =
      "'a\uFFFDz' 'u' 'g' 'm' q (0000000000000001 0 dalA) m 0755 at 1 mt -2 l -3 t 77 d -1";

  const std::pair<Fcall, std::string> cases[] = {
      {{.Type = Tversion, .Tag = 65535, .Msize = 32792, .Version = "9P2000"},
       "Tversion tag 65535 msize 32792 version '9P2000'"},
      {{.Type = Tattach, .Tag = 1, .Fid = 2, .Afid = NOFID, .Uname = "me", .Aname = "x"},
       "Tattach tag 1 fid 2 afid -1 uname me aname x"},
      {{.Type = Tclunk, .Tag = 1, .Fid = NOFID}, "Tclunk tag 1 fid 4294967295"},
      {{.Type = Rattach, .Qid = {1, 0, 0x80}}, "Rattach tag 0 qid (0000000000000001 0 d)"},
      {{.Type = Ropen, .Iounit = 5}, "Ropen tag 0 qid (0000000000000000 0 ) iounit 5 "},
      {{.Type = Twalk, .Newfid = 1, .Nwname = 2, .Wname = {"usr"}},
       "Twalk tag 0 fid 0 newfid 1 nwname 2 0:usr 1: "},
      {{.Type = Twalk, .Nwname = 17}, "Twalk tag 0 fid 0 newfid 0 nwname 17 "},
      {{.Type = Rwalk, .Nwqid = 1}, "Rwalk tag 0 nwqid 1 0:(0000000000000000 0 ) "},
      {{.Type = Tcreate, .Fid = 1, .Perm = 0644, .Name = "f", .Mode = 1},
       "Tcreate tag 0 fid 1 name f perm 0644 mode 1"},
      {{.Type = Tread, .Offset = -1, .Count = 9}, "Tread tag 0 fid 0 offset -1 count 9"},
      {{.Type = Rread, .Count = 100, .Data = kLetters},
       "Rread tag 0 count 100 '" + std::string(64, 'x') + "'"},
      {{.Type = Rread, .Count = 6, .Data = kBytes}, "Rread tag 0 count 6 '00010203 04ff'"},
      {{.Type = Rread, .Count = 6}, "Rread tag 0 count 6 <no data>"},
      {{.Type = Twrite, .Count = 0, .Data = Bytes(&kNone, 0)},
       "Twrite tag 0 fid 0 offset 0 count 0 ''"},
      {{.Type = Rstat, .Nstat = uint16_t(stat.size()), .Stat = stat}, "Rstat tag 0  stat " + entry},
      {{.Type = Rstat, .Nstat = 300}, "Rstat tag 0  stat(300 bytes)"},
      {{.Type = Twstat, .Fid = 1, .Nstat = 3, .Stat = kBytes}, "Twstat tag 0 fid 1 stat(3 bytes)"},
      {{.Type = Rwstat, .Tag = 3}, "Rwstat tag 3"},
      {{.Type = 106}, "unknown type 106"},
      {{.Type = 128}, "unknown type 128"},
  };
  for (auto& [message, text] : cases) EXPECT_EQ(message.String(), text);
  EXPECT_EQ(Dir().String(), "'' '' '' '' q (0000000000000000 0 ) m 0 at 0 mt 0 l 0 t 0 d 0");
}

TEST(Text, CleansStringsFromOutside) {
  auto shown = [](std::string_view name) {
    return Fcall{.Type = Rerror, .Ename = std::string(name)}.String().substr(
        std::string("Rerror tag 0 ename ").size());
  };
  // The length is given because a view made from the literal alone would end at the NUL.
  EXPECT_EQ(shown(std::string_view("a\0b", 3)), "a");
  // C3 A4 is a valid character and stays; C0 and AF are each replaced on their own.
  EXPECT_EQ(shown("\xC3\xA4\xC0\xAFx"), "\xC3\xA4\uFFFD\uFFFDx");
  EXPECT_EQ(shown("ab\xF0\x9F\x98"), "ab") << "cut off in a character";
}

TEST(Text, IsCutBetweenCharacters) {
  std::string name;
  for (int i = 0; i < 300; i++) name += "\u00E4";
  // The pad shifts the two-byte characters by one, so the limit falls once between two of them and
  // once inside one: the lines end at 511 and 510 bytes.
  for (std::string pad : {"", "x"}) {
    std::string text = Fcall{.Type = Rerror, .Ename = pad + name}.String();
    EXPECT_GE(text.size(), 510u);
    EXPECT_LE(text.size(), 511u);
    EXPECT_TRUE(base::validutf8(text));
    EXPECT_LE(Dir{.Name = pad + name}.String().size(), 159u);
  }
}

}  // namespace
}  // namespace fcall
