#include <list>

#include "pkg/kern/files_test.h"

namespace kern {
namespace {

using Pipes = KernTest;

TEST_F(Pipes, CarryBytesBothWays) {
  int64_t fd[2];
  ok(Syspipe(fd));
  ok(Syswrite(fd[0], bytes("there")));
  ok(Syswrite(fd[1], bytes("back")));
  EXPECT_EQ(readsome(fd[0]), "back");
  EXPECT_EQ(readsome(fd[1], 3), "the");
  EXPECT_EQ(readsome(fd[1]), "re");
  EXPECT_EQ(failed(Sysseek(fd[0], 0, 0)), "seek on a stream");
}

TEST_F(Pipes, ListWhatWaitsInThem) {
  ok(Sysbind("#|", "/n", MREPL));
  int64_t data = ok(Sysopen("/n/data", ORDWR | OCEXEC | ORCLOSE));
  int64_t data1 = ok(Sysopen("/n/data1", ORDWR));
  ok(Syswrite(data, bytes("12345")));
  int64_t dir = ok(Sysopen("/n", OREAD));
  std::vector<Dir> files = entries(dir);
  EXPECT_EQ(names(files), "data data1");
  EXPECT_EQ(files[0].Length, 0);
  EXPECT_EQ(files[1].Length, 5);
  EXPECT_EQ(failed(Sysopen("/n", OWRITE)), "bad arg in system call: '/n'");

  // When both files are closed, a new conversation may begin.
  ok(Sysclose(data));
  ok(Sysclose(data1));
  data = ok(Sysopen("/n/data", ORDWR));
  data1 = ok(Sysopen("/n/data1", ORDWR));
  ok(Syswrite(data1, bytes("again")));
  EXPECT_EQ(readsome(data), "again");
}

TEST_F(Pipes, EndWhenTheOtherSideIsClosed) {
  int64_t fd[2];
  ok(Syspipe(fd));
  ok(Syswrite(fd[0], bytes("left")));
  ok(Sysclose(fd[0]));
  EXPECT_EQ(readsome(fd[1]), "left");
  EXPECT_EQ(readsome(fd[1]), "");
  EXPECT_FALSE(up->Notepending);
  EXPECT_EQ(failed(Syswrite(fd[1], bytes("x"))), Ehungup);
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
