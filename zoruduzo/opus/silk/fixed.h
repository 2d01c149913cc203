// The arithmetic of SILK. Its decoder's output is defined to the bit, and the encoder runs along
// with it, so every product, rounding and shift is one of these.
//
// A name ending in Qn holds the value times 2^n. Sums and products wrap around (add32, mul32)
// unless they say that they saturate.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>

#include "base/numbers.h"

namespace zoruduzo::opus {

constexpr int32_t add32(int32_t a, int32_t b) { return base::wrapadd(a, b); }
constexpr int32_t sub32(int32_t a, int32_t b) { return int32_t(uint32_t(a) - uint32_t(b)); }
constexpr int32_t mul32(int32_t a, int32_t b) { return base::wrapmul(a, b); }
constexpr int32_t shl32(int32_t a, int s) { return base::shl(a, unsigned(s)); }

constexpr int32_t sat16(int32_t x) { return std::clamp(x, -32768, 32767); }
constexpr int32_t sat32(int64_t x) {
  return int32_t(std::clamp(x, int64_t(INT32_MIN), int64_t(INT32_MAX)));
}
constexpr int32_t addSat32(int32_t a, int32_t b) { return sat32(int64_t(a) + b); }
constexpr int32_t subSat32(int32_t a, int32_t b) { return sat32(int64_t(a) - b); }
constexpr int32_t lshiftSat32(int32_t a, int s) {
  return int32_t(std::clamp(a, INT32_MIN >> s, INT32_MAX >> s) * (1 << s));
}

constexpr int32_t low16(int32_t b) { return int16_t(b); }

// Halves away from -∞; s is at least 1.
constexpr int32_t rshiftRound(int32_t a, int s) { return ((a >> (s - 1)) + 1) >> 1; }
constexpr int64_t rshiftRound64(int64_t a, int s) { return ((a >> (s - 1)) + 1) >> 1; }

// Products of 32 bits and the lower (b) or upper (t) half of b, of the lower halves of both
// (bb), and of 32 by 32 bits (ww): all but bb are shifted right by 16. An "a" adds to c.
constexpr int32_t smulwb(int32_t a, int32_t b) { return int32_t((int64_t(a) * low16(b)) >> 16); }
constexpr int32_t smulwt(int32_t a, int32_t b) { return int32_t((int64_t(a) * (b >> 16)) >> 16); }
constexpr int32_t smulbb(int32_t a, int32_t b) { return low16(a) * low16(b); }
constexpr int32_t smlawb(int32_t c, int32_t a, int32_t b) { return add32(c, smulwb(a, b)); }
constexpr int32_t smlawt(int32_t c, int32_t a, int32_t b) { return add32(c, smulwt(a, b)); }
constexpr int32_t smlabb(int32_t c, int32_t a, int32_t b) { return add32(c, smulbb(a, b)); }
constexpr int32_t smulww(int32_t a, int32_t b) {
  return add32(smulwb(a, b), mul32(a, rshiftRound(b, 16)));
}

// One sample through an all-pass, which delays each frequency by its own time. coefQ16 is below 1.
constexpr int32_t allPass(int32_t& state, int32_t x, int32_t coefQ16) {
  const int32_t v = int32_t((int64_t(sub32(x, state)) * coefQ16) >> 16), out = add32(state, v);
  state = add32(x, v);
  return out;
}

// The generator of all noise in SILK.
constexpr int32_t silkRand(int32_t seed) {
  return int32_t(uint32_t(seed) * 196314165u + 907633515u);
}

// Leading zeros of 32 bits; 32 for 0.
constexpr int clz32(int32_t x) { return std::countl_zero(uint32_t(x)); }

// About the square root; 0 below 1.
int32_t sqrtApprox(int32_t x);

// About 2^(x/128): 0 below 0, the largest number from 3967 on.
int32_t log2lin(int32_t inLogQ7);
// About 128 log2(x), its inverse; -128 for 0.
int32_t lin2log(int32_t x);

// About a 2^q / b and 2^q / b. b is not 0.
int32_t div32VarQ(int32_t a, int32_t b, int q);
int32_t inverse32VarQ(int32_t b, int q);

// The sum of the squares, shifted right so that it stays below 2^30.
struct silkEnergy {
  int32_t energy;
  int shift;
};
silkEnergy sumSqrShift(std::span<const int16_t> x);

// What a predictor of order d with coefficients b (Q12) misses of in[d] ... in[length - 1]; the
// first d of out are 0. The two lie apart.
void lpcAnalysisFilter(int16_t* out, const int16_t* in, const int16_t* b, int length, int d);

}  // namespace zoruduzo::opus
