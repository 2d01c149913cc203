// Roots, logarithms and quotients that need no more than a few multiplications. They are only
// near the true values, and everybody's decoder must be off by just as much.

#include "zoruduzo/opus/silk/fixed.h"

namespace zoruduzo::opus {

int32_t sqrtApprox(int32_t x) {
  if (x <= 0) return 0;
  const int lz = clz32(x);
  // The seven bits behind the leading one.
  const int32_t frac = int32_t(std::rotr(uint32_t(x), 24 - lz) & 127);
  const int32_t y = (lz & 1 ? 32768 : 46214) >> (lz / 2);
  return smlawb(y, y, 213 * frac);
}

int32_t log2lin(int32_t inLogQ7) {
  if (inLogQ7 < 0) return 0;
  if (inLogQ7 >= 3967) return INT32_MAX;
  const int32_t out = 1 << (inLogQ7 >> 7), frac = inLogQ7 & 127;
  const int32_t a = frac + ((frac * (128 - frac) * -174) >> 16);
  return inLogQ7 < 2048 ? out + ((out * a) >> 7) : out + (out >> 7) * a;
}

int32_t lin2log(int32_t x) {
  const int lz = clz32(x);
  const int32_t frac = int32_t(std::rotr(uint32_t(x), 24 - lz) & 127);
  return (31 - lz) * 128 + frac + smulwb(frac * (128 - frac), 179);
}

namespace {

// b as large as it can be without a carry, and 2^61 / b / 2^16 or so.
struct Normal {
  explicit Normal(int32_t b)
      : head(std::countl_zero(b < 0 ? 0 - uint32_t(b) : uint32_t(b)) - 1), value(shl32(b, head)) {}
  int head;
  int32_t value;
};

int32_t scaled(int32_t result, int shift) {
  if (shift < 0) return lshiftSat32(result, -shift);
  return shift < 32 ? result >> shift : 0;
}

}  // namespace

int32_t div32VarQ(int32_t a, int32_t b, int q) {
  const Normal num(a), den(b);
  const int32_t inverse = (INT32_MAX >> 2) / (den.value >> 16);
  int32_t result = smulwb(num.value, inverse);
  // What the first quotient misses.
  const int32_t product = int32_t((int64_t(den.value) * result) >> 32);
  result = smlawb(result, sub32(num.value, shl32(product, 3)), inverse);
  return scaled(result, 29 + num.head - den.head - q);
}

int32_t inverse32VarQ(int32_t b, int q) {
  const Normal den(b);
  const int32_t inverse = (INT32_MAX >> 2) / (den.value >> 16);
  const int32_t err = shl32(sub32(1 << 29, smulwb(den.value, inverse)), 3);
  return scaled(add32(shl32(inverse, 16), smulww(err, inverse)), 61 - den.head - q);
}

silkEnergy sumSqrShift(std::span<const int16_t> x) {
  uint32_t sum = 0;
  int shift = 0;
  auto square = [](int32_t v) { return uint32_t(v * v); };
  size_t i = 0;
  for (; i + 1 < x.size(); i += 2) {
    sum += (square(x[i]) + square(x[i + 1])) >> shift;
    if (sum >> 31) {
      sum >>= 2;
      shift += 2;
    }
  }
  if (i < x.size()) sum += square(x[i]) >> shift;
  if (sum >> 30) {
    sum >>= 2;
    shift += 2;
  }
  return {int32_t(sum), shift};
}

void lpcAnalysisFilter(int16_t* out, const int16_t* in, const int16_t* b, int length, int d) {
  for (int i = d; i < length; i++) {
    uint32_t pred = 0;
    for (int j = 0; j < d; j++) pred += uint32_t(b[j] * in[i - 1 - j]);
    out[i] = int16_t(sat16(rshiftRound(int32_t(uint32_t(in[i] * 4096) - pred), 12)));
  }
  std::fill_n(out, d, int16_t(0));
}

}  // namespace zoruduzo::opus
