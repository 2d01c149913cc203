/*
 * Checks the AIFF reader on sample files and on files built byte by byte, and the writer by its
 * bytes and by reading them back. Small builders make single chunks, and file() joins them in a
 * given order, so that one wrong field or a missing chunk can be tried alone. The tests reach the
 * format by the name "aiff", so the fixture registers it before each of them.
 */
#include "zoruduzo/aiff/aiff.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::aiff {
namespace {

using namespace testdata;
using base::ByteWriter;

struct AIFF : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(AIFF, ReadsWhatOthersWrite) {
  for (auto name : {"s24.aiff", "sowt.aiff", "f64.aiff", "alaw.aiff", "s8.aiff"})
    CheckFile("aiff", name, 0, 200);
}

constexpr uint64_t kOne = uint64_t{1} << 63;  // the mantissa of 1

// A "COMM" chunk of two channels; one with a kind is AIFF-C's.
ByteWriter comm(uint32_t frames, uint16_t bits, std::string_view kind = "",
                uint16_t exponent = 0x400B, uint64_t mantissa = 0xFA00 * (uint64_t{1} << 48),
                uint16_t channels = 2) {
  // The default exponent and mantissa make 8000 Hz: 0xFA00 is 64000, and 0x400B divides it by 8. A
  // kind adds four letters, so the length grows from 18 to 22.
  ByteWriter w;
  w.text("COMM").be<uint32_t>(kind.empty() ? 18 : 22).be<uint16_t>(channels).be<uint32_t>(frames);
  return w.be<uint16_t>(bits).be<uint16_t>(exponent).be<uint64_t>(mantissa).text(kind);
}
// An "SSND" chunk that skips `offset` bytes, with 43 after its fields.
ByteWriter ssnd(uint32_t offset = 0, uint32_t size = 51) {
  // The usual 51 counts 8 bytes of fields and 43 of samples; the 44th is the padding after an odd
  // length.
  return ByteWriter().text("SSND").be<uint32_t>(size).be<uint32_t>(offset).be<uint32_t>(0).add(
      Bytes(44));
}
Bytes file(bool aifc, std::initializer_list<ByteWriter> chunks) {
  ByteWriter w;
  // The length of FORM can stay 0, as the reader does not look at it.
  w.text("FORM").be<uint32_t>(0).text(aifc ? "AIFC" : "AIFF");
  for (auto& chunk : chunks) w.add(chunk.bytes);
  return w.bytes;
}

TEST_F(AIFF, ChecksItsChunks) {
  // A chunk that the reader does not know, with its padding byte: without a step over that byte,
  // the next name would be read one byte off.
  const ByteWriter odd = ByteWriter().text("NAME").be<uint32_t>(3).add(Bytes(4));
  // The frames follow from the 43 bytes where more are declared: 16-bit stereo takes 4 bytes a
  // frame and gives 10, mu-law takes 2 and gives 21. At 20 bits a frame takes 6, and an offset of
  // 8 leaves 35 bytes, so 5.
  const struct {
    Bytes file;
    std::string text;  // the codec, or the error
    int64_t frames = 0, bits = 0, rate = 8000;
  } cases[] = {
      {file(false, {comm(100, 16), odd, ssnd()}), "pcm_s16be", 10, 16},
      {file(false, {ssnd(), comm(4, 16)}), "pcm_s16be", 4, 16},
      {file(false, {comm(100, 20), ssnd(8)}), "pcm_s24be", 5, 20},
      {file(true, {comm(100, 16, "sowt"), ssnd()}), "pcm_s16le", 10, 16},
      {file(true, {comm(100, 12, "raw "), ssnd()}), "pcm_u8", 21, 12},
      {file(true, {comm(100, 0, "fl32"), ssnd()}), "pcm_f32be", 5, 32},
      {file(true, {comm(100, 16, "ulaw"), ssnd()}), "pcm_mulaw", 21, 8},
      {file(false, {comm(9, 16, "", 16383, kOne + kOne / 2), ssnd()}), "pcm_s16be", 9, 16, 2},
      {file(false, {comm(9, 16, "", 16382, kOne), ssnd()}),
       "the AIFF file has a sample rate of 0.5 Hz"},
      {file(false, {comm(9, 16, "", 0xBFFF, kOne), ssnd()}),
       "the AIFF file has a sample rate of -1 Hz"},
      {file(false, {comm(9, 16, "", 0x7FFF, kOne), ssnd()}),
       "the AIFF file has a sample rate of inf Hz"},
      {file(true, {comm(9, 4, "ima4"), ssnd()}),
       "the AIFF-C file is \"ima4\" coded, which this reader does not read: convert it with "
       "another "
       "program"},
      {file(false, {comm(9, 0), ssnd()}),
       "the AIFF file has 0-bit samples: this reader reads 1 to 32"},
      {file(false, {comm(9, 33), ssnd()}),
       "the AIFF file has 33-bit samples: this reader reads 1 to 32"},
      {file(true, {comm(9, 16), ssnd()}), "the AIFF file has a bad COMM chunk"},
      {file(false, {comm(9, 16), ssnd(0, 7)}), "the AIFF file has a bad SSND chunk"},
      {file(false, {comm(9, 16), ssnd(44)}),
       "the AIFF file has an SSND offset past the end of its chunk"},
      {file(false, {ssnd()}), "the AIFF file has no COMM chunk"},
      {file(false, {comm(9, 16)}), "the AIFF file has no SSND chunk"},
      {file(false, {comm(9, 16, "", 16390, kOne, 0), ssnd()}), "the AIFF file has no channels"},
      {Bytes(20), "not an AIFF file"},
      {Bytes(3), "reading the AIFF header: unexpected EOF"},
  };
  for (auto& c : cases) {
    auto stream = Open("aiff", c.file);
    // A case that should fail but opens is caught too, since its text is then compared with the
    // codec.
    if (!stream) {
      EXPECT_EQ(stream.err().text(), c.text);
      continue;
    }
    const Info info = (*stream)->info();
    EXPECT_EQ(info.Codec, c.text);
    EXPECT_EQ(info.Frames, c.frames) << c.text;
    EXPECT_EQ(info.Bits, c.bits) << c.text;
    EXPECT_EQ(info.SampleRate, c.rate) << c.text;
  }
}

TEST_F(AIFF, Writes) {
  const struct {
    int64_t bits;
    bool isfloat;
    size_t header;
    std::string codec;
  } cases[] = {{16, false, 54, "pcm_s16be"},
               {24, false, 54, "pcm_s24be"},
               {32, true, 92, "pcm_f32be"},
               {64, true, 92, "pcm_f64be"}};
  for (auto& c : cases) {
    // These values are exact at each depth tried, so they can be compared without a tolerance.
    SampleStream source(44100, 1, {0.5f, 0, -1});
    auto bytes = Encoded("aiff", source, {.Bits = c.bits, .Float = c.isfloat});
    ASSERT_TRUE(bytes);
    // At 24 bits the three samples take 9 bytes, so this case needs the padding: 54 + 9 + 1 = 64.
    const size_t data = 3 * c.bits / 8;
    EXPECT_EQ(bytes->size(), c.header + data + data % 2);
    EXPECT_EQ(base::beat<uint32_t>(*bytes, 4), bytes->size() - 8);
    const Bytes rate = {0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
    // Before the rate come 12 bytes of FORM, 8 of COMM's head and 8 of fields; the FVER chunk of a
    // float file adds 12.
    EXPECT_TRUE(std::equal(rate.begin(), rate.end(), bytes->begin() + (c.isfloat ? 40 : 28)));
    const Samples all = ReadAll(**Open("aiff", *bytes), 10);
    EXPECT_EQ(all.info.Codec, c.codec);
    EXPECT_EQ(all.info.SampleRate, 44100);
    EXPECT_EQ(all.samples, (std::vector<float>{0.5f, 0, -1}));
  }
}

TEST_F(AIFF, RefusesWhatDoesNotFit) {
  // At 4 bytes a frame the first number makes exactly 0xFFFFFF00 bytes, the limit, and the second
  // is one frame over. The last would overflow if the check multiplied.
  for (int64_t frames : {int64_t{0x3FFFFFC0}, int64_t{0x3FFFFFC1}, INT64_MAX}) {
    SampleStream source(8000, 2, {0, 0});
    // Only the claim is large: the source holds a single frame.
    source.claims = frames;
    EXPECT_EQ(Encoded("aiff", source).err().text(),
              frames == 0x3FFFFFC0
                  ? ""
                  : "AIFF files hold at most 4 GiB of samples: choose WAV or FLAC for this audio");
  }
}

}  // namespace
}  // namespace zoruduzo::aiff
