// An open descriptor of the host that kernel processes read and write.
//
// It is closed with the object. Any number of processes may use it at once. One
// that has to wait for the host, at a pipe, a socket or a terminal, waits in
// Hostwait, so a note ends it with "interrupted". Other failures raise the host's
// own text.
#pragma once

#include "pkg/kern/lock.h"
#include "pkg/kern/qio.h"

namespace kern {

class Hostfile {
 public:
  // Takes over fd, which no longer blocks then. With -1 every use fails.
  explicit Hostfile(int fd);
  Hostfile(const Hostfile&) = delete;
  Hostfile& operator=(const Hostfile&) = delete;
  ~Hostfile();

  int fd() const { return fd_; }

  // As a stream: waits until there is something to read, 0 at the end; writes all,
  // unless something ends it after a part, and keeps the bytes of a write together.
  int64_t read(Buffer buf);
  int64_t write(Bytes data);

  // At a place in the file. What has no places, like a pipe, is used as a stream.
  int64_t readat(Buffer buf, int64_t offset);
  int64_t writeat(Bytes data, int64_t offset);

 private:
  const int fd_;
  int access_;     // O_RDONLY, O_WRONLY or O_RDWR
  bool seekable_;
  QLock writing_;  // held for a write to a stream
};

}  // namespace kern
