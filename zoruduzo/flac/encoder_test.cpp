#include "zoruduzo/flac/encoder.h"

#include <gtest/gtest.h>

#include "zoruduzo/flac/flac.h"
#include "zoruduzo/flac/frame.h"
#include "zoruduzo/flac/subframe.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::flac {
namespace {

using namespace testdata;

struct FLACWriter : testing::Test {
  void SetUp() override { init(); }
};

// The n-th sample of a sound with this many bits.
using Sound = int64_t (*)(int64_t n, int bits);
constexpr Sound sounds[] = {
    [](int64_t, int) { return int64_t{0}; },
    [](int64_t, int bits) { return -(int64_t{1} << (bits - 1)); },
    [](int64_t n, int bits) { return (n * 5 % 100 - 50) * (int64_t{1} << bits) / 128; },
    [](int64_t n, int bits) {
      return int64_t(std::sin(0.01 * double(n * n % 5000)) * 0.99 *
                     double(int64_t{1} << (bits - 1)));
    },
    [](int64_t n, int bits) {
      return n % 64 / 32 ? (int64_t{1} << (bits - 1)) - 1 : -(int64_t{1} << (bits - 1));
    },
    [](int64_t n, int bits) {
      return int64_t(uint64_t(n + 1) * 0x9E3779B97F4A7C15) >> (64 - bits);
    },
    [](int64_t n, int) { return int64_t(n == 3000); },
};

// Floats hold 25 bits, so of deeper samples the low ones are 0.
TEST_F(FLACWriter, WritesWhatComesBack) {
  for (int bits : {4, 8, 13, 16, 20, 24, 31, 32})
    for (int64_t channels : {1, 2, 5})
      for (int64_t frames : {1, 15, 17, 5000})
        for (size_t s = 0; s < std::size(sounds); s++) {
          std::vector<float> samples(frames * channels);
          for (size_t i = 0; i < samples.size(); i++)
            samples[i] = float(std::ldexp(double(sounds[(s + i % channels) % std::size(sounds)](
                                              int64_t(i / channels), std::min(bits, 24))),
                                          1 - std::min(bits, 24)));
          SampleStream source(44100, channels, samples);
          auto file = Encoded("flac", source, {.Bits = bits, .Quality = 1 + frames % 8});
          ASSERT_TRUE(file);
          const Samples all = ReadAll(**Open("flac", *file), frames);
          ASSERT_FALSE(all.err) << all.err.text();
          ASSERT_EQ(all.info.Bits, bits);
          ASSERT_EQ(all.samples, samples)
              << bits << " bits, " << channels << " channels, " << frames << " frames, sound " << s;
        }
}

TEST_F(FLACWriter, TellsWhatItHolds) {
  const struct {
    int64_t frames, leastblock, mostblock;
  } cases[] = {{0, 16, 16}, {1, 16, 16}, {100, 100, 100}, {4096, 4096, 4096}, {10'000, 4096, 4096}};
  for (auto& c : cases) {
    SampleStream source(44100, 1, std::vector<float>(c.frames, 0.5f));
    const Bytes file = *Encoded("flac", source);
    EXPECT_EQ(base::beat<uint16_t>(file, 8), c.leastblock) << c.frames;
    EXPECT_EQ(base::beat<uint16_t>(file, 10), c.mostblock) << c.frames;
    EXPECT_EQ(base::beat<uint64_t>(file, 18) & 0xFFFFFFFFF, c.frames);
  }
  for (int64_t rate :
       {1, 8000, 11025, 44100, 50'000, 65'535, 100'000, 100'010, 1'000'001, 1'048'575}) {
    SampleStream source(rate, 1, {0.5f});
    auto stream = Open("flac", *Encoded("flac", source));
    ASSERT_TRUE(stream) << rate;
    EXPECT_EQ((*stream)->info().SampleRate, rate);
  }
}

TEST_F(FLACWriter, MakesASeekTable) {
  SampleStream source(8000, 1, std::vector<float>(200'000, 0.5f));  // 49 frames, 20 in 10 s
  const Bytes file = *Encoded("flac", source, {.Tags = {{"A", {"1", "2"}}, {"B", {""}}}});
  const std::string comments("\x12\0\0\0zoruduzo (Quenley)\3\0\0\0\3\0\0\0A=1\3\0\0\0A=2\2\0\0\0B=",
                             46);
  EXPECT_EQ(std::string(file.begin() + 46, file.begin() + 46 + comments.size()), comments);
  const size_t table = 46 + comments.size();
  EXPECT_EQ(base::beat<uint32_t>(file, table), 0x83000000 + 3 * 18);
  for (size_t i = 0; i < 3; i++) {
    EXPECT_EQ(base::beat<uint64_t>(file, table + 4 + i * 18), i * 20 * 4096);
    const auto frame = std::span(file).subspan(table + 4 + 3 * 18 +
                                               base::beat<uint64_t>(file, table + 12 + i * 18));
    ASSERT_TRUE(parseHeader(frame, {}));
    EXPECT_EQ(parseHeader(frame, {})->number, i * 20);
  }
}

TEST_F(FLACWriter, GivesASinkThatCannotSeekTheSameFile) {
  Pipe sink;
  const std::vector<float> samples(20'000, 0.25f);
  SampleStream source(8000, 2, samples), again(8000, 2, samples);
  EXPECT_FALSE(Encode(sink, source, {}));
  EXPECT_EQ(sink.writes, 1);
  EXPECT_EQ(sink.bytes, *Encoded("flac", again));
}

TEST_F(FLACWriter, RefusesWhatFLACDoesNotHold) {
  auto refused = [](int64_t rate, int64_t channels, const Options& options) {
    SampleStream source(rate, channels, std::vector<float>(channels));
    MemorySink sink;
    const Err err = Encode(sink, source, options);
    EXPECT_TRUE(sink.bytes.empty());
    return err.text();
  };
  EXPECT_EQ(refused(8000, 9, {}), "FLAC holds 1 to 8 channels, not 9");
  EXPECT_EQ(refused(1'048'576, 1, {}), "FLAC does not hold a sample rate of 1048576");
  const std::string bits = "FLAC holds 4 to 32 bit integer samples, not ",
                    choose = ": choose a bit depth from 4 to 32";
  EXPECT_EQ(refused(8000, 1, {.Bits = 2}), bits + "2 bit" + choose);
  EXPECT_EQ(refused(8000, 1, {.Float = true}), bits + "16 bit float" + choose);
  for (int64_t quality : {-1, 9})
    EXPECT_EQ(refused(8000, 1, {.Quality = quality}), "FLAC quality is 1 (fast) to 8 (small)");
  EXPECT_EQ(refused(8000, 1, {.Tags = {{"LYRICS", {std::string(1 << 24, 'a')}}}}),
            "FLAC holds at most 16 MiB of tags");
}

// The sums of products in their plain form: what the fast loops have to give.
TEST(Prediction, IsTheSameInAnyWidth) {
  std::mt19937 random(1);
  for (unsigned width : {8, 16, 17, 24, 25, 32})
    for (size_t run = 0; run < 64; run++) {
      const size_t order = run / 2 + 1;
      const bool loudest = run % 2;  // the sums are as large as they can be
      const unsigned precision = 5 + order % 11;
      const auto shift = int(precision) - 1;
      std::vector<int32_t> y(200), coef(order), res;
      for (int32_t& v : y)
        v = loudest ? INT32_MIN >> (32 - width) : int32_t(random()) >> (32 - width);
      for (int32_t& c : coef)
        c = loudest ? INT32_MIN >> (32 - precision)
                    : int32_t(random()) >> (32 - precision) >> std::bit_width(order);

      std::vector<int32_t> want(y.size());
      bool fits = true;
      for (size_t i = order; i < y.size(); i++) {
        int64_t sum = 0;
        for (size_t j = 0; j < order; j++) sum += int64_t(coef[j]) * y[i - j - 1];
        const int64_t r = y[i] - (sum >> shift);
        fits = fits && std::abs(r) <= INT32_MAX;
        want[i] = int32_t(r);
      }
      ASSERT_EQ(lpcResidual<int32_t>(y, coef, shift, width, res), fits);
      if (!fits) continue;
      ASSERT_TRUE(std::equal(res.begin() + order, res.end(), want.begin() + order))
          << width << " " << order;
      std::copy_n(y.begin(), order, res.begin());
      restoreLPC(res, coef, shift, width);
      ASSERT_EQ(res, y) << width << " bits, order " << order;
    }
}

}  // namespace
}  // namespace zoruduzo::flac
