// The dup device: the caller's open descriptors as files.
//
// Descriptor N is the file N, whose open gives the very channel behind N, and the
// file Nctl, which describes that channel in a line. A qid's path is 2N + 1 for
// the first and 2N + 2 for the second.

#include <mutex>

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

static int64_t fdof(const Chan& c) { return int64_t(c.Qid.Path - 1) / 2; }
static bool isctl(uint64_t path) { return path % 2 == 0; }

static int dupgen(Chan& c, std::string_view, Table, int i, Dir& dp) {
  if (i == DEVDOTDOT) {
    Devdir(c, c.Qid, ".", 0, Eve, DMDIR | 0555, dp);
    return 1;
  }
  if (i == 0) return 0;

  int fd = (i - 1) / 2;
  int mode;
  {
    Fgrp& f = *up->Fgrp;
    std::lock_guard lock(f.Lk);
    if (fd > f.Maxfd) return -1;
    if (!f.Fd[size_t(fd)].C) return 0;
    mode = f.Fd[size_t(fd)].C->Mode;
  }
  static constexpr uint32_t perm[] = {0400, 0200, 0600};  // by open mode
  bool ctl = isctl(uint64_t(i));
  Devdir(c, {.Path = uint64_t(i)}, fmt::format("{}{}", fd, ctl ? "ctl" : ""), 0, Eve,
         ctl ? 0400 : perm[mode], dp);
  return 1;
}

static ChanRef dupopen(ChanRef c, int omode) {
  if (Isdir(*c)) return Devopen(std::move(c), omode, {}, dupgen);
  bool ctl = isctl(c->Qid.Path);
  ChanRef behind = Fdtochan(fdof(*c), ctl ? -1 : Openmode(omode), false);
  return ctl ? Opened(std::move(c), omode) : std::move(behind);
}

static int64_t dupread(Chan& c, Buffer buf, int64_t offset) {
  if (Isdir(c)) return Devdirread(c, buf, {}, dupgen);
  ChanRef f = Fdtochan(fdof(c), -1, false);
  return Readstr(
      offset, buf,
      fmt::format("{:11o} 0x{:x} 0x{:02x} 0x{:08x} {:11} {}\n", f->Mode, f->Qid.Path, f->Qid.Type,
                  f->Qid.Vers, f->Offset.load(), f->Path ? f->Path->S : "#?"));
}

const Dev dupdevtab = {
    .Dc = 'd',
    .Name = "dup",
    .Gen = dupgen,
    .Open = dupopen,
    .Read = dupread,
};

}  // namespace kern
