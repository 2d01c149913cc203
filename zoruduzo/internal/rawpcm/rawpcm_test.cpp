/*
 * Checks how samples are converted, the reading and writing built on that, and the layouts made
 * from options. Single values are encoded to known bytes and decoded again; long rows are then
 * compared with the same samples encoded one by one, because those take another loop. Streams read
 * from memory that ends within a frame, and Write is given both a MemorySink and a Pipe to show
 * its two ways of treating a sink.
 */
#include "zoruduzo/internal/rawpcm/rawpcm.h"

#include <gtest/gtest.h>

#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::rawpcm {
namespace {

using namespace testdata;

// The greatest 24-bit sample, (2^23 - 1) / 2^23, which a float holds exactly.
constexpr float kTop = 8388607 / 8388608.f;

TEST(Layout, ConvertsSamples) {
  // The way back need not give the input: 1 is clamped to the greatest sample, so 16 bits give
  // 32767 / 32768, while 2^31 - 1 rounds to 1 again as a float. A-law has no code for 0, so
  // silence comes back as 8 / 32768.
  const struct {
    Layout layout;
    std::string codec;
    float in;
    Bytes bytes;
    float out;  // after both ways
  } cases[] = {
      {{Signed, 1}, "pcm_s8", -0.5f, {0xC0}, -0.5f},
      {{Signed, 2}, "pcm_s16le", 1, {0xFF, 0x7F}, 32767 / 32768.f},
      {{Signed, 2, true}, "pcm_s16be", -1, {0x80, 0}, -1},
      {{Signed, 2, true}, "pcm_s16be", 0.5f, {0x40, 0}, 0.5f},
      {{Signed, 2}, "pcm_s16le", -0.00001f, {0, 0}, 0},
      {{Signed, 2}, "pcm_s16le", 1.5f / 32768, {2, 0}, 2 / 32768.f},
      {{Signed, 2}, "pcm_s16le", -1.5f / 32768, {0xFE, 0xFF}, -2 / 32768.f},
      {{Signed, 2}, "pcm_s16le", 0.49999997f / 32768, {0, 0}, 0},
      {{Signed, 2}, "pcm_s16le", NAN, {0, 0}, 0},
      {{Signed, 2}, "pcm_s16le", INFINITY, {0xFF, 0x7F}, 32767 / 32768.f},
      {{Signed, 3, true}, "pcm_s24be", -1, {0x80, 0, 0}, -1},
      {{Signed, 3, true}, "pcm_s24be", 2, {0x7F, 0xFF, 0xFF}, kTop},
      {{Signed, 3}, "pcm_s24le", -1, {0, 0, 0x80}, -1},
      {{Signed, 4}, "pcm_s32le", 1, {0xFF, 0xFF, 0xFF, 0x7F}, 1},
      {{Signed, 4, true}, "pcm_s32be", -INFINITY, {0x80, 0, 0, 0}, -1},
      {{Unsigned, 1}, "pcm_u8", 1, {255}, 0.9921875f},
      {{Unsigned, 1}, "pcm_u8", -1, {0}, -1},
      {{Unsigned, 1}, "pcm_u8", NAN, {128}, 0},
      {{Float, 4, true}, "pcm_f32be", 1.5f, {0x3F, 0xC0, 0, 0}, 1.5f},
      {{Float, 8}, "pcm_f64le", -2, {0, 0, 0, 0, 0, 0, 0, 0xC0}, -2},
      {{ALaw, 1}, "pcm_alaw", 0, {0xD5}, 8 / 32768.f},
      {{MuLaw, 1}, "pcm_mulaw", 0, {0xFF}, 0},
  };
  for (auto& c : cases) {
    EXPECT_TRUE(c.layout.Valid());
    EXPECT_EQ(c.layout.Codec(), c.codec);
    Bytes bytes(c.layout.Width);
    c.layout.Encode(bytes, {&c.in, 1});
    EXPECT_EQ(bytes, c.bytes) << c.codec << " of " << c.in;
    float out;
    c.layout.Decode({&out, 1}, bytes);
    EXPECT_EQ(out, c.out) << c.codec << " of " << c.in;
  }
  for (Layout bad :
       {Layout{Signed, 5}, {Signed, 0}, {Unsigned, 2}, {Float, 2}, {ALaw, 2}, {Kind(9), 1}})
    EXPECT_FALSE(bad.Valid());
}

// Halves and their neighbours, at any place of a row.
TEST(Layout, RoundsManySamplesAsOne) {
  // The seed is fixed, so each run tests the same samples.
  std::mt19937 random(1);
  for (int64_t width = 1; width <= 4; width++) {
    const Layout layout{Signed, width};
    const float top = float(int64_t{1} << (8 * width - 1));
    std::vector<float> in = {NAN, INFINITY, -INFINITY, 3, -3, 1, -1, -0.f, 1e-30f};
    // One more than a multiple of four, so the loop for the rest gets a sample too.
    while (in.size() < 10'001) {
      // A multiple of half a step. Shifting by 0 to 31 bits mixes small numbers with large ones,
      // and nextafter moves to the next float towards -9, 0 or 9, where careless rounding would
      // show.
      const float half = float(int32_t(random()) >> random() % 32) / 2 / top;
      in.push_back(std::nextafter(half, float(int(random() % 3) - 1) * 9));
    }
    Bytes together(in.size() * width), one(width);
    layout.Encode(together, in);
    for (size_t i = 0; i < in.size(); i++) {
      // A single sample does not fill a group of four, so it goes through quant() and is the
      // measure for the row.
      layout.Encode(one, {&in[i], 1});
      ASSERT_TRUE(std::equal(one.begin(), one.end(), &together[i * width]))
          << 8 * width << " bits: " << in[i] * top;
    }
  }
}

TEST(Stream, CoversWhatTheFileHas) {
  const auto open = [](int64_t frames, int64_t start, int64_t channels = 2) {
    Bytes bytes(start + 43, 1);  // ten frames of two 16-bit samples, and a part of one
    return NewStream(std::make_shared<MemorySource>(bytes),
                     {.SampleRate = 8000, .Channels = channels, .Bits = 12}, {Signed, 2}, start,
                     frames);
  };
  for (auto [declared, want] : {std::pair(-1, 10), {20, 10}, {4, 4}, {0, 0}}) {
    auto stream = open(declared, 7);
    ASSERT_TRUE(stream);
    const Samples all = ReadAll(**stream, 100);
    EXPECT_EQ(all.info.Frames, want);
    EXPECT_EQ(all.info.Bits, 12);
    // Each sample is the bytes 01 01, which is 0x0101 = 257.
    EXPECT_EQ(all.samples, std::vector<float>(want * 2, 257 / 32768.f));
    // Seeking to the end is no error; only reading there tells the end.
    EXPECT_FALSE((*stream)->SeekFrame(want));
    float frame[2];
    EXPECT_TRUE(is((*stream)->Read(frame).err, EndOfFile));
    EXPECT_EQ((*stream)->SeekFrame(want + 1).text(), "seeking past the end of the audio");
  }
  auto stream = open(-1, 0);
  float sample;
  EXPECT_EQ((*stream)->Read({&sample, 1}).err.text(), "the sample buffer is smaller than a frame");
  EXPECT_EQ(open(1, 0, 257).err().text(),
            "the audio has 257 channels at 8000 Hz: choose a file with 1 to 256 channels");
}

TEST(Write, GivesEverySinkTheSameBytes) {
  const Header header = [](int64_t frames) { return Bytes{'h', uint8_t(frames)}; };
  const Trailer trailer = [](int64_t bytes) { return Bytes{uint8_t(bytes), 't'}; };
  for (bool tells : {true, false}) {
    // `two` is copied before anything is read, so both writes begin at the first frame.
    SampleStream one(8000, 1, {0.5f, 0, -1}), two = one;
    one.tells = two.tells = tells;
    MemorySink memory;
    Pipe pipe;
    EXPECT_FALSE(Write(memory, one, {Signed, 2, true}, header, trailer));
    EXPECT_FALSE(Write(pipe, two, {Signed, 2, true}, header, trailer));
    // Three samples of two bytes: the header is given 3, the trailer 6.
    EXPECT_EQ(memory.bytes, (Bytes{'h', 3, 0x40, 0, 0, 0, 0x80, 0, 6, 't'}));
    EXPECT_EQ(pipe.bytes, memory.bytes);
  }
}

// Fails after its first frames, which come with the error.
struct Failing : SampleStream {
  Failing() : SampleStream(8000, 1, {1, 1}) {}
  ReadResult Read(std::span<float> samples) override {
    return {SampleStream::Read(samples).frames, Err("the sound is broken")};
  }
};

TEST(Write, KeepsWhatCameBeforeAnError) {
  Failing stream, again;
  MemorySink memory;
  Pipe pipe;
  const Header header = [](int64_t) { return Bytes{'h'}; };
  EXPECT_EQ(Write(memory, stream, {Signed, 1}, header).text(), "the sound is broken");
  // 1 becomes 127 in 8 bits. This sink got its header before the frames and keeps both; the pipe
  // would get its header only after the last frame, which the error prevents.
  EXPECT_EQ(memory.bytes, (Bytes{'h', 127, 127}));
  EXPECT_TRUE(Write(pipe, again, {Signed, 1}, header));
  EXPECT_EQ(pipe.bytes, Bytes());
}

TEST(OutLayout, TakesTheOptions) {
  const std::string choose = ": choose 16, 24 or 32 bit PCM, or 32 or 64 bit float";
  const struct {
    int64_t bits;
    bool isfloat;
    std::string codec;
  } cases[] = {
      {0, false, "pcm_s16be"},
      {24, false, "pcm_s24be"},
      {0, true, "pcm_f32be"},
      {64, true, "pcm_f64be"},
      {8, false, "AU does not write 8-bit PCM" + choose},
      {16, true, "AU does not write 16-bit float" + choose},
  };
  for (auto& c : cases) {
    auto layout = OutLayout({.Bits = c.bits, .Float = c.isfloat}, true, "AU");
    // One column serves both outcomes, the codec's name or the error's text.
    EXPECT_EQ(layout ? layout->Codec() : layout.err().text(), c.codec);
  }
}

}  // namespace
}  // namespace zoruduzo::rawpcm
