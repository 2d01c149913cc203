// Decoding sorts a word once, so that running it needs no sorting. A frequent form gets a
// code that the engines know, any other goes to the interpreter. The decoder may refuse
// whatever is rare, above all R15 as an operand.

#include "pkg/arm/decode.h"

#include <bit>

#include "pkg/arm/alu.h"
#include "pkg/arm/exec.h"

namespace arm {

namespace {

// The place of an opcode among `operations`, or -1.
constexpr int8_t simple[] = {0, 1, 2, 3, 4, -1, -1, -1, -1, -1, -1, -1, 5, 6, 7, -1};

// The form counts its type of shift.
void dataproc(gslot& d, unsigned form) {
  unsigned op = bits(d.w, 21, 4);
  bool immediate = form == Immediate;
  if (bit(d.w, 20)) {
    d.gidx = op == Cmp && form < Shifted ? Code(CmpI + form) : Code(DpS + 6 * op + form);
    if (immediate && d.rs) d.rs = uint8_t(2 | d.imm >> 31);  // C changes, to this
  } else if (op == Mvn && immediate) {
    d.imm = ~d.imm;
    d.gidx = Const;
  } else if (simple[op] < 0) {
    d.gidx = Code((op == Mvn ? unsigned(MvnI) : Dp + 6 * op) + form);
  } else if (form >= Shifted) {
    d.gidx = Code(AluS + 4 * simple[op] + form - Shifted);
  } else if (op == Mov) {
    d.gidx = immediate ? Const : MovR;
  } else {
    d.gidx = Code((immediate ? AluI : AluR) + simple[op]);
  }
}

// Halfwords and signed bytes; pairs of words stay with the interpreter.
void extraLoadStore(gslot& d, bool r15) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  bool immediate = bit(d.w, 22);
  static constexpr Code codes[] = {Call, StrH, Call, Call, Call, LdrH, LdrSB, LdrSH};
  Code code = codes[isLoad << 2 | bits(d.w, 5, 2)];
  d.sh = 0;
  d.imm = bits(d.w, 8, 4) << 4 | bits(d.w, 0, 4);
  if (!up) d.imm = -d.imm;
  if (code == Call || r15 || writeback) return;
  if (immediate) {
    if (pre || d.rn != d.rd) d.gidx = Code(code + (pre ? 0 : 2));
  } else if (pre && up) {
    d.gidx = Code(code + 1);
  }
}

void registers(gslot& d) {
  constexpr uint8_t pc = 15 * 4;
  uint32_t w = d.w;
  bool r15 = d.rd == pc || d.rn == pc || d.rm == pc, setflags = bit(w, 20);
  if ((w & 0x0FFF0FFF) == 0x01A0000F && d.rd != pc) {  // MOV Rd, pc
    d.imm = d.pc + 8;
    d.gidx = Const;
  } else if ((w & 0x0F0000F0) == 0x00000090) {
    if (setflags || r15 || d.rs == pc) return;
    switch (bits(w, 21, 3)) {
      case 0:
        d.gidx = Mul;
        break;
      case 1:
        d.gidx = Mla;
        break;
      case 4:
        d.gidx = Umull;
        break;
      case 6:
        d.gidx = Smull;
        break;
    }
  } else if (bit(w, 4) && bit(w, 7)) {
    extraLoadStore(d, d.rd == pc || d.rn == pc || (d.rm == pc && !bit(w, 22)));
  } else if ((w & 0x01900000) == 0x01000000 || r15) {
    return;
  } else if (bit(w, 4)) {
    int op = simple[bits(w, 21, 4)];
    if (!setflags && d.rs != pc && op >= 0) d.gidx = Code(AluRS + 4 * op + bits(w, 5, 2));
  } else if (d.sh) {
    dataproc(d, Shifted + bits(w, 5, 2));
  } else if (bits(w, 5, 2) == Lsl) {
    dataproc(d, Plain);
  }
}

void immediate(gslot& d, bool fold) {
  if ((d.w & 0x01900000) == 0x01000000) return decodemedia(d);
  bool setflags = bit(d.w, 20);
  uint32_t op = bits(d.w, 21, 4), rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4);
  d.imm = std::rotr(d.w & 0xFF, 2 * bits(d.w, 8, 4));
  if (rd == 15) {
    if (op == Add && !setflags && rn != 15) d.gidx = AddPC;
  } else if (rn != 15) {
    dataproc(d, Immediate);
  } else if (fold && !setflags && (op == Add || op == Sub)) {
    d.imm = op == Add ? d.pc + 8 + d.imm : d.pc + 8 - d.imm;
    d.gidx = Const;
  }
}

void immediateOffset(gslot& d, Seg* text) {
  bool pre = bit(d.w, 24), byte = bit(d.w, 22), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  uint32_t rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4);
  d.imm = bits(d.w, 0, 12);
  if (!bit(d.w, 23)) d.imm = -d.imm;
  if (rd == 15) {
    if (!pre && !byte && !writeback && isLoad && rn != 15) d.gidx = PopPC;
  } else if (rn == 15) {
    uint32_t at = d.pc + 8 + d.imm;
    bool literal = pre && !byte && !writeback && isLoad;
    if (!literal || !text || at % 4 || !text->holds(at, 4)) return;
    d.imm = base::le<uint32_t>(text->at(at));
    d.gidx = Const;
  } else if (!writeback) {
    static constexpr Code codes[] = {StrPost, LdrPost, StrBPost, LdrBPost, Str, Ldr, StrB, LdrB};
    d.gidx = codes[pre << 2 | byte << 1 | int(isLoad)];
  } else if (pre && !byte && rd != rn) {
    d.gidx = isLoad ? LdrPre : StrPre;
  }
}

void registerOffset(gslot& d) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), byte = bit(d.w, 22), writeback = bit(d.w, 21);
  bool isLoad = bit(d.w, 20);
  if (bit(d.w, 4)) return decodemedia(d);
  uint32_t rd = bits(d.w, 12, 4), rn = bits(d.w, 16, 4), rm = bits(d.w, 0, 4);
  if (bits(d.w, 5, 2) != Lsl || !pre || !up || writeback || rd == 15 || rn == 15 || rm == 15)
    return;
  static constexpr Code codes[] = {StrR, LdrR, StrBR, LdrBR};
  d.gidx = codes[byte << 1 | int(isLoad)];
}

void branch(gslot& d) {
  d.imm = d.pc + 8 + signextend(d.w << 2, 26);
  if (d.cond() == 14)
    d.gidx = bit(d.w, 24) ? BL : B;
  else if (!bit(d.w, 24))
    d.gidx = Code(Bcond + d.cond());
}

}  // namespace

void decode(gslot& d, uint32_t w, Seg* text) {
  d.w = w;
  d.gidx = Call;
  if (d.cond() == 15) {
    if (harmless(w)) d.gidx = Nop;
    return;
  }
  d.rd = uint8_t(4 * bits(w, 12, 4));
  d.rn = uint8_t(4 * bits(w, 16, 4));
  d.rm = uint8_t(4 * bits(w, 0, 4));
  d.rs = uint8_t(4 * bits(w, 8, 4));
  d.sh = uint8_t(bits(w, 7, 5));
  switch (bits(w, 25, 3)) {
    case 0:
      return registers(d);
    case 1:
      return immediate(d, text);
    case 2:
      return immediateOffset(d, text);
    case 3: return registerOffset(d);
    case 5:
      return branch(d);
    case 6:
    case 7:
      if (bits(w, 24, 4) != 15) decodevfp(d);
  }
}

}  // namespace arm
