#include "pkg/fs9p/socket.h"

#include <sys/socket.h>

#include <cerrno>

#include "base/sync.h"
#include "base/text.h"

namespace fs9p {

base::Result<size_t> Socket::read(std::span<uint8_t> buf) {
  ssize_t n = 0;
  auto take = [&](int flags, int later) {
    n = recv(fd_, buf.data(), buf.size(), flags);
    return n >= 0 || errno != later;
  };
  if (!base::soon([&] { return take(MSG_DONTWAIT, EAGAIN); }))
    while (!take(0, EINTR)) continue;
  if (n < 0) return base::Err(base::hosterror(errno));
  return size_t(n);
}

base::Err Socket::write(std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    ssize_t n = send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (n >= 0)
      bytes = bytes.subspan(size_t(n));
    else if (errno != EINTR)
      return base::Err(base::hosterror(errno));
  }
  return {};
}

}  // namespace fs9p
