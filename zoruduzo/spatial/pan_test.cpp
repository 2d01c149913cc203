/*
 * Checks how channel masks become layouts and layouts become positions, then how a Panner built
 * from both shares a sound out. The expected gains are written to four places, so they are
 * compared with a tolerance.
 */
#include "zoruduzo/spatial/pan.h"

#include <gtest/gtest.h>

namespace zoruduzo::spatial {
namespace {

constexpr uint32_t kFivePointOne = 0x3F;

TEST(Layout, ComesFromMasks) {
  EXPECT_EQ(FromMask(0, 0), Layout());
  EXPECT_EQ(FromMask(0, 10), Layout(10, Unknown));
  EXPECT_EQ(FromMask(kFivePointOne, 6), DefaultLayout(6));
  // Two bits name two of the four channels, and the rest stay Unknown.
  EXPECT_EQ(FromMask(0x3, 4), (Layout{FrontLeft, FrontRight, Unknown, Unknown}));
  // Six bits are set for four channels, so the lowest four name them.
  EXPECT_EQ(FromMask(0x60F, 4), (Layout{FrontLeft, FrontRight, FrontCenter, LFE}));
  EXPECT_EQ(FromMask(0xFFFC0000, 1), Layout{Unknown});
}

// The last pair of six channels stands at 110 degrees, while eight have pairs at 135 and 90. Four
// unknown ones are spread evenly round the circle.
TEST(Layout, PlacesSpeakersByTheirCompany) {
  const std::pair<Layout, std::vector<double>> cases[] = {
      {DefaultLayout(6), {30, -30, 0, 0, 110, -110}},
      {DefaultLayout(7), {30, -30, 0, 0, 180, 110, -110}},
      {DefaultLayout(8), {30, -30, 0, 0, 135, -135, 90, -90}},
      {Layout(4, Unknown), {0, 90, 180, -90}},
  };
  for (auto& [layout, want] : cases) {
    std::vector<double> got;
    for (const Position& p : Positions(layout)) got.push_back(p.Azimuth);
    EXPECT_EQ(got, want);
  }
  EXPECT_EQ(Positions({TopCenter})[0].Elevation, 90);
}

// At 165 degrees the turn is 15/30 of 45 degrees, so the left gets 0.7071 * cos 22.5 = 0.6533 and
// the right 0.7071 * sin 22.5 = 0.2706. A distance of 0.1 counts as 0.25, hence the gain of 4.
TEST(Panner, SharesASoundOut) {
  const Layout mono = DefaultLayout(1), stereo = DefaultLayout(2), five = DefaultLayout(5);
  const struct {
    Layout out;
    Position from;
    std::vector<float> want;
  } cases[] = {
      {stereo, {0}, {0.7071f, 0.7071f}},
      {stereo, {15}, {0.9391f, 0.3437f}},
      {stereo, {30}, {1, 0}},
      {stereo, {60}, {0.8409f, 0}},
      {stereo, {120}, {0.7071f, 0}},
      {stereo, {165}, {0.6533f, 0.2706f}},
      {stereo, {180}, {0.5f, 0.5f}},
      {stereo, {-45}, {0, 0.9170f}},
      {{FrontRight, FrontLeft}, {30}, {0, 1}},
      {mono, {0}, {1}},
      {mono, {90}, {0.5f}},
      {mono, {180}, {0.7071f}},
      {five, {0}, {0, 0, 1, 0, 0}},
      {five, {90}, {0.3673f, 0, 0, 0.9301f, 0}},
      {five, {180}, {0, 0, 0, 0.7071f, 0.7071f}},
      {{FrontLeft, FrontCenter}, {-100}, {0, 1}},  // outside all: the nearest
      {stereo, {30, 0, 2}, {0.5f, 0}},
      {stereo, {30, 0, 0.1}, {4, 0}},
      {stereo, {30, 0, -3}, {1, 0}},
      {{LFE}, {0}, {0}},
  };
  for (auto& c : cases) {
    // Starts at 9, so that a channel pan() leaves unset cannot pass for silent.
    std::vector<float> gains(c.out.size(), 9);
    Panner(c.out, Positions(c.out)).pan(c.from, gains);
    for (size_t i = 0; i < gains.size(); i++)
      EXPECT_NEAR(gains[i], c.want[i], 5e-5) << c.from.Azimuth << " degrees, " << c.from.Distance
                                             << " m, on speaker " << i << " of " << gains.size();
  }
}

}  // namespace
}  // namespace zoruduzo::spatial
