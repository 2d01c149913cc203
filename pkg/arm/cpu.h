// A 32-bit ARM processor in user mode (ARMv7-A, ARM state, VFPv3 with 32 double
// registers) that runs a guest process.
//
// The owner fills the registers, Mem and SVC, and calls Run again and again; a
// zero CPU is a valid reset state. Run leaves the instruction stream only for a
// supervisor call, at the limit, or with an error.
//
// One task runs a CPU at a time. Others may only set Pending.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "base/error.h"
#include "pkg/arm/mem.h"

namespace arm {

// An instruction that this processor does not execute. Thrown out of it.
struct Undef {
  uint32_t PC;
  uint32_t Word;
  std::string text() const;  // "undefined instruction 0xe7f000f0 at pc=0x1020"
};

struct Engine;  // decoded and translated code

struct CPU {
  CPU();
  ~CPU();
  CPU(const CPU&) = delete;
  CPU& operator=(const CPU&) = delete;

  // General registers: 13 is the stack pointer, 14 the link register, 15 the
  // address of the instruction that runs, or of the next one between runs.
  uint32_t R[16] = {};
  bool N = false, Z = false, C = false, V = false;
  // VFP registers: double d is the words 2d (low) and 2d+1, single s the word s.
  uint32_t F[64] = {};
  uint32_t FPSCR = 0;

  std::shared_ptr<arm::Mem> Mem;

  // Called for each supervisor call, with R[15] at the instruction. It may change
  // everything: registers, memory, Mem itself, and by Branch where to go on. What
  // it throws passes through Run, except Fault and Undef, which Run returns.
  std::function<void(CPU&)> SVC;

  uint64_t Steps = 0;  // instructions charged so far
  uint64_t Limit = 0;  // Run returns once Steps is there; 0 means never

  // Makes Run ask its stop function soon. Stays set until the owner clears it.
  std::atomic<bool> Pending = false;

  // Runs until the limit (no error), until stop() answers true (no error), or to
  // the first fault or undefined instruction, whose text it returns, with R[15]
  // at that instruction. stop, which may be empty, is asked after each supervisor
  // call and while Pending is set. Throws std::bad_alloc where the host has no memory
  // for the translated code, and then keeps none.
  base::Err Run(const std::function<bool()>& stop);

  // Where to go on after the current instruction.
  void Branch(uint32_t pc) { next = pc; }
  uint32_t Next() const { return next; }

  // Copies the registers, flags, VFP registers and FPSCR.
  void CopyRegs(const CPU& from);

  // Makes the next exclusive store fail, as it must once others could write.
  void ClearExclusive() { excl = false; }

  // Words and halfwords as instructions see them: at an unaligned address single
  // bytes, which may lie in two adjacent segments. These throw Fault.
  uint32_t read32(uint32_t addr);
  uint32_t read16(uint32_t addr);
  void write32(uint32_t addr, uint32_t v);
  void write16(uint32_t addr, uint32_t v);

  // For the engines.
  uint32_t next = 0;
  bool excl = false;  // an exclusive load has been made, of exclAddr
  uint32_t exclAddr = 0;
  std::unique_ptr<Engine> engine;
};

}  // namespace arm
