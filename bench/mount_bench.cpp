// A read of 8 KiB from a file of the root's server, through the mount driver and
// a connection of the host, beside the same two wake-ups and bytes without 9P.

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>

#include "pkg/fs9p/server.h"
#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

using namespace kern;

constexpr size_t kRead = 8192;

struct Onefile : fs9p::Tree {
  std::optional<fs9p::Info> stat(std::string_view path) override {
    return fs9p::Info{.dir = path == ".", .size = 1 << 20};
  }
  base::Result<std::vector<std::string>> list(std::string_view) override {
    return std::vector<std::string>{"f"};
  }
  base::Result<fs9p::Contents> read(std::string_view) override {
    return fs9p::Contents(1 << 20, 'x');
  }
};

static void mountread(benchmark::State& state) {
  coresetup();
  Init();
  auto proc = Procinit0();
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) < 0) return state.SkipWithError("no socket");
  fs9p::Server server(std::make_shared<Onefile>(), "sys", "sys", 64 << 20);
  std::thread serving([&] {
    fs9p::Socket stream(ends[0]);
    server.Serve(stream);
  });
  Sysmount(Lfdfd(ends[1]), -1, "/root", MREPL, "");
  int64_t fd = Sysopen("/root/f", OREAD).Value;
  std::vector<uint8_t> buf(kRead);
  int64_t offset = 0;
  for (auto _ : state) {
    if (Syspread(fd, buf, offset).Value != int64_t(kRead)) state.SkipWithError("short read");
    offset = (offset + int64_t(kRead)) & 0xFFFFF;
  }
  Sysclose(fd);
  Sysunmount("", "/root");
  serving.join();
  Procleave();
  Setproc(nullptr);
}

static void hostsocket(benchmark::State& state) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) < 0) return state.SkipWithError("no socket");
  std::vector<uint8_t> data(kRead), buf(kRead);
  std::thread serving([&] {
    uint8_t request[23];
    while (read(ends[0], request, sizeof request) > 0)
      if (write(ends[0], data.data(), data.size()) < 0) break;
    close(ends[0]);
  });
  uint8_t request[23] = {};
  for (auto _ : state) {
    if (write(ends[1], request, sizeof request) < 0 || read(ends[1], buf.data(), buf.size()) < 0)
      state.SkipWithError("no answer");
  }
  close(ends[1]);
  serving.join();
}

BENCHMARK(mountread)->UseRealTime();
BENCHMARK(hostsocket)->UseRealTime();
BENCHMARK_MAIN();
