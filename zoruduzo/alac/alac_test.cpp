/*
 * Tests the cookie's parser and the packet decoder on data written field by field, and whole files
 * through the track reader. Packets are lists of values with their widths in bits, which small
 * builders put together: a head, then samples as they are or coded. Each packet goes to a new
 * decoder made from a cookie, and the integers that come out are compared channel by channel.
 */
#include "zoruduzo/alac/alac.h"

#include <gtest/gtest.h>

#include "zoruduzo/alac/decoder.h"
#include "zoruduzo/testdata/bits_test.h"

namespace zoruduzo::alac {
namespace {

using namespace testdata;

TEST(ALAC, ReadsWhatOthersWrite) {
  // Open takes a track and not a file, so the test registers a reader that finds the track first.
  Register({.Name = "m4a", .Decode = [](auto source) -> Result<std::unique_ptr<Stream>> {
              auto track = mp4::audioTrack(*source);
              return track ? Open(source, std::move(*track)) : track.err();
            }});
  for (auto name : {"s16.m4a", "s24.m4a", "surround.m4a"}) CheckFile("m4a", name);
}

Bytes cookie(int frames, int depth, int channels, int rate = 44100, int version = 0, int run = 0) {
  // The run gets a single byte, so more than 255 would be cut. Bytes that are not set here stay
  // zero.
  Bytes c(24);
  base::putbe(&c[0], uint32_t(frames));
  c[4] = uint8_t(version);
  c[5] = uint8_t(depth);
  c[6] = 40;
  c[7] = 10;
  c[8] = 14;
  c[9] = uint8_t(channels);
  c[11] = uint8_t(run);
  base::putbe(&c[20], uint32_t(rate));
  return c;
}

TEST(ALAC, RefusesCookies) {
  // The last cookie must pass: its rate is one below the refused 1048577, and 32 bits and 8
  // channels are the most that are read. A success has an empty error text.
  const std::pair<Bytes, std::string> cases[] = {
      {Bytes(23), "the ALAC magic cookie is too short (the file is damaged)"},
      {cookie(4096, 16, 2, 44100, 1),
       "the ALAC stream has compatible version 1, which this reader does not read"},
      {cookie(4096, 8, 2),
       "the ALAC stream has 8 bits per sample, which this reader does not read (16, 20, 24 and 32 "
       "are read)"},
      {cookie(4096, 16, 9),
       "the ALAC stream has 9 channels, which this reader does not read (1 to 8 are read)"},
      {cookie(0, 16, 2), "the ALAC stream has a frame length of 0, which is not valid"},
      {cookie(4096, 16, 2, 1048577),
       "the ALAC stream has a sample rate of 1048577, which is not valid"},
      {cookie(1 << 20, 32, 8, 1 << 20), ""},
  };
  for (auto& [bytes, text] : cases) EXPECT_EQ(parseCookie(bytes).err().text(), text);

  // Two atoms of 12 bytes before the cookie, with their names at byte 4 of each. Their lengths
  // stay zero, so the parser has to do without them.
  Bytes wrapped(24);
  std::memcpy(&wrapped[4], "frma", 4);
  std::memcpy(&wrapped[16], "alac", 4);
  EXPECT_EQ(parseCookie(wrapped + cookie(4096, 16, 2))->frameLength, 4096);
}

// The head of an element: its type, and what its samples are like.
Bits head(int type, int frames, int shift, bool plain) {
  // The single bit of 1 says that the number of frames is given; it comes last, in 32 bits.
  return {{type, 3}, {0, 4 + 12}, {1, 1}, {shift, 2}, {plain, 1}, {frames, 32}};
}
// Samples as they are.
Bits plain(int type, int bits, std::initializer_list<int> samples, int shift = 0) {
  // In a pair the two channels take turns, so four samples make two frames.
  Bits all = head(type, int(samples.size()) / (type == 1 ? 2 : 1), shift, true);
  for (int s : samples) all.emplace_back(s, bits);
  return all;
}
// One channel without mixing and filter, whose codes follow.
Bits coded(int frames, int shift = 0) {
  return head(0, frames, shift, false) + Bits{{0, 16 + 8}, {4, 3}, {0, 5}};
}

// -1, the largest number that comes after zeros, 1 and 2, with what the codes' parameter is then.
Bits afterLargest(int parameter, int next) {
  // Nine ones are the escape, and the other 16 are the number as it is, 65535. One is added after
  // the run, and 65536 stands for 32768, which wraps to -32768 in 16 bits. The next codes are a
  // zero bit and then as many bits as the parameter, holding one more than the number: 3 is 2,
  // which means 1, and 5 is 4, which means 2.
  return coded(4) + Bits{{0b10, 2}, {0, 3}, {0x1FFFFFF, 9 + 16}} +
         Bits{{3, 1 + parameter}, {5, 1 + next}, {7, 3}};
}

TEST(ALAC, DecodesEveryKindOfElement) {
  const std::string damaged = "the ALAC data is damaged: a packet does not decode";
  const std::string unknown = "the ALAC packet has an element that this reader does not read";
  // The cookie's frame length is 4, so an end alone gives four zeros for each channel, and 5
  // frames are too many. Samples of 20 bits come out at the top of 24, so 1 becomes 16. With one
  // byte of low bits, 3 becomes 0x300.
  const struct {
    const char* what;
    int depth, channels;
    Bits packet;
    std::vector<std::vector<int>> want;  // for each channel
    std::string error;
    int run = 0;
  } cases[] = {
      {"an end alone", 16, 2, {{7, 3}}, {{0, 0, 0, 0}, {0, 0, 0, 0}}},
      {"a pair", 16, 2, plain(1, 16, {1, -2, 3, -4}), {{1, 3}, {-2, -4}}},
      {"20 bits", 20, 1, plain(0, 20, {1, -1}), {{16, -16}}},
      {"a pair for one channel", 16, 1, plain(1, 16, {1, 2}), {{0, 0, 0, 0}}},
      {"two channels, the second one shorter",
       16,
       2,
       plain(0, 16, {1, 2, 3}) + plain(3, 16, {4}),
       {{1}, {4}}},
      // Two bytes of data, and 15 to fill.
      {"what is no sound",
       16,
       1,
       Bits{{4, 3}, {0, 4}, {1, 1}, {2, 8}, {0xFFFF, 16}} +
           Bits{{6, 3}, {15, 4}, {1, 8}, {-1, 64}, {-1, 56}} + plain(0, 16, {5}),
       {{5}}},
      // 1 means -1; the mean is near 0, so a run comes, of none; then 2000 as it is, and one more
      // after the run: -1001.
      {"codes: zeros, small ones, an escape",
       16,
       1,
       coded(4) + Bits{{0b10, 2}, {0, 3}, {0x1FF, 9}, {2000, 16}, {0, 64}},
       {{-1, -1001, 0, 0}}},
      {"a limit for the mean", 16, 1, afterLargest(12, 12), {{-1, -32768, 1, 2}}, "", 255},
      {"another one", 16, 1, afterLargest(7, 6), {{-1, -32768, 1, 2}}},
      {"low bits beside an earlier element's",
       24,
       2,
       coded(1, 1) + Bits{{0x55, 8}, {0, 1}} + plain(0, 16, {3}, 1),
       {{0x55}, {0x300}}},
      {"a reserved field", 16, 1, {{1, 19}}, {}, damaged},
      {"three bytes of low bits", 16, 1, plain(0, 16, {1}, 3), {}, damaged},
      {"too many frames", 16, 1, head(0, 5, 0, true), {}, damaged},
      {"too few samples", 16, 1, head(0, 4, 0, true), {}, damaged},
      {"nothing", 16, 1, {}, {}, damaged},
      {"a coupling channel", 16, 1, {{2, 3}}, {}, unknown},
  };
  for (auto& c : cases) {
    // The two cases with the largest number differ in the run: with 255 the parameters after it
    // are 12 and 12, with 0 they are 7 and 6.
    Decoder decoder(*parseCookie(cookie(4, c.depth, c.channels, 44100, 0, c.run)));
    const auto frames = decoder.Decode(written(c.packet));
    EXPECT_EQ(frames.err().text(), c.error) << c.what;
    if (!frames) continue;
    for (int channel = 0; channel < c.channels; channel++) {
      const int32_t* got = decoder.samples(channel);
      // Takes as many values as Decode reported, so a wrong number of frames fails too. Where the
      // second channel is shorter, one frame is expected of both.
      EXPECT_EQ(std::vector<int>(got, got + *frames), c.want[channel]) << c.what;
    }
  }
}

}  // namespace
}  // namespace zoruduzo::alac
