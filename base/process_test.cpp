#include "base/process.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/mman.h>

#include <csignal>
#include <filesystem>

#include "base/task.h"

namespace base {
namespace {

std::string all(int fd) {
  std::string text;
  char buf[4096];
  for (ssize_t n; (n = read(fd, buf, sizeof buf)) > 0;) text.append(buf, size_t(n));
  return text;
}

std::unique_ptr<Process> shell(const std::string& line, const std::string& dir = ".",
                               int messages = -1) {
  auto started = Process::start({"sh", "-c", line}, dir, messages);
  EXPECT_TRUE(started) << started.err().text();
  return std::move(*started);
}

TEST(Process, HasThreeStreamsAndAnEnd) {
  auto program = shell("cat; pwd; echo oops >&2; exit 3", "/");
  const std::vector<uint8_t> much(1 << 20, 'x');  // more than a pipe holds
  std::thread feed = spawn("feed", [&] {
    EXPECT_FALSE(send(program->in, much));
    program->in = {};
  });
  EXPECT_EQ(all(program->out), std::string(much.begin(), much.end()) + "/\n");
  EXPECT_EQ(all(program->err), "oops\n");
  feed.join();
  EXPECT_EQ(*program->wait(), 3);
}

TEST(Process, SendsItsMessagesWhereItIsTold) {
  const Fd file(memfd_create("messages", MFD_CLOEXEC));
  auto program = shell("head -c 200000 /dev/zero >&2", ".", file);
  EXPECT_EQ(program->err, -1);
  EXPECT_EQ(*program->wait(), 0);
  EXPECT_EQ(lseek(file, 0, SEEK_END), 200000);
}

TEST(Process, EndsOfAKillFromAnyTask) {
  auto program = shell("exec sleep 1000");
  std::thread killer = spawn("killer", [&] { EXPECT_TRUE(program->kill()); });
  pollfd end{program->ended(), POLLIN, 0};
  EXPECT_EQ(poll(&end, 1, 20000), 1);
  killer.join();
  EXPECT_EQ(*program->wait(), 128 + SIGKILL);
  EXPECT_FALSE(program->kill());  // whoever may have its number now
}

TEST(Process, LeavesNothingBehind) {
  auto descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  const auto before = descriptors();
  const pid_t pid = shell("exec sleep 1000")->pid();
  EXPECT_EQ(::kill(pid, 0), -1);
  EXPECT_EQ(Process::start({"/no/such/program"}).err().text(), "no such file or directory");
  EXPECT_EQ(Process::start({"sh"}, "/no/such/folder").err().text(), "no such file or directory");
  EXPECT_EQ(descriptors(), before);
}

TEST(Process, IsNoHarmWhenItReadsNoMore) {
  signal(SIGPIPE, SIG_DFL);
  auto program = shell("exec <&-; echo closed; exec sleep 1000");
  char c;
  EXPECT_EQ(read(program->out, &c, 1), 1);
  const std::vector<uint8_t> much(1 << 20);
  EXPECT_EQ(send(program->in, much).text(), "broken pipe");
  EXPECT_EQ(send(program->in, much).text(), "broken pipe");
}

TEST(Process, IsFoundOnTheSearchPath) {
  EXPECT_TRUE(findprogram("sh").ends_with("/sh"));
  for (const char* none : {"", "no such program", "/no/such/program"})
    EXPECT_EQ(findprogram(none), "");
}

}  // namespace
}  // namespace base
