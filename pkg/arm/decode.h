// Decoded instructions. Both engines read them: each word of read-only memory is
// decoded once, on its first execution, and kept by page. Elsewhere code may change
// at any time and is decoded anew whenever it runs.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <vector>

#include "pkg/arm/cpu.h"

namespace arm {

// What a decoded instruction does: the number of its routine in the threaded
// engine. Where a name stands for several, the comment tells how they are counted:
// operations, opcodes, shifts and forms as alu.h lists them.
enum Code : uint16_t {
  Untranslated, Link, Call, Jump, Condition, Const, MovR,
  AluI, AluR = 15,             // + operation
  AluS = 23, AluRS = 55,       // + 4 * operation + shift, by an amount or a register
  CmpI = 87, CmpR, Mul, Mla,
  Ldr, LdrR, LdrB, LdrBR, Str, StrB, LdrPost, StrPost, LdrBPost, StrBPost,
  B, BL, Bcond,                // + condition
  MovT = 117, Uxtb, VldrD, VstrD, VmovRS, VmovSR, VaddD, VsubD, VmulD,
  DpS,                         // + 6 * opcode + form; sets flags
  Dp = 192,                    // + 6 * opcode + form; ADC, SBC, RSC
  MvnI = 240,                  // + form
  Umull = 246, Smull, StrPre, LdrPre, PopPC, AddPC, Nop,
  LdrH, LdrSB = 256, LdrSH = 259, StrH = 262,  // + 0 offset, 1 register, 2 post-indexed
  StrR = 265, StrBR, Ubfx, Sbfx, Bfi, Bfc,
  VldrS, VstrS, Vmrs, VcmpS, VcmpD = 276,      // + 1: with zero
  VmovS = 278, VmovD = 281,                    // + 1 absolute value, 2 negation
  VaddS = 284, VsubS, VmulS, VnmulS, VdivS, VnmulD, VdivD,
  VmlaS, VmlaD = 295,                          // + variant
  VconstS = 299, VconstD, VcvtDI, VcvtDU, VcvtSI, VcvtSU, VcvtDS, VcvtSD,
  VtoiDS, VtoiDU, VtoiSS, VtoiSU,
  Codes
};
static_assert(Codes == 311);
constexpr bool branches(unsigned code) { return code >= B && code < Bcond + 14; }

struct dop;

// Performs the instruction at pc and returns the next address, with bit 0 set if
// the batch must end: after a supervisor call.
using Handler = uint32_t (*)(CPU& c, dop& d, uint32_t pc);

struct dop {
  Handler fn = nullptr;  // null: not decoded yet
  Seg* seg = nullptr;    // where this instruction last found its memory
  uint32_t w = 0;
  uint32_t imm = 0;  // immediate, signed offset, branch target or folded constant
  // Registers as byte offsets into R, or into F; some codes keep counts here.
  uint8_t rd = 0, rn = 0, rm = 0, rs = 0;
  uint8_t sh = 0;
  Code g = Call;  // Call: only the handler does it

  unsigned cond() const { return w >> 28; }
};
static_assert(sizeof(dop) == 32);

// Small pages: memory is spent near code that ran, not on whole stretches of it.
constexpr uint32_t PageWords = 32;
using dpage = std::array<dop, PageWords>;

// The decoded read-only segment of one address space.
struct Decoded {
  std::shared_ptr<Mem> mem;  // held, so that no other Mem gets its address
  Seg* seg = nullptr;
  uint32_t base = 0, words = 0;               // what the segment covers
  std::vector<std::unique_ptr<dpage>> pages;  // made on first use
  dop scratch;                                // for code outside the segment

  // The number of the word at pc; one compare with `words` tells whether it lies in
  // the segment and is aligned.
  uint32_t index(uint32_t pc) const { return std::rotr(pc - base, 2); }
  bool holds(uint32_t pc) const { return index(pc) < words; }
};

// The decoded instruction at pc. May replace the decoded segment; throws Fault.
dop& lookup(CPU& c, uint32_t pc);

// Fills d from the word w at pc. text is the segment that d is kept for, or null:
// constants in the text are folded in, since it cannot change.
void decode(dop& d, uint32_t w, uint32_t pc, Seg* text);
void decodemedia(dop& d);
void decodevfp(dop& d);

// Runs n instructions from R[15] on, or up to a supervisor call; whether it was
// one. Charges n steps either way. Throws Fault and Undef.
bool runbatch(CPU& c, uint64_t n);

// Executes d at R[15] = pc, if its condition holds; returns what a handler does.
uint32_t step(CPU& c, dop& d, uint32_t pc);

// Leaves an instruction to the interpreter.
uint32_t opexec(CPU& c, dop& d, uint32_t pc);

// The word at a byte offset into R or F.
inline uint32_t& word(uint32_t* words, uint8_t offset) { return words[offset / 4]; }

// A byte or word, first looked for where this instruction last found its memory.
template <class T>
uint32_t load(CPU& c, dop& d, uint32_t a) {
  if (d.seg && d.seg->holds(a, sizeof(T))) [[likely]]
    return base::le<T>(d.seg->at(a));
  uint32_t v = sizeof(T) == 4 ? c.read32(a) : c.Mem->Read8(a);
  d.seg = c.Mem->last();
  return v;
}
template <class T>
void store(CPU& c, dop& d, uint32_t a, uint32_t v) {
  if (d.seg && !d.seg->ReadOnly && d.seg->holds(a, sizeof(T))) [[likely]]
    return base::putle(d.seg->at(a), T(v));
  sizeof(T) == 4 ? c.write32(a, v) : c.Mem->Write8(a, v);
  d.seg = c.Mem->last();
}

}  // namespace arm
