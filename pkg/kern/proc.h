// Kernel processes: each runs on one task, and any code finds its own as `up`.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "base/sync.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/ref.h"

namespace kern {

inline constexpr int KNAMELEN = 28;  // a kernel process's name holds one byte less

inline constexpr auto Never = std::chrono::steady_clock::time_point::max();

enum ProcState { Running, Rendezvous, Wakeme };

// Made by Newproc. The makers and the task that runs it share it.
//
// Fields without a word on locking belong to the process's own task. The owner's
// name, the groups and the directories are changed by that task under Grplk; it
// reads them without the lock, and others copy or share them under it.
struct Proc : std::enable_shared_from_this<Proc> {
  Proc();
  ~Proc();

  uint32_t Pid;      // never reused
  std::string User;  // the owner's name
  std::string Text;  // the name shown in messages

  Lock Grplk;
  PgrpRef Pgrp;   // name space
  FgrpRef Fgrp;   // descriptors
  RgrpRef Rgrp;   // rendezvous
  EgrpRef Egrp;   // environment; none: the host's
  ChanRef Slash;  // root directory
  ChanRef Dot;    // current directory

  std::string Errstr;     // the error being raised, or raised last
  std::string Syserrstr;  // the text of the last failed system call

  std::function<void()> Sysenter;  // run on entry to every system call, if set
  std::function<void()> Fn;        // the body that Osproc starts

  // Sleeping. R and Notepending are guarded by Rlock; State is written under it
  // and read under the rendezvous group's lock too.
  Lock Rlock;
  std::atomic<ProcState> State = Running;
  Rendez* R = nullptr;  // where it sleeps
  bool Notepending = false;
  std::atomic<bool> Quiesce = false;  // while set, waits end with "interrupted"
  Rendez Sleep;                       // its own place to sleep on
  // From then on no answer of a file server is worth waiting for. Any task may set it,
  // and then posts a note.
  std::atomic<std::chrono::steady_clock::time_point> Deadline = Never;

  // Rendezvous, under the group's lock.
  uint64_t Rendtag = 0;
  uint64_t Rendval = 0;
  Proc* Rendhash = nullptr;  // the next process of the same chain
  bool rendpulled = false;

  // What Procsleep, Procwakeup and Hostwait wait on.
  base::Wakeups wake;
  std::atomic<int> wakefd = -1;  // an eventfd, made by the first Hostwait
};

// The calling task's process, or none.
extern constinit thread_local Proc* up;

// The number of the process made last.
extern std::atomic<uint32_t> pidref;

// A process without groups, owned by Eve.
std::shared_ptr<Proc> Newproc();
// Binds the calling task to p, or to none, in place of an earlier process. The
// caller keeps p alive while the task is bound.
void Setproc(Proc* p);

// The first process, bound to the calling task: no descriptors, an empty name
// space, the root device as its root.
std::shared_ptr<Proc> Procinit0();
// A process that shares the caller's groups and runs fn.
std::shared_ptr<Proc> Kproc(std::string_view name, std::function<void()> fn);
// Starts the task of a prepared process: it runs p->Fn and then ends. Raises an
// error when 2000 run already or the host has no more tasks.
void Osproc(std::shared_ptr<Proc> p);
// Releases the caller's groups and directories.
void Procleave();
// Releases its descriptors only: for a program's end on a process that goes on.
void Procclose();
// Ends a process that Osproc has started, from any depth: its stack unwinds, and
// then it leaves.
[[noreturn]] void Pexit();

uint32_t Seconds();                       // since 1970
void Randomread(std::span<uint8_t> buf);  // from the host's secure source

}  // namespace kern
