#include "zoruduzo/ogg/ogg_test.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/bytes.h"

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

TEST(Streams, GiveBackPacketsAsTheyWereWritten) {
  const size_t sizes[] = {0,      1, 254, 255, 256, 4096, 255 * 255 - 1, 255 * 255, 255 * 255 + 1,
                          200000, 3};
  PageWriter writer(1);
  for (size_t i = 0; i < std::size(sizes); i++)
    writer.Add(packet(sizes[i], i), i * 10, i == 0, i + 1 == std::size(sizes));
  auto [streams, err] = Streams(writer.Bytes());
  EXPECT_FALSE(err);
  ASSERT_EQ(streams.size(), 1u);
  const Stream& stream = streams[0];
  ASSERT_EQ(stream.size(), std::size(sizes));
  for (size_t i = 0; i < std::size(sizes); i++) {
    const Packet got = stream[i];
    EXPECT_EQ(BytesOf(got), packet(sizes[i], i)) << sizes[i] << " bytes";
    EXPECT_TRUE(got.Granule == int64_t(i * 10) || got.Granule == -1);
    EXPECT_EQ(got.EOS, i + 1 == std::size(sizes));
  }
  EXPECT_EQ(stream[0].Granule, 0);
  EXPECT_EQ(stream[10].Granule, 100);
  EXPECT_EQ(stream.After(3).size(), 8u);
  EXPECT_EQ(BytesOf(stream.After(3).After(1)[1]), packet(4096, 5));
}

// A page by hand: the flags, the serial number and the segments of the letter `c`.
std::vector<uint8_t> page(uint8_t flags, uint32_t serial, std::vector<uint8_t> lacing, char c) {
  const std::vector<uint8_t> body(std::accumulate(lacing.begin(), lacing.end(), 0), uint8_t(c));
  return Page{flags, 9, serial, 0, lacing, body}.Bytes();
}

TEST(Streams, AreKeptApartAndDropWhatIsCut) {
  std::vector<uint8_t> file;
  for (auto& bytes :
       {page(BOS, 1, {255}, 'a'), page(BOS, 2, {255, 255}, 'b'), page(Continued, 1, {}, ' '),
        page(Continued, 2, {255}, 'c'), page(Continued, 1, {1, 2, 255}, 'd'),
        page(Continued, 2, {0}, 'e'), page(0, 1, {3}, 'f'), page(BOS, 4, {255}, 'x'),
        page(Continued, 3, {4, 255}, 'g'), page(BOS, 2, {2}, 'h')})
    file.insert(file.end(), bytes.begin(), bytes.end());
  const std::vector<std::vector<std::string>> want = {
      {std::string(255, 'a') + "d", "dd", "fff"},
      {std::string(510, 'b') + std::string(255, 'c')},
      {"gggg"},
      {"hh"}};
  auto [streams, err] = Streams(file);
  EXPECT_FALSE(err);
  std::vector<std::vector<std::string>> got;
  for (const Stream& stream : streams) {
    got.emplace_back();
    for (size_t i = 0; i < stream.size(); i++)
      got.back().emplace_back(base::textof(stream[i].Data));
  }
  EXPECT_EQ(got, want);
}

TEST(Streams, EndAtDamage) {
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
    auto [streams, err] = Streams(file);
    ASSERT_EQ(streams.size(), 1u);
    EXPECT_EQ(streams[0].size(), 1u);
    EXPECT_EQ(err.text(), c.text);
  }
  EXPECT_TRUE(is(Streams({good.begin(), good.begin() + 26}).err, ErrNotOgg));
}

TEST(Timeline, FindsWhatBeginsBefore) {
  std::vector<int64_t> lengths, starts;
  Timeline timeline;
  for (int64_t i = 0, start = 0; i < 200; start += lengths[i++]) {
    lengths.push_back(i % 5);  // some take no time
    starts.push_back(start);
    timeline.Add(i % 5);
  }
  EXPECT_EQ(timeline.end(), 400);
  for (int64_t at = -1; at < 410; at++) {
    const auto [packet, start] = timeline.Find(at, [&](size_t i) { return lengths[i]; });
    const auto after = std::ranges::upper_bound(starts, at) - starts.begin();
    ASSERT_EQ(packet, std::max<size_t>(after, 1) - 1) << at;
    ASSERT_EQ(start, starts[packet]);
  }
  EXPECT_EQ(Timeline().Find(5, [](size_t) { return 1; }).packet, 0u);
}

}  // namespace
}  // namespace zoruduzo::ogg
