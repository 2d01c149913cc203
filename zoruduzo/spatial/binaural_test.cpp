#include "zoruduzo/spatial/binaural.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "base/bytes.h"

std::span<const uint8_t> headphonedata();

namespace zoruduzo::spatial {
namespace {

constexpr int64_t kRate = 48000;
constexpr size_t kTaps = 256, kRecord = 4 + 4 * kTaps, kBlock = 256;

std::vector<float> noise(size_t n, float loud = 0.5f) {
  std::mt19937 random(1);
  std::vector<float> samples(n);
  for (float& s : samples) s = (float(random()) / 2147483648.f - 1) * loud;
  return samples;
}

std::unique_ptr<Binaural> make(const Layout& in, bool room) {
  auto made = Binaural::New(kRate, in, room);
  EXPECT_EQ(made.err().text(), "");
  return std::move(*made);
}

std::vector<float> process(Renderer& renderer, std::span<const float> in) {
  std::vector<float> out(in.size() / renderer.Sources().size() * 2, 9);
  renderer.Process(in, out);
  return out;
}

double energy(std::span<const float> frames, size_t ear) {
  double sum = 0;
  for (size_t i = ear; i < frames.size(); i += 2) sum += double(frames[i]) * frames[i];
  return sum;
}

// One ear's part of a sound, straight from the data set's taps for one direction.
std::vector<double> heard(std::span<const float> in, int azimuth, size_t ear) {
  const auto data = headphonedata();
  const double scale = std::bit_cast<float>(base::le<uint32_t>(&data[20]));
  const uint8_t* record = &data[24];
  while (int16_t(base::le<uint16_t>(record)) != azimuth * 10 || base::le<uint16_t>(record + 2))
    record += kRecord;
  std::vector<double> out(in.size());
  for (size_t i = 0; i < in.size(); i++)
    for (size_t tap = 0; tap < std::min(kTaps, i + 1); tap++)
      out[i] += in[i - tap] * scale * int16_t(base::le<uint16_t>(record + 4 + 4 * tap + 2 * ear));
  return out;
}

TEST(Binaural, FiltersEachSourceForItsDirection) {
  const auto in = noise(2000);
  auto renderer = make({FrontCenter}, false);
  const auto out = process(*renderer, in);
  for (size_t i = 0; i < 2 * kBlock; i++) ASSERT_EQ(out[i], 0);
  for (size_t ear = 0; ear < 2; ear++) {
    const auto want = heard(in, 0, ear);
    for (size_t i = kBlock; i < in.size(); i++)
      ASSERT_NEAR(out[2 * i + ear], want[i - kBlock] * std::sqrt(2), 2e-6) << i;
  }
}

// From one direction to another within a block, with all of the sound that is on its way.
TEST(Binaural, FadesToAnotherDirection) {
  const auto in = noise(12 * kBlock);
  auto renderer = make({FrontCenter}, false);
  Source& source = *renderer->Sources()[0];
  source.SetPosition({40});
  process(*renderer, std::vector<float>(4 * kBlock));
  auto out = process(*renderer, std::span(in).first(3 * kBlock));
  // The glide takes 960 frames, so it arrives in the fourth block.
  const double at[] = {40, 40, 40, 40 - 256 * 80 / 960., 40 - 512 * 80 / 960., -24, -40};
  source.SetPosition({-40});
  const auto rest = process(*renderer, std::span(in).subspan(3 * kBlock));
  out.insert(out.end(), rest.begin(), rest.end());
  for (size_t ear = 0; ear < 2; ear++) {
    std::vector<double> before;
    for (size_t block = 0; block < 11; block++) {
      const auto now = heard(in, int(std::lround(at[std::min<size_t>(block, 6)])), ear);
      if (before.empty()) before = now;
      for (size_t k = 0; k < kBlock; k++) {
        const size_t i = block * kBlock + k;
        const double weight = double(k + 1) / kBlock;
        ASSERT_NEAR(out[2 * (i + kBlock) + ear],
                    std::sqrt(2) * ((1 - weight) * before[i] + weight * now[i]), 3e-6)
            << i;
      }
      before = now;
    }
  }
}

TEST(Binaural, DoesNotDependOnTheLengthOfItsInput) {
  const auto in = noise(6 * 3000);
  const auto whole = process(*make(DefaultLayout(6), true), in);
  auto renderer = make(DefaultLayout(6), true);
  std::vector<float> parts;
  for (size_t at = 0, n = 1; at < in.size(); at += 6 * n, n = n * 7 % 613) {
    const auto part =
        process(*renderer, std::span(in).subspan(at, std::min(6 * n, in.size() - at)));
    parts.insert(parts.end(), part.begin(), part.end());
  }
  EXPECT_EQ(parts, whole);
}

TEST(Binaural, IsAsLoudAsSpeakers) {
  const auto white = noise(2 * kRate);
  std::vector<float> pink(white.size());  // each octave as loud as the next
  for (size_t i = 0; i < pink.size(); i++)
    for (size_t octave = 0; octave < 11; octave++)
      pink[i] += white[(i >> octave) + octave * 1000] / 4;
  for (auto [name, noise] : {std::pair("white", &white), {"pink", &pink}}) {
    Mixer speakers(kRate, {FrontCenter}, DefaultLayout(2));
    const double want = energy(process(speakers, *noise), 0);
    for (bool room : {false, true}) {
      const auto out = process(*make({FrontCenter}, room), *noise);
      const double got = (energy(out, 0) + energy(out, 1)) / 2;
      EXPECT_NEAR(10 * std::log10(got / want), 0, 1) << name << (room ? " in a room" : "");
    }
  }
}

TEST(Binaural, PlacesSoundsNearAndFar) {
  std::vector<float> in(kRate / 2);
  in[1100] = 1;  // when the source has arrived
  auto play = [&](double distance, bool room) {
    auto renderer = make({FrontCenter}, room);
    renderer->Sources()[0]->SetPosition({0, 0, distance});
    return process(*renderer, in);
  };
  const double usual = energy(play(1, false), 0), echo = energy(play(1, true), 0) - usual;
  EXPECT_NEAR(energy(play(2, false), 0) / usual, 0.25, 1e-3);
  EXPECT_NEAR(energy(play(0.1, false), 0) / usual, 16, 1e-2);
  EXPECT_GT(echo, usual / 20);
  EXPECT_NEAR((energy(play(2, true), 0) - usual / 4) / echo, 1, 0.3);
}

TEST(Binaural, PlaysLowFrequenciesForBothEars) {
  auto renderer = make(DefaultLayout(6), true);
  std::vector<float> in(6 * 2 * kBlock);
  for (size_t i = 3; i < in.size(); i += 6) in[i] = 0.5f;
  EXPECT_EQ(energy(process(*renderer, in), 0), 0);
  renderer->SetLFE(0.7071f);
  process(*renderer, in);
  const auto out = process(*renderer, in);
  EXPECT_NEAR(out[100], 0.5 * 0.7071 * 0.7071 / 2.4142, 1e-4);
  EXPECT_EQ(out[100], out[101]);
}

// The sound after it is the same as without it, once the echo is over.
TEST(Binaural, GetsOverWhatIsNoSound) {
  auto in = noise(kRate);
  auto good = make({FrontLeft}, true), bad = make({FrontLeft}, true);
  const auto want = process(*good, in);
  in[500] = NAN;
  in[5000] = INFINITY;
  in[6000] = -3e38f;
  const auto got = process(*bad, in);
  for (size_t i = 0; i < got.size(); i++) ASSERT_NEAR(got[i], want[i], 1) << i;
  for (size_t i = got.size() / 2; i < got.size(); i++) ASSERT_NEAR(got[i], want[i], 1e-5) << i;

  // What nobody hears is silence.
  process(*good, std::vector<float>(kRate / 2, 1e-20f));
  const auto quiet = process(*good, std::vector<float>(1000, 1e-20f));
  EXPECT_EQ(energy(quiet, 0) + energy(quiet, 1), 0);
}

TEST(Filters, ComeForEachRate) {
  EXPECT_FALSE(BinauralReady(44100));
  EXPECT_EQ(PrepareBinaural(44100).text(), "");
  EXPECT_TRUE(BinauralReady(44100));
  struct {
    int64_t rate, n;
    size_t parts;
  } cases[] = {
      {8000, 64, 38}, {22050, 128, 52}, {44100, 256, 52}, {48000, 256, 57}, {96000, 512, 57}};
  for (const auto& c : cases) {
    const auto set = *loadSet(c.rate);
    EXPECT_EQ(set->n, c.n);
    EXPECT_EQ(set->parts, c.parts);
    ASSERT_EQ(set->directions.size(), 1008u);
    ASSERT_EQ(set->rooms.size(), 8u);
    // The lowest notes from ahead are as loud at every rate.
    EXPECT_NEAR(set->directions[144].ears[0][0], 0.55, 0.02) << c.rate;

    EXPECT_NEAR(set->directions[set->nearest({-91.2})].y, -1, 1e-3);
    EXPECT_NEAR(set->directions[set->nearest({12, 88})].z, 1, 1e-6);
    std::vector<float> gains(8);
    set->roomGains(-10, gains);
    EXPECT_NEAR(gains[0], std::cos(M_PI / 9), 1e-6);
    EXPECT_NEAR(gains[7], std::sin(M_PI / 9), 1e-6);
    set->roomGains(NAN, gains);
    EXPECT_EQ(gains[0], 1);
  }
  EXPECT_FALSE(BinauralReady(44101));
  for (int64_t rate : {1, 20'000'000}) {
    EXPECT_EQ(PrepareBinaural(rate).text(),
              "spatial: there is no binaural sound at " + std::to_string(rate) + " Hz");
    EXPECT_TRUE(BinauralReady(rate));
  }
}

TEST(Filters, RefuseDamagedData) {
  const auto data = headphonedata();
  std::vector<uint8_t> bytes(data.begin(), data.end());
  const std::string damaged = "spatial: the binaural data is damaged";
  EXPECT_EQ(makeSet(std::span(bytes).first(bytes.size() - 1), kRate).err().text(), damaged);
  EXPECT_EQ(makeSet(std::span(bytes).first(20), kRate).err().text(), damaged);
  bytes.push_back(0);
  EXPECT_EQ(makeSet(bytes, kRate).err().text(), damaged);
  bytes.pop_back();
  bytes[3]++;
  EXPECT_EQ(makeSet(bytes, kRate).err().text(), damaged);

  auto rooms = [](std::initializer_list<int16_t> azimuths) {
    base::ByteWriter w;
    w.text({"SADIED1", 8}).le<uint32_t>(48000).le<uint32_t>(1).le<uint32_t>(1).le<uint32_t>(0);
    w.le<uint64_t>(0);
    w.le<uint32_t>(1).le<uint32_t>(uint32_t(azimuths.size())).le<uint32_t>(0);
    for (int16_t azimuth : azimuths) w.le<uint16_t>(uint16_t(azimuth)).le<uint32_t>(0);
    return makeSet(w.bytes, kRate).err().text();
  };
  EXPECT_EQ(rooms({0, -900, 900, 1800}), "");
  EXPECT_EQ(rooms({0, 900, 1850, 2700}),
            "spatial: the binaural data's rooms are not evenly spaced");
}

}  // namespace
}  // namespace zoruduzo::spatial
