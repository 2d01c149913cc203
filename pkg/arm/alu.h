// The arithmetic of the integer unit, shared by the interpreter and both engines:
// with constant arguments everything here folds to a few machine instructions.
#pragma once

#include <bit>
#include <cstdint>

namespace arm {

// An opcode of data processing, as the instruction encodes it.
// clang-format off
enum Opcode : uint8_t {
  And, Eor, Sub, Rsb, Add, Adc, Sbc, Rsc, Tst, Teq, Cmp, Cmn, Orr, Mov, Bic, Mvn
};
// clang-format on

constexpr bool writes(unsigned op) { return op >> 2 != 2; }       // not TST, TEQ, CMP, CMN
constexpr bool logical(unsigned op) { return 0xF303 >> op & 1; }  // C from the shifter, V kept
constexpr bool carries(unsigned op) { return op >= Adc && op <= Rsc; }  // reads C

enum Shift : uint8_t { Lsl, Lsr, Asr, Ror };

// The second operand: an immediate, a register, or (Shifted + the type of shift) a
// register shifted by an amount.
enum Form : unsigned { Immediate, Plain, Shifted };

// A value with the carry and overflow that made it.
struct Sum {
  uint32_t v;
  bool carry = false, overflow = false;
};

// x + y + carry. Subtraction adds the complement: then carry means no borrow.
constexpr Sum addc(uint32_t x, uint32_t y, bool carry) {
  uint64_t wide = uint64_t(x) + y + carry;
  uint32_t v = uint32_t(wide);
  return {v, wide >> 32 != 0, ((x ^ v) & (y ^ v)) >> 31 != 0};
}

// clang-format off
constexpr Sum alu(unsigned op, uint32_t x, uint32_t y, bool carry) {
  switch (op) {
    case And: case Tst: return {x & y};
    case Eor: case Teq: return {x ^ y};
    case Sub: case Cmp: return addc(x, ~y, true);
    case Rsb: return addc(y, ~x, true);
    case Add: case Cmn: return addc(x, y, false);
    case Adc: return addc(x, y, carry);
    case Sbc: return addc(x, ~y, carry);
    case Rsc: return addc(y, ~x, carry);
    case Orr: return {x | y};
    case Mov: return {y};
    case Bic: return {x & ~y};
    default: return {~y};
  }
}
// clang-format on

// A shift by 1 to 31, with the last bit pushed out.
constexpr Sum shift(uint32_t v, unsigned type, unsigned n) {
  switch (type) {
    case Lsl: return {v << n, (v >> (32 - n) & 1) != 0};
    case Lsr: return {v >> n, (v >> (n - 1) & 1) != 0};
    case Asr: return {uint32_t(int32_t(v) >> n), (v >> (n - 1) & 1) != 0};
    default: return {std::rotr(v, n), (v >> (n - 1) & 1) != 0};
  }
}

// A shift by an immediate amount: 0 stands for 32, or for a rotation through carry.
constexpr Sum shiftImm(uint32_t v, unsigned type, unsigned n, bool carry) {
  if (n) return shift(v, type, n);
  switch (type) {
    case Lsl: return {v, carry};
    case Lsr: return {0, v >> 31 != 0};
    case Asr: return {uint32_t(int32_t(v) >> 31), v >> 31 != 0};
    default: return {uint32_t(carry) << 31 | v >> 1, (v & 1) != 0};
  }
}

// A shift by the low byte of a register.
constexpr Sum shiftReg(uint32_t v, unsigned type, unsigned n, bool carry) {
  if (n == 0) return {v, carry};
  if (type == Ror) return n & 31 ? shift(v, Ror, n & 31) : Sum{v, v >> 31 != 0};
  if (n < 32) return shift(v, type, n);
  if (type == Asr) return {uint32_t(int32_t(v) >> 31), v >> 31 != 0};
  return {0, n == 32 && (type == Lsl ? v & 1 : v >> 31)};
}

constexpr uint32_t signextend(uint32_t v, unsigned bits) {
  return uint32_t(int32_t(v << (32 - bits)) >> (32 - bits));
}

}  // namespace arm
