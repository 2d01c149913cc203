// Rfork: new processes, and new groups of what processes share.
//
// A child runs on a task of its own, from the instruction after the call. It has
// the parent's text; its data is a copy, or the parent's own memory; its stack is
// always a copy. Its task starts last, when everything it needs is in place; before
// that, a failure releases what has been made.

#include <shared_mutex>

#include "pkg/guest/guest.h"
#include "pkg/guest/load.h"
#include "pkg/kern/kern.h"

namespace guest {

namespace {

enum Rfork : uint32_t {
  RFNAMEG = 0x1,
  RFENVG = 0x2,
  RFFDG = 0x4,
  RFNOTEG = 0x8,
  RFPROC = 0x10,
  RFMEM = 0x20,
  RFNOWAIT = 0x40,
  RFCNAMEG = 0x400,
  RFCENVG = 0x800,
  RFCFDG = 0x1000,
  RFREND = 0x2000,
  RFNOMNT = 0x4000,
};

// The groups that a process gets: shared, copied or new.
struct Groups {
  Groups(kern::Proc& from, uint32_t flag) {
    fgrp = flag & (RFFDG | RFCFDG) ? kern::Dupfgrp(flag & RFFDG ? from.Fgrp.get() : nullptr)
                                   : from.Fgrp.share();
    rgrp = flag & RFREND ? kern::Newrgrp() : from.Rgrp.share();

    pgrp = flag & (RFNAMEG | RFCNAMEG) ? kern::Newpgrp() : from.Pgrp.share();
    if (flag & RFNAMEG) kern::Pgrpcpy(*pgrp, *from.Pgrp);
    if (flag & RFCNAMEG) {
      std::shared_lock lock(from.Pgrp->Ns);
      pgrp->Devmask = from.Pgrp->Devmask;
    }
    if (flag & RFNOMNT) kern::Devmask(*pgrp, true, "|decp");

    if (flag & RFCENVG || (flag & RFENVG && from.Egrp)) {
      egrp = kern::Newegrp();
      if (flag & RFENVG) kern::Envcpy(*egrp, *from.Egrp);
    } else {
      egrp = from.Egrp.share();
    }
  }

  // Changes places with p's groups.
  void swap(kern::Proc& p) {
    std::lock_guard lock(p.Grplk);
    std::swap(fgrp, p.Fgrp);
    std::swap(pgrp, p.Pgrp);
    std::swap(rgrp, p.Rgrp);
    std::swap(egrp, p.Egrp);
  }

  kern::FgrpRef fgrp;
  kern::PgrpRef pgrp;
  kern::RgrpRef rgrp;
  kern::EgrpRef egrp;
};

std::shared_ptr<arm::Mem> copymem(const arm::Mem& from, bool shared) {
  auto to = std::make_shared<arm::Mem>();
  for (int i : {Text, Data, Stack}) {
    const std::shared_ptr<arm::Seg>& s = from.Segs()[i];
    bool same = i == Text || (i == Data && shared);
    to->Add(same ? s : std::make_shared<arm::Seg>(*s));
  }
  return to;
}

}  // namespace

Sysint Proc::rfork(uint32_t flag) {
  for (uint32_t both : {RFFDG | RFCFDG, RFNAMEG | RFCNAMEG, RFENVG | RFCENVG})
    if ((flag & both) == both) return fail(kern::Ebadarg);
  if (!(flag & RFPROC) && flag & (RFMEM | RFNOWAIT)) return fail(kern::Ebadarg);

  release();
  Groups groups(*Kp, flag);
  NotegRef noteg = flag & RFNOTEG ? nullptr : this->noteg();
  if (!(flag & RFPROC)) {
    groups.swap(*Kp);
    if (!noteg) setNoteg(std::make_shared<Noteg>(Pid));
    return done();
  }

  auto kp = kern::Newproc();
  groups.swap(*kp);
  kp->User = Kp->User;
  kp->Text = Kp->Text;
  kp->Slash = Kp->Slash.share();
  kp->Dot = Kp->Dot.share();

  auto c = std::make_shared<Proc>(kp);
  acquire();
  c->CPU.CopyRegs(CPU);
  c->CPU.R[0] = 0;
  c->CPU.R[15] = CPU.Next();
  c->CPU.Mem = copymem(*CPU.Mem, flag & RFMEM);
  c->CPU.Mem->Write32(Tospid, uint32_t(c->Pid));
  c->sp = flag & RFMEM ? sp : std::make_shared<Space>();
  release();
  {
    std::lock_guard lock(pmu);
    c->program = program;
  }
  c->handler = handler;
  if (!(flag & RFNOWAIT)) {
    c->parent = waits;
    std::lock_guard lock(waits->wmu);
    waits->nchild++;
  }
  c->setNoteg(noteg ? noteg : std::make_shared<Noteg>(c->Pid));
  {
    std::lock_guard lock(c->noteg()->mu);
    if (noteg) c->joingroup(*this);
    c->enter();
  }
  return c->begin();
}

// Starts the process's task; when there is none, undoes what is known of it.
Sysint Proc::begin() {
  forked = true;
  try {
    // The function gives up the process when it ends: the process refers to it.
    Kp->Fn = [self = shared_from_this()]() mutable { std::exchange(self, nullptr)->run(); };
    kern::Osproc(Kp);
    return done(Pid);
  } catch (...) {
    Kp->Fn = nullptr;
    leave();
    if (parent) {
      std::lock_guard lock(parent->wmu);
      parent->nchild--;
    }
    throw;
  }
}

}  // namespace guest
