// The processor of the Commodore 64, with the undocumented instructions that its programs use.
//
// A Step carries out one whole instruction, or the entry of an interrupt, with all its reads
// and writes in their order, those too that the processor makes in passing: registers of other
// chips notice them.
//
// `Bus` is the memory: Read(address), Write(address, value), and irq(), the level of the
// interrupt line.
#pragma once

#include <cstdint>

#include "zerovura/sid/opcodes.h"

namespace zerovura::sid {

template <class Bus>
class CPU {
 public:
  explicit CPU(Bus& bus) : bus_(bus) {}

  uint8_t A = 0, X = 0, Y = 0, S = 0, P = 0;
  uint16_t PC = 0;
  bool Jammed = false;  // by an instruction that halts it for good
  bool nmi = false;     // that interrupt waits
  int idle = -1;        // where it does nothing but wait for interrupts

  int Step();  // gives the cycles that it took
  void Reset();
  void pushReturn(uint16_t to);  // the next RTS goes on there

 private:
  bool flag(uint8_t f) const { return P & f; }
  void set(uint8_t f, bool on) { P = uint8_t(on ? P | f : P & ~f); }
  uint8_t nz(uint8_t v) {
    set(cpu::Z, v == 0);
    set(cpu::N, v & 0x80);
    return v;
  }
  void push(uint8_t v) { bus_.Write(0x100 + S--, v); }
  uint8_t pull() { return bus_.Read(0x100 + ++S); }
  uint16_t read16(uint16_t a) {
    const uint8_t low = bus_.Read(a);
    return uint16_t(low | bus_.Read(uint16_t(a + 1)) << 8);
  }
  // The high byte comes from the same page.
  uint16_t readPage(uint16_t a) {
    const uint8_t low = bus_.Read(a);
    return uint16_t(low | bus_.Read(uint16_t((a & 0xFF00) | uint8_t(a + 1))) << 8);
  }
  void interrupt(uint16_t vector, bool brk);

  uint16_t address(const cpu::Opcode& op, int& cycles);
  uint16_t indexed(uint16_t base, uint8_t index, const cpu::Opcode& op, int& cycles);
  void execute(const cpu::Opcode& op, uint16_t at, int& cycles);
  void branch(bool taken, uint16_t target, int& cycles);
  void compare(uint8_t reg, uint8_t v);
  void adc(uint8_t v);
  void sbc(uint8_t v);
  void arr(uint8_t v);
  uint8_t asl(uint8_t v);
  uint8_t lsr(uint8_t v);
  uint8_t rol(uint8_t v);
  uint8_t ror(uint8_t v);
  // Both writes reach the bus.
  template <class F>
  uint8_t modify(uint16_t at, F&& f) {
    const uint8_t v = bus_.Read(at);
    bus_.Write(at, v);
    const uint8_t changed = f(v);
    bus_.Write(at, changed);
    return changed;
  }

  Bus& bus_;
};

template <class Bus>
void CPU<Bus>::Reset() {
  S = 0xFD;
  P = cpu::One | cpu::I;
  PC = read16(0xFFFC);
  Jammed = false;
}

template <class Bus>
void CPU<Bus>::pushReturn(uint16_t to) {
  to--;
  push(uint8_t(to >> 8));
  push(uint8_t(to));
}

template <class Bus>
void CPU<Bus>::interrupt(uint16_t vector, bool brk) {
  push(uint8_t(PC >> 8));
  push(uint8_t(PC));
  push(uint8_t((P & ~cpu::B) | cpu::One | (brk ? cpu::B : 0)));
  P |= cpu::I;
  PC = read16(vector);
}

template <class Bus>
int CPU<Bus>::Step() {
  if (Jammed) return 1;
  if (nmi) {
    nmi = false;
    interrupt(0xFFFA, false);
    return 7;
  }
  if (!flag(cpu::I) && bus_.irq()) {
    interrupt(0xFFFE, false);
    return 7;
  }
  if (PC == idle) return 1;
  const cpu::Opcode& op = cpu::kOpcodes[bus_.Read(PC++)];
  int cycles = op.cycles;
  const uint16_t at = address(op, cycles);
  execute(op, at, cycles);
  return cycles;
}

template <class Bus>
uint16_t CPU<Bus>::address(const cpu::Opcode& op, int& cycles) {
  auto byte = [&] { return bus_.Read(PC++); };
  auto word = [&] {
    PC += 2;
    return read16(uint16_t(PC - 2));
  };
  switch (op.mode) {
    case cpu::imm:
      return PC++;
    case cpu::zp:
      return byte();
    case cpu::zpx:
      return uint8_t(byte() + X);
    case cpu::zpy:
      return uint8_t(byte() + Y);
    case cpu::abs:
      return word();
    case cpu::abx:
      return indexed(word(), X, op, cycles);
    case cpu::aby:
      return indexed(word(), Y, op, cycles);
    case cpu::ind:
      return readPage(word());
    case cpu::izx:
      return readPage(uint8_t(byte() + X));
    case cpu::izy:
      return indexed(readPage(byte()), Y, op, cycles);
    case cpu::rel: {
      const auto offset = int8_t(byte());
      return uint16_t(PC + offset);
    }
    default:
      return 0;
  }
}

// Before the carry reaches the high byte, the processor reads where the address would be.
template <class Bus>
uint16_t CPU<Bus>::indexed(uint16_t base, uint8_t index, const cpu::Opcode& op, int& cycles) {
  const auto at = uint16_t(base + index);
  const bool crossed = (at ^ base) & 0xFF00;
  const cpu::Kind kind = cpu::kindOf(op.name);
  if (crossed || kind == cpu::write || kind == cpu::change)
    bus_.Read(uint16_t((base & 0xFF00) | (at & 0xFF)));
  if (crossed && kind == cpu::read) cycles++;
  return at;
}

template <class Bus>
void CPU<Bus>::branch(bool taken, uint16_t target, int& cycles) {
  if (!taken) return;
  cycles += 1 + (((target ^ PC) & 0xFF00) != 0);
  PC = target;
}

template <class Bus>
void CPU<Bus>::compare(uint8_t reg, uint8_t v) {
  set(cpu::C, reg >= v);
  nz(uint8_t(reg - v));
}

template <class Bus>
void CPU<Bus>::adc(uint8_t v) {
  const int plain = A + v + flag(cpu::C);
  int sum = plain;
  if (flag(cpu::D)) {
    int low = (A & 15) + (v & 15) + flag(cpu::C);
    if (low >= 10) low = ((low + 6) & 15) + 16;
    sum = low + (A & 0xF0) + (v & 0xF0);
  }
  set(cpu::V, ~(A ^ v) & (A ^ sum) & 0x80);
  set(cpu::N, sum & 0x80);
  set(cpu::Z, uint8_t(plain) == 0);
  if (flag(cpu::D) && sum >= 0xA0) sum += 0x60;
  set(cpu::C, sum > 0xFF);
  A = uint8_t(sum);
}

// The flags are those of a plain subtraction, in decimal mode too.
template <class Bus>
void CPU<Bus>::sbc(uint8_t v) {
  const int borrow = !flag(cpu::C), plain = A - v - borrow;
  int result = plain;
  if (flag(cpu::D)) {
    int low = (A & 15) - (v & 15) - borrow;
    if (low < 0) low = ((low - 6) & 15) - 16;
    result = (A & 0xF0) - (v & 0xF0) + low;
    if (result < 0) result -= 0x60;
  }
  set(cpu::C, plain >= 0);
  set(cpu::V, (A ^ v) & (A ^ plain) & 0x80);
  nz(uint8_t(plain));
  A = uint8_t(result);
}

template <class Bus>
void CPU<Bus>::arr(uint8_t v) {
  const uint8_t t = A & v;
  const bool carry = flag(cpu::C);
  auto r = uint8_t(carry << 7 | t >> 1);
  if (!flag(cpu::D)) {
    A = nz(r);
    set(cpu::C, r & 0x40);
    set(cpu::V, (r >> 6 ^ r >> 5) & 1);
    return;
  }
  set(cpu::N, carry);
  set(cpu::Z, r == 0);
  set(cpu::V, (t ^ r) & 0x40);
  if ((t & 15) + (t & 1) > 5) r = uint8_t((r & 0xF0) | ((r + 6) & 15));
  const bool high = (t & 0xF0) + (t & 0x10) > 0x50;
  set(cpu::C, high);
  A = uint8_t(high ? r + 0x60 : r);
}

template <class Bus>
uint8_t CPU<Bus>::asl(uint8_t v) {
  set(cpu::C, v & 0x80);
  return nz(uint8_t(v << 1));
}
template <class Bus>
uint8_t CPU<Bus>::lsr(uint8_t v) {
  set(cpu::C, v & 1);
  return nz(v >> 1);
}
template <class Bus>
uint8_t CPU<Bus>::rol(uint8_t v) {
  const bool carry = flag(cpu::C);
  set(cpu::C, v & 0x80);
  return nz(uint8_t(v << 1 | carry));
}
template <class Bus>
uint8_t CPU<Bus>::ror(uint8_t v) {
  const bool carry = flag(cpu::C);
  set(cpu::C, v & 1);
  return nz(uint8_t(v >> 1 | carry << 7));
}

template <class Bus>
void CPU<Bus>::execute(const cpu::Opcode& op, uint16_t at, int& cycles) {
  using namespace cpu;
  auto m = [&] { return bus_.Read(at); };
  auto shift = [&](uint8_t (CPU::*f)(uint8_t)) {
    auto go = [&](uint8_t v) { return (this->*f)(v); };
    if (op.mode == acc)
      A = go(A);
    else
      modify(at, go);
  };
  auto shifted = [&](uint8_t (CPU::*f)(uint8_t)) {
    return modify(at, [&](uint8_t v) { return (this->*f)(v); });
  };
  const auto above = uint8_t((at >> 8) + 1);  // what some writes are combined with

  // clang-format off
  switch (op.name) {
    case LDA: A = nz(m()); break;
    case LDX: X = nz(m()); break;
    case LDY: Y = nz(m()); break;
    case LAX: A = X = nz(m()); break;
    case STA: bus_.Write(at, A); break;
    case STX: bus_.Write(at, X); break;
    case STY: bus_.Write(at, Y); break;
    case SAX: bus_.Write(at, A & X); break;
    case SHA: bus_.Write(at, A & X & above); break;
    case SHX: bus_.Write(at, X & above); break;
    case SHY: bus_.Write(at, Y & above); break;
    case TAS:
      S = A & X;
      bus_.Write(at, S & above);
      break;

    case TAX: X = nz(A); break;
    case TAY: Y = nz(A); break;
    case TXA: A = nz(X); break;
    case TYA: A = nz(Y); break;
    case TSX: X = nz(S); break;
    case TXS: S = X; break;
    case PHA: push(A); break;
    case PHP: push(P | B | One); break;
    case PLA: A = nz(pull()); break;
    case PLP: P = uint8_t((pull() & ~B) | One); break;

    case ORA: A = nz(A | m()); break;
    case AND: A = nz(A & m()); break;
    case EOR: A = nz(A ^ m()); break;
    case ADC: adc(m()); break;
    case SBC: sbc(m()); break;
    case CMP: compare(A, m()); break;
    case CPX: compare(X, m()); break;
    case CPY: compare(Y, m()); break;
    case BIT: {
      const uint8_t v = m();
      P = uint8_t((P & ~(N | V)) | (v & (N | V)));
      set(Z, !(A & v));
      break;
    }

    case INC: modify(at, [&](uint8_t v) { return nz(uint8_t(v + 1)); }); break;
    case DEC: modify(at, [&](uint8_t v) { return nz(uint8_t(v - 1)); }); break;
    case INX: nz(++X); break;
    case INY: nz(++Y); break;
    case DEX: nz(--X); break;
    case DEY: nz(--Y); break;
    case ASL: shift(&CPU::asl); break;
    case LSR: shift(&CPU::lsr); break;
    case ROL: shift(&CPU::rol); break;
    case ROR: shift(&CPU::ror); break;

    case CLC: set(C, false); break;
    case CLD: set(D, false); break;
    case CLI: set(I, false); break;
    case CLV: set(V, false); break;
    case SEC: set(C, true); break;
    case SED: set(D, true); break;
    case SEI: set(I, true); break;

    case BPL: branch(!flag(N), at, cycles); break;
    case BMI: branch(flag(N), at, cycles); break;
    case BVC: branch(!flag(V), at, cycles); break;
    case BVS: branch(flag(V), at, cycles); break;
    case BCC: branch(!flag(C), at, cycles); break;
    case BCS: branch(flag(C), at, cycles); break;
    case BNE: branch(!flag(Z), at, cycles); break;
    case BEQ: branch(flag(Z), at, cycles); break;
    case JMP: PC = at; break;
    case JSR:
      pushReturn(PC);
      PC = at;
      break;
    case RTS: {
      const uint8_t low = pull();
      PC = uint16_t((low | pull() << 8) + 1);
      break;
    }
    case RTI: {
      P = uint8_t((pull() & ~B) | One);
      const uint8_t low = pull();
      PC = uint16_t(low | pull() << 8);
      break;
    }
    case BRK:
      PC++;
      interrupt(0xFFFE, true);
      break;
    case NOP:
      if (op.mode != imp) m();
      break;
    case JAM:
      Jammed = true;
      PC--;
      break;

    case SLO: A = nz(A | shifted(&CPU::asl)); break;
    case RLA: A = nz(A & shifted(&CPU::rol)); break;
    case SRE: A = nz(A ^ shifted(&CPU::lsr)); break;
    case RRA: adc(shifted(&CPU::ror)); break;
    case DCP: compare(A, modify(at, [](uint8_t v) { return uint8_t(v - 1); })); break;
    case ISC: sbc(modify(at, [](uint8_t v) { return uint8_t(v + 1); })); break;
    case ANC:
      A = nz(A & m());
      set(C, flag(N));
      break;
    case ALR: A = lsr(A & m()); break;
    case ARR: arr(m()); break;
    case AXS: {
      const uint8_t v = m();
      compare(A & X, v);
      X = uint8_t((A & X) - v);
      break;
    }
    case XAA: A = nz((A | 0xEE) & X & m()); break;
    case LXA: A = X = nz((A | 0xEE) & m()); break;
    case LAS: A = X = S = nz(m() & S); break;
  }
  // clang-format on
}

}  // namespace zerovura::sid
