#include "pkg/arm/mem.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/sysinfo.h>

#include <algorithm>
#include <fstream>

namespace arm {
namespace {

std::shared_ptr<Seg> segment(uint32_t base, size_t size, bool readonly = false) {
  return std::make_shared<Seg>(Seg{"s", base, Buffer(size), readonly});
}

template <class F>
std::string fault(F access) try {
  access();
  return "";
} catch (const Fault& fault) {
  return fault.text();
}

TEST(Mem, ReportsWhereAnAccessFails) {
  Mem mem;
  mem.Add(segment(0x1000, 16, true));
  mem.Add(segment(0x1010, 16));
  EXPECT_EQ(fault([&] { mem.Read32(0x1001); }), "");
  EXPECT_EQ(fault([&] { mem.Read32(0x2000); }), "fault read addr=0x2000");
  EXPECT_EQ(fault([&] { mem.Read32(0x100E); }), "fault read addr=0x1010");
  EXPECT_EQ(fault([&] { mem.Read16(0x101F); }), "fault read addr=0x1020");
  EXPECT_EQ(fault([&] { mem.Write8(0x100F, 1); }), "fault write addr=0x100f");
  EXPECT_EQ(fault([&] { mem.Write32(0x101E, 1); }), "fault write addr=0x1020");
  EXPECT_EQ(fault([&] { mem.Fetch(0x101E); }), "fault read addr=0x1020");
  EXPECT_EQ(fault([&] { mem.Fetch(0xFFFFFFFE); }), "fault read addr=0xfffffffe");
}

TEST(Mem, KeepsTheTwoSegmentsUsedLast) {
  Mem mem;
  for (uint32_t base : {0x1000, 0x2000, 0x3000}) mem.Add(segment(base, 16));
  Seg* a = mem.Seg(0x1000);
  Seg* b = mem.Seg(0x2000);
  EXPECT_EQ(mem.last(), b);
  EXPECT_EQ(mem.Seg(0x1008), a);
  EXPECT_EQ(mem.last(), a);
  EXPECT_EQ(mem.Seg(0x9000), nullptr);
  EXPECT_EQ(mem.last(), a);
}

TEST(Mem, GivesViewsAndTexts) {
  Mem mem;
  mem.Add(segment(0x1000, 8, true));
  mem.Add(segment(0x2000, 8));
  EXPECT_TRUE(mem.Bytes(0x9000, 0, true));
  EXPECT_TRUE(mem.Bytes(0x1000, 8, false));
  EXPECT_EQ(mem.Bytes(0x1000, 8, true).err().text(), "fault write addr=0x1000");
  EXPECT_EQ(mem.Bytes(0x2004, 5, true).err().text(), "fault write addr=0x2008");
  auto view = mem.Bytes(0x2000, 8, true);
  ASSERT_TRUE(view);
  std::ranges::copy(std::string("..hello"), view->begin());
  EXPECT_EQ(*mem.String(0x2002), "hello");
  (*view)[7] = '!';
  EXPECT_EQ(mem.String(0x2002).err().text(), "fault read addr=0x2008");
  EXPECT_EQ(mem.String(0x9000).err().text(), "fault read addr=0x9000");
}

TEST(Buffer, ReadsAsZeroWhereItGrew) {
  Buffer b(10000);
  std::fill_n(b.data(), b.size(), 1);
  for (size_t n : {9000, 5000, 4096, 0}) {
    b.resize(n);
    b.resize(10000);
    EXPECT_EQ(std::count(b.data(), b.data() + 10000, 1), std::ptrdiff_t(n));
  }
}

TEST(Buffer, RarelyMovesWhileItGrowsByPages) {
  Buffer b;
  int moves = 0;
  for (size_t n = 4096; n <= 16 << 20; n += 4096) {
    const uint8_t* before = b.data();
    b.resize(n);
    moves += b.data() != before;
  }
  EXPECT_LT(moves, 20);
}

TEST(Buffer, LeavesNoAddressSpaceBehind) {
  auto size = [] {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * Buffer::Page;
  };
  const size_t before = size();
  for (size_t i = 0; i < 10; i++) Buffer((100 << 20) + i * Buffer::Page);
  EXPECT_LT(size(), before + (100 << 20));
}

TEST(Buffer, TogetherGetNoMoreThanTheHostHas) {
  struct sysinfo host;
  sysinfo(&host);
  std::vector<Buffer> all;
  EXPECT_THROW(for (;;) all.emplace_back(size_t(1) << 30), std::bad_alloc);
  EXPECT_LE(all.size() << 30, (host.totalram + host.totalswap) * host.mem_unit);
  all.pop_back();
  all.emplace_back(size_t(1) << 30);
}

#ifndef __SANITIZE_THREAD__  // it notes each access in memory of its own
TEST(Buffer, NeedsNoMemoryTwiceToBeShown) {
  auto peak = [] {  // in KB
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    return used.ru_maxrss;
  };
  Buffer b(32 << 20);
  std::fill_n(b.data(), b.size(), 1);
  const long before = peak();
  void* place = mmap(nullptr, b.size(), PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_TRUE(b.show(static_cast<uint8_t*>(place), 0));
  EXPECT_LT(peak(), before + (16 << 10));
  EXPECT_EQ(std::count(b.data(), b.data() + b.size(), 1), std::ptrdiff_t(b.size()));
  munmap(place, b.size());
}
#endif

TEST(Buffer, CopiesEverything) {
  Buffer b(3 * 4096 + 5);
  b.data()[0] = 1;
  b.data()[2 * 4096 - 1] = 2;
  b.data()[b.size() - 1] = 3;
  Buffer copy = b;
  EXPECT_TRUE(std::equal(b.data(), b.data() + b.size(), copy.data(), copy.data() + copy.size()));
  copy.data()[0] = 9;
  EXPECT_EQ(b.data()[0], 1);
}

}  // namespace
}  // namespace arm
