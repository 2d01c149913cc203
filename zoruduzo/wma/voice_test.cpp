#include "zoruduzo/wma/voice_test.h"

#include <gtest/gtest.h>

#include "zoruduzo/testdata/readers_test.h"
#include "zoruduzo/wma/voice.h"
#include "zoruduzo/wma/wma.h"

namespace zoruduzo::wma {
namespace {

using namespace testdata;

const VoiceFile kRecorded{
    .flags = 1 | 1 << 12, .types = {0, 1, 2, 4, 7, 9, 12, 16}, .random = std::mt19937_64(7)};

// The file is one of ours, since nobody at hand writes them; its samples are ffmpeg's.
TEST(Voice, Reads) {
  init();
  EXPECT_EQ(File("voice.wma"), voiceFile(kRecorded, 4)) << "record it again";
  CheckFile("wma", "voice.wma", 2e-3);
}

std::string refused(const WaveFormat& wf) {
  auto decoder = newUnitDecoder(wf);
  return decoder ? "" : decoder.err().text();
}

TEST(Voice, RefusesOtherStreams) {
  for (auto [rate, reads] : {std::pair{321, false}, {322, true}, {22097, true}, {22098, false}})
    EXPECT_EQ(refused(VoiceFile{.rate = rate}.format(100)),
              reads ? "" : fmt::format("a WMA Voice stream at {} Hz is not read", rate));
  const WaveFormat good = VoiceFile{}.format(100);
  WaveFormat wf = good;
  wf.extra.pop_back();
  EXPECT_EQ(refused(wf),
            "the WMA Voice stream has 45 bytes of codec data, not 46 (the file is damaged)");
  wf = good;
  wf.channels = 2;
  EXPECT_EQ(refused(wf), "a WMA Voice stream has one channel");
  wf = good;
  wf.extra[23] = wf.extra[22] = 0;
  EXPECT_EQ(refused(wf),
            "the WMA Voice stream has a frame-type table that is not valid (the file is damaged)");
  EXPECT_EQ(refused(VoiceFile{.flags = 12 << 2}.format(100)),
            "the WMA Voice stream has a denoise strength that is not valid (the file is damaged)");
}

std::unique_ptr<UnitDecoder> decoderOf(const VoiceFile& v, int size) {
  return std::move(*newUnitDecoder(v.format(size)));
}

// The same superframes in units of their own, and one after the other across small units.
TEST(Voice, SuperframesGoOnInTheNextUnit) {
  constexpr int kSuperframes = 30;
  const VoiceFile all{.flags = 1, .types = {0, 3, 5, 8, 1, 14, 16, 7}};
  std::vector<float> want, got;
  VoiceFile v = all;
  auto decoder = decoderOf(v, 160);
  for (int i = 0; i < kSuperframes; i++) {
    v.unit(160, 1, 0);
    v.superframe(i == 7 ? 100 : -1);
    ASSERT_FALSE(decoder->decodeUnit(v.bits.take(), want));
  }
  EXPECT_EQ(want.size(), (kSuperframes - 1) * 480 + 100);

  constexpr int kSize = 150;
  v = all;
  std::vector<size_t> starts;
  for (int i = 0; i < kSuperframes; i++) {
    starts.push_back(v.bits.position());
    v.superframe(i == 7 ? 100 : -1);
  }
  const size_t end = v.bits.position();
  starts.push_back(end);
  const Bytes stream = v.bits.take();
  base::HighBitReader bits(stream);
  decoder = decoderOf(v, kSize);
  size_t next = 0;  // the superframe that begins next
  while (bits.position() < end) {
    const size_t room = kSize * 8 - (4 + 1 + 6 + 11);
    const size_t first = next, spill = starts[next] - bits.position();
    while (next < kSuperframes && starts[next] < bits.position() + room) next++;
    v.unit(kSize, int(next - first), spill);
    for (size_t i = 0; i < room && bits.position() < end; i++) v.bits.put(bits.bit(), 1);
    Bytes unit = v.bits.take();
    const auto clone = decoder->cloneDecoder();
    std::vector<float> again = got;
    ASSERT_FALSE(decoder->decodeUnit(unit, got));
    ASSERT_FALSE(clone->decodeUnit(unit, again));
    EXPECT_EQ(again, got);
  }
  EXPECT_EQ(got, want);
}

TEST(Voice, SuperframesOfOtherCodecsArePassedOver) {
  VoiceFile v{.types = {1}};
  auto decoder = decoderOf(v, 50);
  v.unit(50, 1, 0);
  v.bits.put(0, 1);
  std::vector<float> pcm;
  EXPECT_TRUE(is(decoder->decodeUnit(v.bits.take(), pcm), errProInVoice));
  v.unit(50, 1, 0);
  v.bits.put(3, 2);
  v.bits.put(481, 12);
  EXPECT_TRUE(is(decoder->decodeUnit(v.bits.take(), pcm), errDamaged));
  EXPECT_TRUE(pcm.empty());
}

}  // namespace
}  // namespace zoruduzo::wma
