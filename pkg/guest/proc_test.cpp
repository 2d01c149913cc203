// Real ARM programs run on a bare kernel: each scene of tests/guest/scenes.cpp checks
// what a program may expect, and its exit message names the check that failed.

#include <sys/resource.h>

#include <cstring>
#include <filesystem>

#include "pkg/arm/buffer.h"
#include "pkg/guest/guest_test.h"
#include "tests/guest/compute.h"

namespace guest {
namespace {

using namespace std::chrono_literals;

class Scene : public GuestTest, public testing::WithParamInterface<const char*> {};

TEST_P(Scene, Plays) { EXPECT_EQ(play(GetParam()), ""); }

INSTANTIATE_TEST_SUITE_P(All, Scene,
                         testing::Values("calls", "memory", "nodata", "processes", "alarms",
                                         "repair", "saved", "floats", "semaphores", "sharing"),
                         [](auto& info) { return std::string(info.param); });

TEST_F(GuestTest, ScriptsGetTheirInterpretersArguments) {
  Running p = start({"scenes", "execs"});
  EXPECT_EQ(p.status.get(), "");
  EXPECT_EQ(p.readall(), "/boot/args\n-x\n'y\n/boot/script\none\nit's two\n1 open\n");
}

TEST_F(GuestTest, ComputesAsTheHostDoes) {
  EXPECT_EQ(start({"scenes", "computes"}).readall(), std::to_string(compute()));
}

TEST_F(GuestTest, AProgramThatHasNoMemorySaysSo) {
  Running p = start({"scenes", "toomuch"});
  EXPECT_EQ(p.readall(), "scenes: no memory\n");
  EXPECT_EQ(p.status.get(), "no memory");
}

#ifndef __SANITIZE_THREAD__  // it notes each read in memory of its own
TEST_F(GuestTest, MemoryThatIsOnlyReadTakesNone) {
  auto megabytes = [] {
    rusage used;
    getrusage(RUSAGE_SELF, &used);
    return used.ru_maxrss >> 10;
  };
  auto before = megabytes();
  arm::Buffer own(200 << 20);
  EXPECT_EQ(std::memchr(own.data(), 1, own.size()), nullptr);
  if (megabytes() > before + 100) GTEST_SKIP() << "this host gives memory to whoever reads it";
  EXPECT_EQ(play("empties"), "");
  EXPECT_LT(megabytes(), before + 100);
}
#endif

TEST_F(GuestTest, TrapInAHandlerEndsTheProcessThoughANoteWaits) {
  std::string_view trap = "sys: trap: fault write addr=0x20 pc=0x";
  EXPECT_EQ(play("trapinhandler").substr(0, trap.size()), trap);
}

TEST_F(GuestTest, KillEndsEveryWait) {
  struct {
    const char* scene;
    std::string_view call;
  } waits[] = {{"blockedread", "Pread"},           {"blockedfile", "Pread"},
               {"blockedsemaphore", "Semacquire"}, {"blockedsleep", "Sleep"},
               {"blockedawait", "Await"},          {"loop", ""}};
  for (auto [scene, call] : waits) {
    Running p = start({"scenes", scene});
    while (p.proc->psstate.load() != call) std::this_thread::yield();
    std::this_thread::sleep_for(5ms);
    p.proc->kill();
    EXPECT_EQ(p.status.get(), "sys: killed") << scene;
  }
  for (int64_t orphan : pids()) lookproc(orphan)->kill();
}

// Whoever waits for a file server, also to close what is open at the end.
TEST_F(GuestTest, ANoteEndsTheWaitForASilentServer) {
  struct {
    const char* scene;
    std::string_view call, status;
  } waits[] = {{"blockedfile", "Pread", "interrupt"}, {"blockedclose", "Exits", ""}};
  for (auto [scene, call, status] : waits) {
    Running p = start({"scenes", scene});
    while (p.proc->psstate.load() != call) std::this_thread::yield();
    std::this_thread::sleep_for(5ms);
    EXPECT_EQ(lookproc(p.proc->Pid), p.proc) << "it can be killed";
    p.proc->postnote("interrupt");
    EXPECT_EQ(p.status.get(), status) << scene;
  }
}

TEST_F(GuestTest, NotesWithoutAHandlerEndTheProcess) {
  Running p = start({"scenes", "blockedsleep"});
  std::string longnote(200, 'x');
  p.proc->postnote(longnote);
  EXPECT_EQ(p.status.get(), longnote.substr(0, 127));

  // A group's note reaches its members only.
  Running in = start({"scenes", "blockedsleep"}), out = start({"scenes", "blockedsleep"});
  postgroup(in.proc->noteg(), "interrupt");
  EXPECT_EQ(in.status.get(), "interrupt");
  EXPECT_EQ(out.status.wait_for(10ms), std::future_status::timeout);
  out.proc->kill();
}

TEST_F(GuestTest, FiveNotesWaitAndAKillComesFirst) {
  for (bool killed : {false, true}) {
    Running p = start({"scenes", "collect"});
    EXPECT_EQ(p.read(), "ready");
    Pause();
    std::this_thread::sleep_for(10ms);
    for (const char* note : {"a", "b", "c", "d", "e", "f"}) p.proc->postnote(note);
    if (killed) p.proc->kill();
    Resume();
    EXPECT_EQ(p.status.get(), killed ? "sys: killed" : "abcde");
  }
}

TEST_F(GuestTest, ReturningFromNoNoteIsFatal) { EXPECT_EQ(play("suicide"), "Suicide"); }

TEST_F(GuestTest, PausedProcessesStopAndGoOn) {
  Running p = start({"scenes", "ticker"});
  EXPECT_FALSE(p.read().empty());
  Pause();
  Pause();
  for (int i = 0; i < 3; i++) {  // a write that has begun may still end
    while (p.waiting()) p.read();
    std::this_thread::sleep_for(10ms);
  }
  EXPECT_EQ(p.waiting(), 0);
  Resume();
  EXPECT_FALSE(p.read().empty());
  p.proc->kill();
  EXPECT_EQ(p.status.get(), "sys: killed");
}

TEST_F(GuestTest, AQuiescedCallIsMadeAgain) {
  Running p = start({"scenes", "blockedread"});
  auto reach = [&](std::string_view call) {
    while (p.proc->psstate.load() != call) std::this_thread::yield();
  };
  reach("Pread");
  Pause();
  p.proc->Kp->Quiesce = true;
  kern::procintr(*p.proc->Kp);
  reach("");
  Resume();
  reach("Pread");
  p.proc->kill();
  EXPECT_EQ(p.status.get(), "sys: killed");
}

// ---- What is left behind ----

size_t entries(const char* dir) {
  return size_t(std::distance(std::filesystem::directory_iterator(dir), {}));
}
size_t megabytes() {
  size_t pages = 0;
  std::ifstream("/proc/self/statm") >> pages;
  return pages * 4096 >> 20;
}

TEST_F(GuestTest, AThousandProcessesLeaveNothingBehind) {
  play("processes");
  size_t tasks = entries("/proc/self/task"), files = entries("/proc/self/fd"), memory = megabytes();
  EXPECT_EQ(play("rounds"), "");
  for (int ms = 0; ms < 2000 && entries("/proc/self/task") > tasks; ms++)
    std::this_thread::sleep_for(1ms);
  EXPECT_LE(entries("/proc/self/task"), tasks);
  EXPECT_EQ(entries("/proc/self/fd"), files);
  EXPECT_LT(megabytes(), memory + 300);  // a process has more than 8, but for a sanitizer's own
  EXPECT_TRUE(pids().empty());
}

}  // namespace
}  // namespace guest
