// Decoding sorts a word once, so that running it needs no sorting. A frequent form
// gets a code that the engines know, a less frequent one a handler, and any other
// goes to the interpreter. The decoder may refuse whatever is rare, above all R15
// as an operand.

#include "pkg/arm/decode.h"

#include <algorithm>
#include <bit>

#include "pkg/arm/alu.h"
#include "pkg/arm/exec.h"

namespace arm {

namespace {

// The place of an opcode among `operations`, or -1.
constexpr int8_t simple[] = {0, 1, 2, 3, 4, -1, -1, -1, -1, -1, -1, -1, 5, 6, 7, -1};

uint32_t& r(CPU& c, uint8_t offset) { return word(c.R, offset); }

uint32_t opuncond(CPU& c, dop& d, uint32_t pc) {
  uncond(c, d.w);
  return pc + 4;
}

template <Form form>
uint32_t opdata(CPU& c, dop& d, uint32_t pc) {
  unsigned op = bits(d.w, 21, 4);
  Sum y = form == Immediate ? Sum{d.imm, bits(d.w, 8, 4) ? d.imm >> 31 != 0 : c.C}
          : form == Plain   ? Sum{r(c, d.rm), c.C}
                            : shift(r(c, d.rm), bits(d.w, 5, 2), d.sh);
  Sum sum = alu(op, r(c, d.rn), y.v, c.C);
  if (writes(op)) r(c, d.rd) = sum.v;
  if (bit(d.w, 20)) {
    c.N = sum.v >> 31;
    c.Z = sum.v == 0;
    c.C = logical(op) ? y.carry : sum.carry;
    if (!logical(op)) c.V = sum.overflow;
  }
  return pc + 4;
}

template <bool isSigned>
uint32_t opmull(CPU& c, dop& d, uint32_t pc) {
  uint32_t m = r(c, d.rm), s = r(c, d.rs);
  uint64_t v = isSigned ? uint64_t(int64_t(int32_t(m)) * int32_t(s)) : uint64_t(m) * s;
  r(c, d.rd) = uint32_t(v);
  r(c, d.rn) = uint32_t(v >> 32);
  return pc + 4;
}

uint32_t opbl(CPU& c, dop& d, uint32_t pc) {
  c.R[14] = pc + 4;
  return d.imm;
}

uint32_t opaddpc(CPU& c, dop& d, uint32_t) { return (r(c, d.rn) + d.imm) & ~3u; }

uint32_t oppoppc(CPU& c, dop& d, uint32_t) {
  uint32_t v = load<uint32_t>(c, d, r(c, d.rn));
  r(c, d.rn) += d.imm;
  return v & ~3u;
}

uint32_t opjumptab(CPU& c, dop& d, uint32_t pc) {
  return load<uint32_t>(c, d, pc + 8 + (r(c, d.rm) << d.sh)) & ~3u;
}

uint32_t opldrpre(CPU& c, dop& d, uint32_t pc) {
  uint32_t a = r(c, d.rn) + d.imm, v = load<uint32_t>(c, d, a);
  r(c, d.rn) = a;
  r(c, d.rd) = v;  // a loaded base wins
  return pc + 4;
}

uint32_t opstrpre(CPU& c, dop& d, uint32_t pc) {
  uint32_t a = r(c, d.rn) + d.imm;
  store<uint32_t>(c, d, a, r(c, d.rd));
  r(c, d.rn) = a;
  return pc + 4;
}

// A load or store at a register offset, added or subtracted.
template <class T, bool isLoad>
uint32_t opoffset(CPU& c, dop& d, uint32_t pc) {
  uint32_t offset = r(c, d.rm) << d.sh;
  uint32_t a = r(c, d.rn) + (bit(d.w, 23) ? offset : -offset);
  if (isLoad)
    r(c, d.rd) = load<T>(c, d, a);
  else
    store<T>(c, d, a, r(c, d.rd));
  return pc + 4;
}

// LDM and STM, in one piece where one segment holds all. imm is the list of
// registers, sh their size in bytes.
uint32_t opblock(CPU& c, dop& d, uint32_t pc) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  uint32_t &base = r(c, d.rn), after = up ? base + d.sh : base - d.sh;
  uint32_t a = (up ? base : after) + (pre == up ? 4 : 0);
  if (!d.seg || !d.seg->holds(a, d.sh) || (!isLoad && d.seg->ReadOnly)) {
    uint32_t to = opexec(c, d, pc);
    d.seg = c.Mem->Seg(a);
    return to;
  }
  uint8_t* p = d.seg->at(a);
  if (isLoad) {
    if (writeback) base = after;  // a loaded base wins
    for (uint32_t left = d.imm & 0x7FFF; left; left &= left - 1, p += 4)
      c.R[std::countr_zero(left)] = base::le<uint32_t>(p);
    return d.imm >> 15 ? base::le<uint32_t>(p) & ~3u : pc + 4;
  }
  for (uint32_t left = d.imm; left; left &= left - 1, p += 4)
    base::putle(p, c.R[std::countr_zero(left)]);
  if (writeback) base = after;
  return pc + 4;
}

// The form counts its type of shift.
void dataproc(dop& d, unsigned form) {
  static constexpr Handler handlers[] = {opdata<Immediate>, opdata<Plain>, opdata<Shifted>};
  unsigned op = bits(d.w, 21, 4);
  bool immediate = form == Immediate;
  d.fn = handlers[std::min<unsigned>(form, Shifted)];
  if (bit(d.w, 20)) {
    d.g = op == Cmp && form < Shifted ? Code(CmpI + form) : Code(DpS + 6 * op + form);
    if (immediate && d.rs) d.rs = uint8_t(2 | d.imm >> 31);  // C changes, to this
  } else if (op == Mvn && immediate) {
    d.imm = ~d.imm;
    d.g = Const;
  } else if (simple[op] < 0) {
    d.g = Code((op == Mvn ? unsigned(MvnI) : Dp + 6 * op) + form);
  } else if (form >= Shifted) {
    d.g = Code(AluS + 4 * simple[op] + form - Shifted);
  } else if (op == Mov) {
    d.g = immediate ? Const : MovR;
  } else {
    d.g = Code((immediate ? AluI : AluR) + simple[op]);
  }
}

// Halfwords and signed bytes; pairs of words stay with the interpreter.
void extraLoadStore(dop& d, bool r15) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  bool immediate = bit(d.w, 22);
  static constexpr Code codes[] = {Call, StrH, Call, Call, Call, LdrH, LdrSB, LdrSH};
  Code code = codes[isLoad << 2 | bits(d.w, 5, 2)];
  d.sh = 0;
  d.imm = bits(d.w, 8, 4) << 4 | bits(d.w, 0, 4);
  if (!up) d.imm = -d.imm;
  if (code == Call || r15 || writeback) return;
  if (immediate) {
    if (pre || d.rn != d.rd) d.g = Code(code + (pre ? 0 : 2));
  } else if (pre && up) {
    d.g = Code(code + 1);
  }
}

void registers(dop& d, uint32_t at) {
  constexpr uint8_t pc = 15 * 4;
  uint32_t w = d.w;
  bool r15 = d.rd == pc || d.rn == pc || d.rm == pc, setflags = bit(w, 20);
  if ((w & 0x0FFF0FFF) == 0x01A0000F && d.rd != pc) {  // MOV Rd, pc
    d.imm = at + 8;
    d.g = Const;
  } else if ((w & 0x0F0000F0) == 0x00000090) {
    if (setflags || r15 || d.rs == pc) return;
    switch (bits(w, 21, 3)) {
      case 0: d.g = Mul; break;
      case 1: d.g = Mla; break;
      case 4: d.g = Umull; d.fn = opmull<false>; break;
      case 6: d.g = Smull; d.fn = opmull<true>; break;
    }
  } else if (bit(w, 4) && bit(w, 7)) {
    extraLoadStore(d, d.rd == pc || d.rn == pc || (d.rm == pc && !bit(w, 22)));
  } else if ((w & 0x01900000) == 0x01000000 || r15) {
    return;
  } else if (bit(w, 4)) {
    int op = simple[bits(w, 21, 4)];
    if (!setflags && d.rs != pc && op >= 0) d.g = Code(AluRS + 4 * op + bits(w, 5, 2));
  } else if (d.sh) {
    dataproc(d, Shifted + bits(w, 5, 2));
  } else if (bits(w, 5, 2) == Lsl) {
    dataproc(d, Plain);
  }
}

void immediate(dop& d, uint32_t pc, bool fold) {
  if ((d.w & 0x01900000) == 0x01000000) return decodemedia(d);
  bool setflags = bit(d.w, 20);
  uint32_t op = bits(d.w, 21, 4), rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4);
  d.imm = std::rotr(d.w & 0xFF, 2 * bits(d.w, 8, 4));
  if (rd == 15) {
    if (op != Add || setflags || rn == 15) return;
    d.fn = opaddpc;
    d.g = AddPC;
  } else if (rn != 15) {
    dataproc(d, Immediate);
  } else if (fold && !setflags && (op == Add || op == Sub)) {
    d.imm = op == Add ? pc + 8 + d.imm : pc + 8 - d.imm;
    d.g = Const;
  }
}

void immediateOffset(dop& d, uint32_t pc, Seg* text) {
  bool pre = bit(d.w, 24), byte = bit(d.w, 22), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  uint32_t rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4);
  d.imm = bits(d.w, 0, 12);
  if (!bit(d.w, 23)) d.imm = -d.imm;
  if (rd == 15) {
    if (pre || byte || writeback || !isLoad || rn == 15) return;
    d.fn = oppoppc;
    d.g = PopPC;
  } else if (rn == 15) {
    uint32_t at = pc + 8 + d.imm;
    bool literal = pre && !byte && !writeback && isLoad;
    if (!literal || !text || at % 4 || !text->holds(at, 4)) return;
    d.imm = base::le<uint32_t>(text->at(at));
    d.g = Const;
  } else if (!writeback) {
    static constexpr Code codes[] = {StrPost, LdrPost, StrBPost, LdrBPost, Str, Ldr, StrB, LdrB};
    d.g = codes[pre << 2 | byte << 1 | int(isLoad)];
  } else if (pre && !byte) {
    d.fn = isLoad ? opldrpre : opstrpre;
    if (rd != rn) d.g = isLoad ? LdrPre : StrPre;
  }
}

void registerOffset(dop& d) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), byte = bit(d.w, 22), writeback = bit(d.w, 21);
  bool isLoad = bit(d.w, 20);
  if (bit(d.w, 4)) return decodemedia(d);
  uint32_t rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4), rm = bits(d.w, 0, 4);
  if ((d.w & 0x0FFFF070) == 0x079FF000 && rm != 15) {
    d.fn = opjumptab;  // LDR pc, [pc, Rm, LSL #n]
    return;
  }
  if (bits(d.w, 5, 2) != Lsl || !pre || writeback || rd == 15 || rn == 15 || rm == 15) return;
  static constexpr Handler handlers[] = {opoffset<uint32_t, false>, opoffset<uint32_t, true>,
                                         opoffset<uint8_t, false>, opoffset<uint8_t, true>};
  static constexpr Code codes[] = {StrR, LdrR, StrBR, LdrBR};
  d.fn = handlers[byte << 1 | int(isLoad)];
  if (up) d.g = codes[byte << 1 | int(isLoad)];
}

void block(dop& d) {
  d.imm = d.w & 0xFFFF;
  d.sh = uint8_t(4 * std::popcount(d.imm));
  bool storesPc = !bit(d.w, 20) && d.imm >> 15;
  if (!bit(d.w, 22) && bits(d.w, 16, 4) != 15 && d.imm && !storesPc) d.fn = opblock;
}

void branch(dop& d, uint32_t pc) {
  d.imm = pc + 8 + signextend(d.w << 2, 26);
  d.fn = opbl;
  if (d.cond() == 14)
    d.g = bit(d.w, 24) ? BL : B;
  else if (!bit(d.w, 24))
    d.g = Code(Bcond + d.cond());
}

}  // namespace

uint32_t opexec(CPU& c, dop& d, uint32_t pc) {
  c.next = pc + 4;
  bool stop = exec(c, d.w);
  d.seg = c.Mem->last();
  return c.next | stop;
}

void decode(dop& d, uint32_t w, uint32_t pc, Seg* text) {
  d = {};
  d.w = w;
  d.fn = opexec;
  if (d.cond() == 15) {
    d.fn = opuncond;
    if (harmless(w)) d.g = Nop;
    return;
  }
  d.rd = uint8_t(4 * bits(w, 12, 4));
  d.rn = uint8_t(4 * bits(w, 16, 4));
  d.rm = uint8_t(4 * bits(w, 0, 4));
  d.rs = uint8_t(4 * bits(w, 8, 4));
  d.sh = uint8_t(bits(w, 7, 5));
  switch (bits(w, 25, 3)) {
    case 0: return registers(d, pc);
    case 1: return immediate(d, pc, text);
    case 2: return immediateOffset(d, pc, text);
    case 3: return registerOffset(d);
    case 4: return block(d);
    case 5: return branch(d, pc);
    default:
      if (bits(w, 24, 4) != 15) decodevfp(d);
  }
}

}  // namespace arm
