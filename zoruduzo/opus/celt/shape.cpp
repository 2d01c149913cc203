// The vectors of n integers whose magnitudes sum up to k are numbered, so that one takes no more
// bits than it must. Those with the largest integer in front come first, down to 0, and then the
// negative ones: to find or make a number, all vectors before it are counted, one integer after the
// other. U(n, k) holds these counts. Each is the sum of three neighbours, which the compiler adds
// up once; and as it is symmetric, rows up to 15 are enough for all bands.
//
// The angles of splits steer how bits are dealt out, so they are in integers.

#include "zoruduzo/opus/celt/shape.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>

#include "zoruduzo/opus/celt/tables.h"

namespace zoruduzo::opus {
namespace {

constexpr int kRows = 16, kColumns = 178;

constexpr auto makeU() {
  std::array<std::array<uint32_t, kColumns>, kRows> u{};
  u[0][0] = 1;
  for (size_t n = 1; n < kRows; n++)
    for (size_t k = 1; k < kColumns; k++) u[n][k] = u[n - 1][k - 1] + u[n - 1][k] + u[n][k - 1];
  return u;
}
constexpr auto kU = makeU();

inline uint32_t u(int n, int k) { return kU[size_t(std::min(n, k))][size_t(std::max(n, k))]; }

}  // namespace

uint32_t pvqU(int n, int k) { return u(n, k); }

float cwrsDecode(std::span<int> y, int k, uint32_t i) {
  const int size = int(y.size());
  int squares = 0;
  int j = 0;
  for (; j < size && k > 0; j++) {
    const int n = size - j;
    const uint32_t positive = u(n, k + 1);
    const bool negative = i >= positive;
    if (negative) i -= positive;
    const int before = k;
    if (n < kRows) {
      const uint32_t* row = kU[size_t(n)].data();
      while (row[k] > i) k--;
      i -= row[k];
    } else {
      while (kU[size_t(k)][size_t(n)] > i) k--;
      i -= kU[size_t(k)][size_t(n)];
    }
    const int v = before - k;
    y[size_t(j)] = negative ? -v : v;
    squares += v * v;
  }
  std::fill(y.begin() + j, y.end(), 0);
  return float(squares);
}

uint32_t cwrsEncode(std::span<const int> y, int k) {
  uint32_t i = 0;
  int n = int(y.size());
  for (int v : y) {
    if (k == 0) break;
    i += u(n, k + 1) & -uint32_t(v < 0);  // nobody can guess a sign
    k -= std::abs(v);
    i += u(n--, k);
  }
  return i;
}

// ---- Angles ----

int computeQN(int n, int b, int offset, int pulseCap, bool stereo) {
  constexpr int exp2[] = {16384, 17866, 19483, 21247, 23170, 25267, 27554, 30048};
  const int degrees = stereo && n == 2 ? 2 : 2 * n - 1;
  const int qb = std::min({b - pulseCap - 32, (b + degrees * offset) / degrees, 64});
  return qb < 4 ? 1 : ((exp2[qb & 7] >> (14 - (qb >> 3))) + 1) & ~1;
}

int bitexactCos(int x) {
  const int t = (x * x + 4096) >> 13;
  return 32768 - t + fracMul16(t, -7651 + fracMul16(t, 8277 + fracMul16(-626, t)));
}

int bitexactLog2Tan(int isin, int icos) {
  const int ls = std::bit_width(unsigned(isin)), lc = std::bit_width(unsigned(icos));
  const int s = isin << (15 - ls), c = icos << (15 - lc);
  return (ls - lc) * 2048 + fracMul16(s, fracMul16(s, -2597) + 7932) -
         fracMul16(c, fracMul16(c, -2597) + 7932);
}

int angleSteps(int band, int n, int b, int lm, bool stereo) {
  const int pulseCap = celtLogN400[band] + 8 * lm;
  const int offset = (pulseCap >> 1) - (stereo && n == 2 ? 16 : 4);
  return computeQN(n, b, offset, pulseCap, stereo);
}

void celtAngle::setDelta(int n) {
  if (itheta == 0 || itheta == 16384) {
    delta = itheta == 0 ? -16384 : 16384;
    return;
  }
  const int tangent = bitexactLog2Tan(bitexactCos(16384 - itheta), bitexactCos(itheta));
  delta = fracMul16((n - 1) << 7, tangent);
}

// Sound masks what follows it, so the later part needs less when it is weak.
void celtAngle::maskLater(int n, int lm) {
  if (itheta == 0 || itheta == 16384) return;
  if (itheta > 8192)
    delta -= delta >> (4 - lm);
  else
    delta = std::min(0, delta + ((n << 3) >> (5 - lm)));
}

// ---- Time and frequency ----

void haar1(float* x, int n0, int stride) {
  constexpr float half = 0.70710677f;
  for (int j = 0; j < n0 / 2; j++, x += 2 * stride) {
    for (int i = 0; i < stride; i++) {
      const float a = half * x[i], b = half * x[i + stride];
      x[i] = a + b;
      x[i + stride] = a - b;
    }
  }
}

namespace {

int place(int i, int stride, bool hadamard) { return hadamard ? celtOrdery[stride - 2 + i] : i; }

}  // namespace

void deinterleaveHadamard(float* x, int n0, int stride, bool hadamard) {
  float copy[celtWidest];
  for (int i = 0; i < stride; i++) {
    float* block = copy + place(i, stride, hadamard) * n0;
    for (int j = 0; j < n0; j++) block[j] = x[j * stride + i];
  }
  std::memcpy(x, copy, sizeof *x * size_t(n0 * stride));
}

void interleaveHadamard(float* x, int n0, int stride, bool hadamard) {
  float copy[celtWidest];
  for (int i = 0; i < stride; i++) {
    const float* block = x + place(i, stride, hadamard) * n0;
    for (int j = 0; j < n0; j++) copy[j * stride + i] = block[j];
  }
  std::memcpy(x, copy, sizeof *x * size_t(n0 * stride));
}

// ---- Spreading ----

namespace {

// Turns each pair of neighbours, upwards and then downwards. Each turn needs a value of the one
// before, which doesn't wait for the memory.
void rotate(float* x, int n, float c, float s) {
  if (n < 2) return;
  float last = x[0];
  for (int i = 0; i < n - 1; i++) {
    const float a = last, b = x[i + 1];
    last = c * b + s * a;
    x[i] = c * a - s * b;
  }
  x[n - 1] = last;
  last = x[n - 2];
  for (int i = n - 3; i >= 0; i--) {
    const float a = x[i], b = last;
    x[i + 1] = c * b + s * a;
    last = c * a - s * b;
  }
  x[0] = last;
}

// The same with pairs of values that lie `stride` apart.
void rotate(float* x, int n, int stride, float c, float s) {
  auto turn = [&](float* p) {
    const float a = p[0], b = p[stride];
    p[stride] = c * b + s * a;
    p[0] = c * a - s * b;
  };
  for (int i = 0; i < n - stride; i++) turn(x + i);
  for (int i = n - 2 * stride - 1; i >= 0; i--) turn(x + i);
}

}  // namespace

void expRotation(std::span<float> x, int dir, int stride, int k, int spread) {
  const int n = int(x.size());
  if (2 * k >= n || spread == spreadNone) return;
  constexpr int factors[] = {0, 15, 10, 5};
  const float gain = float(n) / float(n + factors[spread] * k), theta = 0.5f * gain * gain;
  const float c = float(std::cos(std::numbers::pi / 2 * theta));
  const float s = float(std::cos(std::numbers::pi / 2 * (1 - theta)));

  // The second rotation reaches about as far as the square root of a block's length.
  int stride2 = 0;
  if (n >= 8 * stride)
    for (stride2 = 1; (stride2 * stride2 + stride2) * stride + (stride >> 2) < n;) stride2++;

  const int length = n / stride;
  for (int i = 0; i < stride; i++) {
    float* block = x.data() + i * length;
    if (dir < 0) {
      if (stride2) rotate(block, length, stride2, s, c);
      rotate(block, length, c, s);
    } else {
      rotate(block, length, c, -s);
      if (stride2) rotate(block, length, stride2, s, -c);
    }
  }
}

}  // namespace zoruduzo::opus
