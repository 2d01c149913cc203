// The integer instructions of ARMv7-A, user mode, ARM state.
//
// A word is sorted by its class (bits 27-25) and then by the few bits that tell
// the groups of a class apart. Field names are those of the ARM manual: Rn bits
// 19-16, Rd or Rt 15-12, Rs 11-8, Rm 3-0; P, U, B, W, L are the bits 24 to 20 of
// loads and stores.
//
// An instruction that faults leaves what it had done: earlier words of a store
// stay written, but loads write no register before their last access.

#include "pkg/arm/exec.h"

#include <bit>

#include "base/bits.h"
#include "pkg/arm/alu.h"
#include "pkg/arm/vfp.h"

namespace arm {

namespace {

uint32_t rn(uint32_t w) { return bits(w, 16, 4); }
uint32_t rd(uint32_t w) { return bits(w, 12, 4); }
uint32_t rs(uint32_t w) { return bits(w, 8, 4); }
uint32_t rm(uint32_t w) { return bits(w, 0, 4); }

void setnz(CPU& c, uint32_t v) {
  c.N = v >> 31;
  c.Z = v == 0;
}

// A pair of registers starts at an even one, and not at R14.
bool badpair(uint32_t r) { return r & 1 || r == 14; }

Sum rotImm(const CPU& c, uint32_t w) {
  uint32_t rot = 2 * bits(w, 8, 4), v = std::rotr(w & 0xFF, rot);
  return {v, rot ? v >> 31 != 0 : c.C};
}

Sum shiftedReg(const CPU& c, uint32_t w) {
  uint32_t m = reg(c, rm(w)), type = bits(w, 5, 2);
  if (!bit(w, 4)) return shiftImm(m, type, bits(w, 7, 5), c.C);
  // Shifting by a register takes a cycle more, and R15 has moved on.
  return shiftReg(rm(w) == 15 ? m + 4 : m, type, reg(c, rs(w)) & 0xFF, c.C);
}

void dataproc(CPU& c, uint32_t w, Sum operand) {
  uint32_t op = bits(w, 21, 4);
  Sum sum = alu(op, reg(c, rn(w)), operand.v, c.C);
  if (writes(op)) setreg(c, rd(w), sum.v);
  if (!bit(w, 20) || (writes(op) && rd(w) == 15)) return;
  setnz(c, sum.v);
  c.C = logical(op) ? operand.carry : sum.carry;
  if (!logical(op)) c.V = sum.overflow;
}

void multiply(CPU& c, uint32_t w) {
  uint32_t m = reg(c, rm(w)), s = reg(c, rs(w)), hi = rn(w), lo = rd(w);
  uint32_t kind = bits(w, 21, 3);
  bool setflags = bit(w, 20);
  if (kind < 2) {  // MUL, MLA
    uint32_t v = m * s + (kind ? reg(c, lo) : 0);
    setreg(c, hi, v);
    if (setflags) setnz(c, v);
    return;
  }
  if (kind == 3) return setreg(c, hi, reg(c, lo) - m * s);  // MLS

  bool isSigned = kind >= 6, accumulate = kind == 5 || kind == 7;
  uint64_t v = isSigned ? uint64_t(int64_t(int32_t(m)) * int32_t(s)) : uint64_t(m) * s;
  if (kind == 2) v += uint64_t(reg(c, lo)) + reg(c, hi);  // UMAAL
  if (accumulate) v += uint64_t(reg(c, hi)) << 32 | reg(c, lo);
  setreg(c, lo, uint32_t(v));
  setreg(c, hi, uint32_t(v >> 32));
  if (setflags && kind != 2) {
    c.N = v >> 63;
    c.Z = v == 0;
  }
}

void halfMultiply(CPU& c, uint32_t w) {
  auto half = [](uint32_t v, bool top) { return int32_t(int16_t(top ? v >> 16 : v)); };
  uint32_t n = reg(c, rm(w)), d = rn(w), a = rd(w);
  int32_t y = half(reg(c, rs(w)), bit(w, 6));
  uint32_t product = uint32_t(half(n, bit(w, 5)) * y);
  switch (bits(w, 21, 2)) {
    case 0:  // SMLAxy
      return setreg(c, d, product + reg(c, a));
    case 1: {  // SMULWy, SMLAWy
      uint32_t v = uint32_t(int64_t(int32_t(n)) * y >> 16);
      return setreg(c, d, bit(w, 5) ? v : v + reg(c, a));
    }
    case 2: {  // SMLALxy
      uint64_t v = (uint64_t(reg(c, d)) << 32 | reg(c, a)) + uint64_t(int64_t(int32_t(product)));
      setreg(c, a, uint32_t(v));
      return setreg(c, d, uint32_t(v >> 32));
    }
    default:  // SMULxy
      return setreg(c, d, product);
  }
}

void storeExclusive(CPU& c, uint32_t w, uint32_t a) {
  uint32_t s = rm(w), op = bits(w, 20, 4);
  if (op == 0xA && badpair(s)) undef(c, w);
  bool ok = c.excl && c.exclAddr == a;
  if (ok) {
    if (op == 0xC)
      c.Mem->Write8(a, reg(c, s));
    else if (op == 0xE)
      c.write16(a, reg(c, s));
    else
      c.Mem->Write32(a, reg(c, s));
    if (op == 0xA) c.Mem->Write32(a + 4, reg(c, s + 1));
  }
  c.excl = false;
  setreg(c, rd(w), !ok);
}

// SWP and the exclusive loads and stores, which compare addresses and not sizes.
void swapex(CPU& c, uint32_t w) {
  uint32_t a = reg(c, rn(w)), t = rd(w);
  switch (bits(w, 20, 4)) {
    case 0x0: {  // SWP
      uint32_t v = reg(c, rm(w)), old = c.Mem->Read32(a);
      c.Mem->Write32(a, v);
      return setreg(c, t, old);
    }
    case 0x4: {  // SWPB
      uint32_t v = reg(c, rm(w)), old = c.Mem->Read8(a);
      c.Mem->Write8(a, v);
      return setreg(c, t, old);
    }
    case 0x8:
    case 0xA:
    case 0xC:
    case 0xE: return storeExclusive(c, w, a);
    case 0x9: setreg(c, t, c.Mem->Read32(a)); break;
    case 0xB:  // LDREXD
      if (badpair(t)) undef(c, w);
      setreg(c, t, c.Mem->Read32(a));
      setreg(c, t + 1, c.Mem->Read32(a + 4));
      break;
    case 0xD: setreg(c, t, c.Mem->Read8(a)); break;
    case 0xF: setreg(c, t, c.read16(a)); break;
    default: undef(c, w);
  }
  c.excl = true;
  c.exclAddr = a;
}

// There is no Thumb state to branch to.
void exchange(CPU& c, uint32_t w, uint32_t to) {
  c.next = to & ~1u;
  if (to & 1) undef(c, w);
}

void misc(CPU& c, uint32_t w) {
  if ((w & 0x0F900090) == 0x01000080) return halfMultiply(c, w);
  uint32_t m = reg(c, rm(w));
  if ((w & 0x0FFFFFF0) == 0x012FFF10) return exchange(c, w, m);  // BX
  if ((w & 0x0FFFFFF0) == 0x012FFF30) {                          // BLX
    c.R[14] = c.R[15] + 4;
    return exchange(c, w, m);
  }
  if ((w & 0x0FFF0FF0) == 0x016F0F10) return setreg(c, rd(w), uint32_t(std::countl_zero(m)));
  if ((w & 0x0FBF0FFF) == 0x010F0000) return setreg(c, rd(w), flags(c) << 28 | 0x10);  // MRS
  if ((w & 0x0FFFFFF0) == 0x0128F000) return setflags(c, m >> 28);                     // MSR
  undef(c, w);
}

// MOVW, MOVT and the hints.
void movwt(CPU& c, uint32_t w) {
  uint32_t v = bits(w, 16, 4) << 12 | bits(w, 0, 12), d = rd(w);
  if (bits(w, 20, 4) == 0) return setreg(c, d, v);
  if (bits(w, 20, 4) == 4) return setreg(c, d, (c.R[d] & 0xFFFF) | v << 16);
  bool hint = (w & 0x0FFFFF00) == 0x0320F000 && (w & 0xFF) <= 4;
  if (!hint) undef(c, w);
}

// Where a load or store goes, and what its base register becomes.
struct Address {
  uint32_t at, after;
  bool writeback;
};

Address address(const CPU& c, uint32_t w, uint32_t offset) {
  uint32_t base = reg(c, rn(w));
  uint32_t moved = bit(w, 23) ? base + offset : base - offset;
  bool pre = bit(w, 24);
  return {pre ? moved : base, moved, !pre || bit(w, 21)};
}

void loadStore(CPU& c, uint32_t w) {
  uint32_t offset =
      bit(w, 25) ? shiftImm(reg(c, rm(w)), bits(w, 5, 2), bits(w, 7, 5), c.C).v : bits(w, 0, 12);
  Address a = address(c, w, offset);
  bool byte = bit(w, 22), load = bit(w, 20);
  uint32_t v = 0;
  if (load)
    v = byte ? c.Mem->Read8(a.at) : c.read32(a.at);
  else if (byte)
    c.Mem->Write8(a.at, reg(c, rd(w)));
  else
    c.write32(a.at, reg(c, rd(w)));
  if (a.writeback) setreg(c, rn(w), a.after);
  if (load) setreg(c, rd(w), v);  // after the base: a loaded base wins
}

// Halfwords, signed bytes and pairs of words.
void extraLoadStore(CPU& c, uint32_t w) {
  uint32_t offset = bit(w, 22) ? bits(w, 8, 4) << 4 | bits(w, 0, 4) : reg(c, rm(w));
  Address a = address(c, w, offset);
  enum { StrH = 1, LdrD, StrD, LdrH = 5, LdrSB, LdrSH };
  uint32_t kind = bit(w, 20) << 2 | bits(w, 5, 2), t = rd(w), v = 0, second = 0;
  if ((kind == LdrD || kind == StrD) && badpair(t)) undef(c, w);
  switch (kind) {
    case StrH: c.write16(a.at, reg(c, t)); break;
    case LdrD:
      v = c.read32(a.at);
      second = c.read32(a.at + 4);
      break;
    case StrD:
      c.write32(a.at, reg(c, t));
      c.write32(a.at + 4, reg(c, t + 1));
      break;
    case LdrH: v = c.read16(a.at); break;
    case LdrSB: v = signextend(c.Mem->Read8(a.at), 8); break;
    case LdrSH: v = signextend(c.read16(a.at), 16); break;
  }
  if (a.writeback) setreg(c, rn(w), a.after);
  if (kind == StrH || kind == StrD) return;
  setreg(c, t, v);
  if (kind == LdrD) setreg(c, t + 1, second);
}

void extend(CPU& c, uint32_t w) {
  uint32_t v = std::rotr(reg(c, rm(w)), 8 * bits(w, 10, 2));
  switch (bits(w, 20, 3)) {
    case 2: v = signextend(v, 8); break;
    case 3: v = signextend(v, 16); break;
    case 6: v &= 0xFF; break;
    case 7: v &= 0xFFFF; break;
    default: undef(c, w);
  }
  setreg(c, rd(w), rn(w) == 15 ? v : v + c.R[rn(w)]);
}

void extractBits(CPU& c, uint32_t w) {
  uint32_t lsb = bits(w, 7, 5), width = bits(w, 16, 5) + 1;
  if (lsb + width > 32) undef(c, w);
  uint32_t v = reg(c, rm(w)) << (32 - lsb - width);
  setreg(c, rd(w), bit(w, 22) ? v >> (32 - width) : uint32_t(int32_t(v) >> (32 - width)));
}

void insertBits(CPU& c, uint32_t w) {
  uint32_t lsb = bits(w, 7, 5), msb = bits(w, 16, 5);
  if (msb < lsb) undef(c, w);
  uint32_t mask = (~0u >> (31 - (msb - lsb))) << lsb;
  uint32_t v = rm(w) == 15 ? 0 : reg(c, rm(w)) << lsb;
  setreg(c, rd(w), (reg(c, rd(w)) & ~mask) | (v & mask));
}

uint32_t divide(uint32_t n, uint32_t m, bool isUnsigned) {
  if (m == 0) return 0;
  if (isUnsigned) return n / m;
  if (m == ~0u) return -n;  // also for the most negative number, where / traps
  return uint32_t(int32_t(n) / int32_t(m));
}

void media(CPU& c, uint32_t w) {
  uint32_t v = reg(c, rm(w)), d = rd(w);
  if ((w & 0x0F8000F0) == 0x06800070) return extend(c, w);
  switch (w & 0x0FFF0FF0) {
    case 0x06BF0F30: return setreg(c, d, __builtin_bswap32(v));                 // REV
    case 0x06BF0FB0: return setreg(c, d, std::rotr(__builtin_bswap32(v), 16));  // REV16
    case 0x06FF0FB0: return setreg(c, d, signextend(__builtin_bswap16(uint16_t(v)), 16));
    case 0x06FF0F30: return setreg(c, d, base::mirrored(v, 32));  // RBIT
  }
  if ((w & 0x0FA00070) == 0x07A00050) return extractBits(c, w);
  if ((w & 0x0FE00070) == 0x07C00010) return insertBits(c, w);
  if ((w & 0x0FD0F0F0) == 0x0710F010) return setreg(c, rn(w), divide(v, reg(c, rs(w)), bit(w, 21)));
  undef(c, w);
}

void branch(CPU& c, uint32_t w) {
  if (bit(w, 24)) c.R[14] = c.R[15] + 4;
  c.next = c.R[15] + 8 + signextend(w << 2, 26);
}

void supervisorCall(CPU& c, uint32_t w) {
  c.excl = false;
  if (!c.SVC) undef(c, w);
  auto hook = c.SVC;  // the call may install another one
  hook(c);
}

// Class 0: everything with register operands and no memory offset in bits 11-0.
void registers(CPU& c, uint32_t w) {
  if (bit(w, 7) && bit(w, 4)) {
    if (bits(w, 5, 2)) return extraLoadStore(c, w);
    return bit(w, 24) ? swapex(c, w) : multiply(c, w);
  }
  if ((w & 0x01900000) == 0x01000000) return misc(c, w);
  dataproc(c, w, shiftedReg(c, w));
}

}  // namespace

void undef(const CPU& c, uint32_t w) { throw Undef{c.R[15], w}; }

void blockTransfer(CPU& c, uint32_t w) {
  if (bit(w, 22)) undef(c, w);  // registers of another mode
  uint32_t list = w & 0xFFFF, n = rn(w), size = 4 * uint32_t(std::popcount(list));
  bool pre = bit(w, 24), up = bit(w, 23), writeback = bit(w, 21);
  uint32_t base = c.R[n], after = up ? base + size : base - size;
  uint32_t a = (up ? base : after) + (pre == up ? 4 : 0);

  if (!bit(w, 20)) {
    for (uint32_t left = list; left; left &= left - 1, a += 4)
      c.write32(a, reg(c, unsigned(std::countr_zero(left))));
    if (writeback) c.R[n] = after;
    return;
  }
  uint32_t values[16], *v = values;
  for (uint32_t left = list; left; left &= left - 1, a += 4) *v++ = c.read32(a);
  if (writeback) c.R[n] = after;  // a loaded base wins
  v = values;
  for (uint32_t left = list; left; left &= left - 1)
    setreg(c, unsigned(std::countr_zero(left)), *v++);
}

bool exec(CPU& c, uint32_t w) {
  switch (bits(w, 25, 3)) {
    case 0: registers(c, w); break;
    case 1:
      if ((w & 0x01900000) == 0x01000000)
        movwt(c, w);
      else
        dataproc(c, w, rotImm(c, w));
      break;
    case 2: loadStore(c, w); break;
    case 3: bit(w, 4) ? media(c, w) : loadStore(c, w); break;
    case 4: blockTransfer(c, w); break;
    case 5: branch(c, w); break;
    case 6: vfpLoadStore(c, w); break;
    case 7:
      if (bit(w, 24)) {
        supervisorCall(c, w);
        return true;
      }
      vfp(c, w);
  }
  return false;
}

bool harmless(uint32_t w) {
  uint32_t barrier = w & ~0xFu;  // DSB, DMB, ISB with any option
  return barrier == 0xF57FF040 || barrier == 0xF57FF050 || barrier == 0xF57FF060 ||
         (w & 0xFD70F000) == 0xF550F000;  // PLD
}

void uncond(CPU& c, uint32_t w) {
  if (w == 0xF57FF01F)  // CLREX
    c.excl = false;
  else if (!harmless(w))
    undef(c, w);
}

}  // namespace arm
