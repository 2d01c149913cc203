// Descriptors, and the way in and out of the kernel.
//
// A process names its open channels by small numbers: places in a table that
// processes may share. The table grows a step at a time and never shrinks. Its
// lock covers the table only: channels are used and closed, and warnings are
// printed, after it is released, since all of that may call a device and wait.

#include "pkg/kern/syscall.h"

#include <algorithm>

#include "pkg/kern/pgrp.h"

namespace kern {

std::atomic<uint64_t> Syscalls = 0;

namespace {

constexpr size_t kMostslots = 5000;  // a table of this size stays as it is
constexpr int kWarnstep = 100;       // a process is warned at each hundred descriptors

// The caller's descriptors, locked. What there is to say about their number is
// said at the end, when they are no longer.
class Descriptors {
 public:
  Descriptors() { f_.Lk.lock(); }
  ~Descriptors() {
    int exceed = std::exchange(f_.Exceed, 0);
    f_.Lk.unlock();
    if (full_) Print("{}\n", Enofd);
    if (exceed) Pprint("warning: process exceeds {} file descriptors\n", exceed);
  }

  // Makes room for a descriptor; false when it is too far on.
  bool reach(size_t fd) {
    size_t size = f_.Fd.size();
    if (fd < size) return true;
    if (fd >= size + DELTAFD) return false;
    full_ = size >= kMostslots;
    if (full_) return false;
    f_.Fd.resize(size + DELTAFD);
    if (int(fd) / kWarnstep > f_.Maxfd / kWarnstep) f_.Exceed = int(fd) / kWarnstep * kWarnstep;
    return true;
  }

  // The first free descriptor from `start` on; raises when there is none.
  size_t free(size_t start) {
    size_t fd = start;
    while (fd < f_.Fd.size() && f_.Fd[fd].C) ++fd;
    if (!reach(fd)) Error(Enofd);
    return fd;
  }

  // Puts a channel into a slot and returns the one that was there.
  ChanRef put(size_t fd, ChanRef c, uint8_t flag) {
    f_.Maxfd = std::max(f_.Maxfd, int(fd));
    f_.Fd[fd].Flag = flag;
    std::swap(f_.Fd[fd].C, c);
    return c;
  }

 private:
  Fgrp& f_ = *up->Fgrp;
  bool full_ = false;
};

}  // namespace

void entercall() {
  if (!up) Panic("kern: system call from a task that is not a kernel process");
  if (up->Sysenter) up->Sysenter();
}

// Descriptors for channels, the lowest free ones in order: all or, raising, none.
static void Newfds(std::span<ChanRef> channels, uint8_t flag, int64_t* fds) {
  Descriptors table;
  size_t next = 0;
  for (size_t i = 0; i < channels.size(); ++i) {
    fds[i] = int64_t(table.free(next));
    next = size_t(fds[i]) + 1;
  }
  for (size_t i = 0; i < channels.size(); ++i)
    table.put(size_t(fds[i]), std::move(channels[i]), flag);
}

int Newfd(ChanRef c, int mode) {
  int64_t fd;
  Newfds({&c, 1}, mode & OCEXEC ? CCEXEC : 0, &fd);
  return int(fd);
}

ChanRef Fdtochan(int64_t fd, int mode, bool chkmnt) {
  ChanRef c;
  {
    Fgrp& f = *up->Fgrp;
    std::lock_guard lock(f.Lk);
    if (fd >= 0 && uint64_t(fd) < f.Fd.size()) c = f.Fd[size_t(fd)].C.share();
  }
  if (!c) Error(Ebadfd);
  if (chkmnt && (c->Flag & CMSG)) Error(Ebadusefd);
  if (mode < 0 || c->Mode == ORDWR) return c;
  if ((mode & ~OTRUNC) != c->Mode || mode == (OREAD | OTRUNC)) Error(Ebadusefd);
  return c;
}

bool fdclose(Fgrp& f, int64_t fd) {
  ChanRef c;
  std::lock_guard lock(f.Lk);
  if (fd < 0 || fd > f.Maxfd) return false;
  std::swap(c, f.Fd[size_t(fd)].C);
  while (f.Maxfd > 0 && !f.Fd[size_t(f.Maxfd)].C) --f.Maxfd;
  return bool(c);
}

Sysint Sysclose(int64_t fd) {
  return syscall([&]() -> int64_t {
    if (!fdclose(*up->Fgrp, fd)) Error(Ebadfd);
    return 0;
  });
}

Sysint Sysdup(int64_t fd0, int64_t fd1) {
  return syscall([&]() -> int64_t {
    ChanRef c = Fdtochan(fd0, -1, false);
    if (fd1 == -1) return Newfd(std::move(c), 0);
    ChanRef old;
    Descriptors table;
    if (fd1 < 0 || !table.reach(size_t(fd1))) Error(Ebadfd);
    old = table.put(size_t(fd1), std::move(c), 0);
    return fd1;
  });
}

Sysint Syspipe(int64_t (&fd)[2]) {
  return syscall([&]() -> int64_t {
    fd[0] = fd[1] = -1;
    ChanRef end[2] = {Namec("#|", Atodir)};
    end[1] = Cclone(*end[0]);
    const std::string_view names[2] = {"data", "data1"};
    for (int i = 0; i < 2; ++i) {
      if (!Walk(end[i], {&names[i], 1}, true)) Error(Egreg);
      end[i] = Device(*end[i]).Open(std::move(end[i]), ORDWR);
    }
    Newfds(end, 0, fd);
    return 0;
  });
}

Sysresult<std::string> Sysfd2path(int64_t fd) {
  return syscall([&]() -> std::string {
    ChanRef c = Fdtochan(fd, -1, false);
    return c->Path ? c->Path->S : "<nil path>";
  });
}

}  // namespace kern
