// Finer bands for Parametric Stereo, and its parameters in different numbers of bands.
#pragma once

#include <array>
#include <complex>
#include <span>
#include <vector>

#include "zoruduzo/aac/sbr/ps_parse.h"
#include "zoruduzo/aac/sbr/sbr_qmf.h"

namespace zoruduzo::aac::sbr {

using Complex = std::complex<float>;

// How the channels come from the mono signal s and its decorrelated copy d:
//    left = h11 s + h21 d    right = h12 s + h22 d
struct Mixing {
  Complex h11 = 1, h12 = 1, h21 = 0, h22 = 0;
};
using Mixings = std::array<Mixing, 34>;  // by parameter band

constexpr int kHybridBands = 91;
using HybridRow = Row<96>;  // a slot of up to kHybridBands bands

// The two divisions of the spectrum. The lowest of the 64 bands are split, all others stay whole.
struct PSConfig {
  int bands;       // of parameters, 20 or 34
  int split;       // bands that are split
  int nrBands;     // hybrid bands
  int allpass;     // below this one the decorrelation is a chain of all-pass filters,
  int cutoff;      // which get weaker above this one;
  int shortDelay;  // up to this one it is a delay of 14 slots, and then of one
  int kAbove;      // a hybrid band's number less that of the whole band
  // The parameter band of each hybrid band, and whether it has negative frequencies.
  std::array<uint8_t, kHybridBands> band;
  std::array<bool, kHybridBands> negative;
  // From `runsFrom` on, all have neighbours with the same parameter band: which it is, and the
  // hybrid band behind them.
  struct Run {
    uint8_t band, end;
  };
  int runsFrom;
  std::vector<Run> runs;
  // The factors of the all-pass chain: a fraction of a slot's delay, then for each link its own
  // and its strength.
  Row<64> phiFract, qFract[3];
  alignas(32) float strength[3][64];
};
const PSConfig& c20();
const PSConfig& c34();

// The split bands of a row, from the 13 rows around it: `in[6]` is the row itself.
void hybrid(const PSConfig& cfg, const HighRow& row, const Row<8>* in, HybridRow& out);
// The inverse.
void unhybrid(const PSConfig& cfg, const HybridRow& in, HighRow& out);

// Spreads n parameters over `bands`.
PSBands mapParams(const PSBands& in, int n, int bands);
// From the other number of bands to this one.
Mixings mapH(const Mixings& h, int bands);

}  // namespace zoruduzo::aac::sbr
