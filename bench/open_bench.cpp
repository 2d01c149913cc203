// What a program pays to reach a file by its name, through a mount point.

#include <benchmark/benchmark.h>

#include "pkg/kern/kern.h"

using namespace kern;

// Opens and closes /env/x, with the environment bound on /env.
static void Open(benchmark::State& state, const char* name) {
  coresetup();
  Init();
  auto proc = Procinit0();
  up->Egrp = Newegrp();
  Sysbind("#e", "/env", MREPL | MCREATE);
  Sysclose(Syscreate("/env/x", OWRITE, 0666).Value);
  for (auto _ : state) {
    Sysint fd = Sysopen(name, OREAD);
    if (!fd.Error) Sysclose(fd.Value);
  }
  Procleave();
  Setproc(nullptr);
}
BENCHMARK_CAPTURE(Open, found, "/env/x");
BENCHMARK_CAPTURE(Open, missing, "/env/y");

BENCHMARK_MAIN();
