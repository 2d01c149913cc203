// Rendezvous: two processes of a group meet at a tag and exchange a value.
//
// The first one queues itself in the tag's chain and waits. It leaves the chain
// by its partner or by an interruption, and whoever takes it out, under the
// group's lock, owes it one wakeup. An interruption sets its mark first and looks
// at the chains afterwards, so a process that looks for the mark under the
// group's lock before it queues itself misses none.

#include "pkg/kern/pgrp.h"
#include "pkg/kern/syscall.h"

namespace kern {

constexpr uint64_t kPulled = ~uint64_t(0);  // what an interrupted process gets

static bool noted() {
  std::lock_guard lock(up->Rlock);
  return up->Notepending;
}

static void setstate(ProcState state) {
  std::lock_guard lock(up->Rlock);
  up->State = state;
}

static uint64_t rendezvous(uint64_t tag, uint64_t value) {
  Proc& p = *up;
  Rgrp& group = *p.Rgrp;
  {
    std::lock_guard lock(group.Lk);
    Proc** link = &group.Rendhash[tag % group.Rendhash.size()];
    for (; Proc* partner = *link; link = &partner->Rendhash) {
      if (partner->Rendtag != tag) continue;
      *link = partner->Rendhash;
      uint64_t theirs = std::exchange(partner->Rendval, value);
      Procwakeup(*partner);
      return theirs;
    }
    if (noted()) return kPulled;
    if (p.Quiesce) Error(Eintr);
    p.Rendtag = tag;
    p.Rendval = value;
    p.Rendhash = nullptr;
    *link = &p;
    setstate(Rendezvous);
  }
  Procsleep();

  std::lock_guard lock(group.Lk);
  setstate(Running);
  // A quiesce fails the call; a note, even with a quiesce, is its result.
  if (std::exchange(p.rendpulled, false) && p.Quiesce && !noted()) Error(Eintr);
  return p.Rendval;
}

Sysresult<uint64_t> Sysrendezvous(uint64_t tag, uint64_t value) {
  return syscall([&] { return rendezvous(tag, value); });
}

}  // namespace kern
