#include "zoruduzo/opus/packet.h"

#include <gtest/gtest.h>

namespace zoruduzo::opus {
namespace {

using Bytes = std::vector<uint8_t>;

// `front`, and then zeros up to a size.
Bytes packet(Bytes front, size_t size) {
  front.resize(size);
  return front;
}

std::string sizes(const Bytes& bytes) {
  const auto p = ParsePacket(bytes);
  if (!p) {
    EXPECT_TRUE(is(p.err(), errPacket));
    return p.err().text().substr(errPacket.text.size() + 2);
  }
  EXPECT_EQ(PromisedSamples(bytes), p->Samples());
  std::string text;
  for (auto frame : p->Frames) text += fmt::format("{} ", frame.size());
  return text + fmt::format("+{}", p->Padding);
}

TEST(Packet, HasTheFramesItTells) {
  const struct {
    Bytes bytes;
    std::string want;
  } cases[] = {
      {{}, "it has no bytes"},
      {{0xF8}, "0 +0"},
      {packet({0xF8}, 1276), "1275 +0"},
      {packet({0xF8}, 1277), "a frame is longer than 1275 bytes"},
      {{0xF9}, "0 0 +0"},
      {{0xF9, 1}, "two equal frames do not divide the 1 bytes"},
      {packet({0xF9}, 21), "10 10 +0"},
      {{0xFA}, "the length of the first frame does not fit"},
      {{0xFA, 252}, "the length of the first frame does not fit"},
      {packet({0xFA, 252, 1}, 303), "256 44 +0"},
      {packet({0xFA, 200}, 100), "the length of the first frame does not fit"},
      {packet({0xFA, 0}, 1300), "a frame is longer than 1275 bytes"},
      {{0xFB}, "it has no frame count byte"},
      {{0xFB, 0}, "0 frames of 960 samples make no packet of 1 to 120 ms"},
      {{0xFB, 6}, "0 0 0 0 0 0 +0"},
      {{0xFB, 7}, "7 frames of 960 samples make no packet of 1 to 120 ms"},
      {{0x1B, 3}, "3 frames of 2880 samples make no packet of 1 to 120 ms"},
      {packet({0xFB, 3}, 32), "10 10 10 +0"},
      {packet({0xFB, 3}, 33), "3 constant frames do not divide the 31 bytes"},
      {packet({0xFB, 1 | 64, 255, 255, 10}, 530), "7 +518"},
      {packet({0xFB, 1 | 64, 255, 255}, 4), "the padding length runs past the end"},
      {packet({0xFB, 1 | 64, 9}, 10), "the padding is longer than the packet"},
      {packet({0xFB, 3 | 128, 5, 6}, 22), "5 6 7 +0"},
      {packet({0xFB, 3 | 128 | 64, 2, 5, 6}, 25), "5 6 7 +2"},
      {{0xFB, 3 | 128, 5}, "a frame length is bad or runs past the end"},
      {packet({0xFB, 3 | 128, 5, 60}, 22), "the frame lengths do not fit the packet"},
  };
  for (const auto& c : cases) EXPECT_EQ(sizes(c.bytes), c.want);
}

TEST(Packet, FirstByteTellsTheKindOfSound) {
  std::string all;
  for (int c = 0; c < 32; c++) {
    const auto p = ParsePacket(Bytes{uint8_t(c << 3 | 4)});
    EXPECT_TRUE(p->Stereo);
    all += fmt::format("{} {} {}, ", String(p->Mode), String(p->Bandwidth), p->FrameSize);
  }
  EXPECT_EQ(all,
            "SILK narrowband 480, SILK narrowband 960, SILK narrowband 1920, "
            "SILK narrowband 2880, SILK mediumband 480, SILK mediumband 960, "
            "SILK mediumband 1920, SILK mediumband 2880, SILK wideband 480, SILK wideband 960, "
            "SILK wideband 1920, SILK wideband 2880, hybrid super wideband 480, "
            "hybrid super wideband 960, hybrid fullband 480, hybrid fullband 960, "
            "CELT narrowband 120, CELT narrowband 240, CELT narrowband 480, CELT narrowband 960, "
            "CELT wideband 120, CELT wideband 240, CELT wideband 480, CELT wideband 960, "
            "CELT super wideband 120, CELT super wideband 240, CELT super wideband 480, "
            "CELT super wideband 960, CELT fullband 120, CELT fullband 240, CELT fullband 480, "
            "CELT fullband 960, ");
}

}  // namespace
}  // namespace zoruduzo::opus
