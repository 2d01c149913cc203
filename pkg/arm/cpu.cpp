// The run loop hands out batches: long ones to the threaded engine, which looks at
// Pending itself whenever it branches, short ones to the batch engine, which does not.

#include "pkg/arm/cpu.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "pkg/arm/engine.h"

namespace arm {

namespace {

bool gadgets() {
  static const bool yes = [] {
    const char* name = std::getenv("ARMENGINE");
    return !name || std::strcmp(name, "batch") != 0;
  }();
  return yes;
}

}  // namespace

std::string Undef::text() const {
  return fmt::format("undefined instruction {:#010x} at pc={:#x}", Word, PC);
}

CPU::CPU() : engine(std::make_unique<Engine>()) {}
CPU::~CPU() = default;

base::Err CPU::Run(const std::function<bool()>& stop) try {
  while (Limit == 0 || Steps < Limit) {
    uint64_t n = gadgets() ? 0x100000 : 256;
    if (Limit) n = std::min(n, Limit - Steps);
    bool called = gadgets() ? rungadgets(*this, n) : runbatch(*this, n);
    if ((called || Pending) && stop && stop()) break;
  }
  return {};
} catch (const Fault& fault) {
  return base::Err(fault.text());
} catch (const Undef& undef) {
  return base::Err(undef.text());
} catch (const std::bad_alloc&) {
  engine->reset(nullptr, nullptr);
  throw;
}

void CPU::CopyRegs(const CPU& from) {
  std::copy(std::begin(from.R), std::end(from.R), R);
  std::copy(std::begin(from.F), std::end(from.F), F);
  N = from.N;
  Z = from.Z;
  C = from.C;
  V = from.V;
  FPSCR = from.FPSCR;
}

uint32_t CPU::read32(uint32_t addr) {
  if (addr % 4 == 0) return Mem->Read32(addr);
  uint32_t low = read16(addr);
  return low | read16(addr + 2) << 16;
}

uint32_t CPU::read16(uint32_t addr) {
  if (addr % 2 == 0) return Mem->Read16(addr);
  uint32_t low = Mem->Read8(addr);
  return low | Mem->Read8(addr + 1) << 8;
}

void CPU::write32(uint32_t addr, uint32_t v) {
  if (addr % 4 == 0) return Mem->Write32(addr, v);
  write16(addr, v);
  write16(addr + 2, v >> 16);
}

void CPU::write16(uint32_t addr, uint32_t v) {
  if (addr % 2 == 0) return Mem->Write16(addr, v);
  Mem->Write8(addr, v);
  Mem->Write8(addr + 1, v >> 8);
}

}  // namespace arm
