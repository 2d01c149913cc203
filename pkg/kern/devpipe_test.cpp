#include <list>

#include "pkg/kern/files_test.h"

namespace kern {
namespace {

using Pipes = KernTest;

TEST_F(Pipes, CarryBytesBothWays) {
  const auto [one, other] = newpipe();
  ok(Syswrite(one, bytes("there")));
  ok(Syswrite(other, bytes("back")));
  EXPECT_EQ(readsome(one), "back");
  EXPECT_EQ(readsome(other, 3), "the");
  EXPECT_EQ(readsome(other), "re");
  EXPECT_EQ(failed(Sysseek(one, 0, 0)), "seek on a stream");
}

TEST_F(Pipes, ListWhatWaitsInThem) {
  ok(Sysbind("#|", "/n", MREPL));
  File data("/n/data", ORDWR | OCEXEC | ORCLOSE), data1("/n/data1", ORDWR);
  ok(Syswrite(data, bytes("12345")));
  std::vector<Dir> files = entries("/n");
  EXPECT_EQ(names(files), "data data1");
  EXPECT_EQ(files[0].Length, 0);
  EXPECT_EQ(files[1].Length, 5);
  EXPECT_EQ(failed(Sysopen("/n", OWRITE)), "bad arg in system call: '/n'");

  // When both files are closed, a new conversation may begin.
  data = File();
  data1 = File();
  data = File("/n/data", ORDWR);
  data1 = File("/n/data1", ORDWR);
  ok(Syswrite(data1, bytes("again")));
  EXPECT_EQ(readsome(data), "again");
}

TEST_F(Pipes, EndWhenTheOtherSideIsClosed) {
  auto [one, other] = newpipe();
  ok(Syswrite(one, bytes("left")));
  one = File();
  EXPECT_EQ(readsome(other), "left");
  EXPECT_EQ(readsome(other), "");
  EXPECT_FALSE(up->Notepending);
  EXPECT_EQ(failed(Syswrite(other, bytes("x"))), Ehungup);
  EXPECT_TRUE(up->Notepending);
}

// Records of several writers, taken by several readers: none is lost or torn, and
// no reader sees those of one writer out of order.
TEST_F(Pipes, KeepTheOrderOfEachWriter) {
  constexpr int writers = 4, readers = 3;
  constexpr uint32_t records = 20000;
  struct Record {
    uint32_t writer, number;
  };
  int64_t fd[2];
  ok(Syspipe(fd));

  std::vector<Record> seen[readers];
  std::list<Process> writing, reading;
  for (uint32_t w = 0; w < writers; ++w) {
    writing.emplace_back([&, w] {
      std::vector<Record> some;
      for (uint32_t next = 0; next < records;) {
        some.clear();
        for (uint32_t n = 1 + next % 300; n > 0 && next < records; --n) some.push_back({w, next++});
        auto data = reinterpret_cast<const uint8_t*>(some.data());
        ok(Syswrite(fd[0], {data, some.size() * sizeof(Record)}));
      }
    });
  }
  for (int r = 0; r < readers; ++r) {
    reading.emplace_back([&, r] {
      std::vector<Record> some(777);
      auto data = reinterpret_cast<uint8_t*>(some.data());
      while (int64_t n = ok(Sysread(fd[1], {data, some.size() * sizeof(Record)}))) {
        seen[r].insert(seen[r].end(), some.begin(), some.begin() + n / int64_t(sizeof(Record)));
      }
    });
  }
  writing.clear();
  ok(Sysclose(fd[0]));
  reading.clear();

  std::vector<uint32_t> count(writers * records);
  for (const auto& one : seen) {
    int64_t last[writers] = {-1, -1, -1, -1};
    for (Record r : one) {
      ASSERT_LT(r.writer, uint32_t(writers));
      ASSERT_GT(r.number, last[r.writer]);
      last[r.writer] = r.number;
      ++count[r.writer * records + r.number];
    }
  }
  EXPECT_EQ(std::ranges::count(count, 1u), writers * records);
}

}  // namespace
}  // namespace kern
