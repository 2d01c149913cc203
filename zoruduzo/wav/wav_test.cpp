/*
 * Checks the WAVE reader and writer from outside, by opening, encoding and reading back. Reading
 * is tried on sample files and on headers put together field by field, whose lengths and formats
 * can then contradict the data behind them. Writing is tried by encoding a few frames, looking at
 * fixed offsets of the header and opening the result again. The tests share a fixture that
 * registers the format before each of them.
 */
#include "zoruduzo/wav/wav.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::wav {
namespace {

using namespace testdata;
using base::ByteWriter;

struct WAV : testing::Test {
  // Runs before each test, so init() has to bear being called again in one process.
  void SetUp() override { init(); }
};

TEST_F(WAV, ReadsWhatOthersWrite) {
  for (auto name : {"u8.wav", "s16.wav", "s24.wav", "s32.wav", "f32.wav", "f64.wav", "alaw.wav",
                    "mulaw.wav", "surround.wav", "rf64.wav"})
    CheckFile("wav", name, 0, 100);
}

// A file of "fmt " (PCM, stereo, 16 bits), what else comes before the data, and a data
// chunk that claims `size` bytes and has ten.
Bytes file(uint32_t size, const ByteWriter& between = {}) {
  // The RIFF size stays 0, so the reader must not refuse a file for it. A frame is 4 bytes, two
  // channels of 16 bits: the ten bytes hold two whole frames and half of a third.
  ByteWriter w;
  w.text("RIFF").le<uint32_t>(0).text("WAVEfmt ").le<uint32_t>(16).le<uint16_t>(1).le<uint16_t>(2);
  w.le<uint32_t>(8000).le<uint32_t>(32000).le<uint16_t>(4).le<uint16_t>(16);
  w.add(between.bytes).text("data").le<uint32_t>(size).text("0123456789");
  return w.bytes;
}
// The chunk with the 64-bit lengths. Its 28 bytes are three 64-bit fields, the second being the
// length of the data, and a 32-bit table length of 0.
ByteWriter ds64(uint64_t size) {
  return ByteWriter()
      .text("ds64")
      .le<uint32_t>(28)
      .le<uint64_t>(0)
      .le<uint64_t>(size)
      .le<uint64_t>(0)
      .le<uint32_t>(0);
}

TEST_F(WAV, BelievesNoLengthThatTheFileDoesNotHave) {
  // Wanted is the smaller of what the length claims and what is there, in whole frames: 7 bytes
  // make 1, 3 make 0, and 0xFFFFFFFE stops at the ten bytes and makes 2. Lengths of 0 and
  // 0xFFFFFFFF count as unknown, but with the latter a ds64 chunk is asked, whose 4 bytes make 1
  // frame. The three bytes of LIST have a pad byte behind them, which must be skipped to find the
  // data.
  const struct {
    const char* what;
    Bytes file;
    int64_t frames;
  } cases[] = {
      {"never filled in", file(0), 2},
      {"the largest", file(0xFFFFFFFF), 2},
      {"too much", file(0xFFFFFFFE), 2},
      {"a frame and a part", file(7), 1},
      {"less than a frame", file(3), 0},
      {"a long length", file(0xFFFFFFFF, ds64(4)), 1},
      {"a long length of too much", file(0xFFFFFFFF, ds64(uint64_t{1} << 33)), 2},
      {"a negative long length", file(0xFFFFFFFF, ds64(uint64_t{1} << 63)), 2},
      {"behind an odd chunk", file(8, ByteWriter().text("LIST").le<uint32_t>(3).add(Bytes(4))), 2},
  };
  for (auto& c : cases) {
    auto stream = Open("wav", c.file);
    ASSERT_TRUE(stream) << stream.err().text();
    EXPECT_EQ((*stream)->info().Frames, c.frames) << c.what;
  }
}

// "fmt " with these fields, the extensible part included.
Bytes described(uint16_t tag, uint16_t channels, uint32_t rate, uint16_t align, uint16_t bits,
                uint16_t kind, uint32_t size = 40) {
  ByteWriter w;
  w.text("RIFF").le<uint32_t>(0).text("WAVEfmt ").le<uint32_t>(size);
  w.le<uint16_t>(tag).le<uint16_t>(channels).le<uint32_t>(rate).le<uint32_t>(0).le<uint16_t>(align);
  w.le<uint16_t>(bits).le<uint16_t>(22).le<uint16_t>(bits).le<uint32_t>(0x600).le<uint16_t>(kind);
  // 20 bytes come before the content of the fmt chunk, and the fields above fill 26 of it. A size
  // of 40 adds 14 zeros here, one of 15 cuts fields off, so the chunk is as long as it says.
  w.bytes.resize(20 + size);
  return w.text("data").le<uint32_t>(0).add(Bytes(64)).bytes;
}

TEST_F(WAV, KnowsHowSamplesLie) {
  // The room a sample takes decides over the bits stated: 8 / 2 is 4 bytes, so 24 bits are read as
  // s32, and 6 / 2 makes s24 of 20 bits. The mask 0x600 is written whatever the tag, but counts
  // only under 0xFFFE, where `kind` gives the format.
  const struct {
    Bytes file;
    std::string codec;  // or the error
    int64_t bits = 0;
    uint32_t mask = 0;
  } cases[] = {
      {described(1, 2, 8000, 8, 24, 0), "pcm_s32le", 32},
      {described(1, 2, 8000, 6, 20, 0), "pcm_s24le", 24},
      {described(1, 2, 8000, 5, 16, 0), "pcm_s16le", 16},
      {described(0xFFFE, 2, 8000, 4, 16, 1), "pcm_s16le", 16, 0x600},
      {described(0xFFFE, 2, 8000, 4, 16, 2),
       "the WAVE file uses format 0x2, which is not read (PCM, float, A-law and mu-law are)"},
      {described(0xFFFE, 2, 8000, 4, 16, 1, 39), "the WAVE file has a short extensible fmt chunk"},
      {described(1, 2, 8000, 4, 16, 1, 15), "the WAVE file has a bad fmt chunk"},
      {described(1, 0, 8000, 4, 16, 0), "the WAVE file has 0 channels"},
      {described(1, 257, 8000, 4, 16, 0), "the WAVE file has 257 channels"},
      {described(1, 2, 20000001, 4, 16, 0), "the WAVE file has a sample rate of 20000001"},
      {described(1, 2, 8000, 0, 0, 0), "the WAVE file has PCM samples of 0 bits"},
      {described(3, 2, 8000, 4, 16, 0), "the WAVE file has float samples of 16 bits"},
      {Bytes(12), "not a WAVE file"},
      {Bytes(5), "reading the WAVE header: unexpected EOF"},
      {ByteWriter().text("RIFF0000WAVEdata\0\0\0\0").bytes, "the WAVE file has no data chunk"},
      {ByteWriter().text("RIFF0000WAVEdata").le<uint32_t>(0).bytes,
       "the WAVE file has its data before its fmt chunk"},
  };
  for (auto& c : cases) {
    auto stream = Open("wav", c.file);
    // Errors and codecs share a field, so a case that fails or opens against expectation shows as
    // two texts that differ.
    if (!stream) {
      EXPECT_EQ(stream.err().text(), c.codec);
      continue;
    }
    const Info info = (*stream)->info();
    EXPECT_EQ(info.Codec, c.codec);
    EXPECT_EQ(info.Bits, c.bits) << c.codec;
    EXPECT_EQ(info.ChannelMask, c.mask) << c.codec;
  }
}

TEST_F(WAV, WritesTheHeaderThatFits) {
  struct Want {
    int64_t channels, bits;
    bool isfloat;
    uint32_t mask;
    size_t header;
    uint16_t tag;
    uint32_t written;
  };
  // 44 bytes are 12 of RIFF, 24 of a short fmt chunk and 8 before the data; 68 have 40 bytes of
  // fmt content, not 16. For two channels, 0x7 names three speakers and is dropped, and 0x3 is the
  // usual pair, so neither needs the long form; 0x600 does.
  for (const Want& c : std::initializer_list<Want>{{2, 16, false, 0, 44, 1, 0},
                                                   {2, 16, false, 0x3, 44, 1, 0},
                                                   {2, 16, false, 0x7, 44, 1, 0},
                                                   {2, 16, false, 0x600, 68, 0xFFFE, 0x600},
                                                   {2, 24, false, 0, 68, 0xFFFE, 0x3},
                                                   {1, 32, true, 0, 44, 3, 0},
                                                   {6, 64, true, 0, 68, 0xFFFE, 0x3F},
                                                   {9, 16, false, 0, 68, 0xFFFE, 0}}) {
    SCOPED_TRACE(fmt::format("{} channels of {} bits, mask {:#x}", c.channels, c.bits, c.mask));
    SampleStream source({{{.SampleRate = 8000, .Channels = c.channels, .ChannelMask = c.mask},
                          std::vector<float>(3 * c.channels, 0.5f)}});
    auto bytes = Encoded("wav", source, {.Bits = c.bits, .Float = c.isfloat});
    ASSERT_TRUE(bytes);
    const size_t data = 3 * c.channels * c.bits / 8;
    EXPECT_EQ(bytes->size(), c.header + data + data % 2);
    EXPECT_EQ(base::leat<uint32_t>(*bytes, 4), bytes->size() - 8);
    EXPECT_EQ(base::leat<uint16_t>(*bytes, 20), c.tag);
    // Only the long header has its mask at 40; in the short one the length of the data lies there.
    EXPECT_EQ(c.header == 68 ? base::leat<uint32_t>(*bytes, 40) : 0, c.written);
    // 0.5 has an exact value in all these formats, so the samples can be compared for equality.
    EXPECT_EQ(ReadAll(**Open("wav", *bytes), 100).samples,
              std::vector<float>(3 * c.channels, 0.5f));
  }
  SampleStream source(8000, 1, {0});
  EXPECT_EQ(Encoded("wav", source, {.Bits = 8}).err().text(),
            "WAVE does not write 8-bit PCM: choose 16, 24 or 32 bit PCM, or 32 or 64 bit float");
}

TEST_F(WAV, WritesLongFilesAsRF64) {
  // At 4 bytes a frame, 0x3FFFFFC0 frames are 0xFFFFFF00 bytes, which leaves room for a header
  // below 2^32; one frame more is RF64. INT64_MAX frames have no byte count that fits in 64 bits.
  for (auto [frames, name] :
       {std::pair(int64_t{0x3FFFFFC0}, "RIFF"), {0x3FFFFFC1, "RF64"}, {INT64_MAX, "RF64"}}) {
    SampleStream source(8000, 2, {0, 0});
    // The source has one frame whatever it claims: the claim picks the header, and the reader must
    // still report the one that was written.
    source.claims = frames;
    auto bytes = Encoded("wav", source);
    ASSERT_TRUE(bytes);
    EXPECT_EQ(std::string(bytes->begin(), bytes->begin() + 4), name);
    auto stream = Open("wav", *bytes);
    ASSERT_TRUE(stream);
    EXPECT_EQ((*stream)->info().Frames, 1);
  }
}

}  // namespace
}  // namespace zoruduzo::wav
