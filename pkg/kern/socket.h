// TCP and UDP sockets of the host, as the network device uses them.
#pragma once

#include <sys/socket.h>

#include <atomic>
#include <memory>

#include "pkg/ip/ip.h"
#include "pkg/kern/hostfile.h"

namespace kern {

struct Address {
  ip::Addr addr{};
  uint16_t port = 0;
};
Address addressof(const sockaddr* host);  // of either family
inline int familyof(const ip::Addr& a) { return ip::Isv4(a) ? AF_INET : AF_INET6; }

// A socket in one of its states. The conversation that owns it changes the state,
// under its lock; waiting and moving data needs only a reference. All failures raise
// the host's text, and a note ends every wait.
class Sock {
 public:
  enum State { Idle, Dialling, Connected, Listening };

  Sock(int type, int family);  // SOCK_STREAM or SOCK_DGRAM
  Sock(int type, int family, Fd fd);

  std::atomic<State> state = Idle;
  std::atomic<bool> bound = false;
  int family() const { return family_; }

  int bind(const Address& a);  // 0, or errno: the caller may try another port
  void connect(const Address& a);
  void listen();
  std::shared_ptr<Sock> accept(Address& peer);  // waits for a call
  Address local() const;

  // Before it is connected, only a bound datagram socket can be read.
  int64_t read(Buffer buf);
  int64_t write(Bytes data);
  void writenow(BlockRef& b);  // takes off b what can be written at once

  void hangup();  // ends the waits of those who still have a reference

 private:
  const int type_, family_;
  const int fd_;  // file_'s
  Hostfile file_;
};
using SockRef = std::shared_ptr<Sock>;

}  // namespace kern
