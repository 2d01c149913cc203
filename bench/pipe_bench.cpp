// A pipe between two kernel processes, moved through the system calls in writes of
// 8 KiB, beside a pipe of the host between two of its threads.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <thread>

#include "base/sync.h"
#include "pkg/kern/kern.h"

using namespace kern;

constexpr size_t kWrite = 8192;
constexpr int kBatch = 4096;  // writes in one iteration

static void kernelpipe(benchmark::State& state) {
  coresetup();
  Init();
  auto proc = Procinit0();
  int64_t fd[2];
  Syspipe(fd);
  base::Event over;
  Kproc("reader", [&] {
    std::vector<uint8_t> buf(kWrite);
    while (Sysread(fd[1], buf).Value > 0) {
    }
    over.set();
  });
  std::vector<uint8_t> data(kWrite, 1);
  for (auto _ : state) {
    for (int i = 0; i < kBatch; ++i) Syswrite(fd[0], data);
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * kBatch * int64_t(kWrite));
  Sysclose(fd[0]);
  over.wait();
}

static void hostpipe(benchmark::State& state) {
  int fd[2];
  if (pipe(fd) < 0) return state.SkipWithError("no pipe");
  std::thread reader([&] {
    std::vector<uint8_t> buf(kWrite);
    while (read(fd[0], buf.data(), buf.size()) > 0) {
    }
  });
  std::vector<uint8_t> data(kWrite, 1);
  for (auto _ : state) {
    for (int i = 0; i < kBatch; ++i)
      benchmark::DoNotOptimize(write(fd[1], data.data(), data.size()));
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * kBatch * int64_t(kWrite));
  close(fd[1]);
  reader.join();
  close(fd[0]);
}

BENCHMARK(kernelpipe)->UseRealTime();
BENCHMARK(hostpipe)->UseRealTime();
BENCHMARK_MAIN();
