#include "zoruduzo/opus/encoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/opus/celt/sounds_test.h"
#include "zoruduzo/opus/decoder.h"

namespace zoruduzo::opus {
namespace {

std::unique_ptr<Encoder> made(int channels, int64_t bitrate, Mode mode, int ms = 20) {
  auto encoder = newEncoder(channels, bitrate, mode);
  EXPECT_TRUE(encoder) << encoder.err().text();
  const base::Err err = (*encoder)->SetPacketMS(ms);
  EXPECT_FALSE(err) << err.text();
  return std::move(*encoder);
}

// Only one that reads every symbol as it was meant ends with the same range.
TEST(OpusEncoder, TheDecoderEndsWithTheSameRange) {
  std::mt19937 random(1);
  const std::vector<int> lengths[] = {{10, 20, 40, 60}, {10, 20}, {5, 10, 20}};
  for (int stream = 0; stream < 200; stream++) {
    const Mode mode = Mode(stream % 3);
    const int ms = lengths[stream % 3][random() % lengths[stream % 3].size()];
    const int channels = 1 + int(random() % 2);
    const double least = mode == Mode::hybrid ? 24000 : 6000;
    const int bitrate = int(least * std::pow(510000 / least, double(random() % 1001) / 1000));
    auto encoder = made(channels, bitrate, mode, ms);
    const bool vbr = random() % 2;
    encoder->SetVBR(vbr);
    auto decoder = NewDecoderRate(channels, 48000);
    Sounds sounds(random());
    std::vector<float> out(size_t(5760 * channels));
    for (int i = 0; i < 20; i++) {
      const std::string where = fmt::format(
          "stream {}, packet {}: {} of {} ms, {} channels, {} "
          "bit/s{}",
          stream, i, String(mode), ms, channels, bitrate, vbr ? ", variable" : "");
      const auto packet = encoder->Encode(sounds.next(48 * ms, channels));
      ASSERT_TRUE(packet) << where << ": " << packet.err().text();
      ASSERT_LE(packet->size(), 1276u) << where;
      const auto n = (*decoder)->Decode(*packet, out);
      ASSERT_TRUE(n) << where << ": " << n.err().text();
      ASSERT_EQ(*n, 48 * ms) << where;
      ASSERT_EQ((*decoder)->finalRange(), encoder->finalRange()) << where;
    }
  }
}

TEST(OpusEncoder, PacketsAreOfTheKindAndSizeThatTheRateAsksFor) {
  const struct {
    int channels, bitrate;
    Mode mode;
    int ms;
    int config, stereo;
    size_t size;  // 0: any
  } cases[] = {
      {1, 64000, Mode::CELT, 20, 31, 0, 160},   {2, 64000, Mode::CELT, 10, 30, 1, 80},
      {2, 510000, Mode::CELT, 20, 31, 1, 1275}, {1, 6000, Mode::CELT, 5, 29, 0, 3},
      {2, 19215, Mode::SILK, 20, 9, 0, 0},      {2, 19216, Mode::SILK, 20, 9, 1, 0},
      {1, 16000, Mode::SILK, 10, 8, 0, 0},      {1, 16000, Mode::SILK, 40, 10, 0, 0},
      {1, 16000, Mode::SILK, 60, 11, 0, 0},     {1, 8000, Mode::SILK, 20, 9, 0, 0},
      {1, 7999, Mode::SILK, 20, 1, 0, 0},       {1, 39999, Mode::hybrid, 20, 13, 0, 99},
      {1, 40000, Mode::hybrid, 20, 15, 0, 100}, {1, 24000, Mode::hybrid, 10, 12, 0, 30},
      {2, 48000, Mode::hybrid, 10, 14, 1, 60},
  };
  for (const auto& c : cases) {
    auto encoder = made(c.channels, c.bitrate, c.mode, c.ms);
    const auto packet = encoder->Encode(std::vector<float>(size_t(48 * c.ms * c.channels), 0.1f));
    ASSERT_TRUE(packet);
    const std::string where = fmt::format("{} at {}, {} ms", String(c.mode), c.bitrate, c.ms);
    EXPECT_EQ((*packet)[0], c.config << 3 | c.stereo << 2) << where;
    EXPECT_EQ(packet->size(), c.size ? c.size : packet->size()) << where;
  }
}

TEST(OpusEncoder, SilenceTakesNextToNothingAtAVariableRate) {
  auto encoder = made(2, 96000, Mode::CELT);
  encoder->SetVBR(true);
  for (int i = 0; i < 3; i++) EXPECT_EQ(encoder->Encode(std::vector<float>(1920))->size(), 3u);
}

TEST(OpusEncoder, HybridPacketsShareTheirRate) {
  EXPECT_EQ(computeSilkRateForHybrid(24000, false, true, 1), 18100);
  EXPECT_EQ(computeSilkRateForHybrid(32000, true, true, 2), 26800);
  EXPECT_EQ(computeSilkRateForHybrid(160000, false, true, 1), 86100);
}

TEST(OpusEncoder, SaysWhatItCannotDo) {
  const struct {
    int channels, bitrate;
    Mode mode;
    int ms;
    const char* text;
  } cases[] = {
      {3, 1, Mode::CELT, 20, "opus: cannot encode 3 channels: use 1 or 2"},
      {1, 5999, Mode::CELT, 20,
       "opus: bit rate 5999 is out of range: use 6000 to 510000 bits a second"},
      {1, 510001, Mode::CELT, 20,
       "opus: bit rate 510001 is out of range: use 6000 to 510000 bits a second"},
      {1, 19999, Mode::hybrid, 20,
       "opus: the hybrid mode needs 20000 bits a second or more, not 19999: choose SILK for less"},
      {1, 30000, Mode::hybrid, 40, "opus: hybrid packets cannot last 40 ms: use 10 or 20"},
      {1, 30000, Mode::SILK, 5, "opus: SILK packets cannot last 5 ms: use 10, 20, 40 or 60"},
      {1, 30000, Mode::CELT, 40, "opus: CELT packets cannot last 40 ms: use 5, 10 or 20"},
      {1, 23999, Mode::hybrid, 10,
       "opus: hybrid packets of 10 ms need 24000 bits a second or more, not 23999: use 20 ms or "
       "SILK"},
  };
  for (const auto& c : cases) {
    auto encoder = newEncoder(c.channels, c.bitrate, c.mode);
    EXPECT_EQ(encoder ? (*encoder)->SetPacketMS(c.ms).text() : encoder.err().text(), c.text);
  }
  EXPECT_EQ(made(2, 64000, Mode::CELT)->Encode(std::vector<float>(1000)).err().text(),
            "opus: a packet takes 960 samples per channel, not 500");
}

}  // namespace
}  // namespace zoruduzo::opus
