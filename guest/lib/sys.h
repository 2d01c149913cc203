// The kernel as guest programs see it.
//
// A call that fails returns -1; errstr() tells why. 64-bit numbers pass as two
// words: the compiler would put them at an even place, where no call looks.
#pragma once

#include <stddef.h>
#include <stdint.h>

#include "pkg/fcall/fcall.h"

// clang-format off
enum Syscall {
  BIND = 2, CHDIR, CLOSE, DUP, ALARM, EXEC, EXITS, OPEN = 14, SLEEP = 17, RFORK = 19, PIPE = 21,
  CREATE, FD2PATH, BRK, REMOVE, NOTIFY = 28, NOTED, RENDEZVOUS = 34, UNMOUNT, SEMACQUIRE = 37,
  SEMRELEASE, SEEK, ERRSTR = 41, STAT, FSTAT, WSTAT, FWSTAT, MOUNT, AWAIT, PREAD = 50, PWRITE,
  TSEMACQUIRE, NSEC,
};
// clang-format on
extern "C" int syscall(int number, ...);

// Files.
using fcall::OREAD, fcall::OWRITE, fcall::ORDWR, fcall::OEXEC;
using fcall::OTRUNC, fcall::OCEXEC, fcall::ORCLOSE, fcall::DMDIR;
inline int open(const char* name, int mode) { return syscall(OPEN, name, mode); }
inline int create(const char* name, int mode, uint32_t perm) {
  return syscall(CREATE, name, mode, perm);
}
inline int close(int fd) { return syscall(CLOSE, fd); }
inline int dup(int fd, int onto) { return syscall(DUP, fd, onto); }
inline int pipe(int (&fd)[2]) { return syscall(PIPE, fd); }
inline int remove(const char* name) { return syscall(REMOVE, name); }
inline int chdir(const char* name) { return syscall(CHDIR, name); }
inline int fd2path(int fd, char* buf, int n) { return syscall(FD2PATH, fd, buf, n); }
inline int read(int fd, void* buf, int n) { return syscall(PREAD, fd, buf, n, -1, -1); }
inline int write(int fd, const void* buf, int n) { return syscall(PWRITE, fd, buf, n, -1, -1); }
inline int pread(int fd, void* buf, int n, int64_t at) {
  return syscall(PREAD, fd, buf, n, uint32_t(at), uint32_t(at >> 32));
}
inline int pwrite(int fd, const void* buf, int n, int64_t at) {
  return syscall(PWRITE, fd, buf, n, uint32_t(at), uint32_t(at >> 32));
}
inline int64_t seek(int fd, int64_t by, int whence) {
  int64_t at;
  return syscall(SEEK, &at, fd, uint32_t(by), uint32_t(by >> 32), whence) < 0 ? -1 : at;
}
inline int stat(const char* name, void* buf, int n) { return syscall(STAT, name, buf, n); }
inline int fstat(int fd, void* buf, int n) { return syscall(FSTAT, fd, buf, n); }
inline int wstat(const char* name, const void* entry, int n) {
  return syscall(WSTAT, name, entry, n);
}
inline int fwstat(int fd, const void* entry, int n) { return syscall(FWSTAT, fd, entry, n); }

// The name space.
enum { MREPL, MBEFORE, MAFTER, MCREATE = 4 };
inline int bind(const char* what, const char* onto, int flag) {
  return syscall(BIND, what, onto, flag);
}
inline int mount(int fd, int afd, const char* onto, int flag, const char* spec) {
  return syscall(MOUNT, fd, afd, onto, flag, spec);
}
inline int unmount(const char* what, const char* from) { return syscall(UNMOUNT, what, from); }

// Processes.
// clang-format off
enum {
  RFNAMEG = 1, RFENVG = 2, RFFDG = 4, RFNOTEG = 8, RFPROC = 0x10, RFMEM = 0x20, RFNOWAIT = 0x40,
  RFCNAMEG = 0x400, RFCENVG = 0x800, RFCFDG = 0x1000, RFREND = 0x2000, RFNOMNT = 0x4000,
};
// clang-format on
inline int rfork(int flags) { return syscall(RFORK, flags); }
inline int fork() { return rfork(RFPROC | RFFDG | RFREND); }
inline int exec(const char* name, const char* const* argv) { return syscall(EXEC, name, argv); }
[[noreturn]] void exits(const char* message);  // null or empty: all went well
[[noreturn]] void broken(const char* why);     // says it too, and needs no memory for that
extern void (*unlessbroken)();                 // what that does first, if anything
// The next exited child as "pid user sys real 'name pid: message'", without a NUL.
inline int await(char* buf, int n) { return syscall(AWAIT, buf, n); }
inline int sleep(int ms) { return syscall(SLEEP, ms); }
inline int brk(void* end) { return syscall(BRK, end); }
inline int64_t nsec() {
  int64_t now;
  syscall(NSEC, &now);
  return now;
}
// Swaps the process's error text with the one in buf.
inline int errstr(char* buf, int n) { return syscall(ERRSTR, buf, n); }
int getpid();
extern const char* argv0;  // the program's name, without its folder

// Semaphores are whole numbers in memory.
inline int semacquire(int* s, bool block = true) { return syscall(SEMACQUIRE, s, block); }
inline int tsemacquire(int* s, int ms) { return syscall(TSEMACQUIRE, s, ms); }
inline int semrelease(int* s, int count = 1) { return syscall(SEMRELEASE, s, count); }

// Notes. The handler says how to go on: NCONT where the note came, NDFLT not at all.
struct Ureg {
  uint32_t r[15], type, psr, pc;
};
enum Noted { NCONT, NDFLT, NSAVE, NRSTR };
using Notehandler = Noted (*)(Ureg* at, const char* note);
int notify(Notehandler handler);
inline int alarm(uint32_t ms) { return syscall(ALARM, ms); }
