#include "zoruduzo/ogg/ogg.h"

#include <gtest/gtest.h>

#include <numeric>

namespace zoruduzo::ogg {
namespace {

std::vector<uint8_t> packet(size_t size, uint8_t first = 1) {
  std::vector<uint8_t> bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

std::vector<Page> pages(std::span<const uint8_t> file) {
  std::vector<Page> all;
  while (!file.empty()) {
    auto found = ReadPage(file);
    EXPECT_TRUE(found) << found.err().text();
    if (!found) break;
    all.push_back(found->page);
    file = file.subspan(found->length);
  }
  return all;
}

TEST(PageWriter, SpreadsPacketsOverPages) {
  PageWriter writer(7);
  writer.Add(packet(70000), 5, false, false);
  auto all = pages(writer.Bytes());
  ASSERT_EQ(all.size(), 2u);
  EXPECT_EQ(all[0].Flags, BOS);
  EXPECT_EQ(all[0].Granule, -1);
  EXPECT_EQ(all[0].Body.size(), 65025u);
  EXPECT_EQ(all[1].Flags, Continued);
  EXPECT_EQ(all[1].Granule, 5);
  EXPECT_EQ(all[1].Lacing.size(), 20u);
  EXPECT_EQ(all[1].Lacing.back(), 130);

  // A packet that ended before a long one filled the page gives the page its place.
  writer.Add(packet(10), 6, false, false);
  EXPECT_EQ(pages(writer.Bytes()).size(), 2u) << "the page is still open";
  writer.Add(packet(65000), 7, false, true);
  all = pages(writer.Bytes());
  ASSERT_EQ(all.size(), 4u);
  EXPECT_EQ(all[2].Granule, 6);
  EXPECT_EQ(all[2].Flags, 0);
  EXPECT_EQ(all[3].Granule, 7);
  EXPECT_EQ(all[3].Flags, Continued | EOS);
  for (uint32_t i = 0; i < 4; i++) EXPECT_EQ(all[i].Sequence, i);
}

TEST(Packets, ComeBackAsTheyWereWritten) {
  const size_t sizes[] = {0,      1, 254, 255, 256, 4096, 255 * 255 - 1, 255 * 255, 255 * 255 + 1,
                          200000, 3};
  PageWriter writer(1);
  for (size_t i = 0; i < std::size(sizes); i++)
    writer.Add(packet(sizes[i], i), i * 10, i == 0, i + 1 == std::size(sizes));
  auto [packets, err] = Packets(writer.Bytes());
  EXPECT_FALSE(err);
  ASSERT_EQ(packets.size(), std::size(sizes));
  for (size_t i = 0; i < std::size(sizes); i++) {
    EXPECT_EQ(packets[i].Data, packet(sizes[i], i));
    EXPECT_TRUE(packets[i].Granule == int64_t(i * 10) || packets[i].Granule == -1);
    EXPECT_EQ(packets[i].BOS, i == 0);
    EXPECT_EQ(packets[i].EOS, i + 1 == std::size(sizes));
  }
  EXPECT_EQ(packets.back().Granule, 100);
}

// A page by hand: the flags, the serial number and the segments of the letter `c`.
std::vector<uint8_t> page(uint8_t flags, uint32_t serial, std::vector<uint8_t> lacing, char c) {
  const std::vector<uint8_t> body(std::accumulate(lacing.begin(), lacing.end(), 0), uint8_t(c));
  return Page{flags, 9, serial, 0, lacing, body}.Bytes();
}

TEST(Packets, KeepStreamsApartAndDropWhatIsCut) {
  std::vector<uint8_t> file;
  for (auto& bytes :
       {page(BOS, 1, {255}, 'a'), page(BOS, 2, {255, 255}, 'b'), page(Continued, 1, {}, ' '),
        page(Continued, 2, {255}, 'c'), page(Continued, 1, {1, 2, 255}, 'd'),
        page(Continued, 2, {0}, 'e'), page(0, 1, {3}, 'f'), page(Continued, 3, {4, 255}, 'g')})
    file.insert(file.end(), bytes.begin(), bytes.end());
  const std::pair<uint32_t, std::string> want[] = {
      {1, std::string(255, 'a') + "d"},
      {1, "dd"},
      {2, std::string(510, 'b') + std::string(255, 'c')},
      {1, "fff"},
      {3, "gggg"}};
  auto [packets, err] = Packets(file);
  EXPECT_FALSE(err);
  ASSERT_EQ(packets.size(), std::size(want));
  for (size_t i = 0; i < packets.size(); i++) {
    EXPECT_EQ(packets[i].Serial, want[i].first);
    EXPECT_EQ(std::string(packets[i].Data.begin(), packets[i].Data.end()), want[i].second);
  }
}

TEST(Packets, EndAtDamage) {
  const std::vector<uint8_t> good = page(BOS, 1, {3}, 'a');
  const struct {
    size_t cut;  // bytes of a second page
    size_t at;   // where it is changed
    const char* text;
  } cases[] = {
      {26, 0, "this is not an Ogg file: it does not start with a page (OggS)"},
      {27, 0, "the Ogg file ends in the middle of a page header (it is cut or damaged)"},
      {30, 0, "the Ogg file ends in the middle of a page (it is cut or damaged)"},
      {31, 4, "the Ogg page is of version 1: only version 0 is known"},
      {31, 30, "the Ogg page 0 has a wrong checksum (the file is damaged)"},
      {31, 23, "the Ogg page 0 has a wrong checksum (the file is damaged)"},
  };
  for (auto& c : cases) {
    std::vector<uint8_t> file = good;
    file.insert(file.end(), good.begin(), good.begin() + c.cut);
    if (c.at) file[good.size() + c.at] ^= 1;
    auto [packets, err] = Packets(file);
    EXPECT_EQ(packets.size(), 1u);
    EXPECT_EQ(err.text(), c.text);
  }
  EXPECT_TRUE(is(Packets({good.data(), 26}).err, ErrNotOgg));
}

}  // namespace
}  // namespace zoruduzo::ogg
