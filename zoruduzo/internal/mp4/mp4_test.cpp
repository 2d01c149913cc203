/*
 * Builds small MP4 files in memory, box by box, and checks what audioTrack and ReadPacket make of
 * them. A File holds the encoded parts of a good file; a test replaces the parts it is about,
 * joins them with all() and gives the bytes to read(), which runs audioTrack over a MemorySource.
 * Because the parts are joined only then, the sizes of the outer boxes fit whatever a test has put
 * in, and a box set to an empty string is simply left out.
 */
#include "zoruduzo/internal/mp4/mp4.h"

#include <gtest/gtest.h>

#include <initializer_list>

#include "base/bytes.h"
#include "zoruduzo/format/source.h"

namespace zoruduzo::mp4 {
namespace {

using Bytes = std::string;

Bytes u32(uint32_t v) {
  uint8_t b[4];
  base::putbe(b, v);
  return Bytes(b, b + 4);
}
Bytes u64(uint64_t v) { return u32(uint32_t(v >> 32)) + u32(uint32_t(v)); }
Bytes u32s(std::initializer_list<uint32_t> numbers) {
  Bytes all;
  for (uint32_t v : numbers) all += u32(v);
  return all;
}
// The size counts its own four bytes and the four of the type, so a body of 72 bytes makes a box
// of 80.
Bytes box(const char* type, const Bytes& body) {
  return u32(uint32_t(body.size()) + 8) + type + body;
}

// The parts of a file, each as it is in a good one: two seconds of ALAC at 1000 Hz, in four
// packets of 10 bytes.
struct File {
  Bytes handler = "soun";
  // Version and flags, two dates, then the units a second. Lengths of edits count in these 500,
  // starts of edits and packet times in the 1000 of the track, so mixing up the two shows.
  Bytes movietime = u32s({0, 0, 0, 500});
  Bytes tracktime = u32s({0, 0, 0, 1000});
  Bytes codec = "alac";
  Bytes fixed = Bytes(28, 0);  // of the sample entry
  Bytes config = box("alac", u32(0) + "cookie");
  Bytes sizes = box("stsz", u32s({0, 0, 4, 10, 10, 10, 10}));
  // Two chunks, at bytes 16 and 46 of the file. The packets of the first end at 36, so the gap
  // shows that offsets come from this table and are not summed up.
  Bytes chunks = box("stco", u32s({0, 2, 16, 46}));
  Bytes runs = box("stsc", u32s({0, 1, 1, 2, 1}));
  // Three packets of 512 units and one of 464: 3 * 512 + 464 = 2000.
  Bytes times = box("stts", u32s({0, 2, 3, 512, 1, 464}));
  Bytes edits;
  Bytes before = box("free", Bytes(72, 'x'));  // the sound lies here, from byte 8 on
  Bytes behind;

  Bytes track() const {
    const Bytes stsd = box("stsd", u32s({0, 1}) + box(codec.c_str(), fixed + config));
    const Bytes stbl = box("stbl", stsd + sizes + chunks + runs + times);
    const Bytes hdlr = box("hdlr", u32s({0, 0}) + handler);
    return box("trak", edits + box("mdia", hdlr + box("mdhd", tracktime) + box("minf", stbl)));
  }
  // `othertrack` goes in front, so that a reader going in order meets it first.
  Bytes all(const Bytes& othertrack = "") const {
    return before + box("moov", box("mvhd", movietime) + othertrack + track()) + behind;
  }
};

base::Result<Track> read(const Bytes& file,
                         const std::function<base::Err(const Track&)>& accept = {}) {
  format::MemorySource source(std::vector<uint8_t>(file.begin(), file.end()));
  return audioTrack(source, accept);
}

std::vector<int64_t> offsets(const Track& track) {
  std::vector<int64_t> all;
  for (const Packet& p : track.packets) all.push_back(p.offset);
  return all;
}
using Numbers = std::vector<int64_t>;

TEST(Mp4, TellsWherePacketsLieAndWhenTheyPlay) {
  const auto track = read(File().all());
  ASSERT_TRUE(track) << track.err().text();
  EXPECT_EQ(track->codec, "alac");
  EXPECT_EQ(std::string(track->config.begin(), track->config.end()), "cookie");
  EXPECT_EQ(track->timescale, 1000);
  EXPECT_EQ(offsets(*track), (Numbers{16, 26, 46, 56}));
  EXPECT_EQ(track->packets[3].size, 10);
  EXPECT_EQ(track->times, (Numbers{0, 512, 1024, 1536}));
  EXPECT_EQ(track->duration, 2000);
  EXPECT_EQ(track->skip(1000), 0);
  EXPECT_EQ(track->limit(1000), INT64_MAX);
}

TEST(Mp4, FollowsRunsOfChunks) {
  File file;
  file.sizes = box("stsz", u32s({0, 1, 30}));
  file.chunks = box("co64", u32s({0, 4}) + u64(10) + u64(30) + u64(50) + u64(60));
  file.times = box("stts", u32s({0, 1, 1000, 1}));
  // Of two for the same chunk the later one holds, wherever the others stand.
  file.runs = box("stsc", u32s({0, 3, 3, 5, 1, 1, 99, 1, 1, 10, 1}));
  const auto track = read(file.all());
  ASSERT_TRUE(track) << track.err().text();
  ASSERT_EQ(track->packets.size(), 30u);
  // Chunks 1 and 2 hold 10 packets each, chunks 3 and 4 hold 5. Packet 9 is the last of chunk 1,
  // at 10 + 9 = 19; packet 25 is the first of chunk 4.
  EXPECT_EQ(track->packets[9].offset, 19);
  EXPECT_EQ(track->packets[10].offset, 30);
  EXPECT_EQ(track->packets[20].offset, 50);
  EXPECT_EQ(track->packets[25].offset, 60);
}

// Searching all runs for each chunk would take 2^34 steps, going through both tables once 2^18. No
// time is checked: a slow reader shows by how long this runs.
TEST(Mp4, ReadsManyRunsAndChunksOnce) {
  constexpr uint32_t kMany = 1 << 17;
  File file;
  file.chunks = box("stco", u32s({0, kMany}) + Bytes(4 * kMany, 0));
  file.runs = u32s({0, kMany});
  for (uint32_t i = 0; i < kMany; i++) file.runs += u32s({i + 1, 0, 1});
  file.runs = box("stsc", file.runs);
  const auto track = read(file.all());
  ASSERT_TRUE(track) << track.err().text();
  EXPECT_TRUE(track->packets.empty());
}

TEST(Mp4, FindsTheConfigurationOfAAC) {
  // The length comes in groups of seven bits, where a set top bit says that another byte follows:
  // 80 80 80 05 is 5. Bodies must stay under 128 bytes for that.
  auto descriptor = [](char tag, const Bytes& body) {
    return Bytes{tag, char(0x80), char(0x80), char(0x80), char(body.size())} + body;
  };
  // Descriptor 3 holds 4, which holds 5 with the configuration, here the bytes 12 10. `more` is
  // for the optional fields that `flags` announces.
  auto esds = [&](char type, char flags, const Bytes& more) {
    const Bytes config = descriptor(4, type + Bytes(12, 0) + descriptor(5, "\x12\x10"));
    return box("esds", u32(0) + descriptor(3, Bytes{0, 0, flags} + more + config));
  };
  File file;
  file.codec = "mp4a";
  file.times = "";  // nobody needs them
  file.config = esds(0x40, 0, "");
  auto track = read(file.all());
  ASSERT_TRUE(track) << track.err().text();
  EXPECT_EQ(track->config, (std::vector<uint8_t>{0x12, 0x10}));
  EXPECT_EQ(track->packets.size(), 4u);

  // QuickTime: a longer sample entry, and a box around the configuration.
  file.fixed = Bytes(44, 0);
  // Version 1, in the 16-bit field at bytes 8 and 9, announces 16 bytes beyond the usual 28.
  file.fixed[9] = 1;
  file.config = box("wave", box("frma", "mp4a") + esds(0x67, char(0xe0), "..\003url.."));
  track = read(file.all());
  ASSERT_TRUE(track) << track.err().text();
  EXPECT_EQ(track->config, (std::vector<uint8_t>{0x12, 0x10}));

  file.config = esds(0x6b, 0, "");
  EXPECT_EQ(read(file.all()).err().text(),
            "the MP4 audio track has object type indication 0x6b, which is not AAC");
  file.config = box("esds", u32(0));
  EXPECT_EQ(read(file.all()).err().text(), "the MP4 audio track has no AudioSpecificConfig");
  file.config = "";
  EXPECT_EQ(read(file.all()).err().text(), "the MP4 audio track has no esds box");
}

TEST(Mp4, PlaysWhatTheFirstEditSays) {
  auto version0 = [](uint32_t length, uint32_t start) {
    return box("edts", box("elst", u32s({0, 1, length, start, 0})));
  };
  auto version1 = [](uint64_t length, uint64_t start) {
    return box("edts", box("elst", u32s({1 << 24, 1}) + u64(length) + u64(start) + u32(0)));
  };
  // Results are at 2000 Hz: a start of 211 at 1000 Hz becomes 422, and a length of 500 at 500 Hz
  // is a second, so 2000. A length of 0 sets no limit, and a start of all ones is -1, a pause.
  // Doubling 2^62 does not fit an int64_t, so the result stops at INT64_MAX. The cut table claims
  // two edits but holds one, and counts as none.
  struct {
    const char* what;
    Bytes edits;
    int64_t skip, limit;
  } cases[] = {
      {"short numbers", version0(500, 211), 422, 2000},
      {"long numbers", version1(500, 211), 422, 2000},
      {"up to the end", version0(0, 211), 422, INT64_MAX},
      {"a pause", version0(500, UINT32_MAX), 0, INT64_MAX},
      {"nonsense", version1(UINT64_MAX, uint64_t{1} << 62), INT64_MAX, INT64_MAX},
      {"much", version1(uint64_t{1} << 40, uint64_t{1} << 40), int64_t{1} << 41, int64_t{1} << 42},
      {"a cut table", box("edts", box("elst", u32s({0, 2, 500, 211, 0}))), 0, INT64_MAX},
  };
  for (const auto& c : cases) {
    File file;
    file.edits = c.edits;
    const auto track = read(file.all());
    ASSERT_TRUE(track) << track.err().text();
    EXPECT_EQ(track->skip(2000), c.skip) << c.what;
    EXPECT_EQ(track->limit(2000), c.limit) << c.what;
  }
}

TEST(Mp4, WalksOverBoxesOfAnySize) {
  File file;
  // A size of 1 puts the real one in 64 bits behind the type. With that header of 16 bytes, 64 of
  // filling make 80 again, so the chunk offsets still point into this box.
  file.before = u32(1) + "mdat" + u64(80) + Bytes(64, 'x');
  EXPECT_TRUE(read(file.all()));
  file.behind = u32(0) + "mdat" + Bytes(5, 'x');  // up to the end
  EXPECT_TRUE(read(file.all()));
  file.behind = u32(1000) + "mdat";  // cut, but nothing is missed
  EXPECT_TRUE(read(file.all()));

  // The second file ends right before moov, the third one byte before moov's end. A size of 2^40
  // is still allowed as a number, one more is not; 7 is less than a box's own header.
  const Bytes whole = File().all();
  for (const auto& [bytes, text] : std::initializer_list<std::pair<Bytes, const char*>>{
           {"", "this MP4 file has no moov box (it is cut, or it is not an MP4 file)"},
           {whole.substr(0, 80),
            "this MP4 file has no moov box (it is cut, or it is not an MP4 file)"},
           {whole.substr(0, whole.size() - 1),
            "this MP4 file has no moov box (it is cut, or it is not an MP4 file)"},
           {u32(1) + "mdat", "an MP4 box is cut"},
           {u32(1) + "mdat" + u64((uint64_t{1} << 40) + 1), "an MP4 box is too big"},
           {u32(1) + "mdat" + u64(uint64_t{1} << 40),
            "an MP4 box is cut or has a bad size (the file is damaged)"},
           {u32(7) + "mdat", "an MP4 box is cut or has a bad size (the file is damaged)"},
           {box("moov", ""), "this MP4 file has no audio track"}}) {
    EXPECT_EQ(read(bytes).err().text(), text);
  }
}

TEST(Mp4, RefusesATrackAndTakesTheNext) {
  // Parts that a case does not name stay good. The entry of 27 bytes also loses its configuration,
  // whose first byte would else pass as the 28th. The 2^20 packets of one size need no list, but
  // are more than the file has bytes. The offset 2^64 - 5 plus 10 wraps around to 5, so comparing
  // just that sum with the file's size would miss it.
  const struct {
    File file;
    const char* text;
  } cases[] = {
      {{.handler = "vide"}, "the MP4 track is not audio"},
      {{.codec = "ac-3"},
       "the MP4 audio track is \"ac-3\" coded, which this reader does not read: convert it with "
       "another program"},
      {{.config = ""}, "the ALAC track has no alac box with the magic cookie"},
      {{.fixed = Bytes(27, 0), .config = ""}, "an MP4 audio sample entry is cut"},
      {{.sizes = ""}, "an MP4 audio track has no stsz box (compact sizes are not read)"},
      {{.sizes = box("stsz", u32s({0, 0, 5, 10, 10, 10, 10}))},
       "the MP4 sample size table is cut (the file is damaged)"},
      {{.sizes = box("stsz", u32s({0, 1, 1 << 20}))},
       "the MP4 sample size table is cut (the file is damaged)"},
      {{.chunks = ""}, "an MP4 audio track has no chunk offsets"},
      {{.chunks = box("stco", u32s({0, UINT32_MAX, 16, 46}))},
       "the MP4 chunk table is cut (the file is damaged)"},
      {{.chunks = box("co64", u32s({0, 1}) + u64(~uint64_t{0} - 4))},
       "an MP4 audio sample is past the end of the file (the file is cut)"},
      {{.runs = ""}, "an MP4 audio track has no stsc box"},
      {{.runs = box("stsc", u32s({0, 2, 1, 2, 1}))},
       "the MP4 sample-to-chunk table is cut (the file is damaged)"},
      {{.times = ""}, "an MP4 audio track has no stts box"},
      {{.times = box("stts", u32s({0, 3, 3, 512, 1, 464}))},
       "the MP4 time-to-sample table is cut (the file is damaged)"},
  };
  // Alone, the spoilt track gives its error; in front of a good one it is passed over.
  for (const auto& c : cases) {
    EXPECT_EQ(read(c.file.all()).err().text(), c.text);
    EXPECT_TRUE(read(File().all(c.file.track()))) << c.text;
  }

  // Both tracks are good, so only `accept` turns them down. Its own error comes back once no track
  // is left.
  const base::Err no("not this one");
  int asked = 0;
  const auto refused = read(File().all(File().track()), [&](const Track& track) {
    EXPECT_FALSE(track.config.empty());
    asked++;
    return no;
  });
  EXPECT_EQ(refused.err().text(), "not this one");
  EXPECT_EQ(asked, 2);
}

TEST(Mp4, ReadsPackets) {
  format::MemorySource source(std::vector<uint8_t>{1, 2, 3, 4, 5});
  std::vector<uint8_t> bytes;
  // An Err is true on failure. An empty packet at the very end is no failure and empties `bytes`;
  // a packet reaching one byte past the end is one.
  EXPECT_FALSE(ReadPacket(source, {1, 3}, bytes));
  EXPECT_EQ(bytes, (std::vector<uint8_t>{2, 3, 4}));
  EXPECT_FALSE(ReadPacket(source, {5, 0}, bytes));
  EXPECT_TRUE(bytes.empty());
  EXPECT_EQ(ReadPacket(source, {4, 2}, bytes).text(), "reading the AAC file: unexpected EOF");
}

TEST(Mp4, SaysThatReadingFailed) {
  struct : format::MemorySource {
    using MemorySource::MemorySource;
    Count Read(std::span<uint8_t>) override { return {0, base::Err("i/o error")}; }
  } source(std::vector<uint8_t>(100));
  EXPECT_EQ(audioTrack(source).err().text(), "reading the AAC file: i/o error");
}

}  // namespace
}  // namespace zoruduzo::mp4
