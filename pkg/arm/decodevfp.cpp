// Decodes the instructions of the floating-point unit and those integer ones that
// arrived late in the architecture. Here rd, rn and rm are byte offsets into F where
// they name floating-point registers.

#include <bit>

#include "pkg/arm/alu.h"
#include "pkg/arm/decode.h"
#include "pkg/arm/exec.h"
#include "pkg/arm/vfp.h"

namespace arm {

namespace {

template <class T>
T get(CPU& c, uint8_t offset) {
  return getf<T>(&word(c.F, offset));
}
template <class T>
void set(CPU& c, uint8_t offset, T v) {
  setf(&word(c.F, offset), v);
}

template <class T>
uint32_t opvmla(CPU& c, dop& d, uint32_t pc) {
  T acc = get<T>(c, d.rd), n = get<T>(c, d.rn), m = get<T>(c, d.rm);
  set(c, d.rd, mulacc(arithcode(d.w), acc, n, m));
  return pc + 4;
}

template <class T>
uint32_t opvarith(CPU& c, dop& d, uint32_t pc) {
  set(c, d.rd, arith(arithcode(d.w), get<T>(c, d.rn), get<T>(c, d.rm)));
  return pc + 4;
}

template <class T>
uint32_t opvconst(CPU& c, dop& d, uint32_t pc) {
  set(c, d.rd, Bits<T>(d.imm) << (8 * sizeof(T) - 32));
  return pc + 4;
}

// VMOV, VABS, VNEG.
template <class T>
uint32_t opvmov(CPU& c, dop& d, uint32_t pc) {
  auto v = get<Bits<T>>(c, d.rm);
  if (bit(d.w, 7)) v &= ~SignBit<T>;
  if (bit(d.w, 16)) v ^= SignBit<T>;
  set(c, d.rd, v);
  return pc + 4;
}

template <class T>
uint32_t opvsqrt(CPU& c, dop& d, uint32_t pc) {
  set(c, d.rd, squareroot(get<T>(c, d.rm)));
  return pc + 4;
}

template <class T>
uint32_t opvcmp(CPU& c, dop& d, uint32_t pc) {
  c.FPSCR = compare(c.FPSCR, get<T>(c, d.rd), bit(d.w, 16) ? T(0) : get<T>(c, d.rm));
  return pc + 4;
}

template <class To, class From>
uint32_t opvcvt(CPU& c, dop& d, uint32_t pc) {
  set(c, d.rd, To(get<From>(c, d.rm)));
  return pc + 4;
}

template <class T>
uint32_t opvtoi(CPU& c, dop& d, uint32_t pc) {
  unsigned mode = bit(d.w, 7) ? 3 : bits(c.FPSCR, 22, 2);
  set(c, d.rd, toInt(get<T>(c, d.rm), bit(d.w, 16), mode));
  return pc + 4;
}

uint32_t opvmrs(CPU& c, dop&, uint32_t pc) {
  setflags(c, c.FPSCR >> 28);
  return pc + 4;
}

uint32_t opvldrs(CPU& c, dop& d, uint32_t pc) {
  word(c.F, d.rd) = load<uint32_t>(c, d, word(c.R, d.rn) + d.imm);
  return pc + 4;
}

uint32_t opvstrs(CPU& c, dop& d, uint32_t pc) {
  store<uint32_t>(c, d, word(c.R, d.rn) + d.imm, word(c.F, d.rd));
  return pc + 4;
}

uint32_t opvmovrrd(CPU& c, dop& d, uint32_t pc) {
  uint32_t* m = &word(c.F, d.rm);
  word(c.R, d.rd) = m[0];
  word(c.R, d.rn) = m[1];
  return pc + 4;
}

uint32_t opvmovdrr(CPU& c, dop& d, uint32_t pc) {
  uint32_t* m = &word(c.F, d.rm);
  m[0] = word(c.R, d.rd);
  m[1] = word(c.R, d.rn);
  return pc + 4;
}

void give(dop& d, Code g, Handler fn = opexec) {
  d.g = g;
  d.fn = fn;
}

void loadStore(dop& d, bool dbl) {
  bool isLoad = bit(d.w, 20);
  if (bit(d.w, 21) || bits(d.w, 16, 4) == 15) return;
  d.rn = uint8_t(4 * bits(d.w, 16, 4));
  d.imm = 4 * bits(d.w, 0, 8);
  if (!bit(d.w, 23)) d.imm = -d.imm;
  if (dbl)
    give(d, isLoad ? VldrD : VstrD);
  else
    give(d, isLoad ? VldrS : VstrS, isLoad ? opvldrs : opvstrs);
}

// Moves of two core registers.
void pair(dop& d) {
  uint32_t t = bits(d.w, 12, 4), t2 = bits(d.w, 16, 4);
  if ((d.w & 0x0FE000D0) != 0x0C400010 || t == 15 || t2 == 15 || d.rm == 31 * 4) return;
  d.rd = uint8_t(4 * t);
  d.rn = uint8_t(4 * t2);
  d.fn = bit(d.w, 20) ? opvmovrrd : opvmovdrr;
}

// Moves of one core register.
void transfer(dop& d) {
  uint32_t t = bits(d.w, 12, 4);
  if ((d.w & 0x0FFFFFFF) == 0x0EF1FA10) return give(d, Vmrs, opvmrs);
  if (t == 15) return;
  if ((d.w & 0x0FE00F7F) == 0x0E000A10)
    d.rn = uint8_t(4 * vn(d.w, false));
  else if ((d.w & 0x0FC00F7F) == 0x0E000B10)
    d.rn = uint8_t(4 * (vn(d.w, true) + bit(d.w, 21)));
  else
    return;
  d.rd = uint8_t(4 * t);
  d.g = bit(d.w, 20) ? VmovRS : VmovSR;
}

template <class T>
void convert(dop& d) {
  constexpr bool dbl = sizeof(T) == 8;
  bool b7 = bit(d.w, 7), isSigned = bit(d.w, 16);
  uint8_t single = uint8_t(4 * vd(d.w, false));
  switch (bits(d.w, 16, 4)) {
    case 7:
      if (!b7) return;
      d.rd = uint8_t(4 * vd(d.w, !dbl));
      return dbl ? give(d, VcvtSD, opvcvt<float, double>) : give(d, VcvtDS, opvcvt<double, float>);
    case 8:
      d.rm = uint8_t(4 * vm(d.w, false));
      return b7 ? give(d, dbl ? VcvtDI : VcvtSI, opvcvt<T, int32_t>)
                : give(d, dbl ? VcvtDU : VcvtSU, opvcvt<T, uint32_t>);
    case 12: case 13:
      d.rd = single;
      return give(d, Code((dbl ? VtoiDS : VtoiSS) + !isSigned), opvtoi<T>);
  }
}

template <class T>
void process(dop& d) {
  constexpr bool dbl = sizeof(T) == 8;
  unsigned op = arithcode(d.w);
  if (op < 4) return give(d, Code((dbl ? VmlaD : VmlaS) + op), opvmla<T>);
  if (isarith(op)) {
    static constexpr Code singles[] = {VmulS, VnmulS, VaddS, VsubS, VdivS};
    static constexpr Code doubles[] = {VmulD, VnmulD, VaddD, VsubD, VdivD};
    return give(d, (dbl ? doubles : singles)[op == VDiv ? 4 : op - 4], opvarith<T>);
  }
  if ((d.w & 0x00B00000) != 0x00B00000) return;
  if (!bit(d.w, 6)) {
    d.imm = vconst(d.w, dbl);
    return give(d, dbl ? VconstD : VconstS, opvconst<T>);
  }
  unsigned kind = bits(d.w, 16, 4) << 1 | bit(d.w, 7);
  if (kind < 3) return give(d, Code((dbl ? VmovD : VmovS) + kind), opvmov<T>);
  if (kind == 3) return give(d, Call, opvsqrt<T>);
  if (kind >> 2 == 2) return give(d, Code((dbl ? VcmpD : VcmpS) + bit(d.w, 16)), opvcmp<T>);
  convert<T>(d);
}

}  // namespace

void decodevfp(dop& d) {
  bool dbl = bit(d.w, 8);
  if (bits(d.w, 9, 3) != 5) return;
  d.rd = uint8_t(4 * vd(d.w, dbl));
  d.rn = uint8_t(4 * vn(d.w, dbl));
  d.rm = uint8_t(4 * vm(d.w, dbl));
  switch (bits(d.w, 24, 4)) {
    case 12: return pair(d);
    case 13: return loadStore(d, dbl);
    case 14:
      if (bit(d.w, 4)) return transfer(d);
      return dbl ? process<double>(d) : process<float>(d);
  }
}

void decodemedia(dop& d) {
  uint32_t w = d.w, value = bits(w, 16, 4) << 12 | bits(w, 0, 12);
  uint32_t lsb = bits(w, 7, 5), top = bits(w, 16, 5);
  bool rm15 = bits(w, 0, 4) == 15;
  if (bits(w, 12, 4) == 15) return;
  if (bits(w, 20, 8) == 0x30) {  // MOVW
    d.imm = value;
    d.g = Const;
  } else if (bits(w, 20, 8) == 0x34) {
    d.imm = value << 16;
    d.g = MovT;
  } else if ((w & 0x0F8F00F0) == 0x068F0070 && !rm15) {  // extends that add nothing
    bool isUnsigned = bit(w, 22), half = bit(w, 20);
    uint32_t rotation = 8 * bits(w, 10, 2), width = half ? 16 : 8;
    if (!bit(w, 21)) return;
    d.sh = uint8_t(rotation);
    if (isUnsigned && !half) {
      d.g = Uxtb;
    } else if (rotation + width <= 32) {
      d.g = isUnsigned ? Ubfx : Sbfx;
      d.sh = uint8_t(32 - width - rotation);
      d.rs = uint8_t(32 - width);
    }
  } else if ((w & 0x0FA00070) == 0x07A00050 && !rm15) {
    if (lsb + top > 31) return;
    d.g = bit(w, 22) ? Ubfx : Sbfx;
    d.sh = uint8_t(31 - lsb - top);
    d.rs = uint8_t(31 - top);
  } else if ((w & 0x0FE00070) == 0x07C00010) {
    if (top < lsb) return;
    d.g = rm15 ? Bfc : Bfi;
    d.sh = uint8_t(lsb);
    d.imm = (~0u >> (31 - (top - lsb))) << lsb;
  }
}

}  // namespace arm
