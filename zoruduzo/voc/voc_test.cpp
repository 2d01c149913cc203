#include "zoruduzo/voc/voc.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::voc {
namespace {

using namespace testdata;
using base::ByteWriter;

struct VOC : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(VOC, ReadsWhatOthersWrite) {
  for (auto name : {"u8.voc", "s16.voc", "alaw.voc"}) CheckFile("voc", name);
}

ByteWriter block(uint8_t type, const ByteWriter& body, uint32_t length = 0) {
  if (!length) length = uint32_t(body.bytes.size());
  return ByteWriter().le<uint32_t>(length << 8 | type).add(body.bytes);
}
ByteWriter sound(uint8_t timeconstant, uint8_t codec, size_t size, uint32_t length = 0) {
  return block(1, ByteWriter().le<uint8_t>(timeconstant).le<uint8_t>(codec).add(Bytes(size, 192)),
               length);
}
ByteWriter newsound(uint32_t rate, uint8_t channels, uint16_t codec, size_t size) {
  ByteWriter w;
  w.le<uint32_t>(rate).le<uint8_t>(16).le<uint8_t>(channels).le<uint16_t>(codec).le<uint32_t>(0);
  return block(9, w.add(Bytes(size)));
}
ByteWriter silence(uint16_t length, uint8_t timeconstant) {
  return block(3, ByteWriter().le<uint16_t>(length).le<uint8_t>(timeconstant));
}
ByteWriter extended(uint16_t timeconstant, uint8_t mode) {
  return block(8, ByteWriter().le<uint16_t>(timeconstant).le<uint8_t>(0).le<uint8_t>(mode));
}
Bytes file(std::initializer_list<ByteWriter> blocks, uint16_t start = 26) {
  ByteWriter w;
  w.text("Creative Voice File\x1A").le<uint16_t>(start).le<uint16_t>(0x10A).le<uint16_t>(0x1129);
  for (auto& b : blocks) w.add(b.bytes);
  return w.bytes;
}

// What a file has: "8000x1: 10" a run of so many frames.
std::string runs(const Bytes& file) {
  auto stream = Open("voc", file);
  if (!stream) return stream.err().text();
  std::string text;
  std::vector<float> block(1000);
  for (int64_t frames = 0;;) {
    auto [n, err] = ReadSome(**stream, block);
    if (!frames)
      text += fmt::format("{}x{}: ", (*stream)->info().SampleRate, (*stream)->info().Channels);
    frames += n;
    if (!err) continue;
    text += fmt::format("{}", frames);
    if (is(err, EndOfFile)) return text;
    EXPECT_TRUE(is(err, ErrChanged));
    EXPECT_EQ((*stream)->info().Frames, -1);
    EXPECT_TRUE(is((*stream)->SeekFrame(0), ErrNotSeekable));
    text += ", ";
    frames = 0;
  }
}

TEST_F(VOC, FollowsItsBlocks) {
  const ByteWriter marker = block(4, ByteWriter().le<uint16_t>(1)),
                   end = ByteWriter().le<uint8_t>(0);
  const struct {
    Bytes file;
    std::string want;
  } cases[] = {
      {file({sound(131, 0, 10), marker, block(2, ByteWriter().add(Bytes(5))), end,
             sound(131, 0, 1)}),
       "8000x1: 15"},
      {file({sound(0, 0, 10)}), "3906x1: 10"},
      {file({sound(131, 0, 10, 1000)}), "8000x1: 10"},
      {file({block(1, ByteWriter(), 0).add(Bytes{131, 0, 1, 2, 3})}), "8000x1: 3"},
      {file({extended(65536 - 5804, 1), sound(0, 0, 10), sound(131, 0, 4)}),
       "22053x2: 5, 8000x1: 4"},
      {file({newsound(44100, 1, 4, 20), silence(99, 131), newsound(44100, 1, 4, 20)}),
       "44100x1: 571"},
      {file({silence(99, 131), newsound(16000, 2, 4, 20)}), "16000x2: 205"},
      {file({sound(131, 0, 10), newsound(44100, 1, 0, 20)}), "8000x1: 10, 44100x1: 20"},
      {file({sound(131, 2, 10)}),
       "the VOC file is Sound Blaster ADPCM coded, which this reader does not read: convert it "
       "with "
       "another program"},
      {file({sound(131, 5, 10)}), "the VOC file has codec 5, which this reader does not know"},
      {file({block(2, ByteWriter().add(Bytes(5)))}),
       "the VOC file continues a sound block it does not have: it is damaged"},
      {file({silence(99, 131)}), "the VOC file has silence but no sound"},
      {file({}), "the VOC file has no sound"},
      {file({newsound(8000, 0, 4, 20)}),
       "a VOC block has 0 channels at 8000 Hz: the file is damaged"},
      {file({newsound(0xFFFFFFFF, 1, 4, 20)}),
       "a VOC block has 1 channels at 2147483647 Hz: the file is damaged"},
      {file({sound(131, 0, 10)}, 20),
       "the VOC header says the blocks start at byte 20: the file is damaged"},
      {Bytes(26), "not a VOC file"},
  };
  for (auto& c : cases) EXPECT_EQ(runs(c.file), c.want);
}

TEST_F(VOC, SeeksOverSilence) {
  auto stream = Open("voc", file({sound(131, 0, 10), silence(9, 131), sound(131, 0, 10)}));
  ASSERT_TRUE(stream);
  const Samples all = ReadAll(**stream, 100);
  for (int64_t frame = 0; frame <= 30; frame++) {
    ASSERT_FALSE((*stream)->SeekFrame(frame));
    const std::vector<float> rest = ReadAll(**stream, 100).samples;
    EXPECT_TRUE(std::ranges::equal(rest, std::span(all.samples).subspan(frame)));
  }
  EXPECT_EQ((*stream)->SeekFrame(31).text(), "seeking past the end of the audio");
  ASSERT_FALSE((*stream)->SeekFrame(0));
  EXPECT_EQ((*stream)->Read({}).err.text(), "the sample buffer is smaller than a frame");
}

}  // namespace
}  // namespace zoruduzo::voc
