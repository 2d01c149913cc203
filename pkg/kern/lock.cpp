// Sleep, wakeup, interruption, and the locks that may be held over them.
//
// A process that sleeps is found in two places: its Rendez points at it and it
// points at its Rendez. Whoever takes it out of both, under both locks, owes it
// exactly one Procwakeup; the semaphore behind that keeps a wakeup that comes
// before the wait. So no wakeup is lost and none is left over.
//
// Lock order: a Rendez's lock, then the sleeping process's Rlock. An interrupt
// knows only the process, so it takes Rlock first and then merely tries the other.

#include "pkg/kern/lock.h"

#include <thread>

#include "pkg/kern/error.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/proc.h"

namespace kern {

void Procsleep() { up->wake.acquire(); }
void Procwakeup(Proc& p) { p.wake.release(); }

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

// ---- QLock ----

enum { Free, Taken, Wanted };  // Wanted: taken, and tasks wait

// A task in the queue. It leaves when the lock is its own, or, if it waits on
// `place`, when a note comes first.
struct QLock::Waiter {
  Waiter* next = nullptr;
  std::binary_semaphore turn{0};
  Rendez* place = nullptr;
  std::atomic<bool> mine = false;
};

bool QLock::try_lock() {
  int free = Free;
  return state_.compare_exchange_strong(free, Taken, std::memory_order_acquire);
}

void QLock::lock() {
  if (try_lock()) return;
  Waiter w;
  if (enqueue(w)) w.turn.acquire();
}

void QLock::lockintr() {
  if (!up) return lock();
  if (try_lock()) return;
  Waiter w;
  Rendez place;
  w.place = &place;
  if (!enqueue(w)) return;
  try {
    Sleep(place, [&] { return w.mine.load(); });
  } catch (const Kerror&) {
    if (!dequeue(w)) unlock();
    throw;
  }
  std::scoped_lock giverleaves(mu_);
}

// Puts w at the queue's end; false when the lock turned out to be free, and is
// now the caller's.
bool QLock::enqueue(Waiter& w) {
  std::scoped_lock lock(mu_);
  // Taken becomes Wanted only here, and only the owner frees the lock.
  for (int state = state_; state != Wanted;) {
    int next = state == Free ? Taken : Wanted;
    if (!state_.compare_exchange_weak(state, next, std::memory_order_acquire)) continue;
    if (next == Taken) return false;
    break;
  }
  (last_ ? last_->next : first_) = &w;
  last_ = &w;
  return true;
}

// Takes w out of the queue; false when the lock was given to it before.
bool QLock::dequeue(Waiter& w) {
  std::scoped_lock lock(mu_);
  if (w.mine) return false;
  Waiter* before = nullptr;
  for (Waiter* at = first_; at != &w; at = at->next) before = at;
  (before ? before->next : first_) = w.next;
  if (last_ == &w) last_ = before;
  if (!first_) state_ = Taken;
  return true;
}

void QLock::unlock() {
  int taken = Taken;
  if (state_.compare_exchange_strong(taken, Free, std::memory_order_release)) return;
  std::scoped_lock lock(mu_);
  Waiter* w = first_;
  if (!w) {  // the last one has just left the queue
    state_.store(Free, std::memory_order_release);
    return;
  }
  first_ = w->next;
  if (!first_) {
    last_ = nullptr;
    state_.store(Taken, std::memory_order_release);
  }
  if (w->place) {
    w->mine = true;
    Wakeup(*w->place);
  } else {
    w->turn.release();
  }
}

// ---- RWLock ----

void RWLock::lock_shared() {
  std::scoped_lock enter(enter_);
  std::scoped_lock lock(mu_);
  // Free for the first reader: a writer would hold enter_ too.
  if (readers_++ == 0) busy_.lock();
}

void RWLock::unlock_shared() {
  std::scoped_lock lock(mu_);
  if (--readers_ == 0) busy_.unlock();
}

void RWLock::lock() {
  enter_.lock();
  busy_.lock();
}

void RWLock::unlock() {
  busy_.unlock();
  enter_.unlock();
}

}  // namespace kern
