// The shape of a CELT band: the arithmetic of its splits, the reorderings that trade time
// for frequency, and the pulse vectors. Decoder and encoder share all of this; each has its own
// walk over the bands.
//
// Coefficients are floats, one channel's band or a part of it at a time, changed in place.
// Nothing here keeps state.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace zoruduzo::opus {

// ---- Angles: how a band's energy lies in its two halves, or in mid and side ----

// Steps of the angle for n coefficients and b eighths of a bit; 1: it is not coded.
int computeQN(int n, int b, int offset, int pulseCap, bool stereo);
// The same for what is cut in a band: half of a part of n coefficients each, or both channels.
int angleSteps(int band, int n, int b, int lm, bool stereo);

// The product of two Q15 numbers, rounded.
constexpr int fracMul16(int a, int b) { return (a * b + 16384) >> 15; }
// The cosine in Q15 of an angle from 0 to 16384, a quarter turn; the same bits everywhere.
int bitexactCos(int x);
// About 2048 log2(isin / icos), likewise.
int bitexactLog2Tan(int isin, int icos);

struct celtAngle {
  int itheta = 0;  // 0: all is in the first part; 16384: in the second
  int qalloc = 0;  // eighths of a bit that the angle took
  int delta = 0;   // and how many more one part gets

  // Parts of n coefficients.
  void setDelta(int n);
  // Parts that follow each other in time.
  void maskLater(int n, int lm);
};

// Codes both parts with b eighths of a bit, that with more of them first: what it doesn't need goes
// to the other one. `first` and `second` take their bits and lower `remaining`.
template <typename First, typename Second>
void codeParts(const celtAngle& a, int b, int& remaining, First first, Second second) {
  const int mbits = std::max(0, std::min(b, (b - a.delta) / 2)), sbits = b - mbits;
  remaining -= a.qalloc;
  const int before = remaining;
  if (mbits >= sbits) {
    first(mbits);
    const int over = mbits - (before - remaining);
    second(over > 24 && a.itheta != 0 ? sbits + over - 24 : sbits);
  } else {
    second(sbits);
    const int over = sbits - (before - remaining);
    first(over > 24 && a.itheta != 16384 ? mbits + over - 24 : mbits);
  }
}

// ---- Time and frequency ----

// Sum and difference of neighbours, in `stride` interleaved sequences of n0 values.
void haar1(float* x, int n0, int stride);
// From n0 * stride interleaved values to `stride` blocks of n0, and back. With `hadamard`
// the blocks are in the order of celtOrdery.
void deinterleaveHadamard(float* x, int n0, int stride, bool hadamard);
void interleaveHadamard(float* x, int n0, int stride, bool hadamard);

// Smears k pulses over x, in each of `stride` blocks. `dir` is 1 before the pulses are searched
// for, and -1 turns them back after they are decoded.
void expRotation(std::span<float> x, int dir, int stride, int k, int spread);

// ---- Pulse vectors: n integers whose magnitudes sum up to k ----

// U(n, k) of them begin with a negative integer and U(n, k + 1) don't, so V(n, k) is the number of
// all; modulo 2^32. n and k are below 177 and one of them below 15, as in all bands of CELT.
uint32_t pvqU(int n, int k);
inline uint32_t pvqV(int n, int k) { return pvqU(n, k) + pvqU(n, k + 1); }

// The i-th of them into y; gives the sum of the squares. At least two integers and one pulse.
float cwrsDecode(std::span<int> y, int k, uint32_t i);
// Its number.
uint32_t cwrsEncode(std::span<const int> y, int k);

}  // namespace zoruduzo::opus
