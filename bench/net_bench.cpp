// TCP over loopback as a guest reads it through #I, beside the same bytes between two
// plain sockets.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "base/bytes.h"
#include "pkg/kern/kern.h"

using namespace kern;

constexpr size_t kRead = 65536;
constexpr int64_t kBytes = 64 << 20;  // in one iteration

// Listens on a free port of this machine and sends without end to who calls.
class Sender {
 public:
  Sender() : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    at.sin_family = AF_INET;
    at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof at;
    bind(listener_, reinterpret_cast<sockaddr*>(&at), size);
    listen(listener_, 1);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&at), &size);
    task_ = std::thread([this] {
      int fd = accept(listener_, nullptr, nullptr);
      std::vector<uint8_t> data(kRead, 1);
      while (send(fd, data.data(), data.size(), MSG_NOSIGNAL) > 0) {
      }
      close(fd);
    });
  }
  ~Sender() {
    task_.join();
    close(listener_);
  }
  sockaddr_in at{};

 private:
  int listener_;
  std::thread task_;
};

// Reads through `some` until an iteration's bytes have come.
template <class F>
static void receive(benchmark::State& state, F&& some) {
  std::vector<uint8_t> buf(kRead);
  for (auto _ : state)
    for (int64_t left = kBytes; left > 0;) {
      int64_t n = some(buf);
      if (n <= 0) return state.SkipWithError("the connection ended");
      left -= n;
    }
  state.SetBytesProcessed(int64_t(state.iterations()) * kBytes);
}

static void guesttcp(benchmark::State& state) {
  coresetup();
  Init();
  auto proc = Procinit0();
  Sender peer;
  int64_t ctl = Sysopen("#I/tcp/clone", ORDWR).Value;
  std::string dial = fmt::format("connect 127.0.0.1!{}", ntohs(peer.at.sin_port));
  Syswrite(ctl, base::bytesof(dial));
  int64_t data = Sysopen("#I/tcp/0/data", OREAD).Value;
  receive(state, [&](Buffer buf) { return Sysread(data, buf).Value; });
  Sysclose(data);
  Sysclose(ctl);
  Procleave();
  Setproc(nullptr);
}

static void hosttcp(benchmark::State& state) {
  Sender peer;
  int fd = socket(AF_INET, SOCK_STREAM, 0);
  if (connect(fd, reinterpret_cast<sockaddr*>(&peer.at), sizeof peer.at) < 0)
    return state.SkipWithError("no peer");
  receive(state, [&](Buffer buf) { return read(fd, buf.data(), buf.size()); });
  close(fd);
}

BENCHMARK(guesttcp)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(hosttcp)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_MAIN();
