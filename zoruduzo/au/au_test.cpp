/*
 * Checks the AU format from outside, through its registered name. Sample files from testdata are
 * read first, then headers built in memory, good and bad, are opened and compared by frame count
 * or exact error text. Writing is checked once byte by byte and then, for the wider sample
 * formats, by reading the result back.
 */
#include "zoruduzo/au/au.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::au {
namespace {

using namespace testdata;

struct AU : testing::Test {
  void SetUp() override { init(); }
};

TEST_F(AU, ReadsWhatOthersWrite) {
  for (auto name : {"s16.au", "f32.au", "mulaw.au"}) CheckFile("au", name);
}

// The 42 zeros behind the header are the same whatever `size` claims. As 16-bit stereo they hold
// 10 whole frames and 2 bytes more; a start of 32 leaves 34 bytes, thus 8 frames.
Bytes file(uint32_t start, uint32_t size, uint32_t encoding, uint32_t rate = 8000,
           uint32_t channels = 2) {
  base::ByteWriter w;
  w.text(".snd").be<uint32_t>(start).be<uint32_t>(size).be<uint32_t>(encoding);
  return w.be<uint32_t>(rate).be<uint32_t>(channels).add(Bytes(42)).bytes;
}

TEST_F(AU, ChecksTheHeader) {
  // An empty text means that the file must open. The frames are the smaller of what the header
  // claims and what is there: 4000 claimed bytes at 8 a frame still give 42 / 8 = 5.
  const struct {
    const char* what;
    Bytes file;
    int64_t frames;
    std::string text;
  } cases[] = {
      {"no length", file(24, 0xFFFFFFFF, 3), 10},
      {"no length, behind a note", file(32, 0xFFFFFFFF, 3), 8},
      {"two frames and a part", file(24, 11, 3), 2},
      {"more than there is", file(24, 4000, 5), 5},
      {"a start behind the end", file(4000, 8, 3), 0},
      {"a start in the header", file(20, 8, 3), 0,
       "the AU header says the data starts at byte 20, inside the header"},
      {"ADPCM", file(24, 8, 23), 0,
       "the AU file is G.721 ADPCM coded, which this reader does not read: convert it with another "
       "program"},
      {"an unknown encoding", file(24, 8, 8), 0,
       "the AU file has encoding 8, which this reader does not know"},
      {"no rate", file(24, 8, 3, 0), 0, "the AU file has 2 channels at 0 Hz"},
      {"no channels", file(24, 8, 3, 8000, 0), 0, "the AU file has 0 channels at 8000 Hz"},
      {"zeros", Bytes(24), 0, "not an AU file"},
      {"nothing", {}, 0, "reading the AU header: EOF"},
  };
  for (auto& c : cases) {
    auto stream = Open("au", c.file);
    EXPECT_EQ(stream.err().text(), c.text) << c.what;
    EXPECT_EQ(stream ? (*stream)->info().Frames : 0, c.frames) << c.what;
  }
}

TEST_F(AU, Writes) {
  // The bytes must be the same in both rounds, with the true data size of 8 in the header.
  for (bool tells : {true, false}) {
    SampleStream source(8000, 2, {0.5f, 0, 0, -1});
    source.tells = tells;
    auto bytes = Encoded("au", source);
    ASSERT_TRUE(bytes);
    EXPECT_EQ(*bytes, (Bytes{'.', 's', 'n', 'd', 0, 0, 0, 24, 0,  0, 0, 8, 0, 0, 0,   3,
                             0,   0,   31,  64,  0, 0, 0, 2,  64, 0, 0, 0, 0, 0, 128, 0}));
  }
  for (auto [bits, isfloat, codec] : {std::tuple(24, false, "pcm_s24be"),
                                      {32, false, "pcm_s32be"},
                                      {32, true, "pcm_f32be"},
                                      {64, true, "pcm_f64be"}}) {
    // Both values are sums of few powers of two, so each format holds them exactly and they can be
    // compared without tolerance.
    SampleStream source(8000, 1, {0.5f, -0.25f});
    auto bytes = Encoded("au", source, {.Bits = bits, .Float = isfloat});
    const Samples all = ReadAll(**Open("au", *bytes), 10);
    EXPECT_EQ(all.info.Codec, codec);
    EXPECT_EQ(all.samples, (std::vector<float>{0.5f, -0.25f}));
  }
}

}  // namespace
}  // namespace zoruduzo::au
