#include "zerovura/internal/powerpacker/powerpacker.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace zerovura::powerpacker {
namespace {

using Bytes = std::vector<uint8_t>;

// Packs bits, the first one first, into a file for `size` bytes.
Bytes packed(std::string_view bits, uint32_t size, int skip = 0) {
  Bytes stream;
  int n = 0;
  for (char bit : bits) {
    if (bit == ' ') continue;
    if (n % 8 == 0) stream.insert(stream.begin(), 0);
    stream[0] |= (bit - '0') << n++ % 8;
  }
  Bytes file = {'P', 'P', '2', '0', 9, 10, 11, 30};
  for (uint8_t byte : stream) file.push_back(byte);
  for (int shift : {16, 8, 0}) file.push_back(uint8_t(size >> shift));
  file.push_back(uint8_t(skip));
  return file;
}

TEST(PowerPacker, Unpacks) {
  const Bytes mmd = {0x50, 0x50, 0x32, 0x30, 0x09, 0x0a, 0x0b, 0x0b, 0x00, 0x74,
                     0x0e, 0xca, 0xc8, 0x8a, 0x10, 0xcd, 0x00, 0x00, 0x10, 0x05};
  const std::string a = "0 00 01000001";  // an A as it is
  const std::string damaged = "the PowerPacker data is damaged";
  const struct {
    const char* what;
    Bytes file;
    std::string want, error;
  } cases[] = {
      {"a real file", mmd, "MMDMMDMMDMMDMMD!"},
      {"a byte as it is", packed(a, 1), "A"},
      {"bits to skip", packed(std::string(24, '1') + a, 1, 24), "A"},
      {"the byte before, again", packed(a + "00 000000000", 3), "AAA"},
      {"a long copy", packed(a + "11 0 0000000 111 010", 15), std::string(15, 'A')},
      {"no size", packed(a, 0), "", "the PowerPacker file unpacks to a size that cannot be"},
      {"too many bits to skip", packed(a, 1, 25), "", damaged},
      {"too short", packed(a, 2), "", damaged},
      {"longer than it says", packed(a + "00 000000000", 2), "", damaged},
      {"a copy from before the start", packed(a + "00 000000001", 3), "", damaged},
      {"a copy that is cut", packed(a + "11 1", 9), "", damaged},
      {"a copy of nothing", packed("1 00 000000000", 2), "", damaged},
      {"half a file", Bytes(mmd.begin(), mmd.begin() + 12), "",
       "not a PowerPacker file: no PP20 mark"},
  };
  for (auto& c : cases) {
    auto out = Unpack(c.file);
    EXPECT_EQ(out.err().text(), c.error) << c.what;
    EXPECT_EQ(out ? std::string(out->begin(), out->end()) : "", c.want) << c.what;
  }

  std::mt19937 random(1);
  for (int i = 0; i < 300; i++) {
    Bytes file = mmd;
    for (int n = 0; n < 3; n++) file[4 + random() % 14] = uint8_t(random());
    auto out = Unpack(file);
    EXPECT_TRUE(!out || !out->empty());
  }
}

}  // namespace
}  // namespace zerovura::powerpacker
