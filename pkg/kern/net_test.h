// The other side of a connection: plain sockets on this machine.
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include "pkg/kern/hostfile.h"

namespace kern {

inline sockaddr_in loopback(uint16_t port) {
  sockaddr_in a{.sin_family = AF_INET, .sin_port = htons(port)};
  a.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return a;
}

// A socket on a free port of this machine, which it listens on if it can.
struct Peer {
  explicit Peer(int type) : fd(socket(AF_INET, type, 0)) {
    sockaddr_in a = loopback(0);
    socklen_t size = sizeof a;
    bind(fd, reinterpret_cast<sockaddr*>(&a), size);
    listen(fd, 5);
    getsockname(fd, reinterpret_cast<sockaddr*>(&a), &size);
    port = ntohs(a.sin_port);
  }
  Fd accept() { return Fd(::accept(fd, nullptr, nullptr)); }
  Fd fd;
  uint16_t port;
};

// One that neither takes nor refuses a call: its queue is full.
struct Silentpeer : Peer {
  Silentpeer() : Peer(SOCK_STREAM) {
    listen(fd, 0);
    sockaddr_in a = loopback(port);
    for (Fd& caller : callers) {
      caller = Fd(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0));
      connect(caller, reinterpret_cast<sockaddr*>(&a), sizeof a);
    }
  }
  Fd callers[3];
};

}  // namespace kern
