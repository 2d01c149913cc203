// The system calls on files and name spaces.
//
// Each resolves its names or descriptors to channels and hands them to their
// devices. What a call holds, its channels and its claim on a range of a file, is
// released by its objects, so a call that fails leaves nothing behind.

#include <mutex>

#include "base/numbers.h"
#include "pkg/kern/dirread.h"
#include "pkg/kern/pgrp.h"
#include "pkg/kern/syscall.h"

namespace kern {

static void checkmode(int64_t mode, int flags) {
  if ((uint32_t(mode) & ~uint32_t(flags)) > OEXEC) Error(Ebadarg);
}

namespace {
// Part of an open file, claimed before it is written, so that processes which
// share the channel write one behind the other. What was not written goes back.
class Claim {
 public:
  Claim(Chan& c, int64_t size) : c_(c), start_(c.Offset.fetch_add(size)), left_(size) {}
  ~Claim() { c_.Offset -= left_; }
  int64_t start() const { return start_; }
  void written(int64_t n) { left_ -= n; }

 private:
  Chan& c_;
  int64_t start_;
  int64_t left_;
};
}  // namespace

static int64_t readfile(Chan& c, Buffer buf, std::optional<int64_t> at) {
  int64_t offset = at.value_or(c.Offset);
  if (offset < 0) Error(Enegoff);
  int64_t n = Device(c).Read(c, buf, offset);
  if (!at) c.Offset += n;
  return n;
}

static int64_t writefile(Chan& c, Bytes data, int64_t offset) {
  if (offset < 0) Error(Enegoff);
  return Device(c).Write(c, data, offset);
}

// An offset of -1 is the channel's own, which then advances.
static std::optional<int64_t> given(int64_t offset) {
  return offset == -1 ? std::nullopt : std::optional(offset);
}

static int64_t seek(Chan& c, int64_t offset, int64_t whence) {
  if (Device(c).Dc == '|') Error("seek on a stream");
  if (whence < 0 || whence > 2) Error(Ebadarg);
  // Reading a directory at 0 starts again; nothing else is a place in it.
  if (Isdir(c) && (whence != 0 || offset != 0)) Error(Eisdir);

  int64_t length = whence == 2 ? Dirchanstat(c).Length : 0;
  int64_t now = c.Offset, next;
  do {
    next = base::wrapadd(offset, whence == 1 ? now : length);
    if (next < 0) Error(Enegoff);
  } while (!c.Offset.compare_exchange_weak(now, next));
  return next;
}

// A file's entry goes by the name that the file was reached by.
static int64_t stat(Chan& c, Buffer buf) {
  int64_t n = Device(c).Stat(c, buf);
  Dir d;
  if (!c.Path || c.Path->S.empty() || !fcall::ConvM2D(buf.first(size_t(n)), d)) return n;
  d.Name = c.Path->S.substr(c.Path->S.rfind('/') + 1);
  return fcall::ConvD2M(d, buf);
}

static int64_t wstat(Chan& c, Bytes entry) {
  if (c.Ismtpt && !fcall::entryname(entry).empty()) {
    std::string_view path = c.Path ? c.Path->S : "<nil path>"sv;
    Namelenerror(path, path.size(), "is a mount point");
  }
  return Device(c).Wstat(c, entry);
}

static void checkflag(int64_t flag) {
  if ((flag & ~int64_t(MMASK)) || (flag & MORDER) == MORDER) Error(Ebadarg);
}

static void attach(Chan& what, std::string_view onto, int64_t flag, std::string_view spec) {
  ChanRef old = Namec(onto, Amount);
  Cmount(what, *old, int(flag), spec);
}

void Validstat(Bytes entry) {
  if (fcall::Statcheck(entry) < 0) Error("malformed stat buffer");
  std::string_view name = fcall::entryname(entry);
  // Longer names are for the device to judge.
  if (name.size() < 64 && name != "/") validname0(name, false);
}

// ---- Names ----

Sysint Sysopen(std::string_view name, int64_t mode) {
  return syscall([&]() -> int64_t {
    checkmode(mode, OTRUNC | OCEXEC | ORCLOSE);
    return Newfd(Namec(name, Aopen, int(mode)), int(mode));
  });
}

Sysint Syscreate(std::string_view name, int64_t mode, uint32_t perm) {
  return syscall([&]() -> int64_t {
    checkmode(mode, OTRUNC | OCEXEC | ORCLOSE | OEXCL);
    return Newfd(Namec(name, Acreate, int(mode), perm), int(mode));
  });
}

Sysint Sysremove(std::string_view path) {
  return syscall([&]() -> int64_t {
    ChanRef c = Namec(path, Aremove);
    if (c->Ismtpt) Error("is a mount point");
    // Done or failed, removing has ended the file's use on the device's side; the
    // root device closes channels without asking anybody.
    struct Ended {
      Chan& c;
      ~Ended() { c.Type = 0; }
    } ended{*c};
    Device(*c).Remove(*c);
    return 0;
  });
}

Sysint Syschdir(std::string_view path) {
  return syscall([&]() -> int64_t {
    ChanRef dir = Namec(path, Atodir);
    std::lock_guard lock(up->Grplk);
    std::swap(up->Dot, dir);
    return 0;
  });
}

Sysint Sysstat(std::string_view name, Buffer buf) {
  return syscall([&] { return stat(*Namec(name, Aaccess), buf); });
}

Sysint Sysfstat(int64_t fd, Buffer buf) {
  return syscall([&] { return stat(*Fdtochan(fd, -1, false), buf); });
}

Sysint Syswstat(std::string_view name, Bytes entry) {
  return syscall([&] {
    Validstat(entry);
    return wstat(*Namec(name, Aaccess), entry);
  });
}

Sysint Sysfwstat(int64_t fd, Bytes entry) {
  return syscall([&] {
    Validstat(entry);
    return wstat(*Fdtochan(fd, -1, true), entry);
  });
}

// ---- Reading and writing ----

Sysint Syspread(int64_t fd, Buffer buf, int64_t offset) {
  return syscall([&] {
    ChanRef c = Fdtochan(fd, OREAD, true);
    return Isdir(*c) ? Dirread(*c, buf, given(offset)) : readfile(*c, buf, given(offset));
  });
}

Sysint Syspwrite(int64_t fd, Bytes data, int64_t offset) {
  return syscall([&] {
    ChanRef c = Fdtochan(fd, OWRITE, true);
    if (Isdir(*c)) Error(Eisdir);
    if (offset != -1) return writefile(*c, data, offset);
    Claim claim(*c, int64_t(data.size()));
    int64_t n = writefile(*c, data, claim.start());
    claim.written(n);
    return n;
  });
}

Sysint Sysread(int64_t fd, Buffer buf) { return Syspread(fd, buf, -1); }
Sysint Syswrite(int64_t fd, Bytes data) { return Syspwrite(fd, data, -1); }

Sysint Sysseek(int64_t fd, int64_t offset, int64_t whence) {
  return syscall([&] { return seek(*Fdtochan(fd, -1, true), offset, whence); });
}

// ---- Name spaces ----

Sysint Sysbind(std::string_view what, std::string_view onto, int64_t flag) {
  return syscall([&]() -> int64_t {
    checkflag(flag);
    attach(*Namec(what, Abind), onto, flag, {});
    return 0;
  });
}

Sysint Sysmount(int64_t fd, int64_t afd, std::string_view onto, int64_t flag,
                std::string_view spec) {
  return syscall([&]() -> int64_t {
    checkflag(flag);
    if (Devmasked(*up->Pgrp, Devno('M'))) Error("mount/attach disallowed");
    spec = validname0(spec, true);
    ChanRef root;
    {
      ChanRef server = Fdtochan(fd, ORDWR, false);
      ChanRef authenticated = afd >= 0 ? Fdtochan(afd, ORDWR, false) : ChanRef();
      root = Mntattach(*server, authenticated.get(), spec, int(flag) & MCACHE);
    }
    attach(*root, onto, flag, spec);
    fdclose(*up->Fgrp, fd);
    return 0;
  });
}

Sysint Sysunmount(std::string_view what, std::string_view from) {
  return syscall([&]() -> int64_t {
    ChanRef point = Namec(from, Amount);
    ChanRef mounted = what.empty() ? ChanRef() : Namec(what, Aunmount);
    Cunmount(*point, mounted.get());
    return 0;
  });
}

}  // namespace kern
