// What a program pays to reach a file by its name, through a mount point.

#include <benchmark/benchmark.h>

#include <thread>

#include "pkg/kern/hooks.h"
#include "pkg/kern/kern.h"

using namespace kern;

// A host with a camera, whose answers take a frame.
struct Phone : Devicefs {
  bool Knows(std::string_view name) const override { return name.starts_with("cam"); }
  std::vector<Devicefile> Files(std::string_view) override {
    std::this_thread::sleep_for(std::chrono::milliseconds(16));
    return {{"cam0.jpg", 0444}};
  }
  base::Result<std::shared_ptr<Devicehandle>> Open(std::string_view, int) override {
    return base::Err("no lens");
  }
};

// Opens and closes a file, with the environment bound on /env and the devices on /dev.
static void Open(benchmark::State& state, const char* name) {
  coresetup();
  Init();
  auto proc = Procinit0();
  up->Egrp = Newegrp();
  Sysbind("#e", "/env", MREPL | MCREATE);
  Setdevicefs(std::make_shared<Phone>());
  for (const char* device : {"#c", "#m", "#b", "#N"}) Sysbind(device, "/dev", MAFTER);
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
BENCHMARK_CAPTURE(Open, nodevice, "/dev/y");

BENCHMARK_MAIN();
