// The encoder against the decoder: what one writes, the other reads to the same last bit, and
// gives the sound back.

#include "zoruduzo/opus/celt/encoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/opus/celt/decoder.h"
#include "zoruduzo/opus/celt/sounds_test.h"

namespace zoruduzo::opus {
namespace {

// Both coders live through all 30 frames of a stream, because each frame is predicted from the
// ones before; a mismatch in one can surface only later, so the ranges are compared after every
// frame.
TEST(CeltEncoder, TheDecoderEndsWithTheSameRange) {
  std::mt19937 random(1);
  for (int stream = 0; stream < 200; stream++) {
    const int c = 1 + int(random() % 2), lm = int(random() % 4), n = 120 << lm;
    celtEncoder encoder(c);
    celtDecoder decoder(c);
    // The decoder is told the same bands, as both sides must agree on them beforehand.
    if (random() % 4 == 0) encoder.start = decoder.start = 17;
    if (random() % 4 == 0) encoder.end = decoder.end = 19;
    // Gives 2 to 61 or 2 to 1275 bytes, so that tight budgets come up often.
    const int size = 2 + int(random() % (random() % 2 ? 60 : 1274));
    // A byte is 64 eighths of a bit: size 160 aims at 80 bytes, or 5120. Otherwise the rate stays
    // 0 and frames fill their budget.
    if (random() % 2) encoder.vbrRate = 64 * std::max(2, size / 2);
    Sounds sounds(random());
    analysisState state;
    std::vector<float> out(size_t(n * c));
    for (int frame = 0; frame < 30; frame++) {
      const std::vector<float> pcm = sounds.next(n, c);
      encoder.analysis = state.run(pcm, c);
      // Only the encoder gets this hint; whatever it chooses must still be readable without it.
      encoder.silkVoiced = random() % 2;
      std::vector<uint8_t> body(static_cast<size_t>(size));
      const auto bytes = encoder.encode(pcm, n, body);
      const std::string where = fmt::format("stream {}, frame {}: {} channels, {} of {} bytes",
                                            stream, frame, c, n, size);
      ASSERT_TRUE(bytes) << where << ": " << bytes.err().text();
      ASSERT_GE(*bytes, 2) << where;
      ASSERT_LE(*bytes, size) << where;
      // Cut to the bytes used, since the decoder derives its bit budget from the buffer's size.
      ecDec dec({body.data(), size_t(*bytes)});
      ASSERT_FALSE(decoder.decode(dec, n, c, out)) << where;
      ASSERT_EQ(decoder.rng(), encoder.rng()) << where;
    }
  }
}

// The decoder's post-filter fades out in a frame of silence, and the encoder's must not go on.
TEST(CeltEncoder, APitchComesBackCleanAfterSilence) {
  // 70 Hz, so that its last period is still within the filter's reach after 10 ms.
  auto sound = [](int i) {
    // A period is about 686 samples and the gap 510, so a comb at 10080 reads back to 9394, before
    // the gap. Samples 9600 to 10079 are whole silent frames at both sizes.
    if (i >= 9570 && i < 10080) return 0.f;
    double v = 0;
    for (int h = 1; h < 40; h++) v += std::sin(0.0091629785729 * h * i + h * h) / h;
    return float(0.2 * v);
  };
  for (int n : {240, 480}) {
    celtEncoder encoder(1);
    celtDecoder decoder(1);
    analysisState state;
    std::vector<float> pcm(static_cast<size_t>(n)), out(pcm);
    double level = 0, noise = 0;
    for (int at = 0; at < 10560; at += n) {
      for (int i = 0; i < n; i++) pcm[size_t(i)] = sound(at + i);
      encoder.analysis = state.run(pcm, 1);
      std::vector<uint8_t> body(size_t(n / 6));
      ASSERT_TRUE(encoder.encode(pcm, n, body));
      ecDec dec(body);
      ASSERT_FALSE(decoder.decode(dec, n, 1, out));
      for (int i = 0; i < n; i++) {
        // The output lags the input by the overlap. Only the first 120 samples after the gap
        // count, where a stale filter would be heard.
        const int j = at + i - celtOverlap;
        if (j < 10080 || j >= 10200) continue;
        level += std::pow(sound(j), 2);
        noise += std::pow(sound(j) - out[size_t(i)], 2);
      }
    }
    EXPECT_GT(10 * std::log10(level / noise), 15) << "frames of " << n << " samples";
  }
}

TEST(CeltEncoder, SaysWhatDoesNotFit) {
  celtEncoder encoder(1);
  std::vector<float> pcm(960);
  std::vector<uint8_t> out(1276);
  EXPECT_EQ(encoder.encode(pcm, 100, std::span(out).first(50)).err().text(),
            "opus: CELT cannot encode 100 samples in a frame: use 2.5, 5, 10 or 20 ms");
  EXPECT_TRUE(is(encoder.encode(pcm, 960, std::span(out).first(1)).err(), errCELTEncode));
  // One byte above the largest frame, 1275.
  EXPECT_TRUE(is(encoder.encode(pcm, 960, out).err(), errCELTEncode));
  // The refused calls before leave the encoder usable, and without a rate even silence fills its
  // budget.
  EXPECT_EQ(*encoder.encode(pcm, 960, std::span(out).first(2)), 2);
  EXPECT_EQ(*encoder.encode(pcm, 960, std::span(out).first(1275)), 1275);
}

}  // namespace
}  // namespace zoruduzo::opus
