// Floating-point instructions as host instructions, from and to the words of F. A NaN
// leaves to the instruction's gadget, which knows what becomes of it. Doubles are
// stored in one piece: the host is slow to load what was stored in two.

#include "pkg/arm/engine.h"
#include "pkg/arm/piece.h"
#include "pkg/arm/vfp.h"

namespace arm {

namespace {

enum : uint8_t { Single = 0xF3, Double = 0xF2 };

uint8_t precision(const gslot& s) { return bit(s.w, 8) ? Double : Single; }

}  // namespace

Place Piece::F(unsigned offset) const { return field(&cpu_.F[offset / 4]); }

// Stores xmm0, unless it is a NaN.
void Piece::result(const gslot& s, uint8_t prefix) {
  a_.sse(prefix == Double ? 0x66 : 0, UCOMI, 0, {Host(0)});
  refuse(a_.jump(P), s);
  a_.sse(prefix, STORE, 0, F(s.rd));
}

void Piece::floating(const Item& i) {
  const gslot& s = *i.s;
  unsigned g = s.gidx;
  switch (g) {
    case VldrD:
    case VstrD:
    case VldrS:
    case VstrS: return floatMemory(i);
    case VmovRS: a_.mov(rax, F(s.rn)); return a_.store(R(s.rd), rax);
    case VmovSR: a_.mov(rax, R(s.rd)); return a_.store(F(s.rn), rax);
    case Vmrs:
      a_.mov(rcx, field(&cpu_.FPSCR));
      a_.shift(SHR, rcx, 28);
      return spreadFlags();
    case VcmpS:
    case VcmpS + 1:
    case VcmpD:
    case VcmpD + 1: return floatCompare(s);
    case VconstS: return a_.mov(F(s.rd), s.imm);
    case VconstD: a_.mov64(rax, uint64_t(s.imm) << 32); return a_.store64(F(s.rd), rax);
  }
  if (g >= VmovS && g < VaddD) return floatMove(s);
  if (g >= VcvtDI) return floatConvert(s);
  if (g >= VmlaS && g < VconstS) return floatMulAcc(s);

  unsigned op = arithcode(s.w);
  uint8_t prefix = precision(s);
  a_.sse(prefix, LOAD, 0, F(s.rn));
  a_.sse(prefix, op == VAdd ? FADD : op == VSub ? FSUB : op == VDiv ? FDIV : FMUL, 0, F(s.rm));
  result(s, prefix);
  if (g == VnmulS) a_.alu(XOR, F(s.rd), 0x80000000);
  if (g == VnmulD) {
    a_.mov64(rax, F(s.rd));
    a_.sign64(true, rax);
    a_.store64(F(s.rd), rax);
  }
}

void Piece::floatMemory(const Item& i) {
  const gslot& s = *i.s;
  bool load = bit(s.w, 20), dbl = bit(s.w, 8);
  Place there = reach(i, address(s.rn, s.imm), dbl ? 8 : 4);
  Place from = load ? there : F(s.rd), to = load ? F(s.rd) : there;
  if (dbl) {
    a_.mov64(rax, from);
    a_.store64(to, rax);
  } else {
    a_.mov(rax, from);
    a_.store(to, rax);
  }
}

void Piece::floatMove(const gslot& s) {
  if (s.gidx >= VmovD) {
    a_.mov64(rax, F(s.rm));
    if (s.gidx > VmovD) a_.sign64(s.gidx == VmovD + 2, rax);
    return a_.store64(F(s.rd), rax);
  }
  a_.mov(rax, F(s.rm));
  if (s.gidx == VmovS + 1) a_.alu(AND, {rax}, 0x7FFFFFFF);
  if (s.gidx == VmovS + 2) a_.alu(XOR, {rax}, 0x80000000);
  a_.store(F(s.rd), rax);
}

// Adding a negated number is subtracting it, signs of zero included.
void Piece::floatMulAcc(const gslot& s) {
  unsigned variant = arithcode(s.w);
  uint8_t prefix = precision(s);
  int product = variant == 2 ? 0 : 1;
  a_.sse(prefix, LOAD, product, F(s.rn));
  a_.sse(prefix, FMUL, product, F(s.rm));
  if (variant == 2) {
    a_.sse(prefix, FSUB, 0, F(s.rd));
  } else {
    a_.sse(prefix, LOAD, 0, F(s.rd));
    a_.sse(prefix, variant ? FSUB : FADD, 0, {Host(1)});
  }
  result(s, prefix);
}

void Piece::floatCompare(const gslot& s) {
  uint8_t prefix = precision(s);
  a_.sse(prefix, LOAD, 0, F(s.rd));
  if (bit(s.w, 16))  // with zero
    a_.sse(0, CLEAR, 1, {Host(1)});
  else
    a_.sse(prefix, LOAD, 1, F(s.rm));
  a_.sse(prefix == Double ? 0x66 : 0, UCOMI, 0, {Host(1)});
  // A table gives N Z C V for the four ways the host's flags can be.
  a_.lahf();
  a_.ahToEax();
  Place row = near(state_.native.near()->compares);
  row.index = rax;
  a_.extend(Assembler::ZeroByte, rax, row);
  a_.shift(SHL, rax, 28);
  a_.mov(rcx, field(&cpu_.FPSCR));
  a_.alu(AND, {rcx}, 0x0FFFFFFF);
  a_.alu(OR, rcx, {rax});
  a_.store(field(&cpu_.FPSCR), rcx);
}

void Piece::floatConvert(const gslot& s) {
  unsigned g = s.gidx;
  if (g >= VtoiDS) {
    bool dbl = g <= VtoiDU, isSigned = g == VtoiDS || g == VtoiSS;
    a_.sse(dbl ? Double : Single, TOINT, rax, F(s.rm), true);
    isSigned ? a_.signextend(rcx, {rax}) : a_.mov(rcx, {rax});
    a_.alu64(CMP, rcx, {rax});  // what does not fit saturates elsewhere
    refuse(a_.jump(NE), s);
    return a_.store(F(s.rd), rax);
  }
  a_.sse(0, CLEAR, 0, {Host(0)});
  if (g == VcvtDS || g == VcvtSD) {
    bool fromDouble = g == VcvtSD;
    a_.sse(fromDouble ? Double : Single, CONVERT, 0, F(s.rm));
    return a_.sse(fromDouble ? Single : Double, STORE, 0, F(s.rd));
  }
  uint8_t prefix = g <= VcvtDU ? Double : Single;
  bool isUnsigned = g == VcvtDU || g == VcvtSU;
  a_.mov(rax, F(s.rm));
  a_.sse(prefix, FROMINT, 0, {rax}, isUnsigned);
  a_.sse(prefix, STORE, 0, F(s.rd));
}

void Piece::squareRoot(const Item& i) {
  uint8_t prefix = precision(*i.s);
  a_.sse(prefix, SQRT, 0, F(i.s->rm));
  result(*i.s, prefix);
}

void Piece::corePair(const Item& i) {
  const gslot& s = *i.s;
  if (bit(i.s->w, 20)) {
    for (unsigned k : {0, 1}) {
      a_.mov(rax, F(s.rm + 4 * k));
      a_.store(R(k ? s.rn : s.rd), rax);
    }
    return;
  }
  a_.mov(rax, R(s.rn));
  a_.shift(SHL, rax, 32, true);
  a_.mov(rcx, R(s.rd));
  a_.alu64(OR, rax, {rcx});
  a_.store64(F(s.rm), rax);
}

// A constant that the code keeps beside it.
void Piece::literal(const Item& i) {
  const gslot& s = *i.s;
  const uint8_t* p = cpu_.engine->text->at(s.pc + 8 + s.imm);
  if (!bit(s.w, 8)) return a_.mov(F(s.rd), base::le<uint32_t>(p));
  a_.mov64(rax, base::le<uint64_t>(p));
  a_.store64(F(s.rd), rax);
}

}  // namespace arm
