// Names and system calls.
#pragma once

#include <atomic>
#include <string_view>

#include "base/error.h"
#include "pkg/kern/dev.h"

namespace kern {

// What a name is resolved for.
enum Access {
  Aaccess,  // stat, wstat
  Abind,    // the source of a bind
  Atodir,   // change of directory
  Aopen,
  Amount,  // a mount point
  Acreate,
  Aremove,
  Aunmount,  // the member to unmount
};
ChanRef Namec(std::string_view name, Access amode, int omode = 0, uint32_t perm = 0);

// Walks names from c and puts the result in its place. On failure c stays, the
// text is in up->Errstr, and nerror is the number of the failing name.
bool Walk(ChanRef& c, Names names, bool nomount, int* nerror = nullptr);

// The name up to its first NUL, if it may be used as one.
std::string_view validname0(std::string_view name, bool slashok);
// Raises `error: 'the first n bytes of name'`.
[[noreturn]] void Namelenerror(std::string_view name, size_t n, std::string_view error);
Dir Dirchanstat(Chan& c);

// Raises unless these bytes are one packed entry with a name that may be used.
void Validstat(Bytes entry);

// Descriptors of the calling process.
int Newfd(ChanRef c, int mode);  // the lowest free one; raises when there is none
// The channel of a descriptor that allows this access (-1: any). chkmnt refuses
// one that carries the messages of a mount.
ChanRef Fdtochan(int64_t fd, int mode, bool chkmnt);
bool fdclose(Fgrp& f, int64_t fd);  // false when it is not open

// Posted services of one user belong to another from now on.
void srvrenameuser(std::string_view from, std::string_view to);

// The result of a system call; with an error it is -1, all ones or empty, and
// up->Syserrstr holds the text.
template <class T>
struct Sysresult {
  T Value;
  base::Err Error;
};
using Sysint = Sysresult<int64_t>;

// System calls. They need a process, run its Sysenter first, and raise nothing.
Sysint Sysbind(std::string_view what, std::string_view onto, int64_t flag);
Sysint Syschdir(std::string_view path);
Sysint Sysclose(int64_t fd);
Sysint Syscreate(std::string_view name, int64_t mode, uint32_t perm);
Sysint Sysdup(int64_t fd0, int64_t fd1);  // fd1 -1: any free one
Sysint Sysfstat(int64_t fd, Buffer buf);
Sysint Sysfwstat(int64_t fd, Bytes entry);
Sysint Sysmount(int64_t fd, int64_t afd, std::string_view onto, int64_t flag,
                std::string_view spec);
Sysint Sysunmount(std::string_view what, std::string_view from);  // what empty: all
Sysint Sysopen(std::string_view name, int64_t mode);
Sysint Syspipe(int64_t (&fd)[2]);
// Offset -1: the channel's own, which advances.
Sysint Syspread(int64_t fd, Buffer buf, int64_t offset);
Sysint Syspwrite(int64_t fd, Bytes data, int64_t offset);
Sysint Sysread(int64_t fd, Buffer buf);
Sysint Syswrite(int64_t fd, Bytes data);
Sysint Sysremove(std::string_view path);
Sysint Sysseek(int64_t fd, int64_t offset, int64_t whence);
Sysint Sysstat(std::string_view name, Buffer buf);
Sysint Syswstat(std::string_view name, Bytes entry);
Sysresult<std::string> Sysfd2path(int64_t fd);
Sysresult<uint64_t> Sysrendezvous(uint64_t tag, uint64_t value);

// System calls made by guest programs so far.
extern std::atomic<uint64_t> Syscalls;

// The mount driver. Starts a 9P conversation on c and returns the root of the
// tree that it serves; ac is an authenticated channel, or null.
ChanRef Mntattach(Chan& c, Chan* ac, std::string_view spec, int flags);
// The messages' channel of m is gone.
void Muxclose(Mnt* m);

}  // namespace kern
