// The ARM emulator beside qemu-arm: both run the same program in the same iteration.
// Those called "plain" are built as any program is, with -O2 and nothing else.
//
// Each row gives the milliseconds of both and their ratio, below 1 where ours is
// faster. qemu-arm's own start, measured by a run without work, is taken off. The
// last column is the memory that translation took for each byte of code that ran.

#include <benchmark/benchmark.h>
#include <elf.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/process.h"
#include "pkg/arm/cpu.h"
#include "pkg/arm/engine.h"

namespace {

struct Kernel {
  const char* name;
  int repeats;
};
struct Program {
  std::string path;
  std::vector<Kernel> kernels;  // in the order of its own table
};
const Program programs[] = {{ARM_PROGRAMS "kernels.elf",
                             {{"integer/sort", 400},
                              {"integer/crc", 4000},
                              {"integer/hash", 2000},
                              {"integer/search", 4000},
                              {"integer/unpack", 4000},
                              {"float/matrix", 400},
                              {"float/filter", 1000},
                              {"float/fractal", 300},
                              {"calls", 600}}},
                            {ARM_PROGRAMS "programs.elf",
                             {{"plain/copy", 10000},
                              {"plain/search", 4000},
                              {"plain/switch", 1000},
                              {"plain/jumps", 1000},
                              {"plain/sort", 600},
                              {"plain/table", 2000},
                              {"plain/lz", 1200},
                              {"plain/wide", 6000},
                              {"plain/softfloat", 12000},
                              {"plain/all", 300}}}};

// Processor time of this process and the children it has waited for: others may be busy.
double milliseconds(const auto& work) {
  auto used = [] {
    double ms = 0;
    for (int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
      rusage r;
      getrusage(who, &r);
      for (timeval t : {r.ru_utime, r.ru_stime})
        ms += double(t.tv_sec) * 1e3 + double(t.tv_usec) / 1e3;
    }
    return ms;
  };
  double start = used();
  work();
  return used() - start;
}

uint32_t qemu(const std::string& path, const std::string& kernel, const std::string& repeats) {
  auto program = base::Process::start({"qemu-arm", "-cpu", "cortex-a15", path, kernel, repeats});
  uint32_t result = 0;
  if (!program || read((*program)->out, &result, 4) != 4)
    throw std::runtime_error("qemu-arm does not run: install qemu-user");
  (*program)->wait();
  return result;
}

std::shared_ptr<arm::Mem> load(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::string bytes(std::istreambuf_iterator<char>(file), {});
  auto header = reinterpret_cast<const Elf32_Ehdr*>(bytes.data());
  auto parts = reinterpret_cast<const Elf32_Phdr*>(bytes.data() + header->e_phoff);
  auto mem = std::make_shared<arm::Mem>();
  for (int i = 0; i < header->e_phnum; i++) {
    if (parts[i].p_type != PT_LOAD) continue;
    constexpr uint32_t Page = 4096;  // a program's memory is whole pages
    uint32_t before = parts[i].p_vaddr % Page;
    size_t size = (before + parts[i].p_memsz + Page - 1) / Page * Page;
    auto seg = std::make_shared<arm::Seg>(
        arm::Seg{"", parts[i].p_vaddr - before, arm::Buffer(size), !(parts[i].p_flags & PF_W)});
    char* to = reinterpret_cast<char*>(seg->Data.data()) + before;
    bytes.copy(to, parts[i].p_filesz, parts[i].p_offset);
    mem->Add(seg);
  }
  return mem;
}

// Bytes of translation for each byte of guest code that ran.
double footprint(const arm::Engine& e) {
  size_t kept = e.threads.native.size(), ran = 0;
  for (auto& page : e.threads.pages) {
    if (!page) continue;
    kept += sizeof *page;
    ran += 4 * std::ranges::count_if(*page, [](auto& s) { return s.gidx > arm::Link; });
  }
  return double(kept) / double(ran);
}

uint32_t ours(const std::string& path, const std::string& kernel, const std::string& repeats,
              double* memory) {
  constexpr uint32_t Stack = 0x3F800000, Size = 0x800000, Entry = 0x10000;
  arm::CPU cpu;
  cpu.Mem = load(path);
  cpu.Mem->Add(std::make_shared<arm::Seg>(arm::Seg{"stack", Stack, arm::Buffer(Size)}));
  uint32_t sp = Stack + Size - 64, result = 0;
  std::ranges::copy(kernel, cpu.Mem->Bytes(sp + 32, 1, true)->begin());
  std::ranges::copy(repeats, cpu.Mem->Bytes(sp + 40, 16, true)->begin());
  cpu.Mem->Write32(sp + 8, sp + 32);
  cpu.Mem->Write32(sp + 12, sp + 40);
  cpu.R[13] = sp;
  cpu.R[15] = Entry;
  bool done = false;
  cpu.SVC = [&](arm::CPU& c) {
    if (c.R[7] == 4) result = c.Mem->Read32(c.R[1]);
    done = c.R[7] == 1;
  };
  if (base::Err err = cpu.Run([&] { return done; })) throw std::runtime_error(err.text());
  *memory = footprint(*cpu.engine);
  return result;
}

void beside(benchmark::State& state, const Program& program, const Kernel& kernel) {
  const std::string& path = program.path;
  std::string letter(1, char('a' + (&kernel - program.kernels.data()))),
      repeats = std::to_string(kernel.repeats);
  double mine = 0, theirs = 0, memory = 0;
  for (auto _ : state) {
    uint32_t a = 0, b = 0;
    mine += milliseconds([&] { a = ours(path, letter, repeats, &memory); });
    theirs += milliseconds([&] { b = qemu(path, letter, repeats); }) -
              milliseconds([&] { qemu(path, letter, "0"); });
    if (a != b) return state.SkipWithError("results differ");
  }
  state.counters["ours_ms"] = mine / double(state.iterations());
  state.counters["qemu_ms"] = theirs / double(state.iterations());
  state.counters["ratio"] = mine / theirs;
  state.counters["memory"] = memory;
}

}  // namespace

int main(int argc, char** argv) {
  for (const Program& program : programs)
    for (const Kernel& kernel : program.kernels)
      benchmark::RegisterBenchmark(kernel.name,
                                   [&](benchmark::State& s) { beside(s, program, kernel); })
          ->Iterations(3)
          ->Unit(benchmark::kMillisecond);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
