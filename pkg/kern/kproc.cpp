// The life of kernel processes: what they start with, and how they end.
//
// A process runs on one task. When its function returns, fails or is left by
// Pexit, the stack has unwound and gives up no more locks and channels of its
// own; only then are the groups and directories released, since closing the
// last descriptor of a file may block.

#include <atomic>
#include <exception>
#include <thread>

#include "base/task.h"
#include "pkg/kern/kern.h"

namespace kern {

std::shared_ptr<Proc> Procinit0() {
  auto p = Newproc();
  p->Fgrp = Dupfgrp(nullptr);
  p->Rgrp = Newrgrp();
  p->Pgrp = Newpgrp();
  Setproc(p.get());

  // Names resolved from here print as "/...", not as "#/...".
  p->Slash = Namec("#/", Atodir);
  p->Slash->Path = Newpath("/");
  p->Dot = Cclone(*p->Slash);
  return p;
}

std::shared_ptr<Proc> Kproc(std::string_view name, std::function<void()> fn) {
  auto p = Newproc();
  p->Fn = std::move(fn);
  p->Slash = Cclone(*up->Slash);
  p->Dot = Cclone(*up->Dot);
  p->Rgrp = up->Rgrp.share();
  p->Pgrp = up->Pgrp.share();
  p->Fgrp = up->Fgrp.share();
  p->Egrp = up->Egrp.share();
  p->Text = Kstrcpy(name, KNAMELEN);
  p->User = up->User;
  Osproc(p);
  return p;
}

// The life of a process on its task.
static void tramp(Proc& p) {
  Setproc(&p);
  try {
    if (base::Err err = Waserrorfn(p.Fn))
      Print("kproc {}: unhandled error: {}\n", p.Text, err.text());
  } catch (const base::TaskEnd&) {
  }
  Procleave();
  Setproc(nullptr);
}

// A program that starts others without an end would take all tasks and memory of the host, also
// from what its user runs beside this.
static constexpr int kMostprocs = 2000;
static constinit std::atomic<int> procs = 0;

void Osproc(std::shared_ptr<Proc> p) {
  auto fail = [] {
    procs--;
    Error("no free processes");
  };
  if (++procs > kMostprocs) fail();
  try {
    base::spawn(p->Text, [p] { tramp(*p), procs--; }).detach();
  } catch (const std::exception&) {  // the host has no more of something
    fail();
  }
  std::this_thread::yield();
}

// Releases something that others may look at, without the lock.
template <class T>
static void letgo(Handle<T>& h) {
  Handle<T> gone;
  std::lock_guard lock(up->Grplk);
  gone = std::move(h);
}

void Procclose() { letgo(up->Fgrp); }

// Closing a file may need the environment that it lies in.
void Procleave() {
  letgo(up->Pgrp);
  letgo(up->Rgrp);
  Procclose();
  letgo(up->Egrp);
  letgo(up->Dot);
  letgo(up->Slash);
}

void Pexit() { throw base::TaskEnd{}; }

}  // namespace kern
