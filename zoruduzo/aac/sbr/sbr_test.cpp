/*
 * Runs `Sbr` as a decoder would: `read` takes the payload of an element, then `finish` turns the
 * core of the unit into output at twice the rate, with the channels one after the other. Without a
 * payload, `finish` has to work by itself. The core is noise, and `treble` tells whether anything
 * was added above it. The cases are a core alone, a restart in mid-stream, and energies far beyond
 * any real sound.
 */
#include "zoruduzo/aac/sbr/sbr.h"

#include "zoruduzo/aac/sbr/payload_test.h"

namespace zoruduzo::aac {
namespace {

using sbr::Bytes;
using sbr::PayloadWriter;
using sbr::Plan;

const Plan kPair{.channels = 2, .hdr = {.startFreq = 5, .stopFreq = 9}};
// The two modes add Parametric Stereo, so this one channel becomes two that differ.
const Plan kMono{.hdr = {.startFreq = 5, .stopFreq = 9}, .iidMode = 1, .iccMode = 1};

// Noise in each channel.
std::vector<float> core(int channels, float loudness = 3000) {
  // The generator lives on between calls, so each unit gets other noise, while the numbers are the
  // same whenever the same tests run.
  static std::mt19937 random(1);
  std::vector<float> out(1024 * size_t(channels));
  for (float& v : out) v = std::uniform_real_distribution<float>(-loudness, loudness)(random);
  return out;
}

// The assertion leaves only this function; a test goes on after a failure here.
void read(Sbr& s, const Bytes& payload, const Element& element) {
  base::HighBitReader r(payload);
  r.skip(4);
  const base::Err err = s.read(r, false, element, 8 * payload.size());
  ASSERT_FALSE(err) << err.text();
}

// How loud the upper half of the spectrum is: what differences of neighbours leave.
double treble(std::span<const float> samples) {
  std::vector<float> x(samples.begin(), samples.end());
  // Each round halves the difference of neighbours, which keeps the highest frequency and takes a
  // quarter of the sample rate, the top of the core, down to 0.707. After 16 rounds that is 1/256,
  // and lower sounds have all but gone. Every round also costs one sample: 2048 become 2032.
  for (int i = 0; i < 16; i++) {
    for (size_t j = 0; j + 1 < x.size(); j++) x[j] = (x[j] - x[j + 1]) / 2;
    x.pop_back();
  }
  double sum = 0;
  for (float v : x) sum += v * v;
  return std::sqrt(sum / double(x.size()));
}

TEST(SBR, Channels) {
  const Element mono{0, 1, 0}, pair{0, 2, 0}, low{0, 1, -1};
  // The first number is the channel where an element begins and the second how many it has: 0, 1
  // and 2, 3 and 4, then 5. The -1 stands with the elements that get no high band.
  const Element surround[] = {{0, 1, 0}, {1, 2, 1}, {3, 2, 2}, {5, 1, -1}};
  const struct {
    const char* what;
    std::span<const Element> elements;
    int in, out;
  } cases[] = {{"mono", {&mono, 1}, 1, 2},
               {"without high frequencies", {&low, 1}, 1, 2},
               {"stereo", {&pair, 1}, 2, 2},
               {"surround", surround, 6, 6}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Sbr s(44100);
    std::vector<float> out;
    // Without data the core sounds alone, and one channel is both.
    for (int unit = 0; unit < 2; unit++) ASSERT_EQ(s.finish(core(c.in), c.elements, out), c.out);
    ASSERT_EQ(out.size(), 2048u * size_t(c.out));
    for (int i = 0; i < c.out; i++) {
      EXPECT_GT(std::abs(out[2048 * size_t(i) + 1000]), 0) << i;
      EXPECT_LT(treble(std::span(out).subspan(2048 * size_t(i), 2048)), 3) << i;
    }
    // Without Parametric Stereo the one channel is copied, so both must be equal to the last bit.
    if (c.in == 1) {
      EXPECT_TRUE(std::equal(out.begin(), out.begin() + 2048, out.begin() + 2048));
    }
  }
}

TEST(SBR, ANewPlaceKeepsTheHeaders) {
  for (const Plan& plan : {kPair, kMono}) {
    const Element element{0, plan.channels, 0};
    PayloadWriter writer(plan, 44100, 1);
    Sbr s(44100);
    std::vector<float> out;
    // This first payload brings the header, and the writer is not started again afterwards. A high
    // band after `restarted` therefore depends on what was kept.
    read(s, writer.next(), element);
    s.finish(core(plan.channels), {&element, 1}, out);
    s = s.restarted();
    // Asked before any payload reaches the restarted object, so the answer can only come from what
    // it took over.
    EXPECT_EQ(s.hasPS(), plan.ps());
    for (int unit = 0; unit < 8; unit++) {
      read(s, writer.next(), element);
      ASSERT_EQ(s.finish(core(plan.channels), {&element, 1}, out), 2);
    }
    EXPECT_GT(treble(std::span(out).first(2048)), 10);
    if (plan.ps()) {
      EXPECT_FALSE(std::equal(out.begin(), out.begin() + 2048, out.begin() + 2048));
    }
  }
}

// Values that no encoder writes: energies up to infinity. A few units later nothing is left.
TEST(SBR, DamagedEnergiesPass) {
  Plan loud = kMono;
  // Only `rise` differs from `kMono`, so the later change back to `kMono` returns to plain
  // payloads in the same stream.
  loud.rise = 15;
  const Element element{0, 1, 0};
  PayloadWriter writer(loud, 44100, 1);
  Sbr s(44100);
  std::vector<float> out;
  // Plays one unit and returns its loudest sample. Each must be finite, however loud.
  auto play = [&](float loudness) {
    read(s, writer.next(), element);
    s.finish(core(1, loudness), {&element, 1}, out);
    double most = 0;
    for (float v : out) {
      EXPECT_TRUE(std::isfinite(v));
      most = std::max<double>(most, std::abs(v));
    }
    return most;
  };
  // Every fourth unit, beginning with the first, has a core near the limit of floats. The loop
  // ends at the first failure, which would otherwise be reported for thousands of samples.
  double most = 0;
  for (int unit = 0; unit < 60 && !testing::Test::HasFailure(); unit++)
    most = std::max(most, play(unit % 4 ? 3000 : 3e38f));
  // Far above the full scale of 32768, which proves that the damage did reach the output and the
  // test is not passing on quiet sound.
  EXPECT_GT(most, 1e9);
  writer.change(kMono);
  // `most` is overwritten each time, so only the last of the 60 units counts. The ones before it
  // are the time in which the histories may empty.
  for (int unit = 0; unit < 60; unit++) most = play(3000);
  EXPECT_LT(most, 1e5);
}

}  // namespace
}  // namespace zoruduzo::aac
