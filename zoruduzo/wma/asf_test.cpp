#include "zoruduzo/wma/asf_test.h"

#include <gtest/gtest.h>

namespace zoruduzo::wma {
namespace {

const WaveFormat kFormat{.tag = 0x0161,
                         .channels = 2,
                         .sampleRate = 44100,
                         .avgBytes = 16000,
                         .blockAlign = 0,
                         .bits = 16,
                         .extra = {1, 2, 3}};

using Units = std::vector<Bytes>;

Bytes counted(size_t n, int from = 0) {
  Bytes bytes(n);
  for (size_t i = 0; i < n; i++) bytes[i] = uint8_t(from + int(i));
  return bytes;
}
Bytes part(const Bytes& bytes, size_t from, size_t to) {
  return {bytes.begin() + long(from), bytes.begin() + long(to)};
}
Units units(const Bytes& file) {
  auto asf = parseASF(file);
  EXPECT_TRUE(asf) << asf.err().text();
  Units units;
  if (asf)
    for (Unit u : asf->units) units.emplace_back(u.begin(), u.end());
  return units;
}

TEST(ASF, TakesTheFirstAudioStream) {
  const uint8_t video[16] = {0xC0, 0xEF, 0x19, 0xBC};
  WaveFormat other = kFormat;
  other.channels = 1;
  const Bytes sound = counted(10), noise = counted(20, 100);
  auto asf = parseASF(
      asfFile({asfStream(other, 1, video), asfStream(kFormat, 5), asfStream(other, 6)}, 200,
              {packet(200, {{.stream = 1, .data = noise},
                            {.stream = 5, .data = sound},
                            {.stream = 6, .data = noise}})}));
  ASSERT_TRUE(asf) << asf.err().text();
  EXPECT_EQ(asf->wf.channels, 2);
  EXPECT_EQ(asf->wf.sampleRate, 44100);
  EXPECT_EQ(asf->wf.avgBytes, 16000);
  EXPECT_EQ(asf->wf.extra, kFormat.extra);
  ASSERT_EQ(asf->units.size(), 1);
  EXPECT_TRUE(std::ranges::equal(asf->units[0], sound));
}

TEST(ASF, JoinsFragments) {
  const Bytes whole = counted(300), next = counted(20, 7);
  auto fragment = [&](size_t from, size_t to) {
    return Payload{.offset = uint32_t(from), .size = 300, .data = part(whole, from, to)};
  };
  const Units packets = {packet(400, {fragment(0, 100)}), packet(400, {fragment(100, 250)}),
                         packet(400, {fragment(250, 300), {.num = 1, .data = next}})};
  EXPECT_EQ(units(asfFile(kFormat, 400, packets)), (Units{whole, next}));

  // A packet that announces more than it has is lost, with all its payloads.
  Units damaged = packets;
  damaged[1][13]++;
  EXPECT_EQ(units(asfFile(kFormat, 400, damaged)), (Units{part(whole, 0, 100), next}));
  damaged = packets;
  damaged[0][13]++;
  EXPECT_EQ(units(asfFile(kFormat, 400, damaged)), (Units{next}));
}

TEST(ASF, CutsObjectsIntoUnits) {
  WaveFormat wf = kFormat;
  wf.blockAlign = 100;
  const Bytes all = counted(300);
  for (auto [size, count] : {std::pair{300, 3}, {299, 1}, {100, 1}, {50, 1}, {0, 0}}) {
    const Units got = units(asfFile(wf, {part(all, 0, size_t(size))}));
    ASSERT_EQ(got.size(), count) << size;
    Bytes joined;
    for (const Bytes& unit : got) joined.insert(joined.end(), unit.begin(), unit.end());
    EXPECT_EQ(joined, part(all, 0, size_t(size)));
  }
}

// A packet with a single payload: its length follows from the packet's. Of the fields' widths
// each is used once.
TEST(ASF, ReadsEachKindOfPacket) {
  const Bytes data = counted(30);
  base::ByteWriter plain;  // no error correction; a length, a sequence number, padding
  plain.le<uint8_t>(1 << 5 | 3 << 1 | 1 << 3).le<uint8_t>(1 << 4 | 2 << 2 | 1);
  plain.le<uint8_t>(60).le<uint32_t>(9).le<uint8_t>(4).add(Bytes(6));
  plain.le<uint8_t>(1).le<uint8_t>(0).le<uint16_t>(0).le<uint8_t>(11).add(Bytes(11));
  plain.add(data).add(Bytes(4 + 3));
  ASSERT_EQ(plain.bytes.size(), 14 + 16 + 30 + 7);
  plain.bytes[2] = uint8_t(plain.bytes.size() - 3);
  EXPECT_EQ(units(asfFile(kFormat, plain.bytes.size(), {plain.bytes})), (Units{data}));

  base::ByteWriter compressed;  // objects of 0, 5 and 2 bytes
  compressed.le<uint8_t>(0).le<uint8_t>(1).add(Bytes(6)).le<uint8_t>(1).le<uint8_t>(1).le<uint8_t>(
      0);
  compressed.le<uint8_t>(0)
      .le<uint8_t>(5)
      .add(part(data, 0, 5))
      .le<uint8_t>(2)
      .add(part(data, 5, 7));
  const Bytes good = compressed.bytes;
  EXPECT_EQ(units(asfFile(kFormat, good.size(), {good})),
            (Units{part(data, 0, 5), part(data, 5, 7)}));
  Bytes bad = good;
  bad[good.size() - 3] = 3;
  EXPECT_EQ(units(asfFile(kFormat, good.size(), {bad, good})).size(), 2);
}

TEST(ASF, SaysWhatIsWrong) {
  const Bytes file = asfFile(kFormat, {counted(10)});
  const size_t stream = 30 + 24 + 80, data = size_t(base::le<uint64_t>(&file[16]));
  struct Case {
    std::string text;  // none: it is read
    std::function<void(Bytes&)> change;
  };
  auto set = [](size_t at, uint64_t value, size_t width) {
    return [=](Bytes& f) {
      for (size_t i = 0; i < width; i++) f[at + i] = uint8_t(value >> 8 * i);
    };
  };
  auto packetSize = [](uint32_t size) {
    return fmt::format("the ASF file says a packet size of {}: the file is damaged", size);
  };
  const Case cases[] = {
      {std::string(errNotASF.text), [](Bytes& f) { f.resize(29); }},
      {std::string(errNotASF.text), set(0, 0, 1)},
      {"the ASF header is longer than the file (the file is cut or damaged)", set(16, 29, 8)},
      {"the ASF header is longer than the file (the file is cut or damaged)",
       set(16, file.size() + 1, 8)},
      {"an ASF header object has a wrong size (the file is damaged)", set(30 + 16, 23, 8)},
      {"an ASF header object has a wrong size (the file is damaged)", set(30 + 16, data, 8)},
      {"the ASF audio stream has a wrong format size (the file is damaged)",
       set(stream + 24 + 40, 17, 4)},
      {"the ASF audio stream has a wrong format size (the file is damaged)",
       set(stream + 24 + 40, UINT32_MAX, 4)},
      {"the ASF file has no audio stream", set(24, 1, 4)},
      {packetSize(0), set(30 + 24 + 68, 0, 4)},
      {packetSize(1048577), set(30 + 24 + 68, 1048577, 4)},
      {"", set(30 + 24 + 68, 1048576, 4)},
      {"the ASF file has no data object", set(data, 0, 1)},
      {"", set(data + 16, 0, 8)},
      {"", set(data + 16, UINT64_MAX, 8)},
  };
  for (const Case& c : cases) {
    Bytes changed = file;
    c.change(changed);
    const auto asf = parseASF(changed);
    EXPECT_EQ(asf ? "" : asf.err().text(), c.text);
    if (asf) {
      EXPECT_EQ(asf->units.size(), 1);
    }
  }
}

}  // namespace
}  // namespace zoruduzo::wma
