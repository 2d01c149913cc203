#include "zoruduzo/wma/pro_test.h"

#include <gtest/gtest.h>

#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

constexpr int subs(int log2) { return log2 << 3; }

Bytes recorded() {
  ProFile file({.rate = 8000, .flags = subs(2) | 4, .align = 300, .coefs = 40}, 3);
  file.frames(11);
  do {  // ends with whole frames in both channels, as ffmpeg does
    file.all.resize(11);
    file.frame(100);
  } while (file.ch[0].subs.size() + file.ch[1].subs.size() > 2);
  return file.file();
}

// The file is one of ours, since nobody at hand writes them; its samples are ffmpeg's.
TEST(Pro, Reads) {
  init();
  EXPECT_EQ(File("pro.wma"), recorded()) << "record it again";
  CheckFile("wma", "pro.wma", 1e-4);
}

TEST(Pro, RefusesOtherStreams) {
  struct Case {
    const char* text;  // none: it is read
    void (*change)(WaveFormat& wf);
  };
  for (const Case& c : std::initializer_list<Case>{
           {"", [](WaveFormat&) {}},
           {"", [](WaveFormat& wf) { wf.extra[14] = 0x40 | subs(5); }},
           {"the WMA Professional stream has too little codec data (the file is damaged)",
            [](WaveFormat& wf) { wf.extra.pop_back(); }},
           {"a WMA Professional stream with 6 channels is not read (1 and 2 are)",
            [](WaveFormat& wf) { wf.channels = 6; }},
           {"the WMA Professional stream has no block align (the file is damaged)",
            [](WaveFormat& wf) { wf.blockAlign = 1; }},
           {"a WMA Professional stream with 33 bits is not read",
            [](WaveFormat& wf) { wf.extra[0] = 33; }},
           {"this WMA Professional stream has no frame lengths, which this reader needs",
            [](WaveFormat& wf) { wf.extra[14] = 0; }},
           {"a WMA stream with a sample rate of 0 Hz is not read",
            [](WaveFormat& wf) { wf.sampleRate = 0; }},
           {"a WMA Professional stream with frames of 2^13 samples is not read",
            [](WaveFormat& wf) { wf.sampleRate = 96001; }},
           {"the WMA Professional stream has subframes shorter than 64 samples, which this reader "
            "does not read",
            [](WaveFormat& wf) { wf.extra[14] = 0x40 | subs(6); }},
       }) {
    WaveFormat wf = ProFile({}).wf;
    c.change(wf);
    const auto decoder = newUnitDecoder(wf);
    EXPECT_EQ(decoder ? "" : decoder.err().text(), c.text);
  }
}

std::vector<float> samplesOf(const Bytes& file) {
  auto stream = Open("wma", file);
  EXPECT_TRUE(stream) << stream.err().text();
  if (!stream) return {};
  const Samples all = ReadAll(**stream, 1 << 24);
  EXPECT_FALSE(all.err) << all.err.text();
  EXPECT_EQ(all.info.Frames * all.info.Channels, std::ssize(all.samples));
  return all.samples;
}

base::HighBitWriter bits(std::string_view text) {
  base::HighBitWriter w;
  for (char c : text)
    if (c != ' ') w.put(c == '1', 1);
  return w;
}

// A unit may end anywhere in a frame, also in its length.
TEST(Pro, FramesGoOnInTheNextUnit) {
  init();
  ProFile file({.flags = subs(2), .align = 500, .coefs = 30});
  file.frames(40);
  const std::vector<float> want = samplesOf(file.file());
  EXPECT_GT(want.size(), 39 * 2 * 2048);
  for (int align = 256; align < 300; align++) {
    file.blockAlign(align);
    ASSERT_EQ(samplesOf(file.file()), want) << align;
  }
}

// A frame that does not decode takes no time, and only its neighbours' slopes are missing.
TEST(Pro, DamagedFramesCostOnlyThemselves) {
  init();
  constexpr int N = 2048;
  const ProFile::Options options{.channels = 2, .flags = subs(1), .align = 60000};
  struct Case {
    const char* what;
    void (*add)(ProFile& file);
  };
  for (const Case& c : std::initializer_list<Case>{
           {"a wrong length",
            [](ProFile& file) {
              file.frame();
              file.all.pop_back();
              file.add(file.body, 1);
            }},
           {"scales beyond any number",
            [](ProFile& file) {
              file.o.loudness = 2000;
              file.frame();
              file.o.loudness = 10;
            }},
           {"subframes of no channel", [](ProFile& file) { file.add(bits("0 00 0 00 0 0000")); }},
           {"a forbidden bit", [](ProFile& file) { file.add(bits("1 0 0 0 0 1 0000")); }},
           {"what looks like a transform", [](ProFile& file) { file.add(bits("1 0 0 0 0 0 1")); }},
       }) {
    ProFile whole(options), damaged(options);
    whole.frames(10);
    damaged.frames(5);
    const std::mt19937 random = damaged.random;
    c.add(damaged);
    damaged.random = random;
    damaged.frames(5);
    const std::vector<float> want = samplesOf(whole.file()), got = samplesOf(damaged.file());
    ASSERT_EQ(got.size(), want.size()) << c.what;
    for (size_t i = 0; i < want.size(); i++) {
      const int64_t time = int64_t(i / 2) + N / 2;
      if (time >= 4 * N && time < 6 * N) continue;
      ASSERT_EQ(got[i], want[i]) << c.what << ", " << i;
    }
  }
}

TEST(Pro, TellsWhatItDoesNotRead) {
  init();
  for (const char* frame : {"00 00 1", "00 00 0 11"}) {
    ProFile file({.align = 300});
    for (int i = 0; i < 5; i++) {
      file.frames(10);
      file.add(bits(frame));
    }
    auto stream = Open("wma", file.file());
    ASSERT_FALSE(stream);
    EXPECT_EQ(stream.err().text(),
              "this WMA Professional stream uses a channel transform, which this reader does not "
              "read");
  }
}

// Scale factors that a later subframe leaves out are 0.
TEST(Pro, ScaleFactorsMayBeMissing) {
  init();
  std::array<std::vector<float>, 2> samples;
  for (bool told : {false, true}) {
    ProFile file({.channels = 1, .flags = subs(1), .align = 300});
    file.body = bits("1 1 0  0 0 0  0 0 1 0 000000");  // two subframes, the first one silent
    if (file.put(told)) {
      file.body.put(0, 2);
      file.code(proScale, 60 - 45);
      for (int i = 1; i < file.s->sizes[1].bands(); i++) file.code(proScale, 60);
    }
    file.put(false);
    file.code(proVec4, 5);  // 0, 0, 0, 5
    file.put(true);
    file.code(proVec4, 0);
    file.code(proVec4, 0);
    file.code(proCoef[0], 1);
    const base::HighBitWriter frame = file.body;
    for (int i = 0; i < 3; i++) file.add(frame);
    samples[told] = samplesOf(file.file());
  }
  EXPECT_EQ(samples[0], samples[1]);
  EXPECT_GT(*std::ranges::max_element(samples[0]), 1e-3);
}

// Whatever a unit holds, its samples are finite, and counting them gives as many.
TEST(Pro, TakesDamagedUnits) {
  const char* seconds = getenv("DAMAGE_SECONDS");  // as for CheckDamage
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 0);
  for (unsigned round = 0; round < 100 || std::chrono::steady_clock::now() < end; round++) {
    std::mt19937 random(round);
    ProFile file({.channels = 1 + int(random() % 2),
                  .flags = subs(int(random() % 6)),
                  .align = 300,
                  .coefs = 40},
                 round);
    file.frames(20);
    auto hears = std::move(*newUnitDecoder(file.wf)), counts = std::move(*newUnitDecoder(file.wf));
    counts->onlyCount(true);
    for (Bytes& unit : file.units()) {
      if (random() % 4 == 0) unit.resize(random() % 300);
      for (size_t flips = random() % 4; flips > 0 && !unit.empty(); flips--)
        unit[random() % unit.size()] ^= 1 << random() % 8;
      std::vector<float> samples, counted;
      for (auto [decoder, to] : {std::pair{&hears, &samples}, {&counts, &counted}}) {
        if (!(*decoder)->decodeUnit(unit, *to)) continue;
        to->clear();
        (*decoder)->dropState();
      }
      ASSERT_EQ(samples.size(), counted.size()) << round;
      ASSERT_TRUE(std::ranges::all_of(samples, [](float x) { return std::isfinite(x); })) << round;
    }
  }
}

// Silence takes so few bits that a unit may have minutes of it. They take no more room than
// needed, and hours of it are refused.
TEST(Pro, LongSilenceTakesLittleRoom) {
  const ProFile file({.align = 3});
  auto silence = [](int frames) {
    base::HighBitWriter unit = bits("0000 00 00000");
    for (int i = 0; i < frames; i++) {
      unit.put(16, 5);
      unit.put(0b00'00'010'00'00, 11);
    }
    return unit.take();
  };
  const auto decoder = std::move(*newUnitDecoder(file.wf));
  std::vector<float> samples;
  EXPECT_TRUE(is(decoder->decodeUnit(silence(100000), samples), errDamaged));
  EXPECT_EQ(samples.capacity(), 0);
  ASSERT_FALSE(decoder->decodeUnit(silence(150), samples));
  decoder->finish(samples);
  EXPECT_EQ(samples.size(), 149 * 2048 * 2);
  EXPECT_LE(samples.capacity(), 150 * 2048 * 2);
}

// Also around damage the samples after a seek are those of straight reading.
TEST(Pro, SeeksToTheSameSamples) {
  init();
  ProFile file({.flags = subs(3), .align = 300, .coefs = 40});
  file.frames(400);
  std::vector<Bytes> units = file.units();
  std::mt19937 random(1);
  for (size_t i = 60; i < units.size(); i += 1 + random() % 20)
    std::fill(units[i].begin() + random() % 300, units[i].end(), uint8_t(0));
  units.erase(units.begin() + 50);
  const Bytes bytes = asfFile(file.wf, units);
  const std::vector<float> want = samplesOf(bytes);
  const int64_t frames = std::ssize(want) / 2;

  auto stream = Open("wma", bytes);
  std::vector<float> block(2 * 5000);
  for (int i = 0; i < 200; i++) {
    const auto at = int64_t(random() % uint64_t(frames));
    ASSERT_FALSE((*stream)->SeekFrame(at));
    const auto [n, err] = ReadSome(**stream, block);
    ASSERT_EQ(n, std::min<int64_t>(5000, frames - at)) << err.text();
    ASSERT_TRUE(std::equal(block.begin(), block.begin() + 2 * n, want.begin() + 2 * at)) << at;
  }
}

}  // namespace
}  // namespace zoruduzo::wma
