// Decoded instructions, in slots. Both engines read them: each word of read-only memory is
// decoded once, on its first execution, and kept by page. Elsewhere code may change
// at any time and is decoded anew whenever it runs.
#pragma once

#include <cstdint>

#include "pkg/arm/cpu.h"

namespace arm {

// What a decoded instruction does: the number of its routine in the threaded
// engine. Where a name stands for several, the comment tells how they are counted:
// opcodes, shifts and forms as alu.h lists them.
// clang-format off
enum Code : uint16_t {
  Untranslated, Link, Call, Jump, Condition, Const,
  Alu, AluS = Alu + 96,                        // + 16 * form + opcode; the second sets flags
  AluR = AluS + 96,                            // + 16 * shift + opcode, by an amount in a register
  Mul = AluR + 64, Mla, Umull, Smull, MovT, Uxtb, Ubfx, Sbfx, Bfi, Bfc, Nop,
  Ldr, LdrR, LdrB, LdrBR, Str, StrB, StrR, StrBR,
  LdrPost, StrPost, LdrBPost, StrBPost, LdrPre, StrPre,
  LdrH, LdrSB = LdrH + 3, LdrSH = LdrSB + 3,   // + 0 offset, 1 register, 2 post-indexed
  StrH = LdrSH + 3,                            // the same
  PopPC = StrH + 3, AddPC, B, BL, Bcond,       // + condition
  VldrD = Bcond + 14, VstrD, VldrS, VstrS, VmovRS, VmovSR, Vmrs,
  VcmpS, VcmpD = VcmpS + 2,                    // + 1: with zero
  VmovS = VcmpD + 2, VmovD = VmovS + 3,        // + 1 absolute value, 2 negation
  VaddD = VmovD + 3, VsubD, VmulD, VnmulD, VdivD, VaddS, VsubS, VmulS, VnmulS, VdivS,
  VmlaS, VmlaD = VmlaS + 4,                    // + variant
  VconstS = VmlaD + 4, VconstD, VcvtDI, VcvtDU, VcvtSI, VcvtSU, VcvtDS, VcvtSD,
  VtoiDS, VtoiDU, VtoiSS, VtoiSU,
  Codes
};
// clang-format on

// That of data processing.
constexpr unsigned alucode(unsigned op, unsigned form, bool flagged = false) {
  return (flagged ? AluS : Alu) + 16 * form + op;
}
constexpr bool branches(unsigned code) { return code >= B && code < Bcond + 14; }

// How an instruction is compiled. Some have no gadget but occur in hot code.
// clang-format off
enum Kind : uint8_t {
  Foreign, Compute, Shifting, LoadStore, Branch, Block, Pair, MulSub, MulAdd, Zeros, Extend,
  Handled, Float, Sqrt, CorePair, Literal,
  Exchange, PopTo, AddTo, MoveTo, TableTo, SkipTo, LinkTo,  // these jump
};
// clang-format on

struct gslot;
struct Threaded;

// nzcv holds the flags as N*8 + Z*4 + C*2 + V, in a register all the time.
#define GADGET_ARGS CPU *c, gslot *s, uint64_t budget, uint32_t nzcv, Threaded *t
using Gadget = void (*)(GADGET_ARGS);

// An instruction in its place.
struct gslot {
  Gadget g;  // what to enter: for a conditional instruction, a test
  union {
    gslot* to;    // the target of a branch, or the next page
    Gadget then;  // what follows the test
  };
  uint32_t w;
  uint32_t imm;  // immediate, signed offset, branch target, mask or folded constant
  uint32_t pc;
  // Registers as byte offsets into R, or into F; some codes keep counts here.
  uint8_t rd, rn, rm, rs, sh;
  uint8_t seg;     // byte offset into the segment table; 0 always misses
  uint16_t cmask;  // the flags that meet the condition
  Code gidx;       // Call: only the interpreter does it
  uint8_t heat;    // branches taken to here
  Kind kind : 7;
  bool tail : 1;  // reads what the text has behind its last whole page

  unsigned cond() const { return w >> 28; }
};
static_assert(sizeof(gslot) == 40);

// Fills s from the word w at s.pc. text is the segment that s is kept for, or null:
// constants in the text are folded in, since it cannot change.
void decode(gslot& s, uint32_t w, Seg* text);
void decodemedia(gslot& s);
void decodevfp(gslot& s, Seg* text);

// The decoded instruction at pc. May turn to another segment; throws Fault.
gslot& lookup(CPU& c, uint32_t pc);

// Runs n instructions from R[15] on, or up to a supervisor call; whether it was
// one. Charges n steps either way. Throws Fault and Undef.
bool runbatch(CPU& c, uint64_t n);

// Executes s at R[15] = pc, if its condition holds. Returns the next address, with bit 0 set
// if the batch must end: after a supervisor call.
uint32_t step(CPU& c, gslot& s, uint32_t pc);

// The same by the interpreter, without a condition.
uint32_t opexec(CPU& c, gslot& s, uint32_t pc);

// The word at a byte offset into R or F.
inline uint32_t& word(uint32_t* words, uint8_t offset) { return words[offset / 4]; }

}  // namespace arm
