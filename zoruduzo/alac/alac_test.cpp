#include "zoruduzo/alac/alac.h"

#include <gtest/gtest.h>

#include "zoruduzo/alac/decoder.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::alac {
namespace {

using namespace testdata;

TEST(ALAC, ReadsWhatOthersWrite) {
  Register({.Name = "m4a", .Decode = [](auto source) -> Result<std::unique_ptr<Stream>> {
              auto track = mp4::audioTrack(*source);
              return track ? Open(source, std::move(*track)) : track.err();
            }});
  for (auto name : {"s16.m4a", "s24.m4a", "surround.m4a"}) CheckFile("m4a", name);
}

Bytes cookie(int frames, int depth, int channels, int rate = 44100, int version = 0, int run = 0) {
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

  Bytes wrapped(24);
  std::memcpy(&wrapped[4], "frma", 4);
  std::memcpy(&wrapped[16], "alac", 4);
  EXPECT_EQ(parseCookie(wrapped + cookie(4096, 16, 2))->frameLength, 4096);
}

using Packet = base::HighBitWriter;

// The head of an element: its type, and what its samples are like.
void head(Packet& p, int type, int frames, int shift, bool plain) {
  p.put(type, 3);
  p.put(0, 4 + 12);
  p.put(1, 1);
  p.put(shift, 2);
  p.put(plain, 1);
  p.put(frames, 32);
}
// Samples as they are.
void plain(Packet& p, int type, int bits, std::initializer_list<int> samples, int shift = 0) {
  head(p, type, int(samples.size()) / (type == 1 ? 2 : 1), shift, true);
  for (int s : samples) p.put(s, bits);
}
// One channel without a filter, whose codes follow.
void coded(Packet& p, int frames, int shift = 0) {
  head(p, 0, frames, shift, false);
  p.put(0, 16 + 8);  // no mixing, no filter
  p.put(4, 3);
  p.put(0, 5);
}

// -1, the largest number that comes after zeros, 1 and 2, with what the codes' parameter is then.
void afterLargest(Packet& p, int parameter, int next) {
  coded(p, 4);
  p.put(0b10, 2);
  p.put(0, 3);
  p.put(0x1FFFFFF, 9 + 16);
  p.put(3, 1 + parameter);
  p.put(5, 1 + next);
  p.put(7, 3);
}

TEST(ALAC, DecodesEveryKindOfElement) {
  const std::string damaged = "the ALAC data is damaged: a packet does not decode";
  const std::string unknown = "the ALAC packet has an element that this reader does not read";
  const struct {
    const char* what;
    int depth, channels;
    std::function<void(Packet&)> write;
    std::vector<std::vector<int>> want;  // for each channel
    std::string error;
    int run = 0;
  } cases[] = {
      {"an end alone", 16, 2, [](Packet& p) { p.put(7, 3); }, {{0, 0, 0, 0}, {0, 0, 0, 0}}},
      {"a pair",
       16,
       2,
       [](Packet& p) {
         plain(p, 1, 16, {1, -2, 3, -4});
       },
       {{1, 3}, {-2, -4}}},
      {"20 bits",
       20,
       1,
       [](Packet& p) {
         plain(p, 0, 20, {1, -1});
       },
       {{16, -16}}},
      {"a pair for one channel",
       16,
       1,
       [](Packet& p) {
         plain(p, 1, 16, {1, 2});
       },
       {{0, 0, 0, 0}}},
      {"two channels, the second one shorter",
       16,
       2,
       [](Packet& p) {
         plain(p, 0, 16, {1, 2, 3});
         plain(p, 3, 16, {4});
       },
       {{1}, {4}}},
      {"what is no sound",
       16,
       1,
       [](Packet& p) {
         p.put(4, 3);  // data: two bytes, aligned
         p.put(0, 4);
         p.put(1, 1);
         p.put(2, 8);
         p.align();
         p.put(0xFFFF, 16);
         p.put(6, 3);  // 15 bytes to fill
         p.put(15, 4);
         p.put(1, 8);
         for (int i = 0; i < 15; i++) p.put(0xFF, 8);
         plain(p, 0, 16, {5});
       },
       {{5}}},
      {"codes: zeros, small ones, an escape",
       16,
       1,
       [](Packet& p) {
         coded(p, 4);
         p.put(0b10, 2);   // 1 means -1; the mean is near 0
         p.put(0, 3);      // so a run comes, of none
         p.put(0x1FF, 9);  // 2000 as it is, and one more after the run: -1001
         p.put(2000, 16);
         p.put(0, 64);
       },
       {{-1, -1001, 0, 0}}},
      {"a limit for the mean",
       16,
       1,
       [](Packet& p) { afterLargest(p, 12, 12); },
       {{-1, -32768, 1, 2}},
       "",
       255},
      {"another one", 16, 1, [](Packet& p) { afterLargest(p, 7, 6); }, {{-1, -32768, 1, 2}}},
      {"low bits beside an earlier element's",
       24,
       2,
       [](Packet& p) {
         coded(p, 1, 1);
         p.put(0x55, 8);
         p.put(0, 1);
         plain(p, 0, 16, {3}, 1);
       },
       {{0x55}, {0x300}}},
      {"a reserved field", 16, 1, [](Packet& p) { p.put(1, 19); }, {}, damaged},
      {"three bytes of low bits", 16, 1, [](Packet& p) { plain(p, 0, 16, {1}, 3); }, {}, damaged},
      {"too many frames", 16, 1, [](Packet& p) { head(p, 0, 5, 0, true); }, {}, damaged},
      {"too few samples", 16, 1, [](Packet& p) { head(p, 0, 4, 0, true); }, {}, damaged},
      {"nothing", 16, 1, [](Packet&) {}, {}, damaged},
      {"a coupling channel", 16, 1, [](Packet& p) { p.put(2, 3); }, {}, unknown},
  };
  for (auto& c : cases) {
    Packet packet;
    c.write(packet);
    Decoder decoder(*parseCookie(cookie(4, c.depth, c.channels, 44100, 0, c.run)));
    const auto frames = decoder.Decode(packet.bytes());
    EXPECT_EQ(frames.err().text(), c.error) << c.what;
    if (!frames) continue;
    for (int channel = 0; channel < c.channels; channel++) {
      const int32_t* got = decoder.samples(channel);
      EXPECT_EQ(std::vector<int>(got, got + *frames), c.want[channel]) << c.what;
    }
  }
}

}  // namespace
}  // namespace zoruduzo::alac
