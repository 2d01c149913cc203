/*
 * Tests the block decoder, the number code and the block layout by a round trip through the
 * writing side. decoded() builds a block in memory from numbers and extra sub-blocks, with a
 * checksum of its own, and gives back what BlockDecoder makes of it or the error. Most block tests
 * are tables of such calls, with results worked out by hand. The code for numbers is tried with
 * random input, and sub-blocks and headers are written and parsed again.
 */
#include "zoruduzo/wavpack/decoder.h"

#include <gtest/gtest.h>

#include <random>

namespace zoruduzo::wavpack {
namespace {

using Bytes = std::vector<uint8_t>;
using Ints = std::vector<int32_t>;

struct Extra {  // what a block has besides its numbers
  uint32_t flags = 0;
  std::vector<std::pair<int, Bytes>> metas = {};
};

// What a block of these numbers decodes to; `plain` are those that its checksum is made of.
Ints decoded(const Ints& numbers, const Ints& plain, const Extra& extra,
             std::string* error = nullptr) {
  const int64_t channels = extra.flags & (flagMono | flagFalseStereo) ? 1 : 2;
  Bytes body;
  for (auto& [id, data] : extra.metas) appendMeta(body, id, data);
  WordsEncoder words;
  const auto bits = words.send(numbers, channels);
  // The decoder refuses a bitstream of odd size, so a zero byte fills it up.
  Bytes even(bits.begin(), bits.end());
  even.resize((even.size() + 1) / 2 * 2);
  appendMeta(body, idBitstream, even);
  // Starts the checksum where the decoder's state does. `size` stays 0, as BlockDecoder does not
  // look at it.
  Header h{.samples = uint32_t(numbers.size() / channels), .flags = extra.flags, .crc = UINT32_MAX};
  for (size_t i = 0; i < plain.size(); i += channels)
    h.crc = channels == 1 ? checksum(h.crc, plain[i]) : checksum(h.crc, plain[i], plain[i + 1]);

  BlockDecoder decoder;
  Err err = decoder.Open(h, body);
  if (!err) {
    // More frames than a block here has, so one call reaches the end, where the checksums are
    // compared.
    auto samples = decoder.Decode(1 << 20);
    if (samples) return Ints(samples->begin(), samples->end());
    err = samples.err();
  }
  // A caller that passes `error` expects a failure; for the others one fails the test. On success
  // the string is left as it was, so a missing error shows as an empty text.
  if (error)
    *error = err.text();
  else
    ADD_FAILURE() << err.text();
  return {};
}

// With magnitude 0 the decoder would refuse samples beyond 3.
constexpr uint32_t kLarge = 20 << 18;  // samples of up to 20 bits

TEST(WavPackBlock, UndoesStereo) {
  EXPECT_EQ(decoded({3, 5}, {7, 4}, {kLarge | flagJoint}), (Ints{7, 4}));
  // The checksum covers the single coded channel, before its samples are doubled.
  EXPECT_EQ(decoded({3, 5}, {3, 5}, {kLarge | flagFalseStereo}), (Ints{3, 3, 5, 5}));
}

// A weight of 127 adds all of what the term predicts; delta 0 leaves it so.
TEST(WavPackBlock, HasAllTerms) {
  // The term's byte leaves the top three bits at 0, which is delta 0. Term -1 is stored as 4.
  auto undone = [](int term, const Bytes& history) {
    return Extra{kLarge,
                 {{idTerms, {uint8_t(term + 5)}}, {idWeights, {127, 127}}, {idHistory, history}}};
  };
  const Bytes ten = {0x54, 4, 0x54, 4},
              twice = {0x54, 4, 0x54, 4, 0x54, 4, 0x54, 4};  // stored logarithms of 10
  EXPECT_EQ(wpExp2s(0x454), 10);
  const Ints in = {1, 2, 3, 4, 5, 6};
  // Left and right alternate, and the value before the start is 10. Term 1 gives left 10 + 1 = 11,
  // then 11 + 3 = 14. Term 17 goes on in a line: 2 * 11 - 10 + 3 = 15. Term 18 adds half the last
  // step: 14 + 1 + 5 = 20. Term -1 takes left from the right before it and right from the left
  // beside it: 11, then 11 + 2 = 13. Term -2 does it the other way round, and -3 takes both from
  // the frame before.
  const struct {
    int term;
    Bytes history;
    Ints out;
  } cases[] = {
      {1, ten, {11, 12, 14, 16, 19, 22}},    {2, twice, {11, 12, 13, 14, 16, 18}},
      {17, twice, {11, 12, 15, 18, 24, 30}}, {18, twice, {11, 12, 14, 17, 20, 25}},
      {-1, ten, {11, 13, 16, 20, 25, 31}},   {-2, ten, {13, 12, 20, 17, 31, 26}},
      {-3, ten, {11, 12, 15, 15, 20, 21}},
  };
  for (auto& c : cases) {
    EXPECT_EQ(decoded(in, c.out, undone(c.term, c.history)), c.out) << "term " << c.term;
  }
}

TEST(WavPackBlock, GivesLowBitsBack) {
  const uint32_t flags = kLarge | flagMono | flagExtended;
  const Ints in = {3, -4, 0};
  auto info = [](uint8_t sent, uint8_t zeros, uint8_t ones, uint8_t dups) {
    return std::pair<int, Bytes>(idExtended, {sent, zeros, ones, dups});
  };
  // The checksum is that of `in` in all of these, since the decoder counts it before it adds low
  // bits. Two ones make ((-4 + 1) << 2) - 1 = -13.
  EXPECT_EQ(decoded(in, in, {flags, {info(0, 2, 0, 0)}}), (Ints{12, -16, 0}));
  EXPECT_EQ(decoded(in, in, {flags, {info(0, 0, 2, 0)}}), (Ints{15, -13, 3}));
  EXPECT_EQ(decoded(in, in, {flags, {info(0, 0, 0, 2)}}), (Ints{15, -16, 0}));
  // The header's shift of 1 and the one bit that was sent but not stored add up to two places.
  EXPECT_EQ(decoded(in, in, {flags | 1 << 13, {info(1, 0, 0, 0)}}), (Ints{12, -16, 0}));

  // Four bits for each number: 5, 6, 7; or as many as fit in five with those it has.
  auto extra = [&](int id, const Ints& out, Bytes bits) {
    uint32_t crc = UINT32_MAX;
    // Counted as extend() does it, over the low and the high half of each finished sample.
    for (int32_t v : out) crc = checksum(crc, v & 0xFFFF, int32_t(uint32_t(v) >> 16));
    Bytes data(4);
    base::putle(data.data(), crc);
    data.insert(data.end(), bits.begin(), bits.end());
    return Extra{flags, {info(4, 0, 0, 0), {id, data}}};
  };
  // Bits are read from the lowest up, so 0x65, 0x07 are 5, 6 and 7. With a width of 5, the numbers
  // 3 and -4 take three bits and a zero, while 0 takes all four.
  const Ints four = {0x35, -0x40 + 6, 7}, five = {3 << 4 | 5 << 1, (-4 * 8 + 6) * 2, 7};
  EXPECT_EQ(decoded(in, in, extra(idExtraBits, four, {0x65, 0x07})), four);
  EXPECT_EQ(decoded(in, in, extra(idExtraBitsWidth, five, {5 | 5 << 5, 6 | 7 << 3})), five);
  std::string error;
  // The third number gets 6 where the checksum was made with 7.
  decoded(in, in, extra(idExtraBits, four, {0x65, 0x06}), &error);
  EXPECT_EQ(error, "a WavPack block fails its extra-bits checksum (the file is damaged)");
}

TEST(WavPackBlock, SaysWhatIsWrong) {
  // Each case breaks one rule. Byte 5 is term 0, and byte 4 is term -1, which a single channel
  // cannot have. Term 1 in stereo wants 4 bytes of history, so 3 are cut and 6 leave some over.
  // The last case has magnitude 0, which lets 3 pass but not 4.
  const struct {
    Extra extra;
    std::string text;
  } cases[] = {
      {{kLarge, {{idTerms, Bytes(17, 6)}}}, "the WavPack block has too many decorrelation terms"},
      {{kLarge, {{idTerms, {5}}}}, "the WavPack block has a bad decorrelation term"},
      {{kLarge | flagMono, {{idTerms, {4}}}}, "the WavPack block has a bad decorrelation term"},
      {{kLarge, {{idWeights, {1, 1}}}}, "the WavPack block has too many decorrelation weights"},
      {{kLarge, {{idTerms, {6}}, {idHistory, {1, 2, 3}}}},
       "the WavPack block has bad decorrelation samples"},
      {{kLarge, {{idTerms, {6}}, {idHistory, Bytes(6)}}},
       "the WavPack block has bad decorrelation samples"},
      {{kLarge, {{idEntropy, Bytes(6)}}}, "the WavPack block has bad entropy variables"},
      {{kLarge, {{idExtended, Bytes(3)}}}, "the WavPack block has bad 32-bit information"},
      {{kLarge, {{idExtraBits, Bytes(4)}}}, "the WavPack block has a bad extra bitstream"},
      {{kLarge, {{idShaping, {}}}}, std::string(errHybrid.text)},
      {{0}, "a WavPack block has samples out of range (the file is damaged)"},
  };
  for (auto& c : cases) {
    std::string error;
    decoded({1, 4}, {1, 4}, c.extra, &error);
    EXPECT_EQ(error, c.text);
  }
}

// Zeros in a row, numbers of all widths, and some far above the others.
TEST(WavPackWords, ComeBack) {
  // A fixed seed, so a failure comes back on the next run.
  std::mt19937 random(1);
  for (unsigned round = 0; round < 200; round++) {
    const int64_t channels = 1 + round % 2;
    // An even count, so that it makes whole frames for two channels as well.
    Ints in(2 * (random() % 2000));
    for (int32_t& v : in) {
      // Every third round is zeros but for about one number in fifty. In the others the shift, the
      // same for a whole round, sets the width, and the far ones draw their own.
      const bool far = random() % 50 == 0, zero = round % 3 == 0 && !far;
      v = zero ? 0 : int32_t(random()) >> (far ? random() % 32 : round % 32);
    }
    WordsEncoder encoder;
    const auto bytes = encoder.send(in, channels);
    base::LowBitReader bits(bytes);
    WordsDecoder decoder;
    Ints out(in.size());
    ASSERT_TRUE(decoder.lossless(bits, out, channels));
    ASSERT_EQ(out, in);
    ASSERT_FALSE(bits.truncated());
  }
}

TEST(WavPackMetadata, IsSplit) {
  Bytes body;
  appendMeta(body, 1, Bytes(510, 1));
  appendMeta(body, 2, Bytes(511, 2));
  // 510 bytes are 255 words, the most that one size byte holds. 511 take 256 words, so three size
  // bytes and one of padding.
  EXPECT_EQ(body.size(), 2 + 510 + 4 + 512);
  auto metas = metadata(body);
  ASSERT_TRUE(metas && metas->size() == 2);
  EXPECT_EQ((*metas)[0].data.size(), 510);
  EXPECT_EQ((*metas)[1].data.size(), 511);
  EXPECT_EQ((*metas)[1].id, 2);
  // The second sub-block ends at 1028, so 1000 bytes cut its data.
  EXPECT_EQ(metadata(std::span(body).first(1000)).err().text(),
            "a metadata block of the WavPack file is cut");
  EXPECT_EQ(metadata(Bytes{0x41, 0}).err().text(),
            "a metadata block of the WavPack file has an odd size of zero");

  // 24 is the smallest size that parseHeader takes, and 0x402 the lowest version. The totals
  // include 2^32 - 1, the first that needs the high byte.
  Header h{.size = 24, .version = 0x402};
  for (int64_t total : {int64_t{-1}, int64_t{0}, int64_t{0xFFFFFFFF}, int64_t{1} << 39}) {
    h.totalSamples = total;
    EXPECT_EQ(parseHeader(h.write())->totalSamples, total);
  }
  h.version = 0x401;
  EXPECT_TRUE(is(parseHeader(h.write()).err(), errNotBlock));
}

}  // namespace
}  // namespace zoruduzo::wavpack
