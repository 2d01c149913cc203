// Arithmetic whose result is defined for every input.
#pragma once

#include <cmath>
#include <concepts>
#include <limits>
#include <type_traits>

namespace base {

// Signed arithmetic that wraps around, as two's complement does.
template <std::signed_integral T>
constexpr T wrapadd(T a, T b) {
  using U = std::make_unsigned_t<T>;
  return T(U(a) + U(b));
}
template <std::signed_integral T>
constexpr T wrapmul(T a, T b) {
  using U = std::make_unsigned_t<std::conditional_t<sizeof(T) < sizeof(int), int, T>>;
  return T(U(a) * U(b));
}

// Shifts by any count: bits pushed out are gone, the sign fills in.
template <std::integral T>
constexpr T shl(T v, unsigned n) {
  using U = std::make_unsigned_t<T>;
  return n < std::numeric_limits<U>::digits ? T(U(U(v) << n)) : T(0);
}
template <std::integral T>
constexpr T shr(T v, unsigned n) {
  constexpr unsigned width = std::numeric_limits<std::make_unsigned_t<T>>::digits;
  return n < width ? T(v >> n) : T(v < 0 ? -1 : 0);
}

// Division toward minus infinity, for a positive divisor; the remainder is
// never negative.
template <std::signed_integral T>
constexpr T floordiv(T a, T b) {
  return a / b - (a % b < 0);
}
template <std::signed_integral T>
constexpr T floormod(T a, T b) {
  return a % b < 0 ? a % b + b : a % b;
}

// The nearest value of T toward zero; the ends of T's range beyond it, 0 for NaN.
template <std::integral T, std::floating_point F>
constexpr T saturate(F v) {
  using Lim = std::numeric_limits<T>;
  if (v != v) return 0;
  if (v <= F(Lim::min())) return Lim::min();
  // F(max) may round up to max + 1, which T cannot hold.
  if (v >= F(Lim::max())) return Lim::max();
  return T(v);
}

}  // namespace base
