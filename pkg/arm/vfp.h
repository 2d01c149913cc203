// The floating-point unit: VFPv3 with 32 double registers, no vectors.
//
// Results are IEEE 754, rounded to nearest even whatever FPSCR holds; subnormals
// stay, nothing traps and nothing is recorded. NaNs travel by ARM's rules, written
// out here because hosts and compilers differ: so all engines agree to the bit.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

#include "pkg/arm/cpu.h"
#include "pkg/arm/exec.h"

namespace arm {

// Executes a word of class 6, and of class 7 except supervisor calls.
void vfpLoadStore(CPU& c, uint32_t w);
void vfp(CPU& c, uint32_t w);

// The register that a field and its extra bit name, as an index into F.
constexpr unsigned vreg(uint32_t field, uint32_t extra, bool dbl) {
  return dbl ? 2 * (field + 16 * extra) : 2 * field + extra;
}
constexpr unsigned vd(uint32_t w, bool dbl) { return vreg(bits(w, 12, 4), bit(w, 22), dbl); }
constexpr unsigned vn(uint32_t w, bool dbl) { return vreg(bits(w, 16, 4), bit(w, 7), dbl); }
constexpr unsigned vm(uint32_t w, bool dbl) { return vreg(bits(w, 0, 4), bit(w, 5), dbl); }

// A float or double in the register file, from an index up.
template <class T>
T getf(const uint32_t* f) {
  T v;
  std::memcpy(&v, f, sizeof v);
  return v;
}
template <class T>
void setf(uint32_t* f, T v) {
  std::memcpy(f, &v, sizeof v);
}

template <class T>
using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
template <class T>
constexpr Bits<T> SignBit = Bits<T>(1) << (8 * sizeof(T) - 1);

// Flips the sign bit, of a NaN too; a minus would let the compiler rearrange sums.
template <class T>
T flip(T v, bool yes = true) {
  return std::bit_cast<T>(std::bit_cast<Bits<T>>(v) ^ (yes ? SignBit<T> : 0));
}

// The NaN that an operation on a and b gives: the first signalling one, made
// quiet, or the first quiet one, or else the default NaN.
template <class T>
[[gnu::cold, gnu::noinline]] T nan(T a, T b) {
  constexpr Bits<T> quiet = Bits<T>(1) << (sizeof(T) == 4 ? 22 : 51);
  auto x = std::bit_cast<Bits<T>>(a), y = std::bit_cast<Bits<T>>(b);
  if (a != a && !(x & quiet)) return std::bit_cast<T>(x | quiet);
  if (b != b && !(y & quiet)) return std::bit_cast<T>(y | quiet);
  if (a != a) return a;
  if (b != b) return b;
  return std::numeric_limits<T>::quiet_NaN();
}

// What an arithmetic instruction does, as bits 23, 21, 20 and 6 say.
enum Arith : uint8_t { VMul = 4, VNmul, VAdd, VSub, VDiv = 16 };
constexpr unsigned arithcode(uint32_t w) {
  return bit(w, 23) << 4 | bit(w, 21) << 2 | bit(w, 20) << 1 | int(bit(w, 6));
}
constexpr bool isarith(unsigned op) { return (op >= VMul && op <= VSub) || op == VDiv; }

// The plain result, which may be any NaN.
template <class T>
T arithraw(unsigned op, T n, T m) {
  switch (op) {
    case VAdd: return n + m;
    case VSub: return n - m;
    case VDiv: return n / m;
    default: return n * m;
  }
}
template <class T>
T arith(unsigned op, T n, T m) {
  T r = arithraw(op, n, m);
  if (r != r) [[unlikely]]
    r = nan(n, m);
  return flip(r, op == VNmul);
}

// VMLA, VMLS, VNMLS, VNMLA, rounded twice. variant: bit 0 negates the product,
// bit 1 the accumulator.
template <class T>
T mulacc(unsigned variant, T acc, T n, T m) {
  return arith(VAdd, flip(acc, variant & 2), flip(arith(VMul, n, m), variant & 1));
}

template <class T>
T squareroot(T v) {
  T r = std::sqrt(v);
  return r == r ? r : nan(v, v);
}

// Compares and puts N Z C V into bits 31-28 of fpscr.
inline uint32_t compare(uint32_t fpscr, double a, double b) {
  uint32_t nzcv = a == b ? 6 : a < b ? 8 : a > b ? 2 : 3;
  return (fpscr & 0x0FFFFFFF) | nzcv << 28;
}

// Rounds as mode says (0 nearest even, 1 up, 2 down, 3 toward zero) and saturates.
uint32_t toInt(double v, bool isSigned, unsigned mode);

// The constant of a VMOV: the word of a single, or the high word of a double.
constexpr uint32_t vconst(uint32_t w, bool dbl) {
  uint32_t imm = bits(w, 16, 4) << 4 | bits(w, 0, 4), b = bit(imm, 6), c = imm & 0x3F;
  uint32_t top = uint32_t(bit(imm, 7)) << 31 | (b ^ 1) << 30;
  return dbl ? top | (b ? 0xFFu << 22 : 0) | c << 16 : top | (b ? 0x1Fu << 25 : 0) | c << 19;
}

}  // namespace arm
