// Every guest process is a directory, named by its number, with files that tell of
// it and take orders: ps and kill are scripts over them.
//
// A file's qid path is the process's number and the file's place in the table below.
// The texts are made anew for each read. Those of fd and ns come a line at a time,
// since they may change between two reads; a channel remembers its place in them.

#include "pkg/guest/devproc.h"

#include <algorithm>
#include <shared_mutex>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"
#include "pkg/guest/guest.h"
#include "pkg/kern/kern.h"
#include "pkg/kern/pgrp.h"

namespace guest {

using namespace kern;

namespace {

// clang-format off
enum File {
  Qargs = 1, Qctl, Qfd, Qnote, Qnoteid, Qnotepg, Qns, Qppid, Qsegment, Qstatus, Qtext, Qwait,
};
// clang-format on

constexpr struct {
  std::string_view name;
  uint32_t perm;
} procdir[] = {
    {"args", 0660},    {"ctl", 0640},    {"fd", 0444},   {"note", 0640},
    {"noteid", 0664},  {"notepg", 0640}, {"ns", 0444},   {"ppid", 0444},
    {"segment", 0444}, {"status", 0444}, {"text", 0640}, {"wait", 0440},
};

constexpr std::string_view Eexited = "process exited";
constexpr std::string_view Ebadctl = "bad process or channel control request";

int64_t pidof(const Chan& c) { return int64_t(c.Qid.Path >> 5); }
File fileof(const Chan& c) { return File(c.Qid.Path & 31); }
Qid dirqid(int64_t pid) {
  return {.Path = uint64_t(pid) << 5, .Vers = uint32_t(pid), .Type = QTDIR};
}

ProcRef procof(const Chan& c) {
  ProcRef p = lookproc(pidof(c));
  if (!p || p->exited) Error(Eexited);
  return p;
}

int64_t decimal(std::string_view text) {
  const auto n = base::number<int64_t>(text);
  if (!n) Error(Ebadarg);
  return *n;
}

// References and copies of one's own of what another process may change at any time.
struct Belongings {
  explicit Belongings(Proc& p) {
    std::lock_guard lock(p.Kp->Grplk);
    fgrp = p.Kp->Fgrp.share();
    pgrp = p.Kp->Pgrp.share();
    dot = p.Kp->Dot.share();
  }
  FgrpRef fgrp;
  PgrpRef pgrp;
  ChanRef dot;
};

std::string userof(Proc& p) {
  std::lock_guard lock(p.Kp->Grplk);
  return p.Kp->User;
}

// The processes that there were when a listing of them began. It goes by their places
// here, which the end of one does not move.
using Listed = std::vector<int64_t>;

int procgen(Chan& c, std::string_view name, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) {
    Devdir(c, {.Type = QTDIR}, "#p", 0, Eve, 0555, dp);
    return 1;
  }

  if (c.Qid.Path != 0) {
    ProcRef p = lookproc(pidof(c));
    if (!p || i >= std::ssize(procdir)) return -1;
    int64_t length = 0;
    if (i + 1 == Qwait) {
      std::lock_guard lock(p->waits->wmu);
      length = std::ssize(p->waits->waitq);
    }
    Devdir(c, {.Path = dirqid(p->Pid).Path | uint64_t(i + 1), .Vers = c.Qid.Vers}, procdir[i].name,
           length, userof(*p), procdir[i].perm, dp);
    return 1;
  }

  int64_t pid;
  if (!name.empty()) {
    std::vector<int64_t> all = pids();
    auto named = std::ranges::find(all, name, [](int64_t n) { return std::to_string(n); });
    if (named == all.end()) return -1;
    pid = *named;
  } else {
    if (!c.Aux || i >= std::ssize(c.aux<Listed>())) return -1;
    pid = c.aux<Listed>()[size_t(i)];
  }
  ProcRef p = lookproc(pid);
  if (!p) return 0;  // gone in the meantime
  Devdir(c, dirqid(pid), std::to_string(pid), 0, userof(*p), 0555, dp);
  return 1;
}

// ---- Lines ----

// Where a channel stands in a text that is read line by line.
struct Place {
  Lock lk;
  size_t line = 0;
  int64_t offset = 0;  // where that line begins
};

// What is left of the line at this offset, of a text of whole lines.
int64_t readlines(Chan& c, Buffer buf, int64_t offset, std::string_view text) {
  Place& at = c.aux<Place>();
  std::lock_guard lock(at.lk);
  if (offset == 0 || offset != at.offset) at.line = size_t(at.offset = 0);
  for (size_t line = 0; !text.empty(); line++) {
    std::string_view s = text.substr(0, text.find('\n') + 1);
    text.remove_prefix(s.size());
    if (line < at.line) continue;
    int64_t end = at.offset + std::ssize(s);
    int64_t n = Readstr(offset - at.offset, buf, s);
    if (offset + n < end) return n;  // the line goes on
    at.line = line + 1;
    at.offset = end;
    if (n) return n;
  }
  return 0;
}

std::string pathof(const Chan* c) { return c && c->Path ? c->Path->S : ""; }

std::string fdtext(Proc& p) {
  Belongings its(p);
  if (!its.fgrp || !its.dot) return "";
  std::string text = pathof(its.dot.get()) + "\n";
  Fgrp& f = *its.fgrp;
  std::lock_guard lock(f.Lk);
  for (int fd = 0; fd <= f.Maxfd && fd < std::ssize(f.Fd); fd++) {
    const Chan* c = f.Fd[size_t(fd)].C.get();
    if (!c) continue;
    std::string device;
    base::appendrune(device, base::Rune(Device(*c).Dc));
    text += fmt::format("{:3} {:.2} {} {:4} ({:016x} {} {:02x}) {:5} {:8} {}\n", fd,
                        "r w rw"sv.substr(size_t(c->Mode & 3) * 2), device, c->Dev, c->Qid.Path,
                        c->Qid.Vers, c->Qid.Type, c->Iounit, c->Offset.load(), pathof(c));
  }
  return text;
}

std::string nstext(Proc& p) {
  Belongings its(p);
  if (!its.pgrp || !its.dot) Error(Eexited);
  std::string text;
  {
    std::shared_lock lock(its.pgrp->Ns);
    for (const Mount& m : its.pgrp->Mntorder) {
      std::string flag = m.Mflag ? "-" : "";
      for (auto [bit, letter] :
           {std::pair(MAFTER, 'a'), {MBEFORE, 'b'}, {MCREATE, 'c'}, {MCACHE, 'C'}})
        if (m.Mflag & bit) flag += letter;
      std::string onto = quote(pathof(m.Umh->From.get()));
      if (pathof(m.To.get()) != "#M") {
        text += fmt::format("bind {} {} {}\n", flag, quote(pathof(m.To.get())), onto);
      } else {
        text += fmt::format("mount {} {} {}", flag, quote(pathof(m.To->Mchan.get())), onto);
        text += m.Spec.empty() ? "\n" : fmt::format(" {}\n", quote(m.Spec));
      }
    }
  }
  return text + fmt::format("cd {}\n", quote(pathof(its.dot.get())));
}

// ---- Other texts ----

std::string argstext(Proc& p) {
  std::lock_guard lock(p.pmu);
  const Program& program = p.program;
  if (!program.setargs.empty()) return fmt::format("{} [{}]", program.Text, program.setargs);
  std::string text;
  for (const std::string& arg : program.args) text += (text.empty() ? "" : " ") + quote(arg);
  return text;
}

std::string segmenttext(Proc& p) {
  std::lock_guard lock(p.pmu);
  std::string text;
  for (const Seginfo& s : p.program.segs)
    text += fmt::format("{:<6} {}  {:8x} {:8x} {:4}\n", s.name, s.flag, s.base, s.top, 1);
  return text;
}

std::string statustext(Proc& p) {
  Times own = p.times(), children;
  {
    std::lock_guard lock(p.waits->wmu);
    children = p.waits->ctimes;
  }
  std::string_view state = p.psstate.load();
  if (state.empty()) state = "Running";
  std::string user = userof(p);
  std::lock_guard lock(p.pmu);
  std::string text = fmt::format("{:<27} {:<27} {:<11}", p.program.Text, user, state);
  constexpr int64_t priority = 10;  // the base and the current one
  for (int64_t n : {own.user, own.sys, own.real, children.user, children.sys, children.real,
                    p.program.memKB(), priority, priority})
    text += fmt::format(" {:11}", n);
  return text + "\n";
}

std::string waitrecord(Proc& p) {
  for (;;) {
    {
      Waits& w = *p.waits;
      std::lock_guard lock(w.wmu);
      if (!w.waitq.empty()) {
        std::string record = std::move(w.waitq.front());
        w.waitq.pop_front();
        return record;
      }
      if (w.dead) Error(Eexited);
      if (p.Kp.get() == up && w.nchild == 0) Error("no living children");
    }
    Hostwait(-1, 0, std::chrono::milliseconds(10));
  }
}

// ---- Orders ----

std::string_view notetext(std::string_view text) {
  if (text.size() >= ERRMAX) Error("read or write too large");
  return text.substr(0, text.find('\0'));
}

void closefiles(Proc& p) {
  FgrpRef f = Belongings(p).fgrp;
  if (!f) return;
  int64_t last;
  {
    std::lock_guard lock(f->Lk);
    last = f->Maxfd;
  }
  for (int64_t fd = 0; fd <= last; fd++) fdclose(*f, fd);
}

void control(Proc& p, Bytes message) {
  enum { Close, Closefiles, Kill, Interrupt, Nothing };
  static constexpr Cmdtab table[] = {
      {Close, "close", 2},         {Closefiles, "closefiles", 0}, {Kill, "kill", 0},
      {Interrupt, "interrupt", 0}, {Nothing, "fixedpri", 0},      {Nothing, "hang", 0},
      {Nothing, "nohang", 0},      {Nothing, "nointerrupt", 0},   {Nothing, "noswap", 0},
      {Nothing, "pri", 0},         {Nothing, "private", 0},       {Nothing, "wired", 0},
  };
  Cmdbuf cb = Parsecmd(message);
  auto cmd = std::ranges::find_if(
      table, [&](const Cmdtab& t) { return !cb.F.empty() && t.Cmd == cb.F[0]; });
  if (cmd == std::end(table) || (cmd->Narg && cmd->Narg != cb.F.size())) Error(Ebadctl);
  switch (cmd->Index) {
    case Close: {
      int64_t fd = decimal(cb.F[1]);
      if (FgrpRef f = Belongings(p).fgrp) fdclose(*f, fd);
      return;
    }
    case Closefiles:
      return closefiles(p);
    case Kill:
      return p.kill();
    case Interrupt:
      return Procinterrupt(*p.Kp);
  }
}

void changenoteid(Proc& p, std::string_view text) {
  int64_t id = decimal(base::trim(text));
  if (id <= 0) Error(Ebadarg);
  if (id == p.noteg()->id) return;
  if (id == p.Pid) return p.setNoteg(std::make_shared<Noteg>(id));
  for (int64_t pid : pids()) {
    ProcRef other = lookproc(pid);
    if (!other || userof(*other) != userof(p)) continue;
    if (NotegRef group = other->noteg(); group->id == id) return p.setNoteg(std::move(group));
  }
  Error(Eperm);
}

// ---- The device ----

ChanRef procopen(ChanRef c, int omode) {
  if (Isdir(*c)) return Devopen(std::move(c), omode, {}, procgen);
  ProcRef p = procof(*c);
  int access = omode & ~(OTRUNC | OCEXEC | ORCLOSE);
  if (access > OEXEC) Error(Ebadarg);
  bool reads = access == OREAD || access == OEXEC;
  switch (fileof(*c)) {
    case Qtext: {
      if (!reads) Error(Eperm);
      std::string path;
      {
        std::lock_guard lock(p->pmu);
        path = p->program.textpath;
      }
      return Namec(path, Aopen, OREAD);
    }
    case Qfd:
    case Qns:
      c->Aux = std::make_shared<Place>();
      [[fallthrough]];
    case Qppid:
    case Qsegment:
    case Qstatus:
      if (!reads) Error(Eperm);
      break;
    case Qnotepg:
      if (access != OWRITE) Error(Eperm);
      break;
    default:
      break;
  }
  c->Qid.Vers = uint32_t(p->Pid);
  return Devopen(std::move(c), omode, {}, procgen);
}

int64_t procread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) {
    if (c.Qid.Path == 0 && c.Dri == 0) c.Aux = std::make_shared<Listed>(pids());
    return Devdirread(c, buf, {}, procgen);
  }
  ProcRef p = procof(c);
  auto text = [&](std::string_view s) { return Readstr(offset, buf, s); };
  switch (fileof(c)) {
    case Qargs:
      return text(argstext(*p));
    case Qctl:
      return text(fmt::format("{:11} ", p->Pid));
    case Qfd:
      return readlines(c, buf, offset, fdtext(*p));
    case Qnote:
    case Qnotepg:
      return 0;
    case Qnoteid:
      return text(fmt::format("{:11} ", p->noteg()->id));
    case Qns:
      return readlines(c, buf, offset, nstext(*p));
    case Qppid:
      return text(fmt::format("{:11} ", p->parent ? p->parent->Pid : 0));
    case Qsegment:
      return text(segmenttext(*p));
    case Qstatus:
      return text(statustext(*p));
    case Qwait:
      return Readstr(0, buf, waitrecord(*p));
    case Qtext:
      break;
  }
  Error(Egreg);
}

int64_t procwrite(Chan& c, Bytes data, int64_t) {
  if (Isdir(c)) Error(Eisdir);
  ProcRef p = procof(c);
  std::string_view text = base::textof(data);
  switch (fileof(c)) {
    case Qargs: {
      std::string_view args = text.substr(0, 1024);
      std::lock_guard lock(p->pmu);
      p->program.setargs = args.substr(0, args.find_last_not_of('\n') + 1);
      break;
    }
    case Qctl:
      control(*p, data);
      break;
    case Qnote:
      p->postnote(notetext(text));
      break;
    case Qnoteid:
      changenoteid(*p, text);
      break;
    case Qnotepg:
      postgroup(p->noteg(), notetext(text));
      break;
    default:
      Error(Eperm);
  }
  return std::ssize(data);
}

}  // namespace

const Dev procdevtab = {
    .Dc = 'p',
    .Name = "proc",
    .Gen = procgen,
    .Open = procopen,
    .Read = procread,
    .Write = procwrite,
};

uint32_t parentpid(kern::Proc& kp) {
  ProcRef p = lookproc(kp.Pid);
  return p && p->parent ? uint32_t(p->parent->Pid) : 0;
}

}  // namespace guest
