// Descriptors, the edge of the kernel, and the device that shows descriptors.

#include "pkg/kern/files_test.h"

#include "pkg/kern/pgrp.h"

namespace kern {
namespace {

using Descriptors = KernTest;

TEST_F(Descriptors, AreTheLowestFreeOnes) {
  int64_t fd[2];
  ok(Syspipe(fd));
  EXPECT_EQ(fd[0], 0);
  EXPECT_EQ(fd[1], 1);
  for (int64_t want = 2; want <= 20; ++want) EXPECT_EQ(ok(Sysdup(0, -1)), want);  // grows the table
  EXPECT_EQ(up->Fgrp->Fd.size(), 40u);
  ok(Sysclose(3));
  ok(Sysclose(20));
  EXPECT_EQ(up->Fgrp->Maxfd, 19);
  EXPECT_EQ(ok(Sysopen("/", OREAD | OCEXEC)), 3);
  EXPECT_EQ(up->Fgrp->Fd[3].Flag, CCEXEC);
  EXPECT_EQ(ok(Sysdup(0, 3)), 3);
  EXPECT_EQ(up->Fgrp->Fd[3].Flag, 0);
  EXPECT_EQ(ok(Sysdup(3, 3)), 3);

  EXPECT_EQ(ok(Sysdup(0, 59)), 59);
  for (int64_t bad : {-2, 80, INT32_MAX}) EXPECT_EQ(failed(Sysdup(0, bad)), Ebadfd) << bad;
  for (int64_t bad : {-1, 41, 5000}) EXPECT_EQ(failed(Sysclose(bad)), Ebadfd) << bad;
}

TEST_F(Descriptors, ManyAreWarnedOfAndTheTableHasAnEnd) {
  int64_t fd[2];
  ok(Syspipe(fd));
  ok(Sysdup(fd[0], 2));  // where warnings go
  for (int i = 3; i < 5000; ++i) ASSERT_EQ(Sysdup(0, -1).Value, i);
  EXPECT_EQ(failed(Sysdup(0, -1)), Enofd);
  EXPECT_EQ(failed(Syspipe(fd)), Enofd);
  for (int i = 100; i < 5000; i += 100) {
    std::string said = readsome(1);
    EXPECT_TRUE(said.ends_with(fmt::format("warning: process exceeds {} file descriptors\n", i)))
        << said;
  }
  ok(Syswrite(0, bytes("end")));
  EXPECT_EQ(readsome(1), "end");
}

TEST_F(Descriptors, AllowWhatTheyWereOpenedFor) {
  up->Egrp = Newegrp();
  put("#e/x", "");
  int64_t fds[] = {ok(Sysopen("#e/x", OREAD)), ok(Sysopen("#e/x", OWRITE)),
                   ok(Sysopen("#e/x", ORDWR))};
  struct {
    int mode;
    bool allowed[3];
  } cases[] = {
      {-1, {true, true, true}},
      {OREAD, {true, false, true}},
      {OWRITE, {false, true, true}},
      {ORDWR, {false, false, true}},
      {OREAD | OTRUNC, {false, false, true}},
      {OWRITE | OTRUNC, {false, true, true}},
  };
  for (const auto& t : cases) {
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(errorof([&] { Fdtochan(fds[i], t.mode, true); }), t.allowed[i] ? "" : Ebadusefd)
          << "mode " << t.mode << " of one opened for " << i;
    }
  }
  up->Fgrp->Fd[size_t(fds[2])].C->Flag |= CMSG;
  EXPECT_EQ(failed(Sysread(fds[2], {})), Ebadusefd);
}

TEST_F(Descriptors, AreFiles) {
  int64_t fd[2];
  ok(Syspipe(fd));
  ok(Sysdup(0, 3));
  EXPECT_EQ(list("#d"), "0 0ctl 1 1ctl 2 2ctl 3 3ctl");  // 2 is the listing itself
  int64_t again = ok(Sysopen("#d/1", OWRITE));
  EXPECT_EQ(up->Fgrp->Fd[size_t(again)].C.get(), up->Fgrp->Fd[1].C.get());

  int64_t dir = ok(Sysopen("/", OREAD));
  EXPECT_EQ(failed(Sysopen(fmt::format("#d/{}", dir), OWRITE)).substr(0, Ebadusefd.size()),
            Ebadusefd);
  int64_t ctl = ok(Sysopen(fmt::format("#d/{}ctl", dir), OREAD));
  std::string line = "          0 0x0 0x80 0x00000000           0 /\n";
  EXPECT_EQ(readsome(ctl), line);
  EXPECT_EQ(readsome(ctl, 100, 1), line.substr(1));
  EXPECT_EQ(readsome(ctl, 100, (int64_t(1) << 32) + 1), "");
  EXPECT_EQ(failed(Sysopen("#d/77", OREAD)), "file does not exist: '#d/77'");
}

TEST_F(Descriptors, FailedCallsLeaveTheirText) {
  EXPECT_EQ(failed(Sysclose(7)), Ebadfd);
  EXPECT_EQ(failed(Sysopen("/no", OREAD)), "file does not exist: '/no'");
  EXPECT_EQ(up->Errstr, Ebadfd);
  EXPECT_EQ(Sysfd2path(7).Value, "");
  up->Notepending = true;
  Sysclose(7);
  EXPECT_TRUE(up->Notepending);
  ok(Syschdir("/"));
  EXPECT_FALSE(up->Notepending);

  int entered = 0;
  up->Sysenter = [&] { ++entered; };
  Sysclose(7);
  ok(Syschdir("/"));
  EXPECT_EQ(entered, 2);
}

TEST(Edge, OnlyKernelProcessesCall) { EXPECT_THROW(Sysclose(0), base::Panicked); }

}  // namespace
}  // namespace kern
