#include "pkg/fs9p/socket.h"

#include <sys/socket.h>

#include <cerrno>

#include "base/text.h"

namespace fs9p {

base::Result<size_t> Socket::read(std::span<uint8_t> buf) {
  ssize_t n;
  auto take = [&](int flags) { return (n = recv(fd_, buf.data(), buf.size(), flags)) >= 0; };
  if (!look_.sees([&] { return take(MSG_DONTWAIT); }))
    while (!take(0))
      if (errno != EINTR) return base::Err(base::hosterror(errno));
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
