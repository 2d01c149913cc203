// Bit 8 of an instruction chooses double or single precision; the operations are
// templates over the two. What is left out (transfers of several registers, half
// precision, fixed point, fused multiplies) is undefined.

#include "pkg/arm/vfp.h"

#include <cmath>

#include "base/numbers.h"

namespace arm {

namespace {

// Moves between core registers and the F words.
void transfer(CPU& c, uint32_t w) {
  uint32_t t = bits(w, 12, 4);
  bool load = bit(w, 20);
  if ((w & 0x0FEF0FFF) == 0x0EE10A10) {  // VMRS, VMSR
    if (!load)
      c.FPSCR = reg(c, t);
    else if (t == 15)
      setflags(c, c.FPSCR >> 28);
    else
      c.R[t] = c.FPSCR;
    return;
  }
  uint32_t* f;
  if ((w & 0x0FE00F7F) == 0x0E000A10)
    f = &c.F[vn(w, false)];
  else if ((w & 0x0FC00F7F) == 0x0E000B10)  // one half of a double
    f = &c.F[vn(w, true) + bit(w, 21)];
  else
    undef(c, w);
  if (load)
    setreg(c, t, *f);
  else
    *f = reg(c, t);
}

template <class T>
void convert(CPU& c, uint32_t w) {
  constexpr bool dbl = sizeof(T) == 8;
  bool b7 = bit(w, 7);
  uint32_t *d = &c.F[vd(w, dbl)], *m = &c.F[vm(w, dbl)];
  switch (bits(w, 16, 4)) {
    case 7:  // to the other precision
      if (!b7) undef(c, w);
      if constexpr (dbl)
        return setf(&c.F[vd(w, false)], float(getf<T>(m)));
      else
        return setf(&c.F[vd(w, true)], double(getf<T>(m)));
    case 8: {
      uint32_t v = c.F[vm(w, false)];
      return setf(d, b7 ? T(int32_t(v)) : T(v));
    }
    case 12:
    case 13:
      c.F[vd(w, false)] = toInt(getf<T>(m), bit(w, 16), b7 ? 3 : bits(c.FPSCR, 22, 2));
      return;
    default: undef(c, w);
  }
}

// Constants, moves, square roots, compares and conversions.
template <class T>
void other(CPU& c, uint32_t w) {
  constexpr bool dbl = sizeof(T) == 8;
  uint32_t *d = &c.F[vd(w, dbl)], *m = &c.F[vm(w, dbl)];
  if (!bit(w, 6)) return setf(d, Bits<T>(vconst(w, dbl)) << (dbl ? 32 : 0));

  auto v = getf<Bits<T>>(m);
  switch (bits(w, 16, 4) << 1 | bit(w, 7)) {
    case 0: return setf(d, v);                // VMOV
    case 1: return setf(d, v & ~SignBit<T>);  // VABS
    case 2: return setf(d, v ^ SignBit<T>);   // VNEG
    case 3: return setf(d, squareroot(getf<T>(m)));
    case 8:
    case 9:
    case 10:
    case 11:  // VCMP with a register or with zero
      c.FPSCR = compare(c.FPSCR, getf<T>(d), bit(w, 16) ? 0.0 : double(getf<T>(m)));
      return;
    default: convert<T>(c, w);
  }
}

template <class T>
void process(CPU& c, uint32_t w) {
  constexpr bool dbl = sizeof(T) == 8;
  uint32_t* d = &c.F[vd(w, dbl)];
  T n = getf<T>(&c.F[vn(w, dbl)]), m = getf<T>(&c.F[vm(w, dbl)]);
  unsigned op = arithcode(w);
  if (op < 4)
    setf(d, mulacc(op, getf<T>(d), n, m));
  else if (isarith(op))
    setf(d, arith(op, n, m));
  else if ((w & 0x00B00000) == 0x00B00000)
    other<T>(c, w);
  else
    undef(c, w);
}

// 101 in bits 11-9 names coprocessor 10 or 11, the only ones there are.
bool present(uint32_t w) { return bits(w, 9, 3) == 5; }

}  // namespace

void vfp(CPU& c, uint32_t w) {
  if (!present(w)) undef(c, w);
  if (bit(w, 4)) return transfer(c, w);
  bit(w, 8) ? process<double>(c, w) : process<float>(c, w);
}

void vfpLoadStore(CPU& c, uint32_t w) {
  bool dbl = bit(w, 8), load = bit(w, 20);
  if (!present(w)) undef(c, w);
  if ((w & 0x0F200000) == 0x0D000000) {  // VLDR, VSTR
    uint32_t offset = 4 * bits(w, 0, 8), n = bits(w, 16, 4), *d = &c.F[vd(w, dbl)];
    uint32_t base = n == 15 ? reg(c, n) & ~3u : c.R[n];
    uint32_t a = bit(w, 23) ? base + offset : base - offset;
    if (load) {
      uint32_t low = c.read32(a);
      if (dbl) d[1] = c.read32(a + 4);
      d[0] = low;
    } else {
      c.write32(a, d[0]);
      if (dbl) c.write32(a + 4, d[1]);
    }
  } else if ((w & 0x0FE000D0) == 0x0C400010) {  // VMOV, two core registers
    uint32_t t = bits(w, 12, 4), t2 = bits(w, 16, 4), *m = &c.F[vm(w, dbl)];
    if (load) {
      setreg(c, t, m[0]);
      setreg(c, t2, m[1]);
    } else {
      m[0] = reg(c, t);
      m[1] = reg(c, t2);
    }
  } else {
    undef(c, w);
  }
}

uint32_t toInt(double v, bool isSigned, unsigned mode) {
  switch (mode) {
    case 0: v = std::nearbyint(v); break;
    case 1: v = std::ceil(v); break;
    case 2: v = std::floor(v); break;
  }
  return isSigned ? uint32_t(base::saturate<int32_t>(v)) : base::saturate<uint32_t>(v);
}

}  // namespace arm
