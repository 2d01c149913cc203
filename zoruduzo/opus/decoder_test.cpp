#include "zoruduzo/opus/decoder.h"

#include <cmath>

#include "zoruduzo/ogg/ogg_test.h"
#include "zoruduzo/opus/head.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::opus {
namespace {

using testdata::Bytes;

std::vector<Bytes> packets(const std::string& name) {
  auto links = Open(testdata::File(name));
  return links ? ogg::PacketsOf((*links)[0].Packets) : std::vector<Bytes>();
}

std::unique_ptr<Decoder> made(int channels, int rate) {
  return std::move(*NewDecoderRate(channels, rate));
}

double level(std::span<const float> x) {
  double sum = 0;
  for (float v : x) sum += double(v) * v;
  return std::sqrt(sum / double(x.size()));
}

// The largest step from one sample to the next.
float step(std::span<const float> x, size_t channels) {
  float most = 0;
  for (size_t i = channels; i < x.size(); i++)
    most = std::max(most, std::abs(x[i] - x[i - channels]));
  return most;
}

TEST(OpusDecoder, LostPacketsAreMadeUp) {
  for (const char* name : {"celt.opus", "silk.opus", "hybrid.opus"}) {
    const auto all = packets(name);
    const size_t channels = name[0] == 'c' ? 2 : 1;
    auto decoder = made(int(channels), 48000);
    std::vector<float> sound, pcm(5760 * channels), lost;
    // Before there was anything, only silence can be made up.
    ASSERT_EQ(*decoder->DecodeLost(std::span(pcm).first(960 * channels)), 960);
    EXPECT_EQ(level(std::span(pcm).first(960 * channels)), 0);
    for (int times = 0; times < 4; times++) {
      for (const Bytes& packet : all) {
        const auto n = decoder->Decode(packet, pcm);
        ASSERT_TRUE(n);
        sound.insert(sound.end(), pcm.begin(), pcm.begin() + *n * int(channels));
      }
    }
    // In a row it fades, without a click at either end.
    const auto last = std::span(sound).last(960 * channels);
    const double before = level(last);
    const float largest = step(sound, channels);
    lost.assign(last.end() - ptrdiff_t(channels), last.end());
    for (int i = 0; i < 50; i++) {
      ASSERT_EQ(*decoder->DecodeLost(std::span(pcm).first(960 * channels)), 960);
      lost.insert(lost.end(), pcm.begin(), pcm.begin() + 960 * int(channels));
      EXPECT_TRUE(i > 0 || level(std::span(pcm).first(960 * channels)) > before / 10) << name;
    }
    EXPECT_LT(level(std::span(lost).last(9600 * channels)), before / 3) << name;
    const auto n = decoder->Decode(all[0], pcm);
    ASSERT_TRUE(n);
    lost.insert(lost.end(), pcm.begin(), pcm.begin() + *n * int(channels));
    EXPECT_LT(step(lost, channels), 2 * largest) << name;
  }
}

TEST(OpusDecoder, EmptyFramesAreLostOnes) {
  auto decoder = made(2, 48000);
  std::vector<float> pcm(2 * 5760);
  for (const Bytes& packet : packets("celt.opus")) ASSERT_TRUE(decoder->Decode(packet, pcm));
  EXPECT_EQ(*decoder->Decode(Bytes{0xFC}, pcm), 960);
  EXPECT_GT(level(std::span(pcm).first(2 * 960)), 0.01);
  EXPECT_EQ(*decoder->Decode({}, std::span(pcm).first(2 * 2880)), 2880);
  EXPECT_EQ(decoder->DecodeLost(std::span(pcm).first(2 * 720)).err().text(),
            "opus: CELT cannot make up 720 samples in a frame: use 2.5, 5, 10 or 20 ms");
}

TEST(OpusDecoder, GivesEachRateTheSameSound) {
  for (const char* name : {"celt.opus", "silk.opus", "hybrid.opus"}) {
    std::vector<double> levels;
    for (int rate : {8000, 12000, 16000, 24000, 48000}) {
      for (int channels : {1, 2}) {
        auto decoder = made(channels, rate);
        std::vector<float> sound, pcm(size_t(5760 * channels));
        for (const Bytes& packet : packets(name)) {
          const auto n = decoder->Decode(packet, pcm);
          ASSERT_TRUE(n);
          EXPECT_EQ(*n, ParsePacket(packet)->Samples() * rate / 48000);
          sound.insert(sound.end(), pcm.begin(), pcm.begin() + *n * channels);
        }
        levels.push_back(level(sound));
      }
    }
    // The sound has little above 4 kHz, and its two sides differ.
    for (double l : levels) EXPECT_NEAR(l / levels.back(), 1, 0.35) << name;
  }
}

TEST(OpusDecoder, SaysWhatItCannotDo) {
  EXPECT_EQ(NewDecoderRate(3, 44100).err().text(), "opus: cannot decode to 3 channels: use 1 or 2");
  EXPECT_EQ(NewDecoderRate(2, 44100).err().text(),
            "opus: cannot decode to 44100 Hz: use 8000, 12000, 16000, 24000 or 48000");
  auto decoder = made(1, 48000);
  std::vector<float> pcm(480);
  const auto err = decoder->Decode(Bytes{0xF8, 1, 2}, pcm).err();
  EXPECT_TRUE(is(err, errOutputSize));
  EXPECT_EQ(err.text(), std::string(errOutputSize.text) + ": 480 samples for 960");
  EXPECT_TRUE(is(decoder->DecodeLost(std::span(pcm).first(100)).err(), errOutputSize));
}

// Packets of random bytes, of every kind and between all kinds: the decoder finds some sound in
// them or refuses them, whatever they hold.
TEST(OpusDecoder, AnyBytesDecode) {
  for (uint32_t seed = 0; seed < 60; seed++) {
    std::mt19937 random(seed);
    const int rates[] = {8000, 12000, 16000, 24000, 48000};
    const int rate = rates[seed % 5], channels = 1 + int(seed / 5 % 2);
    auto decoder = made(channels, rate);
    std::vector<float> pcm(size_t(5760 * channels));
    int good = 0;
    for (int i = 0; i < 60; i++) {
      Bytes packet(random() % 4 ? 2 + random() % 300 : random() % 12);
      for (uint8_t& byte : packet) byte = uint8_t(random());
      if (!packet.empty() && random() % 4) packet[0] &= 0xFC;
      const auto n = packet.empty() ? decoder->DecodeLost(std::span(pcm).first(pcm.size() / 6))
                                    : decoder->Decode(packet, pcm);
      if (!n) continue;
      good++;
      ASSERT_LE(*n, rate * 12 / 100);
      for (float v : std::span(pcm).first(size_t(*n * channels)))
        ASSERT_TRUE(std::isfinite(v)) << "seed " << seed << ", packet " << i;
    }
    EXPECT_GT(good, 20) << "seed " << seed;
  }
}

}  // namespace
}  // namespace zoruduzo::opus
