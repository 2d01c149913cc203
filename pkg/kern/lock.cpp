// Sleep, wakeup, interruption, and the locks that may be held over them.
//
// A process that sleeps is found in two places: its Rendez points at it and it
// points at its Rendez. Whoever takes it out of both, under both locks, owes it
// exactly one Procwakeup, and one that comes before the wait is kept. So no wakeup is
// lost and none is left over.
//
// Lock order: a Rendez's lock, then the sleeping process's Rlock. An interrupt
// knows only the process, so it takes Rlock first and then merely tries the other.

#include "pkg/kern/lock.h"

#include <thread>

#include "pkg/kern/error.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/proc.h"

namespace kern {

void Procsleep() { up->wake.take(); }
void Procwakeup(Proc& p) { p.wake.give(); }

bool takenote(Proc& p) {
  std::scoped_lock lock(p.Rlock);
  return std::exchange(p.Notepending, false);
}

void Sleepuntil(Rendez& r, bool (*cond)(void*), void* arg) {
  Proc& p = *up;
  for (;; Procsleep()) {
    std::scoped_lock rendez(r.Lk);
    bool ready = cond(arg);
    std::scoped_lock proc(p.Rlock);
    if (std::exchange(p.Notepending, false)) Error(Eintr);
    if (ready) return;
    if (p.Quiesce) Error(Eintr);
    if (r.P) Print("double sleep {} {}\n", r.P->Pid, p.Pid);
    p.State = Wakeme;
    p.R = &r;
    r.P = &p;
  }
}

Proc* Wakeup(Rendez& r) {
  Proc* p;
  {
    std::scoped_lock rendez(r.Lk);
    p = r.P;
    if (!p) return nullptr;
    std::scoped_lock proc(p->Rlock);
    if (p->State != Wakeme || p->R != &r) Panic("wakeup: state");
    p->State = Running;
    p->R = nullptr;
    r.P = nullptr;
  }
  Procwakeup(*p);
  return p;
}

void Procinterrupt(Proc& p) {
  {
    std::scoped_lock lock(p.Rlock);
    p.Notepending = true;
  }
  procintr(p);
}

// Takes p off the Rendez that it sleeps on, if it does.
static bool pullsleeper(Proc& p) {
  for (;; std::this_thread::yield()) {
    std::unique_lock proc(p.Rlock);
    Rendez* r = p.R;
    if (!r) return false;
    std::unique_lock rendez(r->Lk, std::try_to_lock);
    if (!rendez) continue;
    if (p.State != Wakeme || r->P != &p)
      Panic("procinterrupt: state {} {} {}", r->P != &p, p.R != r, int(p.State));
    p.State = Running;
    p.R = nullptr;
    r->P = nullptr;
    return true;
  }
}

// Takes p out of the rendezvous that it waits in, if it does.
static bool pullrendezvous(Proc& p) {
  RgrpRef group;
  {
    std::scoped_lock lock(p.Grplk);
    group = p.Rgrp.share();
  }
  if (!group) return false;
  std::scoped_lock lock(group->Lk);
  if (p.State != Rendezvous) return false;
  Proc** link = &group->Rendhash[p.Rendtag % group->Rendhash.size()];
  while (*link && *link != &p) link = &(*link)->Rendhash;
  if (!*link) return false;
  *link = p.Rendhash;
  p.Rendval = ~uint64_t(0);
  p.rendpulled = true;
  return true;
}

void procintr(Proc& p) {
  if (pullsleeper(p) || pullrendezvous(p)) {
    Procwakeup(p);
  } else {
    Hostwake(p);
  }
}

void QLock::lockintr() {
  if (!up) return lock();
  if (try_lock()) return;
  struct : base::Token::Turn {
    Rendez place;
    std::atomic<bool> mine = false;
    void come() override {
      mine = true;
      Wakeup(place);
    }
  } turn;
  if (!token_.enqueue(turn)) return;
  try {
    Sleep(turn.place, [&] { return turn.mine.load(); });
  } catch (const Kerror&) {
    if (!token_.leave(turn)) unlock();
    throw;
  }
  token_.leave(turn);  // the giver may still be at the place
}

// What a writer adds to the count of readers, from the time it waits for them.
static constexpr int kWriter = 1 << 30;

void RWLock::lock_shared() {
  int state = state_.load(std::memory_order_relaxed);
  while (state < kWriter)
    if (state_.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) return;
  std::scoped_lock behindthewriter(enter_);
  state_.fetch_add(1, std::memory_order_acquire);
}

void RWLock::unlock_shared() {
  // The last reader lets a waiting writer in.
  if (state_.fetch_sub(1, std::memory_order_release) == kWriter + 1) state_.notify_one();
}

void RWLock::lock() {
  enter_.lock();
  int state = state_.fetch_add(kWriter, std::memory_order_acquire) + kWriter;
  for (; state != kWriter; state = state_.load(std::memory_order_acquire)) state_.wait(state);
}

void RWLock::unlock() {
  state_.fetch_sub(kWriter, std::memory_order_release);
  enter_.unlock();
}

}  // namespace kern
