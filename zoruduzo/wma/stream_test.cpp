#include "zoruduzo/wma/stream.h"

#include <gtest/gtest.h>

#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/wma/standard_test.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

struct Wma : testing::Test {
  void SetUp() override { init(); }
};

std::vector<float> heard(const Bytes& file) {
  auto stream = Open("wma", file);
  EXPECT_TRUE(stream) << stream.err().text();
  if (!stream) return {};
  const Samples all = ReadAll(**stream, 1 << 24);
  EXPECT_EQ((*stream)->info().Frames * all.info.Channels, std::ssize(all.samples));
  return all.samples;
}
std::string refused(const Bytes& file) {
  const auto stream = Open("wma", file);
  return stream ? "" : stream.err().text();
}

const WaveFormat kSmall =
    standardFormat(2, 8000, 1, 16000, kBands | kReservoir | kVariable | kMostSizes);

TEST_F(Wma, ReadsWhatOthersWrite) {
  for (auto [name, frame] : {std::pair{"stereo.wma", 512}, {"mono.wma", 1024}}) {
    CheckReading("wma", name);
    CheckDamage("wma", name);
    // ffmpeg leaves out the first two frames.
    const Bytes bytes = File(std::string(name) + ".f32");
    const std::vector<float> got = heard(File(name));
    const size_t skipped = size_t(2 * frame * (*Open("wma", File(name)))->info().Channels);
    ASSERT_GT(got.size(), skipped);
    for (size_t i = skipped; i < got.size(); i++) {
      const auto want = std::bit_cast<float>(base::leat<uint32_t>(bytes, (i - skipped) * 4));
      ASSERT_NEAR(got[i], want, 1e-5) << name << ", sample " << i;
    }
  }
}

// With frames that cross units, blocks of all sizes, and noise; and more units than a seek
// goes back.
TEST_F(Wma, SeeksToTheSameSamples) {
  for (const WaveFormat& wf :
       {kSmall, standardFormat(2, 8000, 2, 8000, kReservoir | kVariable | kMostSizes | kLspBlock),
        standardFormat(1, 8000, 2, 16000, kBands)})
    CheckReading("wma", fmt::format("random file of {} B/s", wf.avgBytes),
                 asfFile(wf, StandardWriter(wf, 1).units(150)));
}

TEST_F(Wma, DamagedUnitsCostTheirOwnSound) {
  const std::vector<Bytes> units = StandardWriter(kSmall, 2).units(60);
  const std::vector<float> all = heard(asfFile(kSmall, units));
  auto damaged = [&](size_t from, size_t count) {
    std::vector<Bytes> changed = units;
    for (size_t i = from; i < from + count; i++) changed[i] = {0x0F, 0xFF, 0xFF};
    return asfFile(kSmall, changed);
  };
  const std::vector<float> got = heard(damaged(20, 4));
  EXPECT_LT(got.size(), all.size());
  EXPECT_TRUE(std::equal(got.end() - 512 * 40, got.end(), all.end() - 512 * 40));
  CheckReading("wma", "damaged", damaged(40, 4));
  EXPECT_EQ(refused(damaged(20, 5)),
            "the WMA file is damaged here: 5 units in a row do not decode "
            "(the WMA data is damaged: a frame does not decode)");
}

// A frame may take several units. What they bring is kept, but not without limit.
TEST_F(Wma, UnitsWithoutTheEndOfAFrame) {
  const WaveFormat wide = standardFormat(2, 8000, 1, 16000, kBands | kReservoir);
  WaveFormat narrow = wide;
  narrow.blockAlign = 20;
  const std::vector<Bytes> units = StandardWriter(narrow, 3).units(200);
  EXPECT_GT(std::ranges::count_if(units, [](const Bytes& u) { return u[0] % 16 == 0; }), 50);
  const std::vector<float> some = heard(asfFile(narrow, units));
  const std::vector<float> all = heard(asfFile(wide, StandardWriter(wide, 3).units(30)));
  ASSERT_GT(some.size(), 512 * 50);
  ASSERT_LT(some.size(), all.size());
  EXPECT_TRUE(std::equal(some.begin(), some.end(), all.begin()));

  auto decoder = newUnitDecoder(narrow);
  std::vector<float> pcm;
  EXPECT_FALSE((*decoder)->decodeUnit(units[0], pcm));
  for (int i = 0; i < 5; i++)
    EXPECT_EQ(is((*decoder)->decodeUnit(Bytes(60000), pcm), errDamaged), i == 4) << i;
}

// A channel that was silent while the other one got a new envelope has lost its own: only how
// high it was counts then.
TEST_F(Wma, OldEnvelopesAreFlat) {
  const WaveFormat wf = standardFormat(2, 8000, 2, 128000, kBands | kVariable | kMostSizes);
  const size_t bands = (*newSetup(wf))->bands[1].bandW.size();
  auto put = [](base::HighBitWriter& w, const CodeTable& table, int symbol, size_t times = 1) {
    for (; times > 0; times--) w.put(table.codes[symbol], table.bits[symbol]);
  };
  const CoefTable& coefs = coefTables[4];
  auto play = [&](int step, bool renewed) {
    base::HighBitWriter first, second;
    auto start = [&](base::HighBitWriter& w, bool all, int coded, bool fresh) {
      w.put(0b010101, all ? 6 : 2);  // sizes
      w.put(coded, 3);
      if (coded == 0) return;
      w.put(80, 7);
      w.put(fresh, 1);
    };
    start(first, true, 0b011, true);
    put(first, scaleTable, 60, bands);
    put(first, scaleTable, 60);
    put(first, scaleTable, 60 - step);
    put(first, scaleTable, 60, bands - 2);
    put(first, coefs, 1, 2);
    start(first, false, renewed ? 0b010 : 0, true);
    if (renewed) put(first, scaleTable, 60, bands);
    if (renewed) put(first, coefs, 1);

    start(second, true, 0b001, false);
    for (int i = 0; i < 200; i++) {
      put(second, coefs, 2);
      second.put(i % 3 == 0, 1);
    }
    put(second, coefs, 1);
    start(second, false, 0, false);
    return heard(asfFile(wf, {first.take(), second.take()}));
  };
  const std::vector<float> flat = play(0, true);
  EXPECT_GT(*std::ranges::max_element(flat), 0.01f);
  EXPECT_EQ(play(10, true), flat);
  EXPECT_NE(play(10, false), flat);
  EXPECT_EQ(play(0, false), flat);
}

// Damage that gets behind the packets, in streams of any kind.
TEST_F(Wma, DamagedUnitsInGoodPackets) {
  const char* seconds = getenv("DAMAGE_SECONDS");
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 0);
  uint64_t round = seconds ? uint64_t(std::random_device()()) << 20 : 0;
  for (int n = 0; n < 300 || std::chrono::steady_clock::now() < end; n++, round++) {
    std::mt19937_64 random(round);
    const int64_t rate = std::array{8000, 16000, 22050, 44100}[random() % 4];
    WaveFormat wf = standardFormat(1 + int(random() % 2), rate, 1 + int(random() % 2),
                                   8000 << random() % 5, int(random() % 64));
    std::vector<Bytes> units = StandardWriter(wf, unsigned(round)).units(5);
    for (uint64_t times = 1 + random() % 3; times > 0; times--) {
      Bytes& unit = units[random() % units.size()];
      unit = Damaged(std::move(unit), random);
    }
    if (random() % 4 == 0) wf.extra = Damaged(std::move(wf.extra), random);
    if (random() % 8 == 0) wf.avgBytes = int64_t(uint32_t(random()) >> random() % 32);
    ReadDamaged("wma", asfFile(wf, units), random);
    ASSERT_FALSE(HasFailure()) << "round " << round;
  }
}

TEST_F(Wma, SaysWhatItCannotRead) {
  struct Case {
    const char* text;
    void (*change)(WaveFormat& wf);
  };
  for (const Case& c : std::initializer_list<Case>{
           {"", [](WaveFormat&) {}},
           {"WMA codec 0x0055 is not read by this decoder", [](WaveFormat& wf) { wf.tag = 0x55; }},
           {"a WMA Standard stream with 3 channels is not valid: it has 1 or 2",
            [](WaveFormat& wf) { wf.channels = 3; }},
           {"a WMA stream with a sample rate of 3999 Hz is not read",
            [](WaveFormat& wf) { wf.sampleRate = 3999; }},
           {"a WMA stream with a sample rate of 96001 Hz is not read",
            [](WaveFormat& wf) { wf.sampleRate = 96001; }},
           {"the WMA bands of a 2048-bin block cover 1044 bins: the stream is not read",
            [](WaveFormat& wf) { wf.sampleRate = 96000; }},
           {"the WMA stream header has no codec data (the file is damaged)",
            [](WaveFormat& wf) { wf.extra.resize(5); }},
           {"the WMA stream header has no bit rate (the file is damaged)",
            [](WaveFormat& wf) { wf.avgBytes = 0; }},
           {"the WMA stream header has no bit rate (the file is damaged)",
            [](WaveFormat& wf) { wf.avgBytes = 1; }},
           {"the WMA stream header has no bit rate (the file is damaged)",
            [](WaveFormat& wf) { wf.blockAlign = 0; }},
       }) {
    WaveFormat wf = kSmall;
    c.change(wf);
    EXPECT_EQ(refused(asfFile(wf, StandardWriter(kSmall, 4).units(2))), c.text);
  }
  EXPECT_EQ(refused({}), errNotASF.text);
  EXPECT_EQ(refused(asfFile(kSmall, 100, {})), "the WMA file has no audio that decodes");
  EXPECT_EQ(refused(asfFile(kSmall, {{0xFF}})), "the WMA file has no audio that decodes");

  auto stream = Open("wma", File("mono.wma"));
  EXPECT_EQ((*stream)->SeekFrame(-1).text(),
            "seeking to frame -1 in a WMA file of 5120 frames: choose a frame inside the file");
}

}  // namespace
}  // namespace zoruduzo::wma
