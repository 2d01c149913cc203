#include "zoruduzo/spatial/mixer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

namespace zoruduzo::spatial {
namespace {

constexpr int64_t kRate = 48000, kGlide = 960;

// What the output's channels are after `frames` frames in which only one source plays, at 1.
std::vector<float> played(Mixer& mixer, size_t source, int64_t frames = 1) {
  const size_t sources = mixer.Sources().size();
  std::vector<float> in(frames * sources), out(frames * mixer.Outputs(), 9);
  for (int64_t i = 0; i < frames; i++) in[i * sources + source] = 1;
  mixer.Process(in, out);
  return {out.end() - mixer.Outputs(), out.end()};
}

void expect(const std::vector<float>& got, const std::vector<float>& want) {
  ASSERT_EQ(got.size(), want.size());
  for (size_t i = 0; i < got.size(); i++) EXPECT_NEAR(got[i], want[i], 5e-5) << i;
}

TEST(Mixer, NeverGetsLouderThanTheOutput) {
  Mixer surround(kRate, DefaultLayout(6), DefaultLayout(2));
  expect(played(surround, 0), {0.4142f, 0});
  expect(played(surround, 2), {0.2929f, 0.2929f});
  expect(played(surround, 4), {0.2929f, 0});

  Mixer mono(kRate, DefaultLayout(1), DefaultLayout(2));
  expect(played(mono, 0), {1, 1});
}

TEST(Mixer, PlaysLowFrequenciesWhereItCan) {
  Mixer stereo(kRate, DefaultLayout(6), DefaultLayout(2));
  expect(played(stereo, 3), {0, 0});
  stereo.SetLFE(0.5f);
  expect(played(stereo, 3, 65), {0.1464f, 0.1464f});

  Mixer same(kRate, DefaultLayout(6), DefaultLayout(6));
  expect(played(same, 3), {0, 0, 0, 1, 0, 0});
}

TEST(Mixer, GlidesToLevelsAndPlaces) {
  Mixer mixer(kRate, {Unknown}, DefaultLayout(4));
  Source& source = *mixer.Sources()[0];
  source.SetPosition({170});
  played(mixer, 0, kGlide);
  source.SetPosition({-170});
  expect(played(mixer, 0, kGlide / 2), {0, 0, 0.7071f, 0.7071f});  // through the back
  played(mixer, 0, kGlide / 2);
  const auto there = played(mixer, 0);
  expect(played(mixer, 0), there);
  EXPECT_GT(there[3], there[2]);

  source.SetLevel(NAN);
  const auto half = played(mixer, 0, kGlide / 2);
  EXPECT_NEAR(half[3], there[3] / 2, 1e-4);
  played(mixer, 0, kGlide / 2);
  expect(played(mixer, 0), {0, 0, 0, 0});
}

// However fast the settings change, the output has no step.
TEST(Mixer, DoesNotClick) {
  Mixer mixer(kRate, DefaultLayout(2), DefaultLayout(2));
  std::jthread settings([&](std::stop_token stop) {
    for (int i = 0; !stop.stop_requested(); i++) {
      mixer.Sources()[i % 2]->SetLevel(float(i % 3) / 2);
      mixer.Sources()[i % 2]->SetPosition({double(i % 5) * 72});
    }
  });
  const std::vector<float> in(1000 * 2, 1);
  std::vector<float> out(in.size()), last{1, 1};
  for (int i = 0; i < 200; i++) {
    mixer.Process(in, out);
    for (size_t k = 0; k < out.size(); k++) {
      ASSERT_NEAR(out[k], last[k % 2], 0.02);
      last[k % 2] = out[k];
    }
  }
}

}  // namespace
}  // namespace zoruduzo::spatial
