#include <fcntl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "pkg/kern/files_test.h"
#include "pkg/kern/hooks.h"

namespace kern {

using Hostfds = KernTest;

TEST_F(Hostfds, APipeEndIsADescriptor) {
  int fds[2];
  ASSERT_EQ(pipe2(fds, O_CLOEXEC), 0);
  File in(Lfdfd(fds[0])), out(Lfdfd(fds[1]));
  EXPECT_EQ(ok(Syswrite(out, bytes("hello"))), 5);
  EXPECT_EQ(readsome(in, 3), "hel");
  EXPECT_EQ(readsome(in), "lo");
  EXPECT_EQ(failed(Syswrite(in, bytes("x"))), Eperm);
  EXPECT_EQ(readerror(out), Eperm);
  EXPECT_EQ(ok(Sysread(in, {})), 0);  // does not wait

  out = File();
  EXPECT_EQ(readsome(in), "");  // the end
  in = File();
  EXPECT_EQ(fcntl(fds[0], F_GETFD), -1);
}

TEST_F(Hostfds, AWriteNobodyReadsFails) {
  int fds[2];
  ASSERT_EQ(pipe2(fds, O_CLOEXEC), 0);
  const File out(Lfdfd(fds[1]));
  close(fds[0]);
  EXPECT_EQ(failed(Syswrite(out, bytes("x"))), "broken pipe");
}

// More than the socket holds, from two writers: each write comes in one piece.
TEST_F(Hostfds, WritesStayTogether) {
  int fds[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
  const File here(Lfdfd(fds[0])), there(Lfdfd(fds[1]));
  constexpr size_t kSize = 1 << 20;
  auto write = [&](char c) {
    EXPECT_EQ(ok(Syswrite(here, bytes(std::string(kSize, c)))), int64_t(kSize));
  };
  std::string all;
  {
    Process a([&] { write('a'); }), b([&] { write('b'); });
    while (all.size() < 2 * kSize) all += readsome(there);
  }
  EXPECT_TRUE(std::ranges::is_sorted(all) || std::ranges::is_sorted(all, std::greater()));
}

TEST_F(Hostfds, AWaitNeedsNoFurtherDescriptor) {
  int fds[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
  const File here(Lfdfd(fds[0])), there(Lfdfd(fds[1]));
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit none = {3, files.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  {
    Process reader([&] { EXPECT_EQ(readsome(here), "hello"); });
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    ok(Syswrite(there, bytes("hello")));
  }
  Procinterrupt(*Process([&] { EXPECT_EQ(readerror(here), Eintr); }).proc);
  setrlimit(RLIMIT_NOFILE, &files);
}

TEST_F(Hostfds, ANoteEndsAWait) {
  int fds[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
  const File fd(Lfdfd(fds[0]));
  std::string much(1 << 20, 'x');
  auto interrupted = [](std::function<void()> fn) { Procinterrupt(*Process(fn).proc); };
  interrupted([&] { EXPECT_EQ(readerror(fd), Eintr); });
  interrupted([&] {
    int64_t n = ok(Syswrite(fd, bytes(much)));  // what the socket has room for
    EXPECT_GT(n, 0);
    EXPECT_LT(n, int64_t(much.size()));
  });
  interrupted([&] { EXPECT_EQ(failed(Syswrite(fd, bytes(much))), Eintr); });
  close(fds[1]);
}

TEST_F(Hostfds, NoDescriptorIsNoFile) {
  const File fd(Lfdfd(-1));
  EXPECT_EQ(readerror(fd), "invalid argument");
  EXPECT_EQ(failed(Syswrite(fd, bytes("x"))), "invalid argument");
}

TEST_F(Hostfds, HaveNoNames) {
  EXPECT_EQ(failed(Sysopen("#L", OREAD)), Egreg);
  const File fd(Lfdfd(-1));
  uint8_t buf[100];
  EXPECT_EQ(failed(Sysfstat(fd, buf)), Egreg);
}

TEST_F(Hostfds, StorageIsEmpty) {
  std::vector<Dir> all = entries("#S");
  ASSERT_EQ(names(all), "sdctl");
  EXPECT_EQ(all[0].Mode, 0444u);
  EXPECT_EQ(all[0].Uid, Eve);
  EXPECT_EQ(get("#S/sdctl"), "");
  EXPECT_EQ(failed(Sysopen("#S/sdctl", OWRITE)), "permission denied: '#S/sdctl'");
  EXPECT_EQ(failed(Syscreate("#S/new", OWRITE, 0666)), "permission denied: '#S/new'");
}

}  // namespace kern
