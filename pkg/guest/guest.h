// Guest processes: ARM programs that run as kernel processes.
//
// A guest process runs on the task of its kernel process, which emulates its
// program and serves its system calls. Fields without a word on locking belong to
// that task; others reach a process through the process table.
//
// Processes that share memory take turns by their space's token: only its holder
// runs guest code or touches guest memory. It is given back during kernel calls,
// before every wait and at the end of a time slice.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync.h"
#include "base/timer.h"
#include "pkg/arm/cpu.h"
#include "pkg/kern/proc.h"
#include "pkg/kern/sys.h"

namespace fs9p {
class Server;
}

namespace guest {

using base::Err;
using base::Result;
using kern::Sysint;
using Clock = std::chrono::steady_clock;

// How long a process that has a note still waits for the answer of a file server.
inline constexpr std::chrono::milliseconds patience(500);

// How a system call ends.
inline Sysint done(int64_t value = 0) { return {value, {}}; }
inline Sysint fail(std::string_view text) { return {-1, Err(std::string(text))}; }
inline constexpr std::string_view Ebadaddr = "bad address in syscall";

struct Proc;
using ProcRef = std::shared_ptr<Proc>;

// Makes the calling task's kernel process run a program; the caller then calls
// run(), which returns when the program has ended, and reads the status. After
// that the kernel process has no descriptor group.
Result<ProcRef> Exec(std::string_view name, std::vector<std::string> argv);

// The contents of a file, read as the calling task's kernel process.
Result<std::vector<uint8_t>> readfile(const std::string& name, int mode);

// ---- All processes, for any task ----

ProcRef lookproc(int64_t pid);  // null when there is none
std::vector<int64_t> pids();    // ascending

// Between these no guest process runs. One that is in a system call stays in it,
// and stops when the call is over.
void Pause();
void Resume();
// Gives memory back to the host: the root server's cached files and what is free.
void Trim();
void setrootfs(std::shared_ptr<fs9p::Server> server);

// Quotes for the shell: unchanged unless it is empty or holds blanks, control
// characters or single quotes.
std::string quote(std::string_view text);

// ---- The parts of a process ----

// Wakes one waiting task, now or at its next wait. Posts do not add up, so the
// woken task looks again at all that it waits for.
class Kick {
 public:
  void post();
  void wait(Clock::time_point until = Clock::time_point::max());

 private:
  std::mutex mu_;
  std::condition_variable cond_;
  std::atomic<bool> posted_ = false;
};

// What processes that share memory share besides.
struct Space {
  base::Token tok;             // guards the memory, and the next
  std::vector<Kick*> waiting;  // woken when a semaphore is released
};

struct Times {  // in milliseconds
  int64_t user = 0, sys = 0, real = 0;
};

// Where the children of a process report their end. It outlives the process for as
// long as it has children.
struct Waits {
  explicit Waits(int64_t pid) : Pid(pid) {}

  const int64_t Pid;              // the parent's
  Kick kick;                      // of its waits: for children, for notes, for time, for semaphores
  std::mutex wmu;                 // guards the rest
  std::deque<std::string> waitq;  // records of exited children: pid, times, quoted message
  int nchild = 0;                 // children that have yet to report
  bool dead = false;              // nobody reads the records any more
  Times ctimes;                   // of exited children, theirs included
};

// A note group is known by its identity: there may be several with one number.
struct Noteg {
  int64_t id;
  mutable std::mutex mu = {};  // held while a note is posted, and while a process joins
};
using NotegRef = std::shared_ptr<const Noteg>;
void postgroup(const NotegRef& group, std::string_view msg);  // to each member

struct Note {
  std::string msg;
  bool sys = false;    // a trap: gets the program counter, and is fatal inside the handler
  bool exit = false;   // ends the process without asking its handler
  bool group = false;  // each member of the group gets it
};

struct Seginfo {
  std::string_view name;  // "Text", "Data" or "Stack"
  char flag;              // 'R' when read-only, else a blank
  uint32_t base, top;
};

// What is known of the program that a process runs.
struct Program {
  std::string Text;               // its name, without the path
  std::string textpath;           // the file that was loaded: a script's interpreter
  std::vector<std::string> args;  // the arguments it was started with
  std::string setargs;            // what to show in their place, if not empty
  std::vector<Seginfo> segs;

  int64_t memKB() const;
};

struct Proc : std::enable_shared_from_this<Proc> {
  explicit Proc(std::shared_ptr<kern::Proc> kp);

  // ---- For any task ----

  const std::shared_ptr<kern::Proc> Kp;
  const int64_t Pid;  // the kernel process's
  const std::shared_ptr<Waits> waits;
  std::shared_ptr<Waits> parent;  // null when nobody waits for it; set before it is in the table

  std::atomic<bool> exited = false;
  std::atomic<const char*> psstate = "";  // the name of the system call it is in, or empty

  std::mutex pmu;  // guards the next; the process's own task reads it without
  Program program;

  Times times() const;  // its own, up to now

  // Dropped when five wait.
  void postnote(std::string_view msg, bool sys = false, bool group = false);
  void kill();
  NotegRef noteg();
  void setNoteg(NotegRef group);

  // ---- For its own task ----

  void run();
  std::string status;  // the exit message, once it has ended; empty: all went well

  // Loads a program in place of the present one, which stays when that fails.
  Err exec(const std::string& name, std::vector<std::string> argv);

 private:
  friend struct Call;
  friend Result<ProcRef> Exec(std::string_view name, std::vector<std::string> argv);
  friend void Pause();

  void joingroup(Proc& from);  // for a child
  void enter();                // into the process table
  void leave();
  bool check();  // between instructions: notes, pause; true when it has ended
  void waitpaused();
  void pexit(std::string_view message);

  void acquire();  // takes the token, unless it is held
  void release();

  // System calls.
  void syscall();
  bool restarts(const Err& err);  // whether a call that failed so is made again
  struct Busy;
  void trace(uint32_t sp, uint32_t number, const Sysint& result);
  Result<std::string> await();
  Sysint brk(uint32_t addr);
  Sysint rfork(uint32_t flag);
  Sysint begin();
  Sysint sleep(int64_t ms);
  void setsegs();

  bool deliverable() const;  // whether a note waits that may come now; notemu is held
  bool interrupted();        // whether a wait must end
  void notenoticed();
  void donotify();
  bool pushnote(std::string_view text);
  Sysint noted(int32_t mode);
  uint32_t alarm(uint32_t ms);
  void ring(uint64_t number);

  int32_t* semword(uint32_t addr);
  Sysint semacquire(uint32_t addr, bool block, int64_t ms);
  Sysint semrelease(uint32_t addr, int32_t count);

  arm::CPU CPU;
  std::shared_ptr<Space> sp;
  bool forked = false;  // the kernel process ends with it
  bool held = false;    // the token
  std::string Errstr;   // of the last failed call

  const Clock::time_point start = Clock::now();
  std::atomic<int64_t> insys = 0;  // when the present system call began, or 0
  std::atomic<int64_t> sysns = 0;  // spent in earlier ones

  std::mutex notemu;  // guards what follows, up to the alarm
  std::deque<Note> queue;
  bool notified = false;  // in the handler
  NotegRef group;
  base::TimerId alarmtimer = 0;
  uint64_t alarmno = 0;       // counts alarms: a late call for an earlier one does nothing
  Clock::time_point alarmat;  // when it fires; in the past: there is none

  uint32_t handler = 0;
  uint32_t ureg = 0;     // where the state before the note is kept
  std::string lastnote;  // the text that the handler got
  struct {
    uint32_t F[64], FPSCR;
  } fpsave;  // while in the handler
};

}  // namespace guest
