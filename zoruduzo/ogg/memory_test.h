// What every reader of Ogg files must do with those that are made to fill the memory.
#pragma once

#include "zoruduzo/ogg/ogg.h"
#include "zoruduzo/testdata/readers_test.h"

namespace zoruduzo::ogg {

// Opens files of 8 MB in which all is as small as can be, so that it costs much to keep something
// for each packet, page or stream. `packet` is the smallest one with sound.
inline void CheckMemory(std::string_view format, const std::vector<testdata::Bytes>& headers,
                        const testdata::Bytes& packet) {
  using testdata::Bytes, testdata::Memory;
  constexpr size_t kSize = 8 << 20;
  const std::vector<Bytes> other = {{0}};
  std::vector<Bytes> all = headers;
  all.push_back(packet);
  const struct {
    const char* name;
    std::vector<Bytes> packets;  // of each stream, the last one again and again
    size_t streams;              // bytes of each
    bool flush;                  // each packet has its own page
  } cases[] = {
      {"tiny packets", all, kSize, false},
      {"tiny pages", all, kSize, true},
      {"tiny streams", all, 1, true},
      {"tiny streams of another codec", other, 1, true},
  };
  auto file = [&](const auto& c) {
    Bytes file;
    for (uint32_t serial = 1; file.size() < kSize; serial++) {
      PageWriter pages(serial);
      for (const Bytes& p : c.packets) pages.Add(p, 0, &p != &c.packets.back(), false);
      while (pages.Bytes().size() < c.streams) pages.Add(c.packets.back(), 0, c.flush, false);
      pages.Add(c.packets.back(), 0, true, true);
      file.insert(file.end(), pages.Bytes().begin(), pages.Bytes().end());
    }
    return file;
  };
  for (const auto& c : cases) {
    const auto source = std::make_shared<format::MemorySource>(file(c));
    const int64_t before = Memory::peak = Memory::held.load();
    const auto stream = format::Lookup(format)->Decode(source);
    EXPECT_TRUE(stream || c.packets == other) << c.name << ": " << stream.err().text();
    EXPECT_LT(Memory::peak - before, int64_t(4 * kSize)) << c.name;
  }
}

}  // namespace zoruduzo::ogg
