#include "pkg/guest/load.h"

#include <gtest/gtest.h>

#include "base/bytes.h"

namespace guest {
namespace {

struct Header {
  uint32_t magic = 0x647, text = 100, data = 8, bss = 4, entry = 0x1020;
};

// A file of all that the header promises, up to a limit, or less by some bytes.
std::vector<uint8_t> file(const Header& h, size_t less = 0) {
  std::vector<uint8_t> f(Headersize + std::min<size_t>(h.text + h.data, 1 << 20) - less, 'd');
  uint32_t words[] = {h.magic, h.text, h.data, h.bss, 0, h.entry, 0, 0};
  for (size_t i = 0; i < std::size(words); i++) base::putbe(&f[4 * i], words[i]);
  return f;
}

std::string error(const Header& h, size_t less = 0) {
  return loadimage(file(h, less), {"x"}, 7).err().text();
}

TEST(Load, RefusesWhatCannotRun) {
  const std::string invalid = "exec header invalid";
  constexpr uint32_t room = Stackbase - 0x2000;  // behind a short text
  struct {
    Header header;
    std::string error;
  } cases[] = {
      {{}, ""},
      {{.magic = 0x1234}, invalid},
      {{.magic = 0x8A97}, invalid + ": not an ARM a.out (magic 0x8a97)"},
      {{.entry = 0x101C}, invalid},
      {{.entry = 0x1022}, invalid},
      {{.entry = 0x1020 + 96}, ""},
      {{.entry = 0x1020 + 100}, invalid},
      {{.bss = room - 8}, ""},
      {{.bss = room - 7}, invalid},
      {{.data = 0xFFFFFFFF, .bss = 0xFFFFFFFF}, invalid},
      {{.text = 0xFFFFFFF0}, invalid},
      {{.data = 2 << 20}, invalid + ": file truncated"},
  };
  for (auto& c : cases) EXPECT_EQ(error(c.header), c.error);
  EXPECT_EQ(error({}, 1), invalid + ": file truncated");
  EXPECT_EQ(loadimage(std::vector<uint8_t>(31), {"x"}, 7).err().text(), invalid);
}

TEST(Load, LaysOutTheMemory) {
  auto image = loadimage(file({}), {"rc", "-c"}, 7);
  ASSERT_TRUE(image);
  arm::Mem& mem = *image->mem;
  EXPECT_EQ(mem.Segs()[Text]->End(), 0x1000u + 132);
  EXPECT_TRUE(mem.Segs()[Text]->ReadOnly);
  EXPECT_EQ(mem.Segs()[Data]->Base, 0x2000u);
  EXPECT_EQ(mem.Segs()[Data]->End(), 0x3000u);
  EXPECT_EQ(*mem.String(0x2000), "dddddddd");

  EXPECT_EQ(image->sp, 0x3FFFFFB0u);
  uint32_t words[] = {2, 0x3FFFFFC2, 0x3FFFFFC5, 0};
  for (uint32_t i = 0; i < std::size(words); i++)
    EXPECT_EQ(mem.Read32(image->sp + 4 * i), words[i]);
  EXPECT_EQ(*mem.String(0x3FFFFFC2), "rc");
  EXPECT_EQ(*mem.String(0x3FFFFFC5), "-c");
  EXPECT_EQ(mem.Read32(0x3FFFFFF8), 7u);
}

TEST(Load, RefusesArgumentsThatFillTheStack) {
  EXPECT_TRUE(loadimage(file({}), {std::string(Stacksize - 100, 'x')}, 7));
  EXPECT_EQ(loadimage(file({}), {std::string(Stacksize, 'x')}, 7).err().text(), "no free memory");
}

}  // namespace
}  // namespace guest
