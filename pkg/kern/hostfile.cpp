// Waiting for a descriptor is left to Hostwait, so the descriptor itself must
// never block: another reader may take what Hostwait has seen.
//
// A read waits first and then reads, also where something may be there already: a
// named pipe that nobody has opened for writing yet has no data and looks as if
// it were at its end, but to Hostwait it is not ready.

#include "pkg/kern/hostfile.h"

#include <fcntl.h>
#include <poll.h>

#include <cerrno>

#include "pkg/kern/error.h"

namespace kern {

Hostfile::Hostfile(Fd fd) : fd_(std::move(fd)) {
  int flags = fcntl(fd_, F_GETFL);
  access_ = flags & O_ACCMODE;
  if (!(flags & O_NONBLOCK)) fcntl(fd_, F_SETFL, flags | O_NONBLOCK);
  seekable_ = lseek(fd_, 0, SEEK_CUR) >= 0;
}

// Repeats a call of the host until it is done, waiting while the host is not ready.
template <class F>
static int64_t transfer(int fd, short ready, F&& call) {
  for (;;) {
    ssize_t n = call();
    if (n >= 0) return n;
    if (errno == EAGAIN)
      Hostwait(fd, ready);
    else if (errno != EINTR)
      Oserror(errno);
  }
}

int64_t Hostfile::read(Buffer buf) {
  if (fd_ < 0) Oserror(EINVAL);
  if (access_ == O_WRONLY) Error(Eperm);
  if (buf.empty()) return 0;
  Hostwait(fd_, POLLIN);
  return transfer(fd_, POLLIN, [&] { return ::read(fd_, buf.data(), buf.size()); });
}

int64_t Hostfile::write(Bytes data) {
  if (fd_ < 0) Oserror(EINVAL);
  if (access_ == O_RDONLY) Error(Eperm);
  auto lock = Eqlock(writing_);
  size_t done = 0;
  do {
    Bytes rest = data.subspan(done);
    auto some = [&] { return ::write(fd_, rest.data(), rest.size()); };
    try {
      done += size_t(transfer(fd_, POLLOUT, some));
    } catch (const Kerror&) {
      if (done == 0) throw;
      break;
    }
  } while (done < data.size());
  return int64_t(done);
}

void Hostfile::writenow(BlockRef& b) {
  if (fd_ < 0) Oserror(EINVAL);
  std::unique_lock lock(writing_, std::try_to_lock);
  if (!lock) return;
  ssize_t n = ::write(fd_, b->Base + b->Rp, size_t(b->length()));
  if (n < 0 && errno != EAGAIN && errno != EINTR) Oserror(errno);
  b->Rp += std::max<ssize_t>(n, 0);
  if (b->length() == 0) b.reset();
}

int64_t Hostfile::readat(Buffer buf, int64_t offset) {
  if (!seekable_) return read(buf);
  return transfer(fd_, POLLIN, [&] { return pread(fd_, buf.data(), buf.size(), offset); });
}

int64_t Hostfile::writeat(Bytes data, int64_t offset) {
  if (!seekable_) return write(data);
  return transfer(fd_, POLLOUT, [&] { return pwrite(fd_, data.data(), data.size(), offset); });
}

}  // namespace kern
