// For each slot of time the standard turns the 32 subband samples into 64 values, and makes 32
// samples of sound from the values of 16 slots, weighted by a window.
//
// The 64 values are those of a DCT with 32, some of them twice and with another sign. So only the
// DCT is kept, row by row with the slots in order, and the samples j and 32 - j of a slot come from
// the same two rows. Everything here runs over neighbouring slots: a vector holds the left and the
// right value of two of them, and no value ever has to change its place.

#include "zoruduzo/mp3/synth.h"

#include <cmath>
#include <cstring>
#include <numbers>

#include "base/once.h"
#include "base/vectors.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

using base::Floats, base::four, base::Ints;

#define INLINE [[gnu::always_inline]] inline

struct Tables {
  Floats secant[32];           // at N + k: 1 / 2cos((2k + 1)π / 4N), for N = 1 to 16
  Floats window[17][8][2][2];  // [sample j][two slots of before][even, odd][j, 32 - j]

  Tables() {
    for (int n = 1; n <= 16; n *= 2)
      for (int k = 0; k < n; k++)
        secant[n + k] = Floats{} + float(0.5 / std::cos((2 * k + 1) * std::numbers::pi / (4 * n)));
    auto d = [](int i) { return Floats{} + float(i < 512 ? analysisD[i] : 0); };
    for (int j = 0; j <= 16; j++)
      for (int i = 0; i < 8; i++) {
        window[j][i][0][0] = d(64 * i + j);
        window[j][i][1][0] = -d(64 * i + 32 + j);
        window[j][i][0][1] = -d(64 * i + 32 - j);
        window[j][i][1][1] = -d(64 * i + 64 - j);
      }
  }
};

// out[m * step] = sum of in[k] cos(m(2k + 1)π / 2N). Sums of values from both ends give the even
// results, and differences, once weighted, the odd ones, each by half the transform.
template <int N>
INLINE void dctII(const Floats* in, Floats* out, int step, const Floats* secant) {
  if constexpr (N == 1) {
    out[0] = in[0];
  } else {
    Floats sum[N / 2], difference[N / 2], odd[N / 2];
#pragma GCC unroll 16
    for (int k = 0; k < N / 2; k++) {
      sum[k] = in[k] + in[N - 1 - k];
      difference[k] = (in[k] - in[N - 1 - k]) * secant[N / 2 + k];
    }
    dctII<N / 2>(sum, out, step * 2, secant);
    dctII<N / 2>(difference, odd, 1, secant);
#pragma GCC unroll 16
    for (int m = 0; m < N / 2 - 1; m++) out[(2 * m + 1) * step] = odd[m] + odd[m + 1];
    out[(N - 1) * step] = odd[N / 2 - 1];
  }
}

// To the nearest number of 16 bits. What lies halfway goes up above 0, and down below.
INLINE Ints scalePCM(Floats x) {
  x = x < 32767.f ? x : Floats{} + 32767.f;
  x = x > -32768.f ? x : Floats{} - 32768.f;
  const Ints t = __builtin_convertvector(x + 0.5f, Ints);
  return t + (t < 0);
}

template <int Channels>
INLINE void write(int16_t* out, Floats x) {
  const Ints v = scalePCM(x);
  for (int c = 0; c < Channels; c++) {
    out[c] = int16_t(v[c]);
    out[32 * Channels + c] = int16_t(v[2 + c]);
  }
}

constexpr int kRow = 2 * (15 + 18);  // floats
constexpr int kVectors = 3;          // taken at once

// Samples j and 32 - j of the slots that begin at `even` and `odd`, which are the rows 16 + j and
// 16 - j there.
template <int Channels, bool Both>
INLINE void synthPair(const float* even, const float* odd, const Floats (*window)[2][2], int j,
                      int16_t* out) {
  Floats low[kVectors] = {}, high[kVectors] = {};
#pragma GCC unroll 8
  for (int i = 0; i < 8; i++)
#pragma GCC unroll 3
    for (int v = 0; v < kVectors; v++) {
      const Floats a = four(even + 4 * v - 4 * i), b = four(odd + 4 * v - 4 * i - 2);
      low[v] += a * window[i][0][0] + b * window[i][1][0];
      if (Both) high[v] += a * window[i][0][1] + b * window[i][1][1];
    }
#pragma GCC unroll 3
  for (int v = 0; v < kVectors; v++) {
    write<Channels>(out + (64 * v + j) * Channels, low[v]);
    if (Both) write<Channels>(out + (64 * v + 32 - j) * Channels, high[v]);
  }
}

template <int Channels>
void synth(const float* state, int slots, int16_t* out, const Tables& t) {
  for (int slot = 0; slot < slots; slot += 2 * kVectors, out += 64 * kVectors * Channels) {
    const float* now = state + 2 * (15 + slot);
    synthPair<Channels, false>(now + 16 * kRow, now + 16 * kRow, t.window[0], 0, out);
    for (int j = 1; j < 16; j++)
      synthPair<Channels, true>(now + (16 + j) * kRow, now + (16 - j) * kRow, t.window[j], j, out);
    synthPair<Channels, false>(now + 32 * kRow, now, t.window[16], 16, out);
  }
}

}  // namespace

void Synth::synthGranule(const Subbands& in, int slots, int channels, int16_t* out) {
  const Tables& t = base::once<Tables>();
  for (int i = 0; i < 2 * slots; i += 4) {
    Floats bands[32], c[32];
    for (int k = 0; k < 32; k++) bands[k] = four(in.at[k][0] + i);
    dctII<32>(bands, c, 1, t.secant);
    for (int k = 0; k < 32; k++) four(qmfState_[k][15] + i) = c[k];
  }
  if (channels == 1)
    synth<1>(qmfState_[0][0], slots, out, t);
  else
    synth<2>(qmfState_[0][0], slots, out, t);
  for (auto& row : qmfState_) std::memmove(row, row[slots], sizeof row[0] * 15);
}

}  // namespace zoruduzo::mp3
