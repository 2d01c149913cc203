#include "zoruduzo/opus/silk/resampler.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace zoruduzo::opus {
namespace {

std::vector<int16_t> tone(int rate, double hertz, int count) {
  std::vector<int16_t> x;
  for (int i = 0; i < count; i++)
    x.push_back(int16_t(std::lround(10000 * std::sin(2 * std::numbers::pi * hertz * i / rate))));
  return x;
}

// A tone comes out as the same tone, in pieces of any length, and with one delay for its rates.
void keepsTone(silkResampler fresh, int in, int out) {
  const auto from = tone(in, 1000, in / 10);
  const std::string where = fmt::format("from {} to {} Hz", in, out);
  std::vector<int16_t> want(size_t(out / 10));
  fresh.process(want, from);

  const size_t step = size_t(in / 100), result = size_t(out / 100);
  silkResampler pieces = fresh;
  in == 48000 ? pieces.initEnc(out) : pieces.init(in, out);
  std::vector<int16_t> got(want.size());
  for (size_t i = 0; i < 10; i++)
    pieces.process(std::span(got).subspan(i * result, result),
                   std::span(from).subspan(i * step, step));
  EXPECT_EQ(got, want) << where;

  // What a sine of that frequency and any phase leaves, in the last half.
  double s = 0, c = 0, all = 0;
  const size_t half = want.size() / 2;
  for (size_t i = half; i < want.size(); i++) {
    const double a = 2 * std::numbers::pi * 1000 * double(i) / out;
    s += want[i] * std::sin(a), c += want[i] * std::cos(a), all += double(want[i]) * want[i];
  }
  const double kept = (s * s + c * c) * 2 / double(half);
  EXPECT_NEAR(std::sqrt(2 * kept / double(half)), 10000, 300) << where;
  EXPECT_LT((all - kept) / all, 1e-4) << where;
}

TEST(SilkResampler, TonesKeepTheirPitchAndLevel) {
  for (int in : {8000, 12000, 16000}) {
    for (int out : {8000, 12000, 16000, 24000, 48000}) {
      silkResampler r;
      ASSERT_FALSE(r.init(in, out));
      keepsTone(r, in, out);
    }
    silkResampler r;
    ASSERT_FALSE(r.initEnc(in));
    keepsTone(r, 48000, in);
  }
}

TEST(SilkResampler, KnowsItsRates) {
  silkResampler r;
  EXPECT_EQ(r.init(24000, 48000).text(),
            "opus: SILK cannot resample 24000 Hz to 48000 Hz: "
            "use 8, 12 or 16 kHz to 8, 12, 16, 24 or 48 kHz");
  EXPECT_EQ(r.initEnc(24000).text(), "opus: SILK cannot code at 24000 Hz: use 8, 12 or 16 kHz");
  const std::tuple<int, int, int> steps[] = {
      {16000, 48000, 43691}, {8000, 12000, 4 * 21845 + 2}, {12000, 8000, 98304}};
  for (auto [in, out, step] : steps) {
    ASSERT_FALSE(r.init(in, out));
    EXPECT_EQ(r.invRatioQ16, step);
  }
}

}  // namespace
}  // namespace zoruduzo::opus
