/*
 * Reads the weights back out of Mix by letting one input channel sound at a time, and compares
 * them with a table of channel counts. A second test takes equal counts, which must give back the
 * very memory of the input, and an input that ends within a frame.
 */
#include "zoruduzo/internal/chmix/chmix.h"

#include <gtest/gtest.h>

namespace zoruduzo::chmix {
namespace {

// What each input channel alone gives in output channel `c`.
std::vector<float> weights(int from, int to, int c) {
  std::vector<float> in(from * from), buf, got;
  // Frame i has a 1 in channel i and zeros elsewhere, so its output frame holds the weights of
  // channel i alone.
  for (int i = 0; i < from; i++) in[i * from + i] = 1;
  auto out = Mix(in, from, to, buf);
  EXPECT_EQ(out.size(), size_t(from * to));
  for (int i = 0; i < from; i++) got.push_back(out[i * to + c]);
  return got;
}

TEST(Mix, FoldsMissingSpeakersIntoTheirNeighbours) {
  const struct {
    int from, to, channel;
    std::vector<float> want;
  } cases[] = {
      {2, 1, 0, {0.5, 0.5}},
      {1, 2, 1, {1}},
      {1, 4, 2, {0}},
      {1, 6, 0, {0}},
      {1, 6, 2, {1}},
      {6, 2, 0, {0.41421357f, 0, 0.29289323f, 0, 0.29289323f, 0}},
      {5, 2, 1, {0, 0.41421357f, 0.29289323f, 0, 0.29289323f}},
      {3, 2, 0, {0.5857864f, 0, 0.41421357f}},
      {4, 2, 0, {0.5857864f, 0, 0.41421357f, 0}},
      {8, 6, 4, {0, 0, 0, 0, 0.5, 0, 0.5, 0}},
      {8, 6, 0, {0.5, 0, 0, 0, 0, 0, 0, 0}},
      {7, 6, 4, {0, 0, 0, 0, 0.41421357f, 0.5857864f, 0}},
      {7, 2, 0, {0.34314573f, 0, 0.24264068f, 0, 0.17157286f, 0.24264068f, 0}},
      {6, 1, 0, {0.1847f, 0.1847f, 0.3694f, 0, 0.1306f, 0.1306f}},
      {10, 2, 1, {0, 1, 0, 0, 0, 0, 0, 0, 0, 0}},
      {2, 10, 1, {0, 1}},
  };
  for (auto& c : cases) {
    const std::vector<float> got = weights(c.from, c.to, c.channel);
    for (int i = 0; i < c.from; i++)
      EXPECT_NEAR(got[i], c.want[i], 1e-4) << c.from << " to " << c.to << ", channel " << i;
  }
}

TEST(Mix, KeepsWhatNeedsNoChangeAndDropsAPartOfAFrame) {
  std::vector<float> in(7, 0.5f), buf;
  EXPECT_EQ(Mix(in, 7, 7, buf).data(), in.data());
  // Seven samples are three frames of two, and the last sample is dropped.
  EXPECT_EQ(Mix(in, 2, 1, buf).size(), 3u);
}

}  // namespace
}  // namespace zoruduzo::chmix
