// The life of a guest process: it runs in time slices until it exits, and then
// leaves a record for its parent.
//
// A slice ends after a number of instructions. Other processes of the same memory
// that wait for the token then go first. Between two instructions the emulator asks
// check() whether to go on: after every system call, and when another task has set
// Pending. That is where notes arrive and where a paused process stops.

#include <algorithm>
#include <map>

#include "pkg/guest/guest.h"
#include "pkg/kern/kern.h"

namespace guest {

namespace {

constexpr uint64_t quantum = 20000;  // instructions in a time slice

struct Table {
  std::mutex mu;
  std::map<int64_t, ProcRef> procs;
};

// Never destroyed: processes may run until the program has ended.
Table& ptab() {
  static Table* table = new Table;
  return *table;
}

int64_t nanoseconds(Clock::duration d) { return std::chrono::nanoseconds(d).count(); }

}  // namespace

// ---- The process table ----

ProcRef lookproc(int64_t pid) {
  std::lock_guard lock(ptab().mu);
  auto it = ptab().procs.find(pid);
  return it == ptab().procs.end() ? nullptr : it->second;
}

std::vector<int64_t> pids() {
  std::lock_guard lock(ptab().mu);
  std::vector<int64_t> all;
  for (auto& entry : ptab().procs) all.push_back(entry.first);
  return all;
}

void Proc::enter() {
  std::lock_guard lock(ptab().mu);
  ptab().procs[Pid] = shared_from_this();
}

void Proc::leave() {
  std::lock_guard lock(ptab().mu);
  auto it = ptab().procs.find(Pid);
  if (it != ptab().procs.end() && it->second.get() == this) ptab().procs.erase(it);
}

// ---- Running ----

Proc::Proc(std::shared_ptr<kern::Proc> kp)
    : Kp(std::move(kp)), Pid(Kp->Pid), waits(std::make_shared<Waits>(Pid)) {
  CPU.SVC = [this](arm::CPU&) { syscall(); };
}

Result<ProcRef> Exec(std::string_view name, std::vector<std::string> argv) {
  if (!kern::up) return Err("guest.Exec: not on a kern Proc");
  kern::up->Deadline = kern::Never;  // a note may have ended its last program
  auto p = std::make_shared<Proc>(kern::up->shared_from_this());
  p->setNoteg(std::make_shared<Noteg>(p->Pid));
  if (Err err = p->exec(std::string(name), std::move(argv))) return err;
  p->enter();
  return p;
}

void Proc::acquire() {
  if (held) return;
  sp->tok.take();
  held = true;
}

void Proc::release() {
  if (!held) return;
  CPU.ClearExclusive();
  held = false;
  sp->tok.give();
}

void Proc::run() {
  const std::function<bool()> stop = [this] { return check(); };
  Kp->Sysenter = [this] { release(); };
  acquire();
  while (!exited) {
    try {
      waitpaused();
      CPU.Limit = CPU.Steps + quantum;
      if (Err trap = CPU.Run(stop)) {
        postnote("sys: trap: " + trap.text(), true);
        check();
      }
      if (held && sp->tok.wanted()) {
        release();
        acquire();
      }
    } catch (const std::bad_alloc&) {
      CPU.Mem = nullptr;  // the end takes a little
      pexit("no free memory");
    }
  }
  release();
  Kp->Sysenter = nullptr;
}

bool Proc::check() {
  if (!exited) donotify();
  if (!exited) waitpaused();
  return exited;
}

// ---- The end ----

void Proc::pexit(std::string_view message) {
  if (exited) return;
  release();
  status = message;
  Kp->Quiesce = false;
  alarm(0);
  {
    std::lock_guard lock(notemu);
    if (notified && Kp->Deadline.load() == kern::Never) Kp->Deadline = Clock::now() + patience;
  }

  // Closing a file may mean to wait for its server, so notes still reach the process. And
  // whoever reads the other end of a pipe sees its end before the parent hears of this one.
  if (forked) {
    kern::Procleave();
  } else {
    kern::Procclose();
  }
  leave();
  exited = true;
  {
    std::lock_guard lock(waits->wmu);
    waits->dead = true;
  }

  if (!parent) return;
  std::string why;
  if (!status.empty()) why = fmt::format("{} {}: {}", program.Text, Pid, status);
  Times t = times();
  {
    std::scoped_lock lock(waits->wmu);
    t.user += waits->ctimes.user;
    t.sys += waits->ctimes.sys;
  }
  std::string record = fmt::format("{} {} {} {} {}", Pid, t.user, t.sys, t.real, quote(why));
  {
    std::lock_guard lock(parent->wmu);
    parent->ctimes.user += t.user;
    parent->ctimes.sys += t.sys;
    parent->ctimes.real += t.real;
    if (!parent->dead) parent->waitq.push_back(std::move(record));
    parent->nchild--;
  }
  parent->kick.post();
}

Result<std::string> Proc::await() {
  release();
  for (;;) {
    {
      std::lock_guard lock(waits->wmu);
      if (!waits->waitq.empty()) {
        std::string record = std::move(waits->waitq.front());
        waits->waitq.pop_front();
        return record;
      }
      if (waits->nchild == 0) return Err("no living children");
    }
    if (interrupted()) return Err(std::string(kern::Eintr));
    waits->kick.wait();
  }
}

Sysint Proc::sleep(int64_t ms) {
  if (ms <= 0) return done();
  release();
  auto until = Clock::now() + std::chrono::milliseconds(ms);
  while (!interrupted()) {
    if (Clock::now() >= until) return done();
    waits->kick.wait(until);
  }
  return fail(kern::Eintr);
}

void Kick::post() {
  std::lock_guard lock(mu_);
  posted_ = true;
  cond_.notify_one();
}

void Kick::wait(Clock::time_point until) {
  base::soon([&] { return posted_.load(); });
  std::unique_lock lock(mu_);
  cond_.wait_until(lock, until, [&] { return posted_.load(); });
  posted_ = false;
}

// ---- What others see ----

Times Proc::times() const {
  auto ms = [](int64_t ns) { return ns / 1'000'000; };
  int64_t now = nanoseconds(Clock::now().time_since_epoch()), began = insys;
  Times t;
  t.real = ms(now - nanoseconds(start.time_since_epoch()));
  t.sys = ms(sysns) + (began ? ms(now - began) : 0);
  t.user = std::max<int64_t>(0, t.real - t.sys);
  return t;
}

int64_t Program::memKB() const {
  int64_t size = 0;
  for (const Seginfo& s : segs) size += s.top - s.base;
  return size / 1024;
}

std::string quote(std::string_view text) {
  bool plain = std::ranges::all_of(text, [](uint8_t c) { return c >= '!' && c != '\''; });
  if (plain && !text.empty()) return std::string(text);
  std::string quoted = "'";
  for (char c : text) quoted.append(c == '\'' ? 2 : 1, c);
  return quoted + "'";
}

}  // namespace guest
