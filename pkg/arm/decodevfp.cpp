// Decodes the instructions of the floating-point unit and those integer ones that
// arrived late in the architecture. Here rd, rn and rm are byte offsets into F where
// they name floating-point registers.

#include "pkg/arm/alu.h"
#include "pkg/arm/decode.h"
#include "pkg/arm/exec.h"
#include "pkg/arm/vfp.h"

namespace arm {

namespace {

Code loadStore(gslot& d, bool dbl, Seg* text) {
  bool isLoad = bit(d.w, 20);
  if (bit(d.w, 21)) return Call;
  d.rn = uint8_t(4 * bits(d.w, 16, 4));
  d.imm = 4 * bits(d.w, 0, 8);
  if (!bit(d.w, 23)) d.imm = -d.imm;
  if (d.rn == 15 * 4) {  // a constant that the code keeps beside it
    if (isLoad && text && text->holds(d.pc + 8 + d.imm, 8)) d.kind = Literal;
    return Call;
  }
  return dbl ? (isLoad ? VldrD : VstrD) : isLoad ? VldrS : VstrS;
}

// Moves of two core registers, which have no code but are compiled.
Code pair(gslot& d, bool dbl) {
  uint32_t t = bits(d.w, 12, 4), t2 = bits(d.w, 16, 4);
  bool known = (d.w & 0x0FE000D0) == 0x0C400010 && (dbl || d.rm != 31 * 4);
  if (known && t != 15 && t2 != 15) d.kind = CorePair;
  d.rd = uint8_t(4 * t);
  d.rn = uint8_t(4 * t2);
  return Call;
}

// Moves of one core register.
Code transfer(gslot& d) {
  uint32_t t = bits(d.w, 12, 4);
  if ((d.w & 0x0FFFFFFF) == 0x0EF1FA10) return Vmrs;
  if (t == 15) return Call;
  if ((d.w & 0x0FE00F7F) == 0x0E000A10)
    d.rn = uint8_t(4 * vn(d.w, false));
  else if ((d.w & 0x0FC00F7F) == 0x0E000B10)
    d.rn = uint8_t(4 * (vn(d.w, true) + bit(d.w, 21)));
  else
    return Call;
  d.rd = uint8_t(4 * t);
  return bit(d.w, 20) ? VmovRS : VmovSR;
}

Code convert(gslot& d, bool dbl) {
  bool b7 = bit(d.w, 7);
  switch (bits(d.w, 16, 4)) {
    case 7:
      if (!b7) return Call;
      d.rd = uint8_t(4 * vd(d.w, !dbl));
      return dbl ? VcvtSD : VcvtDS;
    case 8: d.rm = uint8_t(4 * vm(d.w, false)); return Code((dbl ? VcvtDI : VcvtSI) + !b7);
    case 12:
    case 13:
      d.rd = uint8_t(4 * vd(d.w, false));
      return Code((dbl ? VtoiDS : VtoiSS) + !bit(d.w, 16));
    default: return Call;
  }
}

Code process(gslot& d, bool dbl) {
  unsigned op = arithcode(d.w);
  if (op < 4) return Code((dbl ? VmlaD : VmlaS) + op);
  if (isarith(op)) {
    static constexpr Code singles[] = {VmulS, VnmulS, VaddS, VsubS, VdivS};
    static constexpr Code doubles[] = {VmulD, VnmulD, VaddD, VsubD, VdivD};
    return (dbl ? doubles : singles)[op == VDiv ? 4 : op - 4];
  }
  if ((d.w & 0x00B00000) != 0x00B00000) return Call;
  if (!bit(d.w, 6)) {
    d.imm = vconst(d.w, dbl);
    return dbl ? VconstD : VconstS;
  }
  unsigned kind = bits(d.w, 16, 4) << 1 | bit(d.w, 7);
  if (kind < 3) return Code((dbl ? VmovD : VmovS) + kind);
  if (kind == 3) {
    d.kind = Sqrt;
    return Call;
  }
  if (kind >> 2 == 2) return Code((dbl ? VcmpD : VcmpS) + bit(d.w, 16));
  return convert(d, dbl);
}

}  // namespace

void decodevfp(gslot& d, Seg* text) {
  bool dbl = bit(d.w, 8);
  if (bits(d.w, 9, 3) != 5) return;
  d.rd = uint8_t(4 * vd(d.w, dbl));
  d.rn = uint8_t(4 * vn(d.w, dbl));
  d.rm = uint8_t(4 * vm(d.w, dbl));
  switch (bits(d.w, 24, 4)) {
    case 12: d.gidx = pair(d, dbl); break;
    case 13: d.gidx = loadStore(d, dbl, text); break;
    case 14: d.gidx = bit(d.w, 4) ? transfer(d) : process(d, dbl); break;
  }
  bool rounds = d.gidx >= VtoiDS && !bit(d.w, 7);  // as FPSCR says
  if (d.gidx != Call && !rounds && d.gidx != VmlaS + 3 && d.gidx != VmlaD + 3) d.kind = Float;
}

void decodemedia(gslot& d) {
  uint32_t w = d.w, value = bits(w, 16, 4) << 12 | bits(w, 0, 12);
  uint32_t lsb = bits(w, 7, 5), top = bits(w, 16, 5);
  bool rd15 = bits(w, 12, 4) == 15, rm15 = bits(w, 0, 4) == 15;
  if ((w & 0x0FD0F0F0) == 0x0710F010) {  // divides
    if (bits(w, 16, 4) != 15 && bits(w, 8, 4) != 15 && !rm15) d.kind = Handled;
  } else if (rd15) {
    return;
  } else if (bits(w, 20, 8) == 0x30) {  // MOVW
    d.imm = value;
    d.gidx = Const;
  } else if (bits(w, 20, 8) == 0x34) {
    d.imm = value << 16;
    d.gidx = MovT;
  } else if ((w & 0x0F8000F0) == 0x06800070 && bit(w, 21) && !rm15) {
    bool isUnsigned = bit(w, 22), half = bit(w, 20);
    uint32_t rotation = 8 * bits(w, 10, 2), width = half ? 16 : 8;
    d.kind = Extend;
    if (bits(w, 16, 4) != 15) return;  // it adds another register
    d.sh = uint8_t(rotation);
    if (isUnsigned && !half) {
      d.gidx = Uxtb;
    } else if (rotation + width <= 32) {
      d.gidx = isUnsigned ? Ubfx : Sbfx;
      d.sh = uint8_t(32 - width - rotation);
      d.rs = uint8_t(32 - width);
    }
  } else if ((w & 0x0FBF0F70) == 0x06BF0F30 && !rm15) {
    d.kind = Handled;  // REV, RBIT
  } else if ((w & 0x0FA00070) == 0x07A00050 && !rm15) {
    if (lsb + top > 31) return;
    d.gidx = bit(w, 22) ? Ubfx : Sbfx;
    d.sh = uint8_t(31 - lsb - top);
    d.rs = uint8_t(31 - top);
  } else if ((w & 0x0FE00070) == 0x07C00010) {
    if (top < lsb) return;
    d.gidx = rm15 ? Bfc : Bfi;
    d.sh = uint8_t(lsb);
    d.imm = (~0u >> (31 - (top - lsb))) << lsb;
  }
  if (d.gidx != Call) d.kind = Compute;
}

}  // namespace arm
