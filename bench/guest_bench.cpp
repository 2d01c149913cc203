// What guest processes cost: a fork, an exec and an await of a small program, beside
// the same on the host; the shortest system call; the host's memory for a small
// process that waits.

#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <latch>

#include "pkg/guest/guest.h"
#include "pkg/guest/program_test.h"
#include "pkg/kern/kern.h"

namespace {

// Starts the kernel at the first call.
void startkernel() {
  static const auto first = [] {
    for (const char* name : {"empty", "scenes"}) guest::addprogram(name);
    kern::coresetup();
    kern::Init();
    return kern::Procinit0();
  }();
}

// Runs a scene of the program `scenes` to its end, on this task.
std::string play(const char* scene) {
  auto p = guest::Exec("/boot/scenes", {"scenes", scene});
  if (!p) return p.err().text();
  (*p)->run();
  kern::up->Fgrp = kern::Dupfgrp(nullptr);
  return (*p)->status;
}

void repeat(benchmark::State& state, const char* scene, int64_t times) {
  startkernel();
  for (auto _ : state)
    if (std::string why = play(scene); !why.empty()) return state.SkipWithError(why.c_str());
  state.SetItemsProcessed(state.iterations() * times);
}

void forkexecwait(benchmark::State& state) { repeat(state, "rounds", 1000); }
void sleepzero(benchmark::State& state) { repeat(state, "naps", 1'000'000); }

// A program with much memory: reads it while it is empty, fills it, forks with it. One whose
// heap grows and shrinks.
void empties(benchmark::State& state) { repeat(state, "empties", 1); }
void fills(benchmark::State& state) { repeat(state, "fills", 1); }
void forks(benchmark::State& state) { repeat(state, "forks", 3); }
void breathes(benchmark::State& state) { repeat(state, "breathes", 100'000); }

void hostforkexecwait(benchmark::State& state) {
  for (auto _ : state) {
    pid_t pid = fork();
    if (pid == 0) {
      execl("/bin/true", "true", nullptr);
      _exit(1);
    }
    waitpid(pid, nullptr, 0);
  }
  state.SetItemsProcessed(state.iterations());
}

int64_t residentkb() {
  int64_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident * 4;
}

void smallprocess(benchmark::State& state) {
  constexpr int count = 100;
  startkernel();
  for (auto _ : state) {
    int64_t before = residentkb();
    std::latch started(count), ended(count);
    for (int i = 0; i < count; i++)
      kern::Kproc("small", [&] {
        auto p = guest::Exec("/boot/scenes", {"scenes", "blockedsleep"});
        started.count_down();
        if (p) (*p)->run();
        ended.count_down();
      });
    started.wait();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    state.counters["KB"] = double(residentkb() - before) / count;
    for (int64_t pid : guest::pids()) guest::lookproc(pid)->kill();
    ended.wait();
  }
}

}  // namespace

BENCHMARK(smallprocess)->Iterations(1);
BENCHMARK(empties);
BENCHMARK(fills);
BENCHMARK(forks);
BENCHMARK(breathes);
BENCHMARK(forkexecwait)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(hostforkexecwait)->UseRealTime();
BENCHMARK(sleepzero)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_MAIN();
