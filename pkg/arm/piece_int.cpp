// Integer instructions and memory as host instructions.

#include <algorithm>
#include <bit>

#include "pkg/arm/alu.h"
#include "pkg/arm/piece.h"

namespace arm {

namespace {

constexpr unsigned InRcx = 6;  // a form of data processing: the operand is there already

// By the guest's number.
constexpr ShiftOp shifts[] = {SHL, SHR, SAR, ROR};

}  // namespace

void Piece::perform(const Item& i) {
  const gslot& s = *i.s;
  switch (i.kind) {
    case LoadStore: return memory(i);
    case Block: return block(i);
    case Pair: return pair(i);
    case Exchange: return exchange(i);
    case MulSub:
      a_.mov(rax, R(s.rm));
      a_.imul(rax, R(s.rs));
      a_.mov(rcx, R(s.rd));
      a_.alu(SUB, rcx, {rax});
      return a_.store(R(s.rn), rcx);
    case Zeros:  // counted in 2x + 1, which is never 0
      a_.mov(rax, R(s.rm));
      a_.alu64(ADD, rax, {rax});
      a_.alu64(OR, {rax}, 1);
      a_.highest(rax, rax);
      a_.mov({rcx}, 32);
      a_.alu(SUB, rcx, {rax});
      return a_.store(R(s.rd), rcx);
    case Shifting: return shifting(i);
    case MulAdd: return mulAdd(i);
    case Extend: return extend(i);
    case Handled: return handle(i);
    case MoveTo: a_.mov(rax, R(s.rm)); return go();
    case LinkTo: a_.mov(R(14 * 4), s.pc + 4); return go(s, s.imm);
    case SkipTo:
      a_.mov(rax, R(s.rm));
      if (s.sh) a_.shift(SHL, rax, s.sh);
      a_.alu(ADD, {rax}, s.pc + 8);
      return go();
    case TableTo:
      a_.mov(rax, R(s.rm));
      if (s.sh) a_.shift(SHL, rax, s.sh);
      a_.mov(rax, reach(i, at(rax, s.pc + 8), 4));
      return go();
    case PopTo:
      a_.mov(rax, reach(i, address(s.rn, 0), 4));
      a_.alu(ADD, R(s.rn), s.imm);
      return go();
    case AddTo:
      a_.mov(rax, R(s.rn));
      a_.alu(ADD, {rax}, s.imm);
      return go();
    case Float: return floating(i);
    case Sqrt: return squareRoot(i);
    case CorePair: return corePair(i);
    case Literal: return literal(i);
    default: return compute(s);
  }
}

// A sum that the host can make as it makes addresses: without a copy, and keeping its flags.
std::optional<Place> Piece::sum(const gslot& s) const {
  unsigned g = s.gidx;
  bool adds = g == alucode(Add, Immediate), number = adds || g == alucode(Sub, Immediate);
  bool shifts = g == alucode(Add, Shifted + unsigned(Lsl));
  if (!number && !shifts && g != alucode(Add, Plain)) return {};
  Place x = R(s.rn), y = R(s.rm);
  if (x.memory || R(s.rd).memory) return {};
  if (number) return at(x.reg, adds ? s.imm : -s.imm);
  if (s.sh > 3 || y.memory) return {};
  return Place{x.reg, true, 0, y.reg, s.sh};
}

void Piece::compute(const gslot& s) {
  unsigned g = s.gidx;
  if (auto where = sum(s)) return a_.lea(R(s.rd).reg, *where);
  if (g == Const) return a_.mov(R(s.rd), s.imm);
  if (g < AluR) return data(s, (g - Alu) % (AluS - Alu) / 16);

  switch (g) {
    case Mul:
    case Mla:
      a_.mov(rax, R(s.rm));
      a_.imul(rax, R(s.rs));
      if (g == Mla) a_.alu(ADD, rax, R(s.rd));
      return a_.store(R(s.rn), rax);
    case Umull:
    case Smull:
      g == Umull ? a_.mov(rax, R(s.rm)) : a_.signextend(rax, R(s.rm));
      g == Umull ? a_.mov(rcx, R(s.rs)) : a_.signextend(rcx, R(s.rs));
      a_.imul64(rax, {rcx});
      a_.store(R(s.rd), rax);
      a_.shift(SHR, rax, 32, true);
      return a_.store(R(s.rn), rax);
    case MovT:
      a_.mov(rax, R(s.rd));
      a_.alu(AND, {rax}, 0xFFFF);
      a_.alu(OR, {rax}, s.imm);
      return a_.store(R(s.rd), rax);
    case Uxtb:
      a_.mov(rax, R(s.rm));
      if (s.sh) a_.shift(SHR, rax, s.sh);
      a_.extend(Assembler::ZeroByte, rax, {rax});
      return a_.store(R(s.rd), rax);
    case Ubfx:
    case Sbfx:
      a_.mov(rax, R(s.rm));
      a_.shift(SHL, rax, s.sh);
      a_.shift(g == Ubfx ? SHR : SAR, rax, s.rs);
      return a_.store(R(s.rd), rax);
    case Bfi:
      a_.mov(rax, R(s.rm));
      a_.shift(SHL, rax, s.sh);
      a_.alu(AND, {rax}, s.imm);
      a_.alu(AND, R(s.rd), ~s.imm);
      a_.alu(OR, rax, R(s.rd));
      return a_.store(R(s.rd), rax);
    case Bfc: return a_.alu(AND, R(s.rd), ~s.imm);
  }
}

// Leaves the shifted value in rcx. The host takes counts modulo 32.
void Piece::shiftByRegister(const gslot& s, unsigned type) {
  a_.mov(rax, R(s.rs));
  a_.extend(Assembler::ZeroByte, rcx, {rax});
  a_.mov(rax, R(s.rm));
  if (type != Ror) {
    a_.alu(CMP, {rcx}, 32);
    uint8_t* fits = a_.jump(CY);
    if (type == Asr)
      a_.mov({rcx}, 31);
    else
      a_.mov({rax}, 0);
    a_.land(fits);
  }
  a_.shiftCl(shifts[type], rax);
  a_.mov(rcx, {rax});
}

// Data processing with the shifts that have no gadget: by a register while it sets flags, by
// 32, and through the carry. Those by a register are made in 64 bits, beside which the last
// bit pushed out is found.
void Piece::shifting(const Item& i) {
  const gslot& s = *i.s;
  unsigned op = bits(i.s->w, 21, 4), type = bits(i.s->w, 5, 2);
  bool flagged = bit(i.s->w, 20), keepsCarry = !flagged || !logical(op);
  Place c = field(&cpu_.C);
  if (bit(i.s->w, 4) && keepsCarry) {
    shiftByRegister(s, type);
  } else if (bit(i.s->w, 4)) {
    a_.mov(rcx, R(s.rs));
    a_.extend(Assembler::ZeroByte, rcx, {rcx});
    a_.mov(rax, R(s.rm));
    a_.test(rcx, rcx);
    uint8_t* none = a_.jump(E);
    if (type == Ror) {
      a_.shiftCl(ROR, rax);
      a_.testBit(rax, 31);
      a_.set(CY, c);
    } else {
      if (type != Lsl) a_.shift(SHL, rax, 32, true);
      a_.alu(CMP, {rcx}, 63);
      uint8_t* fits = a_.jump(BE);
      a_.mov({rcx}, 63);
      a_.land(fits);
      a_.shiftCl(shifts[type], rax, true);
      a_.testBit(rax, type == Lsl ? 32 : 31);
      a_.set(CY, c);
      if (type != Lsl) a_.shift(SHR, rax, 32, true);
    }
    a_.land(none);
    a_.mov(rcx, {rax});
  } else if (type == Ror) {
    a_.mov(rcx, R(s.rm));
    a_.cmpByte(c, 1);
    a_.complement();
    a_.rotateCarry(rcx);
    if (!keepsCarry) a_.set(CY, c);
  } else {
    a_.mov(rcx, R(s.rm));
    if (!keepsCarry) {
      a_.testBit(rcx, 31);
      a_.set(CY, c);
    }
    type == Asr ? a_.shift(SAR, rcx, 31) : a_.mov({rcx}, 0);
  }
  data(s, InRcx);
}

void Piece::mulAdd(const Item& i) {
  const gslot& s = *i.s;
  bool isSigned = bit(i.s->w, 22);
  isSigned ? a_.signextend(rax, R(s.rm)) : a_.mov(rax, R(s.rm));
  isSigned ? a_.signextend(rcx, R(s.rs)) : a_.mov(rcx, R(s.rs));
  a_.imul64(rax, {rcx});
  a_.mov64(rcx, rax);
  a_.shift(SHR, rcx, 32, true);
  a_.aluTo(ADD, R(s.rd), rax);
  a_.aluTo(ADC, R(s.rn), rcx);
}

// Part of a register as a number of its own, which may be added to another.
void Piece::extend(const Item& i) {
  static constexpr Assembler::Extension how[] = {Assembler::SignByte, Assembler::SignHalf,
                                                 Assembler::ZeroByte, Assembler::ZeroHalf};
  const gslot& s = *i.s;
  uint32_t w = i.s->w;
  a_.mov(rax, R(s.rm));
  if (uint32_t n = bits(w, 10, 2)) a_.shift(ROR, rax, uint8_t(8 * n));
  a_.extend(how[bit(w, 22) << 1 | int(bit(w, 20))], rax, {rax});
  if (bits(w, 16, 4) != 15) a_.alu(ADD, rax, R(s.rn));
  a_.store(R(s.rd), rax);
}

// Data processing.
void Piece::data(const gslot& s, unsigned form) {
  static constexpr AluOp ops[] = {AND, XOR, SUB, SUB, ADD, ADC, SBB, SBB,
                                  AND, XOR, CMP, ADD, OR,  OR,  AND, OR};
  unsigned op = bits(s.w, 21, 4);
  bool flagged = bit(s.w, 20);
  bool inverted = op == Bic || op == Mvn, moves = op == Mov || op == Mvn;
  bool reversed = op == Rsb || op == Rsc, immediate = form == Immediate;
  uint32_t imm = inverted ? ~s.imm : s.imm;
  bool shifted = form >= Shifted && form < InRcx;
  Place d = R(s.rd), x = R(s.rn), y = R(s.rm);
  if (form != Plain) y = {shifted && op == Mov && !d.memory ? d.reg : rcx};

  if (shifted) {
    a_.mov(y.reg, R(s.rm));
    a_.shift(shifts[form - Shifted], y.reg, s.sh);
    if (flagged && logical(op) && (wanted_ | owed_) & FlagC) a_.set(CY, field(&cpu_.C));
  } else if (immediate && flagged && logical(op) && s.rs & 2) {
    a_.movByte(field(&cpu_.C), s.rs & 1);
  }
  if (inverted && !immediate) {
    a_.mov(rcx, y);
    a_.invert(rcx);
    y = {rcx};
  }

  // The result is made in its own register, unless the right operand is there. A comparison
  // changes nothing.
  Place right = reversed ? x : y;
  bool direct = writes(op) && !d.memory && (moves || (immediate && !reversed) || !right.is(d.reg));
  Host to = direct ? d.reg : op == Cmp && !x.memory ? x.reg : rax;
  if (!moves && !reversed)
    a_.mov(to, x);
  else if (immediate)
    a_.mov({to}, imm);
  else
    a_.mov(to, y);

  if (carries(op)) {
    bool there = form < Shifted && before_ >= AfterAdd;  // the last instruction made it
    if (!there) a_.cmpByte(field(&cpu_.C), 1);           // a borrow, unless the guest's is set
    if ((op == Adc) != (there && before_ == AfterAdd)) a_.complement();
  }
  if (!moves && immediate && !reversed)
    a_.alu(ops[op], {to}, imm);
  else if (!moves)
    a_.alu(ops[op], to, right);
  else if (flagged)
    a_.test(to, to);

  bool adds = ops[op] == ADD || ops[op] == ADC;
  if (flagged) setflags(logical(op) ? Sign : adds ? AfterAdd : AfterSub);
  if (writes(op)) a_.store(d, to);
}

// The guest address as an operand of the access that follows. That must come before the
// instruction changes anything: it may fault, and the instruction is done again.
Place Piece::reach(const Item& i, Place address, uint32_t size) {
  uint8_t made = live_ == Nothing ? 0 : live_ == Sign ? FlagN | FlagZ : AllFlags;
  accesses_.push_back({a_.p, i.s->pc, left_, uint8_t(owed_ & made), live_ == AfterSub});
  bool wraps = address.index != rsp || address.offset != int16_t(address.offset);  // it may
  if (wraps || i.s->tail) {
    a_.lea(rcx, address);
    address = at(rcx, 0);
  }
  Native::Tail tail = state_.native.tail();
  if (i.s->tail && tail.size >= size) {
    a_.lea(rax, at(rcx, -tail.from));
    a_.alu(CMP, {rax}, tail.size - size);
    uint8_t* elsewhere = a_.jump(A);
    a_.mov64(rax, uint64_t(state_.native.near()->tail - state_.native.memory()) - tail.from);
    a_.alu64(ADD, rcx, {rax});
    a_.land(elsewhere);
  }
  return {Memory, true, address.offset, address.reg};
}

// The address in a guest register plus an offset.
Place Piece::address(uint8_t reg, uint32_t offset) {
  Place p = R(reg);
  if (p.memory) a_.mov(rcx, p);
  return at(p.memory ? rcx : p.reg, offset);
}

// A word, halfword or byte, at an offset that may move the base.
void Piece::memory(const Item& i) {
  static constexpr Assembler::Extension extensions[] = {Assembler::ZeroByte, Assembler::ZeroHalf,
                                                        Assembler::SignByte, Assembler::SignHalf};
  const gslot& s = *i.s;
  uint32_t w = i.s->w;
  bool load = bit(w, 20), pre = bit(w, 24), moves = !pre || bit(w, 21), extra = !bit(w, 26);
  bool immediate = fixedOffset(w), word = !extra && !bit(w, 22);
  unsigned type = bits(w, 5, 2);  // of the shift, or of what is moved
  Place m = R(s.rm), d = R(s.rd);
  auto offset = [&] {  // by a register, to rax
    a_.mov(rax, m);
    if (s.sh) a_.shift(shifts[type], rax, s.sh);
    if (!bit(w, 23)) a_.negate(rax);
  };
  auto move = [&] {
    Place base = R(s.rn);
    if (immediate && !base.memory) return a_.lea(base.reg, at(base.reg, s.imm));
    if (immediate) return a_.alu(ADD, base, s.imm);
    offset();
    a_.aluTo(ADD, base, rax);
  };

  Place where = address(s.rn, pre && immediate ? s.imm : 0);
  if (pre && !immediate) {
    bool scaled = bit(w, 23) && (extra || type == Lsl) && s.sh < 4 && !m.memory;
    if (!scaled) offset();
    where.index = scaled ? m.reg : rax;
    where.scale = scaled ? s.sh : 0;
  }
  Place there = reach(i, where, word ? 4 : extra && type != 2 ? 2 : 1);

  Host value = load && moves ? rcx : d.memory ? rax : d.reg;
  if (load) {
    word ? a_.mov(value, there) : a_.extend(extensions[extra ? type : 0], value, there);
    if (moves) move();  // a loaded base wins
    return a_.store(d, value);
  }
  a_.mov(value, d);
  if (word)
    a_.store(there, value);
  else
    extra ? a_.storeHalf(there, value) : a_.storeByte(there, value);
  if (moves) move();
}

// What has no form of its own here: the interpreter does it, between the registers' places in
// the CPU record.
void Piece::handle(const Item& i) {
  static constexpr Host kept[] = {rdi, rdx, rsi, r8, r9, r10, r11};  // odd: the stack stays aligned
  const gslot& s = *i.s;
  auto each = [&](auto move) {
    for (uint8_t offset : {s.rd, s.rn, s.rm, s.rs})
      if (Place p = R(offset); !p.memory) move(field(&cpu_.R[offset / 4]), p.reg);
  };
  each([&](Place home, Host reg) { a_.store(home, reg); });
  for (Host reg : kept) a_.push(reg);
  a_.mov64(rsi, static_cast<const void*>(i.s));
  a_.mov({rdx}, s.pc);
  a_.mov64(rax, reinterpret_cast<const void*>(&opexec));
  a_.call(rax);
  for (size_t k = std::size(kept); k-- > 0;) a_.pop(kept[k]);
  each([&](Place home, Host reg) { a_.mov(reg, home); });
}

// LDM and STM.
void Piece::block(const Item& i) {
  uint32_t w = i.s->w, list = w & 0xFFFF, size = 4 * uint32_t(std::popcount(list));
  bool pre = bit(w, 24), up = bit(w, 23), writeback = bit(w, 21), load = bit(w, 20);
  uint8_t n = uint8_t(bits(w, 16, 4));
  uint32_t start = (up ? 0 : -size) + (pre == up ? 4 : 0);
  a_.mov(rcx, places_[n]);
  Place there = reach(i, at(rcx, start), size);
  auto word = [&](uint32_t offset) {
    Place p = there;
    p.offset += int32_t(offset);
    return p;
  };
  if (load) a_.mov(rax, word(size - 4));  // all is there or nothing is loaded

  uint32_t offset = 0;
  for (uint32_t left = list & 0x7FFF; left; left &= left - 1, offset += 4) {
    Place p = places_[std::countr_zero(left)];
    Host value = p.memory ? rax : p.reg;
    if (load) {
      a_.mov(value, word(offset));
      a_.store(p, value);
    } else {
      a_.mov(value, p);
      a_.store(word(offset), value);
    }
  }
  if (list >> 15) a_.mov(rax, word(offset));
  if (writeback && !(load && bit(list, n))) a_.alu(ADD, places_[n], up ? size : -size);
  if (list >> 15) go();
}

// LDRD and STRD.
void Piece::pair(const Item& i) {
  uint32_t w = i.s->w, t = bits(w, 12, 4), imm = bits(w, 8, 4) << 4 | bits(w, 0, 4);
  bool pre = bit(w, 24), load = !bit(w, 5);
  AluOp move = bit(w, 23) ? ADD : SUB;
  Place base = places_[bits(w, 16, 4)];
  auto apply = [&](Place to) {  // the offset, to a register or to memory
    if (bit(w, 22)) return a_.alu(move, to, imm);
    a_.mov(rcx, to);
    a_.alu(move, rcx, places_[bits(w, 0, 4)]);
    a_.store(to, rcx);
  };

  a_.mov(rcx, base);
  if (pre) apply({rcx});
  Place low = reach(i, at(rcx, 0), 8), high = low;
  high.offset = 4;
  if (load) {
    a_.mov64(rax, low);
  } else {
    a_.mov(rax, places_[t]);
    a_.store(low, rax);
    a_.mov(rax, places_[t + 1]);
    a_.store(high, rax);
  }
  if (!pre || bit(w, 21)) apply(base);
  if (!load) return;
  a_.store(places_[t], rax);  // loaded bases win
  a_.shift(SHR, rax, 32, true);
  a_.store(places_[t + 1], rax);
}

}  // namespace arm
