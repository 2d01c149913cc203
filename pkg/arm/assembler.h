// Writes x86-64 machine code: the few forms that compiled guest code is made of.
#pragma once

#include <cstdint>
#include <cstring>

namespace arm {

enum Host : int8_t { rax, rcx, rdx, rbx, rsp, rbp, rsi, rdi, r8, r9, r10, r11, r12, r13, r14, r15 };

// An operand: a register, or memory at a register plus an offset, and plus another
// register times a power of two if there is one.
struct Place {
  Host reg;
  bool memory = false;
  int32_t offset = 0;
  Host index = rsp;  // none
  uint8_t scale = 0;

  bool is(Host h) const { return !memory && reg == h; }
};
constexpr Place at(Host base, size_t offset) { return {base, true, int32_t(offset)}; }

// The operations on two operands, by their number in the machine code.
enum AluOp : uint8_t { ADD, OR, ADC, SBB, AND, SUB, XOR, CMP };
enum ShiftOp : uint8_t { ROR = 1, SHL = 4, SHR, SAR = 7 };
// Conditions of jumps and sets; the lowest bit negates. CY is the carry, which is also
// "below" after a comparison.
enum Cc : uint8_t { O, NO, CY, NC, E, NE, BE, A, S, NS, P, NP, L, GE, LE, G };

// Floating-point operations, by the second byte of their code.
// clang-format off
enum Sse : uint8_t {
  LOAD = 0x10, STORE, FROMINT = 0x2A, TOINT = 0x2C, UCOMI = 0x2E, SQRT = 0x51, CLEAR = 0x57,
  FADD, FMUL, CONVERT, FSUB = 0x5C, FDIV = 0x5E
};
// clang-format on

class Assembler {
 public:
  explicit Assembler(uint8_t* at) : p(at) {}

  void mov(Host to, Place from) {
    if (!from.is(to)) modrm(0x8B, to, from);
  }
  void store(Place to, Host from) {
    if (!to.is(from)) modrm(0x89, from, to);
  }
  void mov(Place to, uint32_t imm) {
    modrm(0xC7, 0, to);
    u32(imm);
  }
  void lea(Host to, Place address) { modrm(0x8D, to, address); }

  // An address in the code, and that of such an instruction.
  void leaCode(Host to, const uint8_t* code) {
    byte(0x48 | to >> 3 << 2), byte(0x8D), byte((to & 7) << 3 | 5);
    u32(uint32_t(code - p - 4));
  }
  static const uint8_t* target(const uint8_t* lea) {
    int32_t distance;
    std::memcpy(&distance, lea + 3, 4);
    return lea + 7 + distance;
  }

  void mov64(Host to, Place from) { modrm(0x8B, to, from, Wide); }
  void mov64(Host to, Host from) { mov64(to, Place{from}); }
  void mov64(Host to, uint64_t imm) {
    byte(0x48 | to >> 3), byte(0xB8 | (to & 7));
    u64(imm);
  }
  void mov64(Host to, const void* imm) { mov64(to, reinterpret_cast<uint64_t>(imm)); }
  void store64(Place to, Host from) { modrm(0x89, from, to, Wide); }

  void alu(AluOp op, Host to, Place from) { modrm(op << 3 | 3, to, from); }
  void aluTo(AluOp op, Place to, Host from) { modrm(op << 3 | 1, from, to); }
  void alu(AluOp op, Place to, uint32_t imm) { immediate(op, to, imm, None); }
  void alu64(AluOp op, Host to, Place from) { modrm(op << 3 | 3, to, from, Wide); }
  void alu64(AluOp op, Place to, uint32_t imm) { immediate(op, to, imm, Wide); }
  void invert(Host reg) { modrm(0xF7, 2, {reg}); }
  void negate(Host reg) { modrm(0xF7, 3, {reg}); }
  void shift(ShiftOp op, Host reg, uint8_t n, bool wide = false) {
    modrm(0xC1, op, {reg}, wide ? Wide : None);
    byte(n);
  }
  void shiftCl(ShiftOp op, Host reg, bool wide = false) {
    modrm(0xD3, op, {reg}, wide ? Wide : None);
  }
  void rotateCarry(Host reg) { modrm(0xD1, 3, {reg}); }                          // right by one
  void testBit(Host reg, int n) { modrm(0xBA, 4, {reg}, Two | Wide), byte(n); }  // to the carry
  void test(Host a, Host b) { modrm(0x85, a, {b}); }
  void set(Cc cc, Place to) { modrm(0x90 | cc, 0, to, Two | Byte); }
  void complement() { byte(0xF5); }  // of the carry

  void imul(Host to, Place from) { modrm(0xAF, to, from, Two); }
  void imul64(Host to, Place from) { modrm(0xAF, to, from, Two | Wide); }
  void scale(Host to, Place from, uint32_t imm) {
    modrm(0x69, to, from);
    u32(imm);
  }
  void signextend(Host to, Place from) { modrm(0x63, to, from, Wide); }  // 32 to 64 bits

  // Bytes and halfwords, with zeros or the sign in front.
  enum Extension : uint8_t { ZeroByte = 0xB6, ZeroHalf, SignByte = 0xBE, SignHalf };
  void extend(Extension how, Host to, Place from) { modrm(how, to, from, Two | Byte); }
  void storeByte(Place to, Host from) { modrm(0x88, from, to, Byte); }
  void storeHalf(Place to, Host from) {
    byte(0x66);
    modrm(0x89, from, to);
  }
  void movByte(Place to, uint8_t imm) { modrm(0xC6, 0, to), byte(imm); }
  void cmpByte(Place a, uint8_t imm) { modrm(0x80, CMP, a), byte(imm); }
  void aluByte(AluOp op, Host to, Place from) { modrm(op << 3 | 2, to, from, Byte); }

  // Floating point, in xmm0 and xmm1. The prefix says what it works on: 0xF3 a float,
  // 0xF2 a double; for compares 0 and 0x66.
  void sse(uint8_t prefix, Sse op, int reg, Place rm, bool wide = false) {
    if (prefix) byte(prefix);
    modrm(op, reg, rm, wide ? Two | Wide : Two);
  }
  // The sign of a double: cleared or flipped.
  void sign64(bool flip, Host reg) { modrm(0xBA, flip ? 7 : 6, {reg}, Two | Wide), byte(63); }
  // Keeps the flags, overflow in cl and the others in ah, and brings them back.
  void saveFlags() { lahf(), set(O, {rcx}); }
  void restoreFlags() { byte(0x80), byte(0xC1), byte(0x7F), byte(0x9E); }
  void lahf() { byte(0x9F); }                             // some flags to ah,
  void ahToEax() { byte(0x0F), byte(0xB6), byte(0xC4); }  // and ah to eax

  // Jumps. A forward one returns its place for land().
  uint8_t* jump(Cc cc) {
    byte(0x0F), byte(0x80 | cc), u32(0);
    return p;
  }
  uint8_t* jump() {
    byte(0xE9), u32(0);
    return p;
  }
  static void land(uint8_t* from, const uint8_t* to) {
    int32_t distance = int32_t(to - from);
    std::memcpy(from - 4, &distance, 4);
  }
  void land(uint8_t* from) { land(from, p); }
  // Turns the call before `from` into a jump.
  static void becomeJump(uint8_t* from, const uint8_t* to) {
    from[-5] = 0xE9;
    land(from, to);
  }
  void jumpTo(Place to) { modrm(0xFF, 4, to); }
  void call(const uint8_t* to) { byte(0xE8), u32(uint32_t(to - p - 4)); }
  void push(Host reg) { high(reg), byte(0x50 | (reg & 7)); }
  void pop(Host reg) { high(reg), byte(0x58 | (reg & 7)); }
  void call(Host to) { modrm(0xFF, 2, {to}); }
  // The number of the highest bit set.
  void highest(Host to, Host from) { modrm(0xBD, to, {from}, Two | Wide); }

  uint8_t* p;

 private:
  enum { None, Wide = 1, Two = 2, Byte = 4 };  // 64 bits; two-byte opcode; byte registers

  void byte(int v) { *p++ = uint8_t(v); }
  void high(Host reg) {
    if (reg >= r8) byte(0x41);
  }
  void u32(uint32_t v) { std::memcpy(p, &v, 4), p += 4; }
  void u64(uint64_t v) { std::memcpy(p, &v, 8), p += 8; }

  void immediate(AluOp op, Place to, uint32_t imm, int how) {
    bool small = int32_t(imm) == int8_t(imm);
    modrm(small ? 0x83 : 0x81, op, to, how);
    small ? byte(int(imm)) : u32(imm);
  }

  void modrm(int op, int reg, Place rm, int how = None) {
    int rex = (how & Wide) << 3 | reg >> 3 << 2 | rm.index >> 3 << 1 | rm.reg >> 3;
    bool lowByte = how & Byte && (reg >= 4 || (!rm.memory && rm.reg >= 4));  // of rsi or rbp
    if (rex || lowByte) byte(0x40 | rex);
    if (how & Two) byte(0x0F);
    byte(op);
    reg = (reg & 7) << 3;
    int base = rm.reg & 7;
    if (!rm.memory) return byte(0xC0 | reg | base);
    bool none = rm.offset == 0 && base != 5, small = rm.offset == int8_t(rm.offset);
    bool indexed = base == 4 || rm.index != rsp;
    byte((none ? 0 : small ? 0x40 : 0x80) | reg | (indexed ? 4 : base));
    if (indexed) byte(rm.scale << 6 | (rm.index & 7) << 3 | base);
    if (none) return;
    small ? byte(rm.offset) : u32(uint32_t(rm.offset));
  }
};

}  // namespace arm
