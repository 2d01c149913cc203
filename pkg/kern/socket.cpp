// Sockets never block: whoever has to wait for one waits in Hostwait. A dial is over
// when its socket can be written, and then the socket itself knows how it went.
//
// Addresses are 16 bytes, with IPv4 in its IPv6 form. The host keeps the two families
// apart, so an address takes the form of its socket's family.

#include "pkg/kern/socket.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>

#include <cerrno>
#include <cstring>

#include "pkg/kern/error.h"

namespace kern {

constexpr auto kDialtime = std::chrono::seconds(120);

namespace {
struct Hostaddr {
  sockaddr_storage at{};
  socklen_t length = sizeof at;

  Hostaddr() = default;
  Hostaddr(const Address& a, int family) {
    if (family == AF_INET) {
      sockaddr_in in{.sin_family = AF_INET, .sin_port = htons(a.port)};
      std::memcpy(&in.sin_addr, &a.addr[ip::IPv4off], 4);
      std::memcpy(&at, &in, length = sizeof in);
    } else {
      sockaddr_in6 in{.sin6_family = AF_INET6, .sin6_port = htons(a.port)};
      std::memcpy(&in.sin6_addr, a.addr.data(), 16);
      std::memcpy(&at, &in, length = sizeof in);
    }
  }
  operator sockaddr*() { return reinterpret_cast<sockaddr*>(&at); }
};
}  // namespace

Address addressof(const sockaddr* host) {
  if (host->sa_family == AF_INET) {
    sockaddr_in in;
    std::memcpy(&in, host, sizeof in);
    std::array<uint8_t, 4> v4;
    std::memcpy(v4.data(), &in.sin_addr, 4);
    return {ip::V4tov6(v4), ntohs(in.sin_port)};
  }
  sockaddr_in6 in;
  std::memcpy(&in, host, sizeof in);
  Address a{.port = ntohs(in.sin6_port)};
  std::memcpy(a.addr.data(), &in.sin6_addr, 16);
  return a;
}

static Fd open(int type, int family) {
  Fd fd(socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (fd < 0) Oserror(errno);
  return fd;
}

Sock::Sock(int type, int family) : Sock(type, family, open(type, family)) {}
Sock::Sock(int type, int family, Fd fd)
    : type_(type), family_(family), fd_(fd), file_(std::move(fd)) {
  int on = 1;
  if (type_ == SOCK_DGRAM) setsockopt(fd_, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
  // Or the second of two short writes would wait until the peer has confirmed the first.
  if (type_ == SOCK_STREAM) setsockopt(fd_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

int Sock::bind(const Address& a) {
  int on = 1, off = 0;
  if (type_ == SOCK_STREAM) setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Without an address, IPv4 comes too.
  if (family_ == AF_INET6) setsockopt(fd_, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
  Hostaddr host(a, family_);
  if (::bind(fd_, host, host.length) < 0) return errno;
  bound = true;
  return 0;
}

void Sock::connect(const Address& a) {
  if (family_ == AF_INET && !ip::Isv4(a.addr)) Oserror(EAFNOSUPPORT);
  Hostaddr host(a, family_);
  if (::connect(fd_, host, host.length) == 0) return;
  if (errno != EINPROGRESS) Oserror(errno);
  if (!Hostwait(fd_, POLLOUT, kDialtime)) Oserror(ETIMEDOUT);
  int error = 0;
  socklen_t size = sizeof error;
  getsockopt(fd_, SOL_SOCKET, SO_ERROR, &error, &size);
  if (error) Oserror(error);
}

void Sock::listen() {
  if (type_ != SOCK_STREAM) Error("operation not supported");
  if (state != Idle) Oserror(EINVAL);  // it may be about to dial
  if (::listen(fd_, SOMAXCONN) < 0) Oserror(errno);
  state = Listening;
}

std::shared_ptr<Sock> Sock::accept(Address& peer) {
  for (;;) {
    Hostwait(fd_, POLLIN);
    Hostaddr host;
    Fd fd(accept4(fd_, host, &host.length, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (fd >= 0) {
      peer = addressof(host);
      auto call = std::make_shared<Sock>(type_, family_, std::move(fd));
      call->state = Connected;
      return call;
    }
    if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) Oserror(errno);
  }
}

Address Sock::local() const {
  Hostaddr host;
  if (getsockname(fd_, host, &host.length) < 0) Oserror(errno);
  return addressof(host);
}

int64_t Sock::read(Buffer buf) {
  if (state != Connected && !(type_ == SOCK_DGRAM && bound)) Oserror(ENOTCONN);
  return file_.read(buf);
}

int64_t Sock::write(Bytes data) {
  if (state != Connected) Oserror(ENOTCONN);
  return file_.write(data);
}

void Sock::writenow(BlockRef& b) {
  if (state != Connected) Oserror(ENOTCONN);
  file_.writenow(b);
}

void Sock::hangup() { shutdown(fd_, SHUT_RDWR); }

}  // namespace kern
