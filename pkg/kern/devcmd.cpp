// Programs of the host, run by guests.
//
// Opening cmd/clone gives a conversation: a directory of files about one program.
// "exec" written to ctl starts it, data and stderr are its standard streams, and
// wait tells how it ended. The conversation is free again once its files are
// closed and its program has ended; the last close kills a program that still runs.
//
// Every program has a kernel process that waits for its end. That process belongs
// to no guest: with a guest's descriptors it would keep the conversation open.
//
// Lock order: the device's lock, then a conversation's. The streams are used
// without a lock, since they block.

#include <poll.h>

#include <deque>
#include <mutex>

#include "base/bytes.h"
#include "base/once.h"
#include "base/process.h"
#include "pkg/kern/devtab.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/hostfile.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/print.h"

namespace kern {

std::atomic<bool> cmdallowed = false;

constexpr size_t Maxconv = 1000;

// The files, in the low bits of a qid's path; the conversation's number is above.
enum { Qtop, Qcmd, Qclone, Qconv, Qdata, Qstderr, Qctl, Qstatus, Qwait };
constexpr int kNumbershift = 4;
static int fileof(const Chan& c) { return int(c.Qid.Path & ((1 << kNumbershift) - 1)); }

// ---- The host's side ----

namespace {
using Program = std::shared_ptr<base::Process>;
enum { Stdin, Stdout, Stderr };
using Streams = std::array<std::shared_ptr<Hostfile>, 3>;
}  // namespace

// Waits for the end of a program, and tells it as the wait file does.
static std::string ending(base::Process& program) {
  try {
    Hostwait(program.ended(), POLLIN);
  } catch (const Kerror& e) {
    Iprint("XXX {}\n", e.Text);
    program.kill();
  }
  const auto code = program.wait();
  if (!code) return Kstrcpy("0 0 0 0 " + quote(code.err().text()), ERRMAX);
  return fmt::format("{} 0 0 0 '{}'", program.pid(), *code ? fmt::format("exit: {}", *code) : "");
}

// Starts a program in a directory, with pipes for its streams.
static Program Oscmd(std::span<const std::string> args, const std::string& dir, Streams& streams) {
  auto started = base::Process::start({args.begin(), args.end()}, dir);
  if (!started) Error(started.err().text());
  base::Process& program = **started;
  streams[Stdin] = std::make_shared<Hostfile>(std::move(program.in));
  streams[Stdout] = std::make_shared<Hostfile>(std::move(program.out));
  streams[Stderr] = std::make_shared<Hostfile>(std::move(program.err));
  return std::move(*started);
}

// ---- Conversations ----

namespace {
// What a conversation forgets when it is free again.
struct Session {
  std::string Owner = "cmd";
  uint32_t Perm = 0666;
  std::string_view State = "Closed";
  std::string Dir = ".";  // of the host, where the program starts
  std::optional<Cmdbuf> Cmd;
  Streams Fd;
  std::unique_ptr<Queue> Waitq;  // made when wait is opened
  bool Killonclose = false;
  bool Killed = false;
};

struct CmdConv : Session {
  explicit CmdConv(size_t x) : X(x) {}

  const size_t X;
  QLock L;            // guards the rest
  int Inuse = 0;      // open files
  int Count[3] = {};  // those that use each stream
  Program Child;
};

struct Conversations {
  Lock L;  // guards the list; what is in it stays for ever
  std::deque<CmdConv> Conv;
};
}  // namespace

static Conversations& cmd() { return base::sole<Conversations>(); }

static CmdConv& convof(const Qid& qid) {
  std::lock_guard lock(cmd().L);
  return cmd().Conv[qid.Path >> kNumbershift];
}

static void closeconv(CmdConv& c) { static_cast<Session&>(c) = {}; }

// Gives a free conversation to the caller.
static CmdConv& claim(CmdConv& c, std::string_view state) {
  c.Inuse = 1;
  c.Owner = up->User;
  c.Perm = 0660;
  c.State = state;
  return c;
}

static CmdConv& cmdclone() {
  std::lock_guard all(cmd().L);
  for (CmdConv& c : cmd().Conv) {
    std::unique_lock lock(c.L, std::try_to_lock);
    if (lock && c.Inuse == 0 && !c.Child) return claim(c, "Closed");
  }
  if (cmd().Conv.size() == Maxconv) Error("no free devices");
  return claim(cmd().Conv.emplace_back(cmd().Conv.size()), "Closed");
}

// Waits for a conversation's program and passes on how it ended.
static void cmdproc(CmdConv& c, base::Process& program) {
  std::string status = ending(program);
  std::lock_guard lock(c.L);
  c.Child.reset();
  if (c.Inuse == 0) return closeconv(c);
  c.State = "Done";
  if (c.Waitq) Qproduce(*c.Waitq, base::bytesof(status));
}

static void exec(CmdConv& c, Cmdbuf message) {
  std::lock_guard lock(c.L);
  if (c.Child || c.Cmd) Error(Einuse);
  c.Cmd = std::move(message);
  c.State = "Done";  // unless it starts
  if (c.Cmd->F.size() < 2) Error("read or write too small");

  auto program = Oscmd(std::span(c.Cmd->F).subspan(1), c.Dir, c.Fd);
  auto proc = Newproc();
  proc->Text = "cmdproc";
  proc->Fn = [&c, program] { cmdproc(c, *program); };
  Osproc(proc);
  c.Child = program;
  c.State = "Execute";
}

// ---- Files ----

static void describe(Chan& c, uint64_t number, int file, Dir& dp) {
  static constexpr struct {
    std::string_view name;
    uint32_t perm;
  } files[] = {{"#C", DMDIR | 0555}, {"cmd", DMDIR | 0555}, {"clone", 0666},
               {"", DMDIR | 0555},   {"data", 0},           {"stderr", 0444},
               {"ctl", 0},           {"status", 0444},      {"wait", 0444}};
  auto [name, perm] = files[file];
  Qid qid{.Path = number << kNumbershift | uint64_t(file), .Type = perm & DMDIR ? QTDIR : QTFILE};
  if (file < Qconv)
    return Devdir(c, qid, name, 0, file == Qtop ? std::string_view(Eve) : "cmd", perm, dp);

  CmdConv& v = convof(qid);
  std::lock_guard lock(v.L);
  if (file == Qdata || file == Qctl) perm = v.Perm;
  Devdir(c, qid, file == Qconv ? std::to_string(number) : std::string(name), 0, v.Owner, perm, dp);
}

static int cmdgen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  const uint64_t number = c.Qid.Path >> kNumbershift;
  const int file = fileof(c);
  if (i == DEVDOTDOT) {
    describe(c, 0, file == Qconv ? Qcmd : Qtop, dp);
  } else if (file == Qcmd) {  // the conversations, then clone
    std::unique_lock lock(cmd().L);
    const int convs = int(cmd().Conv.size());
    lock.unlock();
    if (i > convs) return -1;
    if (i == convs)
      describe(c, 0, Qclone, dp);
    else
      describe(c, uint64_t(i), Qconv, dp);
  } else if (file == Qconv) {
    if (Qdata + i > Qwait) return -1;
    describe(c, number, Qdata + i, dp);
  } else {  // the top has one entry, and a file is its own
    if (i > 0) return -1;
    describe(c, number, file == Qtop ? Qcmd : file, dp);
  }
  return 1;
}

static ChanRef cmdattach(std::string_view spec) {
  if (!cmdallowed) Error("local programs disabled; start pellago with --allow-local-programs");
  return Devattach('C', spec);
}

// Whether a file that is open in this mode is one end of a stream.
static bool uses(int file, int mode, int stream) {
  if (stream == Stderr) return file == Qstderr;
  return file == Qdata && mode != (stream == Stdin ? OREAD : OWRITE);
}

static void openfile(CmdConv& v, int file, int mode) {
  static constexpr uint32_t access[] = {4, 2, 6};  // by open mode
  std::lock_guard lock(v.L);
  uint32_t granted = up->User == v.Owner ? v.Perm >> 6 : v.Perm;
  if ((granted & access[mode]) != access[mode]) Error(Eperm);
  if (file == Qstderr && mode != OREAD) Error(Eperm);

  for (int i : {Stdin, Stdout, Stderr}) v.Count[i] += uses(file, mode, i);
  if (file == Qwait && !v.Waitq) v.Waitq = Qopen(1024, Qmsg);
  if (v.Inuse == 0)
    claim(v, "Open");
  else
    v.Inuse++;
}

static ChanRef cmdopen(ChanRef c, int omode) {
  const int mode = Openmode(omode), file = fileof(*c);
  if (file == Qclone)
    c->Qid.Path = cmdclone().X << kNumbershift | Qctl;
  else if (file >= Qdata && file != Qstatus)
    openfile(convof(c->Qid), file, mode);
  else if (mode != OREAD)
    Error(Eperm);
  return Opened(std::move(c), omode);
}

static void cmdclose(Chan& c) {
  const int file = fileof(c);
  if (!(c.Flag & COPEN) || file < Qdata || file == Qstatus) return;
  CmdConv& v = convof(c.Qid);
  std::lock_guard lock(v.L);
  for (int i : {Stdin, Stdout, Stderr}) {
    if (uses(file, c.Mode, i) && --v.Count[i] == 0) v.Fd[i].reset();
  }
  v.Inuse--;
  if (!v.Child) {
    if (v.Inuse == 0) closeconv(v);
  } else if (!v.Killed && (v.Inuse == 0 || (v.Killonclose && file == Qctl))) {
    v.Killed = v.Child->kill();
  }
}

// ---- Reading and writing ----

static std::shared_ptr<Hostfile> streamof(CmdConv& v, int stream) {
  std::lock_guard lock(v.L);
  return v.Fd[stream];
}

static std::string status(CmdConv& v) {
  std::lock_guard lock(v.L);
  std::string dir = quote(v.Dir), program = quote(v.Cmd && v.Cmd->F.size() > 1 ? v.Cmd->F[1] : "");
  return Kstrcpy(fmt::format("cmd/{} {} {} {} {}\n", v.X, v.Inuse, v.State, dir, program), 128);
}

static int64_t cmdread(Chan& c, Buffer buf, int64_t offset) {
  const int file = fileof(c);
  if (Isdir(c)) return Devdirread(c, buf, {}, cmdgen);
  if (file == Qclone) Error(Eperm);

  CmdConv& v = convof(c.Qid);
  if (file == Qctl) return Readstr(offset, buf, std::to_string(v.X));
  if (file == Qstatus) return Readstr(offset, buf, status(v));
  if (file == Qwait) return Qread(*v.Waitq, buf);
  auto stream = streamof(v, file == Qdata ? Stdout : Stderr);
  return stream ? stream->read(buf) : 0;
}

static void control(CmdConv& v, Cmdbuf message) {
  enum { CMdir, CMexec, CMkill, CMnice, CMkillonclose };
  static constexpr Cmdtab cmdtab[] = {{CMdir, "dir", 2},
                                      {CMexec, "exec", 0},
                                      {CMkill, "kill", 1},
                                      {CMnice, "nice", 0},
                                      {CMkillonclose, "killonclose", 0}};
  const int what = Lookupcmd(message, cmdtab).Index;
  if (what == CMexec) return exec(v, std::move(message));
  std::lock_guard lock(v.L);
  switch (what) {
    case CMdir:
      v.Dir = message.F[1];
      break;
    case CMkill:
      if (!v.Child) Error("not started");
      if (!v.Child->kill()) Error("kill failed");
      break;
    case CMnice:  // the host's programs all run alike
      break;
    case CMkillonclose:
      v.Killonclose = true;
      break;
  }
}

static int64_t cmdwrite(Chan& c, Bytes data, int64_t) {
  const int file = fileof(c);
  if (file != Qdata && file != Qctl) Error(Eperm);
  CmdConv& v = convof(c.Qid);
  if (file == Qctl) {
    control(v, Parsecmd(data));
    return int64_t(data.size());
  }
  auto stream = streamof(v, Stdin);
  int64_t n = stream ? stream->write(data) : 0;
  if (n == 0) Error(Ehungup);
  return n;
}

static int64_t cmdwstat(Chan& c, Bytes entry) {
  const int file = fileof(c);
  if (file != Qdata && file != Qstderr && file != Qctl) Error(Eperm);
  CmdConv& v = convof(c.Qid);
  std::lock_guard lock(v.L);
  const int64_t n = Devgive(entry, v.Owner, v.Perm);
  v.Perm &= 0777;
  return n;
}

const Dev cmddevtab = {
    .Dc = 'C',
    .Name = "cmd",
    .Gen = cmdgen,
    .Attach = cmdattach,
    .Open = cmdopen,
    .Close = cmdclose,
    .Read = cmdread,
    .Write = cmdwrite,
    .Wstat = cmdwstat,
};

}  // namespace kern
