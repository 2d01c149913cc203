/*
 * Sends values through the codecs and back: every byte must survive decoding and encoding, while a
 * 16-bit sample need only come back near. The last test takes floats through the span functions,
 * with clipping and unequal lengths.
 */
#include "zoruduzo/g711/g711.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zoruduzo::g711 {
namespace {

TEST(G711, KeepsItsCodes) {
  for (int b = 0; b < 256; b++) {
    EXPECT_EQ(LinearToALaw(ALawToLinear(b)), b);
    // 0x7F is the negative zero of mu-law: it decodes to 0, which the encoder counts as positive
    // and writes as 0xFF.
    EXPECT_EQ(LinearToMuLaw(MuLawToLinear(b)), b == 0x7F ? 0xFF : b) << "both are zero";
  }
  EXPECT_EQ(LinearToALaw(0), ALawSilence);
  EXPECT_EQ(LinearToMuLaw(0), MuLawSilence);
  EXPECT_EQ(aTable[ALawSilence], 8 / 32768.f);
  EXPECT_EQ(uTable[MuLawSilence], 0);
}

// Half a step away at most, and the few units that the encoders drop first.
TEST(G711, EncodesWhatIsNear) {
  for (int x = -32768; x < 32768; x++) {
    const int a = ALawToLinear(LinearToALaw(x)), u = MuLawToLinear(LinearToMuLaw(x));
    ASSERT_LE(std::abs(a - x), std::max(std::abs(x) / 31, 8)) << x;
    ASSERT_LE(std::abs(u - x), (std::abs(x) + 132) / 32 + 4) << x;
  }
}

TEST(G711, ConvertsWhatFits) {
  const float in[] = {1, -1, NAN, INFINITY, 0.5f, 0};
  const int16_t want[] = {32767, -32768, 0, 32767, 16384, 0};
  for (int i = 0; i < 6; i++) EXPECT_EQ(to16(in[i]), want[i]) << in[i];
  uint8_t bytes[5];
  float out[6] = {};
  // Six samples meet five bytes, so the shorter side sets the count.
  EXPECT_EQ(EncodeALaw(bytes, in), 5u);
  EXPECT_EQ(DecodeALaw(out, bytes), 5u);
  // Full scale, 32767, falls in segment 7, step 15, which decodes to (15 * 16 + 264) << 6 = 32256.
  EXPECT_FLOAT_EQ(out[0], 32256 / 32768.f);
  EXPECT_FLOAT_EQ(out[1], -32256 / 32768.f);
  EXPECT_EQ(EncodeMuLaw(bytes, std::span(in).first(3)), 3u);
  EXPECT_EQ(DecodeMuLaw(out, std::span(bytes).first(1)), 1u);
  EXPECT_FLOAT_EQ(out[0], 32124 / 32768.f);
}

}  // namespace
}  // namespace zoruduzo::g711
