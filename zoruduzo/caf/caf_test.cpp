/*
 * Checks the CAF format through its registered name. Small helpers each build one chunk, and
 * file() joins them behind the file header, so that a case can leave out, reorder or damage a
 * chunk. With them the tests check how channels are put in mask order and which files are refused
 * with which words. Encoded files are measured and read back.
 */
#include "zoruduzo/caf/caf.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::caf {
namespace {

using namespace testdata;
using base::ByteWriter;

struct CAF : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(CAF, ReadsWhatOthersWrite) {
  for (auto name : {"s24.caf", "s32le.caf", "f32.caf", "mulaw.caf", "surround.caf"})
    CheckFile("caf", name, 0, 200);
}

ByteWriter desc(double rate, std::string_view kind, uint32_t flags, uint32_t packet,
                uint32_t frames, uint32_t channels, uint32_t bits) {
  // The length fits the fields: 8 bytes of rate, 4 of kind and five times 4 make 32. No value is
  // checked, so cases can pass impossible ones.
  ByteWriter w;
  w.text("desc").be<uint64_t>(32).be<uint64_t>(std::bit_cast<uint64_t>(rate)).text(kind);
  w.be<uint32_t>(flags).be<uint32_t>(packet).be<uint32_t>(frames).be<uint32_t>(channels);
  return w.be<uint32_t>(bits);
}
// Six channels whose samples are 1 to 6, in units of 1/128.
ByteWriter data(int64_t size = 10) {
  // `size` is only what the chunk claims; the six samples are written whatever it says. The
  // default of 10 is true: 4 bytes of number and 6 of samples.
  ByteWriter w;
  return w.text("data").be<uint64_t>(size).be<uint32_t>(0).add(Bytes{1, 2, 3, 4, 5, 6});
}
// Chunks keep the order of the list, which matters because the reader stops at "data".
Bytes file(std::initializer_list<ByteWriter> chunks) {
  ByteWriter w;
  w.text("caff").be<uint16_t>(1).be<uint16_t>(0);
  for (auto& chunk : chunks) w.add(chunk.bytes);
  return w.bytes;
}

// The count and the chunk's length both follow from the labels, so a layout given by tag or bitmap
// has a count of 0 and 12 bytes.
ByteWriter chan(uint32_t tag, uint32_t bitmap = 0, std::vector<uint32_t> labels = {}) {
  ByteWriter w;
  w.text("chan").be<uint64_t>(12 + 20 * labels.size());
  w.be<uint32_t>(tag).be<uint32_t>(bitmap).be<uint32_t>(labels.size());
  for (uint32_t label : labels) w.be<uint32_t>(label).add(Bytes(16));
  return w;
}

TEST_F(CAF, PutsChannelsInTheOrderOfTheMask) {
  // `order` lists the samples expected at the output, which are also the numbers of the file's
  // channels, from 1. Cases without it expect the file's order, either because it is right already
  // or because the layout is refused, which a mask of 0 shows.
  const struct {
    const char* what;
    ByteWriter chan;
    uint32_t mask;
    std::vector<int> order = {1, 2, 3, 4, 5, 6};
  } cases[] = {
      {"a layout that starts with the centre", chan(124 << 16 | 6), 0x60F, {2, 3, 1, 6, 4, 5}},
      {"a layout in order", chan(121 << 16 | 6), 0x60F},
      {"labels", chan(0, 0, {3, 1, 2, 5, 6, 4}), 0x3F, {2, 3, 1, 6, 4, 5}},
      {"a mask", chan(0x10000, 0x3F), 0x3F},
      {"a mask of five", chan(0x10000, 0x1F), 0},
      {"a label of 0", chan(0, 0, {1, 2, 3, 4, 5, 0}), 0},
      {"a label behind the mask", chan(0, 0, {1, 2, 3, 4, 5, 19}), 0},
      {"a label twice", chan(0, 0, {1, 2, 3, 4, 5, 5}), 0},
      {"two labels", chan(0, 0, {1, 2}), 0},
      {"an unknown layout", chan(145 << 16 | 6), 0},
      {"a layout of two", chan(101 << 16 | 2), 0},
      {"no layout", chan(0xFFFF0006), 0},
  };
  for (auto& c : cases) {
    // Packets of 6 bytes for 6 channels make samples of one byte, so the data is a single frame.
    auto stream = Open("caf", file({desc(8000, "lpcm", 0, 6, 1, 6, 8), c.chan, data()}));
    ASSERT_TRUE(stream);
    const Samples all = ReadAll(**stream, 10);
    EXPECT_EQ(all.info.ChannelMask, c.mask) << c.what;
    ASSERT_EQ(all.samples.size(), 6u);
    // A signed byte has a full scale of 128, so byte 3 reads as 3 / 128, which a float holds
    // exactly.
    for (int i = 0; i < 6; i++) EXPECT_EQ(all.samples[i], float(c.order[i]) / 128) << c.what;
  }
}

TEST_F(CAF, ChecksItsChunks) {
  // One channel of 16 bits: the six bytes of data() make 3 frames.
  const ByteWriter good = desc(8000, "lpcm", 0, 2, 1, 1, 16);
  const std::string other = ", which this reader does not read: convert it with another program";
  // Lengths of -1 and INT64_MAX on "data" both give what the file holds, while INT64_MAX on the
  // "free" chunk ends the walk before "desc" is found. A claimed 8 leaves 4 bytes, thus 2 frames.
  const struct {
    Bytes file;
    std::string text;  // the codec, or the error
    int64_t frames = 0, bits = 0;
  } cases[] = {
      {file({good, data()}), "pcm_s16be", 3, 16},
      {file({good, data(-1)}), "pcm_s16be", 3, 16},
      {file({good, data(INT64_MAX)}), "pcm_s16be", 3, 16},
      {file({good, data(8)}), "pcm_s16be", 2, 16},
      {file({desc(8000, "lpcm", 2, 3, 1, 1, 20), data()}), "pcm_s24le", 2, 20},
      {file({desc(8000, "lpcm", 1, 4, 1, 1, 20), data()}), "pcm_f32be", 1, 32},
      {file({desc(8000, "alaw", 0, 0, 0, 1, 0), data()}), "pcm_alaw", 6, 8},
      {file({good, data(3)}), "the CAF file has a bad data chunk"},
      {file({data(), good}), "the CAF file has no desc chunk before its audio"},
      {file({good}), "the CAF file has no data chunk"},
      {file({ByteWriter().text("free").be<uint64_t>(INT64_MAX), good, data()}),
       "the CAF file has no desc chunk before its audio"},
      {file({desc(0.5, "lpcm", 0, 2, 1, 1, 16), data()}), "the CAF file has 1 channels at 0.5 Hz"},
      {file({desc(8000, "lpcm", 0, 2, 1, 0, 16), data()}),
       "the CAF file has 0 channels at 8000 Hz"},
      {file({desc(8000, "lpcm", 0, 2, 1024, 1, 16), data()}),
       "the CAF file has linear PCM packets that are not one frame of whole bytes"},
      {file({desc(8000, "lpcm", 1, 2, 1, 1, 16), data()}),
       "the CAF file has 2-byte linear PCM samples, which this reader does not read"},
      {file({desc(8000, "aac ", 0, 0, 1024, 1, 0), data()}),
       "the CAF file is \"aac \" coded" + other},
      {ByteWriter().text("caff").be<uint16_t>(2).be<uint16_t>(0).bytes,
       "the CAF file is version 2: this reader reads version 1"},
      {Bytes(8), "not a CAF file"},
      {Bytes(4), "reading the CAF header: unexpected EOF"},
  };
  for (auto& c : cases) {
    auto stream = Open("caf", c.file);
    // If a file opens that should be refused, its codec is compared with the error text below, so
    // the case fails all the same.
    if (!stream) {
      EXPECT_EQ(stream.err().text(), c.text);
      continue;
    }
    EXPECT_EQ((*stream)->info().Codec, c.text);
    EXPECT_EQ((*stream)->info().Frames, c.frames) << c.text;
    EXPECT_EQ((*stream)->info().Bits, c.bits) << c.text;
  }
}

TEST_F(CAF, Writes) {
  for (auto [bits, isfloat, codec] :
       {std::tuple(16, false, "pcm_s16be"), {32, true, "pcm_f32be"}}) {
    SampleStream source(44100, 2, {0.5f, 0, 0, -1, 0.25f, 0});
    // The two rounds thus also differ in whether the source tells its length; the sizes checked
    // below must be right in both.
    source.tells = isfloat;
    auto bytes = Encoded("caf", source, {.Bits = bits, .Float = isfloat});
    ASSERT_TRUE(bytes);
    // Six samples take 12 bytes at 16 bits and 24 at 32.
    const size_t size = 6 * bits / 8;
    // In front of the samples stand 8 bytes of file header, 12 + 32 of "desc" and 12 + 4 of
    // "data": 68.
    EXPECT_EQ(bytes->size(), 68 + size);
    // The length of "data" lies behind the file header, "desc" and the chunk's name: 8 + 44 + 4 =
    // 56.
    EXPECT_EQ(base::beat<uint64_t>(*bytes, 56), 4 + size);
    const Samples all = ReadAll(**Open("caf", *bytes), 10);
    EXPECT_EQ(all.info.Codec, codec);
    EXPECT_EQ(all.info.SampleRate, 44100);
    EXPECT_EQ(all.samples, (std::vector<float>{0.5f, 0, 0, -1, 0.25f, 0}));
  }
}

}  // namespace
}  // namespace zoruduzo::caf
