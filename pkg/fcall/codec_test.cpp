// The bytes here were written from the published layout of 9P2000, by hand.

#include <gtest/gtest.h>

#include <fmt/ranges.h>

#include "pkg/fcall/fcall.h"

namespace fcall {
namespace {

using Vec = std::vector<uint8_t>;

std::string hex(Bytes bytes) { return fmt::format("{:02x}", fmt::join(bytes, "")); }

// The text needs an even number of hex digits: a lone last one would become a byte of its own.
Vec unhex(std::string_view text) {
  Vec out;
  for (size_t i = 0; i < text.size(); i += 2)
    out.push_back(uint8_t(std::stoul(std::string(text.substr(i, 2)), nullptr, 16)));
  return out;
}

// The buffer has exactly the size SizeS2M announces, so sizing and writing that disagree fail
// here, in whichever test packs the message.
Vec pack(const Fcall& f) {
  Vec buf(SizeS2M(f));
  EXPECT_EQ(ConvS2M(f, buf), buf.size());
  return buf;
}

const Vec kData = {'d', 'a', 't', 'a'};
// The size field 0x39 is 57, the bytes after itself; with its own 2 the entry has 59. That is
// STATFIXLEN, 49, plus the 10 bytes of "/" and three times "sys".
const Vec kEntry = unhex(
    "3900000000000000800000000000000000000000006d0100800100000002000000"
    "000000000000000001002f030073797303007379730300737973");

// One message of each type, all fields set, with its bytes.
// clang-format off
std::vector<std::pair<Fcall, std::string>> messages() {
  const fcall::Qid qid{0x0102030405060708, 9, QTDIR}, other{2, 1, 0};
  const std::string q = "80090000000807060504030201";
  // Designated initializers must follow the order of the members in Fcall, so Tcreate sets Perm
  // before Name although the wire has the name first. Data and Stat view the globals kData and
  // kEntry, which keeps them valid after the return.
  return {
      {{.Type = Tversion, .Tag = NOTAG, .Msize = 32792, .Version = "9P2000"},
       "1300000064ffff188000000600395032303030"},
      {{.Type = Rversion, .Tag = NOTAG, .Msize = 8192}, "0d00000065ffff002000000000"},
      {{.Type = Tauth, .Tag = 1, .Afid = 7, .Uname = "me", .Aname = "x"},
       "1200000066010007000000" "02006d65" "010078"},
      {{.Type = Rauth, .Tag = 1, .Aqid = qid}, "14000000670100" + q},
      {{.Type = Tattach, .Tag = 1, .Fid = 3, .Afid = NOFID, .Uname = "me"},
       "1500000068010003000000ffffffff" "02006d65" "0000"},
      {{.Type = Rattach, .Tag = 1, .Qid = qid}, "14000000690100" + q},
      {{.Type = Rerror, .Tag = 2, .Ename = "no"}, "0b0000006b0200" "02006e6f"},
      {{.Type = Tflush, .Tag = 2, .Oldtag = 0x1234}, "090000006c02003412"},
      {{.Type = Rflush, .Tag = 2}, "070000006d0200"},
      {{.Type = Twalk, .Tag = 1, .Newfid = 1, .Nwname = 2, .Wname = {"usr", "glenda"}},
       "1e0000006e01000000000001000000020003007573720600676c656e6461"},
      {{.Type = Rwalk, .Tag = 1, .Nwqid = 2, .Wqid = {qid, other}},
       "230000006f01000200" + q + "00010000000200000000000000"},
      {{.Type = Topen, .Tag = 1, .Fid = 5, .Mode = 0x41}, "0c0000007001000500000041"},
      {{.Type = Ropen, .Tag = 1, .Qid = qid, .Iounit = 8}, "18000000710100" + q + "08000000"},
      {{.Type = Tcreate, .Tag = 1, .Fid = 5, .Perm = 0600, .Name = "f", .Mode = 1},
       "13000000720100050000000100668001000001"},
      {{.Type = Rcreate, .Tag = 1, .Qid = qid, .Iounit = 8}, "18000000730100" + q + "08000000"},
      {{.Type = Tread, .Tag = 1, .Fid = 5, .Offset = -2, .Count = 6},
       "1700000074010005000000feffffffffffffff06000000"},
      {{.Type = Rread, .Tag = 1, .Count = 4, .Data = kData}, "0f0000007501000400000064617461"},
      {{.Type = Twrite, .Tag = 1, .Fid = 5, .Offset = 1, .Count = 4, .Data = kData},
       "1b000000760100050000000100000000000000" "0400000064617461"},
      {{.Type = Rwrite, .Tag = 1, .Count = 4}, "0b00000077010004000000"},
      {{.Type = Tclunk, .Tag = 1, .Fid = 5}, "0b00000078010005000000"},
      {{.Type = Rclunk, .Tag = 1}, "07000000790100"},
      {{.Type = Tremove, .Tag = 1, .Fid = 5}, "0b0000007a010005000000"},
      {{.Type = Rremove, .Tag = 1}, "070000007b0100"},
      {{.Type = Tstat, .Tag = 1, .Fid = 5}, "0b0000007c010005000000"},
      {{.Type = Rstat, .Tag = 1, .Nstat = 59, .Stat = kEntry}, "440000007d01003b00" + hex(kEntry)},
      {{.Type = Twstat, .Tag = 1, .Fid = 5, .Nstat = 59, .Stat = kEntry},
       "480000007e0100050000003b00" + hex(kEntry)},
      {{.Type = Rwstat, .Tag = 1}, "070000007f0100"},
  };
}
// clang-format on

// What unpacks must pack to the same bytes again. The copy has no spare byte
// behind it, so a sanitizer sees a read too far.
bool parses(const Vec& bytes) {
  Vec exact(bytes.begin(), bytes.end());
  Fcall f;
  uint32_t n = ConvM2S(exact, f);
  if (n) {
    EXPECT_EQ(hex(pack(f)), hex(Bytes(exact).first(n)));
  }
  // Runs on refused records too, whose fields may be half set, to see that printing survives them.
  // It must come while exact still lives, since Data and Stat may point into it.
  f.String();
  return n != 0;
}

TEST(Codec, PacksTheLayoutAndReadsItBack) {
  for (auto& [message, bytes] : messages()) {
    SCOPED_TRACE(message.String());
    EXPECT_EQ(hex(pack(message)), bytes);
    EXPECT_TRUE(parses(unhex(bytes)));

    // One byte too few must be refused. The shortest message has 7 bytes, so the subtraction
    // cannot wrap.
    Vec tight(SizeS2M(message) - 1);
    EXPECT_EQ(ConvS2M(message, tight), 0u);
  }
}

TEST(Codec, RefusesOrSurvivesDamage) {
  for (auto& [message, text] : messages()) {
    SCOPED_TRACE(message.String());
    Vec bytes = unhex(text);
    for (size_t n = 0; n < bytes.size(); n++)
      EXPECT_FALSE(parses(Vec(bytes.begin(), bytes.begin() + n)));
    for (size_t i = 0; i < bytes.size(); i++) {
      Vec bad = bytes;
      // Adding 1 to 255 modulo 256 gives each other value of the byte once and leaves out the
      // original.
      for (int change = 1; change < 256; change++) {
        bad[i] = uint8_t(bytes[i] + change);
        bool ok = parses(bad);
        // The first four bytes are the size, which must equal the place where the fields end, so
        // no change there may pass. Damage further on can yield another well-formed message;
        // parses() then checks that it packs to the same bytes.
        EXPECT_FALSE(ok && i < 4) << "a wrong size";
      }
    }
    bytes.push_back(0);
    Fcall f;
    EXPECT_EQ(ConvM2S(bytes, f), bytes.size() - 1) << "the next message may follow";
  }
}

TEST(Codec, RefusesWhatIsNoMessage) {
  for (int type = 0; type < 256; type++) {
    if (type >= 100 && type <= 127 && type != 106) continue;
    Vec buf(16, 0xEE);
    EXPECT_EQ(SizeS2M({.Type = uint8_t(type)}), 0u);
    EXPECT_EQ(ConvS2M({.Type = uint8_t(type)}, buf), 0u);
    EXPECT_EQ(buf, Vec(16, 0xEE));
    Fcall f;
    // A complete header of 7 bytes, wrong only in its type. ConvM2S reads the header before it
    // judges the type, so Type and Tag are set though the result is 0.
    EXPECT_EQ(ConvM2S(Vec{7, 0, 0, 0, uint8_t(type), 5, 0}, f), 0u);
    EXPECT_EQ(f.Type, type);
    EXPECT_EQ(f.Tag, 5);
  }
}

TEST(Codec, FillsUpShortListsAndData) {
  Fcall f;
  // The count decides, not the list: the third name goes out as an empty string.
  Vec walk = pack({.Type = Twalk, .Nwname = 3, .Wname = {"a", "b"}});
  ASSERT_NE(ConvM2S(walk, f), 0u);
  EXPECT_EQ(f.Wname, (std::vector<std::string>{"a", "b", ""}));

  Vec qids = pack({.Type = Rwalk, .Nwqid = 2, .Wqid = {{1, 2, 3}}});
  ASSERT_NE(ConvM2S(qids, f), 0u);
  EXPECT_EQ(f.Wqid, (std::vector<fcall::Qid>{{1, 2, 3}, {}}));

  // The size 0x15 is 21: header 7, count 4 and 10 bytes of data, six of them zeros behind the four
  // given.
  EXPECT_EQ(hex(pack({.Type = Rread, .Count = 10, .Data = kData})),
            "150000007500000a00000064617461000000000000");
}

TEST(Codec, LimitsWalksAndCounts) {
  Vec buf(1000);
  Fcall f;
  // Both sides of MAXWELEM. At 17 the buffer still has room, but Writer stops after the count, so
  // its end does not match the size and ConvS2M gives 0.
  for (uint16_t n : {16, 17}) {
    uint32_t names = ConvS2M({.Type = Twalk, .Nwname = n}, buf);
    // Header 7, two fids of 4 and the count 2 make 17; each of the 16 empty names adds its 2
    // length bytes.
    EXPECT_EQ(names, n == 16 ? 17u + 32 : 0u);
    uint32_t qids = ConvS2M({.Type = Rwalk, .Nwqid = n}, buf);
    EXPECT_EQ(qids, n == 16 ? 9u + 13 * 16 : 0u);
  }
  Vec many = unhex(
      "33000000"
      "6e0100"
      "00000000010000001100");  // 17 empty names
  // The 34 zeros added here are the 17 empty names, so the size 0x33, 51, is right and the count
  // alone makes the message malformed.
  many.resize(0x33);
  EXPECT_EQ(ConvM2S(many, f), 0u);

  // 11 + count is 10 in 32 bits.
  EXPECT_EQ(ConvS2M({.Type = Rread, .Count = 0xFFFFFFFF}, buf), 0u);
}

TEST(Codec, Entries) {
  const Dir root{.Qid = {0, 0, QTDIR},
                 .Mode = 0x8000016D,
                 .Atime = 1,
                 .Mtime = 2,
                 .Name = "/",
                 .Uid = "sys",
                 .Gid = "sys",
                 .Muid = "sys"};
  Vec buf(59);
  ASSERT_EQ(ConvD2M(root, buf), 59u);
  EXPECT_EQ(hex(buf), hex(kEntry));
  Dir back;
  EXPECT_EQ(ConvM2D(buf, back), 59u);
  EXPECT_EQ(back, root);
  EXPECT_EQ(Statcheck(buf), 0);

  // A short buffer learns the size.
  Vec little(10, 0xEE);
  EXPECT_EQ(ConvD2M(root, little), 2u);
  EXPECT_EQ(hex(little), "3900eeeeeeeeeeeeeeee");
  EXPECT_EQ(ConvD2M(root, Buffer(little).first(1)), 0u);

  for (size_t n = 0; n < buf.size(); n++) {
    Vec part(buf.begin(), buf.begin() + n);
    EXPECT_EQ(ConvM2D(part, back), 0u) << n;
    EXPECT_EQ(Statcheck(part), -1) << n;
  }
  Vec wrong = buf;
  wrong[0]++;
  EXPECT_EQ(Statcheck(wrong), -1);
  EXPECT_EQ(ConvM2D(wrong, back), 59u) << "the size field is the caller's to check";
  wrong.push_back(0);
  EXPECT_EQ(Statcheck(wrong), -1) << "the strings end too early";
  wrong = buf;
  // Offset 41 is the low byte of the name's length, behind size 2, type 2, dev 4, qid 13, mode 4,
  // two times of 4 and length 8.
  wrong[41] = 0xFF;  // a name of 255 bytes
  EXPECT_EQ(Statcheck(wrong), -1);
  EXPECT_EQ(ConvM2D(wrong, back), 0u);
}

}  // namespace
}  // namespace fcall
