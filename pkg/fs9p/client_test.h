// For tests: a server on one end of a socket pair, and a client on the other.
#pragma once

#include <sys/socket.h>

#include <thread>

#include "base/task.h"
#include "pkg/fs9p/server.h"

namespace fs9p {

class Served {
 public:
  explicit Served(Server& server) {
    int fds[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, fds) < 0) std::abort();
    client_ = std::make_unique<Socket>(fds[0]);
    fd_ = fds[0];
    task_ = base::spawn("9p server", [this, &server, fd = fds[1]] {
      Socket stream(fd);
      end_ = server.Serve(stream);
    });
  }
  ~Served() { stop(); }

  int fd() const { return fd_; }

  void send(fcall::Bytes bytes) { client_->write(bytes); }

  // The reply to one request. Its views last until the next.
  Fcall rpc(Fcall t) {
    std::vector<uint8_t> out(fcall::SizeS2M(t));
    fcall::ConvS2M(t, out);
    send(out);
    size_t have = 0;
    in_.resize(1 << 17);
    while (have < 4 || have < fcall::GBIT32(in_)) {
      base::Result<size_t> n = client_->read(std::span(in_).subspan(have));
      if (!n || *n == 0) return {};
      have += *n;
    }
    Fcall r;
    fcall::ConvM2S(std::span(in_).first(have), r);
    return r;
  }

  // Hangs up; what Serve has returned.
  base::Err stop() {
    if (task_.joinable()) {
      shutdown(fd_, SHUT_WR);
      task_.join();
    }
    return end_;
  }

 private:
  std::unique_ptr<Socket> client_;
  int fd_;
  std::vector<uint8_t> in_;
  base::Err end_;
  std::thread task_;
};

}  // namespace fs9p
