#include "zerovura/music/song.h"

#include <gtest/gtest.h>

#include "zerovura/music/players_test.h"

namespace zerovura::music {
namespace {

// Frame n is n / 1000 on the left and its negative on the right; at most 7 at a time.
struct Counting : Renderer {
  int64_t length, at = 0;
  explicit Counting(int64_t length) : length(length) {}
  int64_t Render(std::span<float> samples) override {
    const int64_t n = std::min<int64_t>({std::ssize(samples) / 2, length - at, 7});
    for (int64_t i = 0; i < n; i++, at++) {
      samples[i * 2] = float(at) / 1000;
      samples[i * 2 + 1] = -samples[i * 2];
    }
    return n;
  }
};
struct Skipping : Counting, Skipper {
  using Counting::Counting;
  int64_t Skip(int64_t frames) override {
    at = std::min(at + frames, length);
    return 0;
  }
};

std::unique_ptr<Stream> counting(int64_t frames, int64_t length, int* starts = nullptr) {
  return NewStream(8000, frames, "x", [=] {
    if (starts) ++*starts;
    return std::make_unique<Counting>(length);
  });
}

TEST(SongStream, EndsWithSilenceAtItsLength) {
  const struct {
    int64_t frames, length, got;
  } cases[] = {{1000, 500, 1000}, {500, 1000, 500}, {-1, 500, 500}, {0, 500, 0}};
  for (auto& c : cases) {
    auto stream = counting(c.frames, c.length);
    for (int pass = 0; pass < 2; pass++) {
      Sound sound = Play(*stream);
      ASSERT_EQ(std::ssize(sound.sides[0]), c.got);
      for (int64_t i = 0; i < c.got; i++)
        ASSERT_EQ(sound.sides[0][i], i < c.length ? float(i) / 1000 : 0.f);
      ASSERT_FALSE(stream->SeekFrame(0));
    }
  }
  float one[1];
  EXPECT_TRUE(is(counting(9, 9)->Read(one).err, zoruduzo::format::EndOfFile));
}

TEST(SongStream, SeeksToAnyFrame) {
  int starts = 0;
  std::unique_ptr<Stream> streams[] = {counting(1000, 900, &starts), NewStream(8000, 1000, "x", [] {
                                         return std::make_unique<Skipping>(900);
                                       })};
  for (auto& stream : streams) {
    for (int64_t frame : {700, 800, 799, 950, 0}) {
      ASSERT_FALSE(stream->SeekFrame(frame));
      float first[2];
      ASSERT_EQ(stream->Read(first).frames, 1);
      EXPECT_EQ(first[0], frame < 900 ? float(frame) / 1000 : 0.f);
    }
    EXPECT_FALSE(stream->SeekFrame(1000));
    EXPECT_EQ(Play(*stream).seconds(), 0);
    for (int64_t bad : {-1, 1001})
      EXPECT_EQ(stream->SeekFrame(bad).text(), "seeking past the end of the song");
  }
  EXPECT_EQ(starts, 3);  // only for the two seeks back
}

TEST(SongStream, GivesNoSampleBeyondFullScale) {
  struct Loud : Renderer {
    int64_t Render(std::span<float> samples) override {
      const float loud[] = {1.5f, -2, NAN, 0.5f};
      std::copy_n(loud, 4, samples.begin());
      return 2;
    }
  };
  float samples[4];
  NewStream(8000, 2, "x", [] { return std::make_unique<Loud>(); })->Read(samples);
  EXPECT_EQ(std::vector(samples, samples + 4), (std::vector<float>{1, -1, 0, 0.5f}));
}

TEST(Measuring, Ends) {
  Measuring ticks, commands;
  int64_t n = 0;
  while (ticks.Tick(1)) n++;
  EXPECT_EQ(n, 2'000'000);
  for (n = 0; commands.Tick(1000); n++) {
  }
  EXPECT_EQ(n, 100'000);
}

}  // namespace
}  // namespace zerovura::music
