// Decoding sorts a word once, so that running it needs no sorting. A frequent form gets a
// code that the gadgets know, any other goes to the interpreter, and more forms than those
// have a kind that can be compiled. The decoder may refuse whatever is rare, above all R15 as
// an operand.

#include "pkg/arm/decode.h"

#include <bit>

#include "pkg/arm/alu.h"
#include "pkg/arm/exec.h"

namespace arm {

namespace {

bool is15(uint8_t offset) { return offset == 15 * 4; }

void give(gslot& d, Kind kind, unsigned code = Call) {
  d.kind = kind;
  d.gidx = Code(code);
}

// The form counts its type of shift.
void dataproc(gslot& d, unsigned form) {
  unsigned op = bits(d.w, 21, 4);
  bool flagged = bit(d.w, 20);
  give(d, Compute, alucode(op, form, flagged));
  if (form != Immediate) return;
  if (flagged && d.rs) d.rs = uint8_t(2 | d.imm >> 31);  // C changes, to this
  if (flagged || (op != Mov && op != Mvn)) return;
  if (op == Mvn) d.imm = ~d.imm;
  d.gidx = Const;
}

void multiply(gslot& d) {
  static constexpr Code codes[] = {Mul, Mla, Call, Call, Umull, Call, Smull, Call};
  unsigned op = bits(d.w, 21, 3);
  if (bit(d.w, 20)) return give(d, Handled);
  if (codes[op] != Call) return give(d, Compute, codes[op]);
  bool adds = (op == 5 || op == 7) && d.rn != d.rd;
  give(d, op == 3 ? MulSub : adds ? MulAdd : Handled);
}

// Halfwords, signed bytes and pairs of words.
void extraLoadStore(gslot& d) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  bool immediate = bit(d.w, 22);
  unsigned type = bits(d.w, 5, 2), t = bits(d.w, 12, 4);
  if (is15(d.rd) || is15(d.rn) || (!immediate && is15(d.rm))) return;
  if (!isLoad && type >= 2) return give(d, t % 2 || t == 14 ? Foreign : Pair);
  d.kind = LoadStore;
  d.sh = 0;
  d.imm = bits(d.w, 8, 4) << 4 | bits(d.w, 0, 4);
  if (!up) d.imm = -d.imm;
  static constexpr Code codes[] = {StrH, LdrH, LdrSB, LdrSH};
  Code code = codes[isLoad ? type : 0];
  if (writeback) return;
  if (immediate) {
    if (pre || d.rn != d.rd) d.gidx = Code(code + (pre ? 0 : 2));
  } else if (pre && up) {
    d.gidx = Code(code + 1);
  }
}

// What lies between the data processing.
void misc(gslot& d) {
  uint32_t w = d.w;
  bool plain = !is15(d.rd) && !is15(d.rn) && !is15(d.rs);
  if (is15(d.rm)) return;
  if (bit(w, 7) && plain) d.kind = Handled;  // multiplies of halfwords
  if ((w & 0x0FFF0FF0) == 0x016F0F10 && !is15(d.rd)) d.kind = Zeros;
  if ((w & 0x0FFFFFD0) == 0x012FFF10) d.kind = Exchange;  // BX, BLX
}

void registers(gslot& d) {
  uint32_t w = d.w, type = bits(w, 5, 2);
  bool setflags = bit(w, 20), r15 = is15(d.rd) || is15(d.rn) || is15(d.rm);
  if (bit(w, 4) && bit(w, 7)) {
    if (type) return extraLoadStore(d);
    if (!bit(w, 24) && !r15 && !is15(d.rs)) multiply(d);
  } else if ((w & 0x01900000) == 0x01000000) {
    misc(d);
  } else if ((w & 0x0FFF0FFF) == 0x01A0000F && !is15(d.rd)) {  // MOV Rd, pc
    d.imm = d.pc + 8;
    give(d, Compute, Const);
  } else if ((w & 0x0FFFFFF0) == 0x01A0F000 && !is15(d.rm)) {
    d.kind = MoveTo;
  } else if ((w & 0x0FFFF070) == 0x008FF000 && !is15(d.rm)) {  // ADD pc, pc, Rm: division does it
    d.kind = SkipTo;
  } else if (r15 || (bit(w, 4) && is15(d.rs))) {
    return;
  } else if (bit(w, 4)) {
    give(d, Shifting, setflags ? unsigned(Call) : AluR + 16 * type + bits(w, 21, 4));
  } else if (d.sh) {
    dataproc(d, Shifted + type);
  } else if (type == Lsl) {
    dataproc(d, Plain);
  } else {
    d.kind = Shifting;
  }
}

void immediate(gslot& d, bool fold) {
  if ((d.w & 0x01900000) == 0x01000000) return decodemedia(d);
  bool setflags = bit(d.w, 20);
  uint32_t op = bits(d.w, 21, 4);
  d.imm = std::rotr(d.w & 0xFF, 2 * bits(d.w, 8, 4));
  if (is15(d.rd)) {
    if (op == Add && !setflags && !is15(d.rn)) give(d, AddTo, AddPC);
  } else if (!is15(d.rn)) {
    dataproc(d, Immediate);
  } else if (fold && !setflags && (op == Add || op == Sub)) {
    d.imm = op == Add ? d.pc + 8 + d.imm : d.pc + 8 - d.imm;
    give(d, Compute, Const);
  }
}

void immediateOffset(gslot& d, Seg* text) {
  bool pre = bit(d.w, 24), byte = bit(d.w, 22), writeback = bit(d.w, 21), isLoad = bit(d.w, 20);
  d.imm = bits(d.w, 0, 12);
  if (!bit(d.w, 23)) d.imm = -d.imm;
  if (is15(d.rd)) {
    if (!pre && !byte && !writeback && isLoad && !is15(d.rn)) give(d, PopTo, PopPC);
  } else if (is15(d.rn)) {
    uint32_t at = d.pc + 8 + d.imm;
    bool literal = pre && !byte && !writeback && isLoad;
    if (!literal || !text || at % 4 || !text->holds(at, 4)) return;
    d.imm = base::le<uint32_t>(text->at(at));
    give(d, Compute, Const);
  } else {
    static constexpr Code codes[] = {StrPost, LdrPost, StrBPost, LdrBPost, Str, Ldr, StrB, LdrB};
    d.kind = LoadStore;
    if (!writeback)
      d.gidx = codes[pre << 2 | byte << 1 | int(isLoad)];
    else if (pre && !byte && d.rd != d.rn)
      d.gidx = isLoad ? LdrPre : StrPre;
  }
}

void registerOffset(gslot& d) {
  bool pre = bit(d.w, 24), up = bit(d.w, 23), byte = bit(d.w, 22), writeback = bit(d.w, 21);
  bool isLoad = bit(d.w, 20), shifts = bits(d.w, 5, 2) != Lsl;
  if (is15(d.rm) || (shifts && !d.sh)) return;  // by 32 or through the carry
  if ((d.w & 0x0FFFF070) == 0x079FF000) d.kind = TableTo;
  if (is15(d.rd) || is15(d.rn)) return;
  d.kind = LoadStore;
  static constexpr Code codes[] = {StrR, LdrR, StrBR, LdrBR};
  if (!shifts && pre && up && !writeback) d.gidx = codes[byte << 1 | int(isLoad)];
}

// LDM and STM.
void block(gslot& d) {
  bool storesPc = !bit(d.w, 20) && bit(d.w, 15);
  if (!bit(d.w, 22) && !is15(d.rn) && d.w & 0xFFFF && !storesPc) d.kind = Block;
}

void branch(gslot& d) {
  bool links = bit(d.w, 24), always = d.cond() == 14;
  d.imm = d.pc + 8 + signextend(d.w << 2, 26);
  if (links && !always) return give(d, LinkTo);
  give(d, Branch, always ? unsigned(links ? BL : B) : Bcond + d.cond());
}

}  // namespace

void decode(gslot& d, uint32_t w, Seg* text) {
  d.w = w;
  give(d, Foreign);
  if (d.cond() == 15) {
    if (harmless(w)) give(d, Compute, Nop);
    return;
  }
  d.rd = uint8_t(4 * bits(w, 12, 4));
  d.rn = uint8_t(4 * bits(w, 16, 4));
  d.rm = uint8_t(4 * bits(w, 0, 4));
  d.rs = uint8_t(4 * bits(w, 8, 4));
  d.sh = uint8_t(bits(w, 7, 5));
  switch (bits(w, 25, 3)) {
    case 0: return registers(d);
    case 1: return immediate(d, text);
    case 2: return immediateOffset(d, text);
    case 3: return bit(w, 4) ? decodemedia(d) : registerOffset(d);
    case 4: return block(d);
    case 5: return branch(d);
    default:
      if (bits(w, 24, 4) != 15) decodevfp(d, text);
  }
}

}  // namespace arm
