#include "pkg/kern/lock.h"

#include <poll.h>
#include <unistd.h>

#include <shared_mutex>

#include "pkg/kern/kern_test.h"

namespace kern {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

void until(const std::function<bool()>& cond) {
  while (!cond()) std::this_thread::yield();
}
bool asleep(Proc& p) { return p.State == Wakeme; }

// Waits that a note must end, each with what ends it otherwise.
struct Wait {
  std::string_view name;
  std::function<void()> wait;
  std::function<void()> end;
};

constexpr int kNotes = 100'000;

class Interrupt : public testing::TestWithParam<Wait> {};

// Notes hit the process before, in and after its waits, which also end by
// themselves. Each note must end exactly one of them.
TEST_P(Interrupt, EveryNoteIsSeenOnce) {
  std::atomic<int> seen = 0, last = kNotes;
  Task sleeper([&] {
    while (seen < last) {
      std::string error = errorof(GetParam().wait);
      if (error.empty()) continue;
      EXPECT_EQ(error, Eintr);
      seen++;
    }
  });
  const Enough enough;
  for (int posted = 1; posted <= last; posted++) {
    if (enough) last = posted;
    for (int n = posted % 3; n > 0; n--) GetParam().end();
    for (volatile int delay = posted % 512; delay > 0;) delay = delay - 1;
    Procinterrupt(sleeper.proc());
    until([&] { return seen == posted; });
  }
}

Rendez place;
std::atomic<int> turns;
QLock qlock;
int hostpipe[2];

std::vector<Wait> waits() {
  EXPECT_EQ(pipe(hostpipe), 0);
  qlock.lock();
  return {
      {"Sleep",
       [] {
         Sleep(place, [] { return turns > 0; });
         turns = 0;
       },
       [] {
         turns = 1;
         Wakeup(place);
       }},
      {"QLock", [] { Eqlock(qlock); },
       [] {
         qlock.unlock();
         qlock.lock();
       }},
      {"Hostwait",
       [] {
         char c;
         Hostwait(hostpipe[0], POLLIN);
         EXPECT_EQ(read(hostpipe[0], &c, 1), 1);
       },
       [] {
         if (Hostwait(hostpipe[0], POLLIN, milliseconds(0))) return;
         EXPECT_EQ(write(hostpipe[1], "x", 1), 1);
       }},
  };
}

INSTANTIATE_TEST_SUITE_P(Waits, Interrupt, testing::ValuesIn(waits()),
                         [](auto& info) { return std::string(info.param.name); });

TEST(Sleep, ANotePendingWinsOverTheCondition) {
  Task([] {
    Procinterrupt(*up);
    Rendez r;
    auto sleep = [&] { Sleep(r, [] { return true; }); };
    EXPECT_EQ(errorof(sleep), Eintr);
    EXPECT_EQ(errorof(sleep), "");
    EXPECT_EQ(Wakeup(r), nullptr);
  });
}

// Two processes pass a ball; a lost wakeup would stop them.
TEST(Sleep, NoWakeupIsLost) {
  constexpr int kRounds = 100'000;
  Rendez side[2];
  std::atomic<int> ball = 0, last = kRounds;
  const Enough enough;
  auto play = [&](int me) {
    for (int round = me; round < last; round += 2) {
      Sleep(side[me], [&] { return ball == round; });
      if (me == 0 && enough) last = round + 2;
      ball++;
      Wakeup(side[!me]);
    }
  };
  {
    Task even([&] { play(0); }), odd([&] { play(1); });
  }
  EXPECT_EQ(ball, last);
}

// While a process is to be quiet, only waits whose condition holds succeed.
TEST(Sleep, QuiesceEndsWaits) {
  Rendez r;
  std::atomic<bool> ready = false;
  std::string errors[3];
  {
    Task task([&] {
      auto sleep = [&] { Sleep(r, [&] { return ready.load(); }); };
      errors[0] = errorof(sleep);
      errors[1] = errorof([] { Hostwait(-1, 0); });
      ready = true;
      errors[2] = errorof(sleep);
    });
    until([&] { return asleep(task.proc()); });
    task.proc().Quiesce = true;
    procintr(task.proc());
  }
  EXPECT_EQ(errors[0], Eintr);
  EXPECT_EQ(errors[1], Eintr);
  EXPECT_EQ(errors[2], "");
}

TEST(Hostwait, TimesOutAndReportsHangups) {
  int fd[2];
  ASSERT_EQ(pipe(fd), 0);
  auto start = steady_clock::now();
  EXPECT_EQ(Hostwait(fd[0], POLLIN, milliseconds(20)), 0);  // without a process
  EXPECT_GE(steady_clock::now() - start, milliseconds(20));
  close(fd[1]);
  Task([&] { EXPECT_EQ(Hostwait(fd[0], POLLIN), POLLHUP); });
  close(fd[0]);
}

TEST(QLock, ServesInOrderOfAskingAndAnyTaskMayRelease) {
  QLock lock;
  lock.lock();
  std::vector<int> order;  // under lock
  std::vector<std::unique_ptr<Task>> tasks;
  for (int i = 0; i < 6; i++) {
    std::atomic<bool> asking = false;
    tasks.push_back(std::make_unique<Task>([&, i] {
      asking = true;
      i % 2 ? lock.lock() : lock.lockintr();
      order.push_back(i);
      std::jthread([&] { lock.unlock(); });
    }));
    until([&] { return asking.load(); });
    std::this_thread::sleep_for(milliseconds(5));
  }
  lock.unlock();
  tasks.clear();
  EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4, 5}));
  EXPECT_TRUE(lock.try_lock());
}

// Some wait until the lock is theirs, others are driven away by notes.
TEST(QLock, KeepsItsSectionToOneTask) {
  constexpr int kRounds = 4'000;
  QLock lock;
  int64_t count = 0;  // under lock
  std::atomic<int64_t> entered = 0;
  std::atomic<int> running = 4;
  const Enough enough;
  auto work = [&](bool interruptible) {
    for (int i = 0; i < kRounds && !enough; i++) {
      auto section = [&] {
        interruptible ? lock.lockintr() : lock.lock();
        count++;
        if (i % 4 == 0) std::this_thread::yield();  // lets the others queue up
        lock.unlock();
        entered++;
      };
      errorof(section);
    }
    running--;
  };
  {
    Task a([&] { work(true); }), b([&] { work(true); }), c([&] { work(false); }),
        d([&] { work(false); });
    while (running > 0) {
      Procinterrupt(a.proc());
      Procinterrupt(b.proc());
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
  }
  EXPECT_EQ(count, entered);
  EXPECT_TRUE(lock.try_lock());
}

TEST(RWLock, AWaitingWriterGoesBeforeLaterReaders) {
  RWLock lock;
  std::vector<std::string> order;  // by the writer, then the later reader
  lock.lock_shared();
  std::jthread([&] { std::shared_lock another(lock); });  // gets in at once
  std::atomic<int> asking = 0;
  std::jthread writer([&] {
    asking++;
    std::unique_lock write(lock);
    order.push_back("writer");
  });
  until([&] { return asking == 1; });
  std::this_thread::sleep_for(milliseconds(10));
  std::jthread reader([&] {
    asking++;
    std::shared_lock read(lock);
    order.push_back("reader");
  });
  until([&] { return asking == 2; });
  std::this_thread::sleep_for(milliseconds(10));
  EXPECT_TRUE(order.empty());
  lock.unlock_shared();
  writer.join();
  reader.join();
  EXPECT_EQ(order, (std::vector<std::string>{"writer", "reader"}));
}

TEST(RWLock, ReadersNeverSeeHalfAWrite) {
  RWLock lock;
  int64_t a = 0, b = 0;  // equal under lock
  std::atomic<int> unequal = 0, writes = 0;
  const Enough enough;
  std::vector<std::jthread> tasks;
  for (int i = 0; i < 4; i++) {
    tasks.emplace_back([&] {
      for (int n = 0; n < 20'000 && !enough; n++) {
        if (n % 8 == 0) {
          std::unique_lock write(lock);
          a++, b++, writes++;
        } else {
          std::shared_lock read(lock);
          unequal += a != b;
        }
      }
    });
  }
  tasks.clear();
  EXPECT_EQ(unequal, 0);
  EXPECT_EQ(a, writes);
}

}  // namespace
}  // namespace kern
