// Open files, pipes and sockets of the host.
#pragma once

#include "base/fd.h"
#include "pkg/kern/lock.h"
#include "pkg/kern/qio.h"

namespace kern {

using base::Fd;

// An open file that any number of kernel processes read and write at once. One
// that has to wait for the host, at a pipe, a socket or a terminal, waits in
// Hostwait, so a note ends it with "interrupted". Other failures raise the host's
// own text.
class Hostfile {
 public:
  explicit Hostfile(Fd fd);  // which no longer blocks then; without one every use fails

  // As a stream: waits until there is something to read, 0 at the end; writes all,
  // unless something ends it after a part, and keeps the bytes of a write together.
  int64_t read(Buffer buf);
  int64_t write(Bytes data);
  // Takes off b what can be written at once.
  void writenow(BlockRef& b);
  int fd() const { return fd_; }

  // At a place in the file. What has no places, like a pipe, is used as a stream.
  int64_t readat(Buffer buf, int64_t offset);
  int64_t writeat(Bytes data, int64_t offset);

 private:
  const Fd fd_;
  int access_;  // O_RDONLY, O_WRONLY or O_RDWR
  bool seekable_;
  QLock writing_;  // held for a write to a stream
};

}  // namespace kern
