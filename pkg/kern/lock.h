// Waiting and locking.
//
// Kernel code waits for a condition by sleeping on a Rendez and is woken by
// whoever makes the condition true. A note, or the quiesce flag, ends the wait
// with "interrupted". Waits for the host (a socket, a pipe, the terminal) go
// through Hostwait, so a note ends them too.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <type_traits>

#include "base/sync.h"

namespace kern {

struct Proc;

// For short sections that neither sleep nor call a device.
using Lock = std::mutex;

// For sections that may sleep. Served in the order of asking; not re-entrant.
// Works with std::lock_guard and std::unique_lock. Any task may use it, and
// another than the taker may release it.
class QLock {
 public:
  void lock() { token_.take(); }
  bool try_lock() { return token_.trytake(); }
  void unlock() { token_.give(); }
  // Like lock(), but a note ends the wait with "interrupted", so that a process
  // can be killed while another holds the lock across a long wait.
  void lockintr();

 private:
  base::Token token_;
};

// Holds q until the end of the block, taken with lockintr().
inline std::unique_lock<QLock> Eqlock(QLock& q) {
  q.lockintr();
  return std::unique_lock(q, std::adopt_lock);
}

// Many readers or one writer; readers that come while a writer waits queue
// behind it. Works with std::shared_lock and std::unique_lock. A reader must not
// ask for it again while it holds it.
class RWLock {
 public:
  void lock_shared();
  void unlock_shared();
  void lock();
  void unlock();

 private:
  QLock enter_;                 // held by a writer from its waiting on; later readers queue here
  std::atomic<int> state_ = 0;  // readers inside, and a large number for a writer
};

// A place to sleep on, for one process at a time.
struct Rendez {
  Lock Lk;
  Proc* P = nullptr;
};

// Sleeps until cond() holds; raises "interrupted" for a note, and for the
// quiesce flag while cond() does not hold. cond runs with r.Lk held, again after
// each wakeup: it only reads, and takes no lock that is held over a Wakeup(r).
void Sleepuntil(Rendez& r, bool (*cond)(void*), void* arg);
template <class F>
void Sleep(Rendez& r, F&& cond) {
  using Cond = std::remove_reference_t<F>;
  Sleepuntil(
      r, [](void* f) -> bool { return (*static_cast<Cond*>(f))(); },
      const_cast<void*>(static_cast<const void*>(&cond)));
}
// Wakes the process asleep on r and returns it, if there is one. The caller has
// made the condition true before, and holds no lock that the condition takes.
Proc* Wakeup(Rendez& r);

// Posts a pending note to p: ends its sleep, rendezvous or host wait, or the next one.
void Procinterrupt(Proc& p);
void procintr(Proc& p);  // the same without the note
bool takenote(Proc& p);  // whether one was pending; it is no more

// One wait of the calling process, and its end, now or in advance.
void Procsleep();
void Procwakeup(Proc& p);

// Waits until the host's descriptor has one of the poll(2) events and returns
// those it has; 0 when the time ran out (negative: no limit). fd -1 only waits.
// A note raises "interrupted". Without a process it just polls.
short Hostwait(int fd, short events,
               std::chrono::milliseconds limit = std::chrono::milliseconds(-1));
void Hostwake(Proc& p);  // makes p's Hostwait, if it is in one, look for a note

}  // namespace kern
