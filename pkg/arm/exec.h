// The interpreter: what every instruction does, word by word. Both engines run
// it for whatever they do not handle themselves, and must agree with it.
//
// Before a call, the condition holds, R[15] is the instruction's address and next
// the address after it. Fault and Undef are thrown out of the instruction.
#pragma once

#include <array>
#include <cstdint>

#include "pkg/arm/cpu.h"

namespace arm {

// Executes one word whose condition is not 15. Whether it was a supervisor call.
bool exec(CPU& c, uint32_t w);

// Executes a word whose condition is 15: barriers, hints and CLREX.
void uncond(CPU& c, uint32_t w);
// Whether such a word does nothing at all here.
bool harmless(uint32_t w);

// LDM and STM.
void blockTransfer(CPU& c, uint32_t w);

[[noreturn]] void undef(const CPU& c, uint32_t w);

// Whether a condition holds for flags given as the number N*8 + Z*4 + C*2 + V.
constexpr bool cond(unsigned cc, unsigned nzcv) {
  bool n = nzcv & 8, z = nzcv & 4, c = nzcv & 2, v = nzcv & 1;
  bool table[] = {z, c, n, v, c && !z, n == v, !z && n == v, true};
  return table[cc >> 1] != (cc & 1) || cc == 15;
}

// For each condition the set of flags that meet it.
inline constexpr auto condtab = [] {
  std::array<uint16_t, 16> tab{};
  for (unsigned cc = 0; cc < 16; cc++)
    for (unsigned nzcv = 0; nzcv < 16; nzcv++) tab[cc] |= cond(cc, nzcv) << nzcv;
  return tab;
}();

inline unsigned flags(const CPU& c) { return c.N << 3 | c.Z << 2 | c.C << 1 | int(c.V); }
inline void setflags(CPU& c, unsigned nzcv) {
  c.N = nzcv >> 3 & 1;
  c.Z = nzcv >> 2 & 1;
  c.C = nzcv >> 1 & 1;
  c.V = nzcv & 1;
}

// Register 15 reads two instructions ahead; writing it jumps.
inline uint32_t reg(const CPU& c, unsigned n) { return n == 15 ? c.R[15] + 8 : c.R[n]; }
inline void setreg(CPU& c, unsigned n, uint32_t v) {
  if (n == 15)
    c.next = v & ~3u;
  else
    c.R[n] = v;
}

// n bits of a word, from bit `at` up.
constexpr uint32_t bits(uint32_t w, unsigned at, unsigned n) { return w >> at & ((1u << n) - 1); }
constexpr bool bit(uint32_t w, unsigned at) { return w >> at & 1; }

}  // namespace arm
