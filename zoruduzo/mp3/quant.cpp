// Lines are rounded after their power of 3/4 is taken, so loud ones get larger steps. One gain sets
// the steps of all bands, and a scalefactor makes those of its band finer.
//
// First comes the finest gain whose bits fit. Where noise can still be heard, the bands that have
// it get finer steps, and all others pay for it with a coarser gain, again and again: the best of
// these tries counts. Where none can be heard, the gain grows as long as that stays so. Later
// frames have room for some of the bits that this saves. All others make the gains smaller again.
//
// All these tries round a band with few different steps. So what a step makes of a band, its noise
// and the bits of its numbers, is found once, and a try only adds up its bands. That holds for all
// rates that a frame is tried with.
//
// Steps are powers of 2^(1/4), and so are the factors of a try: every power is taken once, when the
// granule comes.

#include "zoruduzo/mp3/quant.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/once.h"
#include "zoruduzo/mp3/tables.h"

namespace zoruduzo::mp3 {
namespace {

constexpr double reserveUse = 0.6;
constexpr double kRounding = 0.4054;  // numbers are rounded down more often than up
constexpr int kMostNumber = 8206, kMostBits = 4095, kMostGain = 255, kRounds = 24;
constexpr int kLow = 11;                     // bands whose scalefactors reach up to kMostLow,
constexpr int kMostLow = 15, kMostHigh = 7;  // and those of the others

typedef double Doubles __attribute__((vector_size(32), aligned(8)));
typedef double Two __attribute__((vector_size(16)));
typedef int32_t Ints __attribute__((vector_size(16), aligned(4)));

// Steps, as exponents of 2^(1/4).
constexpr int kLeast = -192, kMost = 128;

struct Tables {
  double step[kMost - kLeast], factor[kMost - kLeast];  // 2^(e/4), and what its numbers are made by
  double power43[kMostNumber + 1];

  Tables() {
    for (int e = kLeast; e < kMost; e++) {
      step[e - kLeast] = std::exp2(e / 4.0);
      factor[e - kLeast] = std::exp2(e * -3 / 16.0);
    }
    for (int i = 0; i <= kMostNumber; i++) power43[i] = std::pow(i, 4.0 / 3);
  }
};

bool audible(const Thresholds& d) {
  return std::ranges::any_of(d, [](double v) { return v > 1; });
}

}  // namespace

Part2 part2Bits(const std::array<int, kBands - 1>& sf) {
  const int low = *std::max_element(sf.begin(), sf.begin() + kLow);
  const int high = *std::max_element(sf.begin() + kLow, sf.end());
  Part2 best;
  for (int c = 0; c < 16; c++) {
    const int bits = kLow * slenTable[c][0] + (kBands - 1 - kLow) * slenTable[c][1];
    if (low < 1 << slenTable[c][0] && high < 1 << slenTable[c][1] && bits < best.bits)
      best = {c, bits};
  }
  return best;
}

void Spectrum::set(std::span<const float, 576> xr, const Bounds& bounds, bool ms) {
  bounds_ = bounds;
  ms_ = ms ? 2 : 0;
  for (int i = 0; i < 576; i++) {
    neg_[i] = xr[i] < 0;
    level_[i] = std::abs(xr[i]);
    power_[i] = std::sqrt(level_[i] * std::sqrt(level_[i]));
  }
  static const double largest = std::log2(kMostNumber - 0.5), one = std::log2(1 - kRounding);
  for (int b = 0; b < kBands; b++) {
    most_[b] = *std::max_element(&power_[bounds[b]], &power_[bounds[b + 1]]);
    const double most = std::log2(std::max(most_[b], std::numeric_limits<double>::min()));
    least_[b] = int(std::ceil((most - largest) * 16 / 3)) + 150 + ms_;
    zeros_[b] = int(std::ceil((most - one) * 16 / 3));
  }
  known_ = {};
}

// The step of a band, as an exponent of 2^(1/4).
int Spectrum::stepExp(int gg, const Scalefactors& sf, int band) const {
  return gg - 150 - ms_ - (band < kBands - 1 ? 2 * sf[band] : 0);
}

// Rounds a band. `ix` has room for two more.
void Spectrum::quantize(int band, int step, int32_t* ix) const {
  const double factor = base::once<Tables>().factor[step - kLeast];
  for (int i = bounds_[band]; i < bounds_[band + 1]; i += 4, ix += 4) {
    Doubles x;
    std::memcpy(&x, &power_[i], sizeof x);
    const Ints rounded = __builtin_convertvector(x * factor + kRounding, Ints);
    std::memcpy(ix, &rounded, sizeof rounded);
  }
}

const Spectrum::Rounded& Spectrum::rounded(int band, int step) {
  const int finer = std::max(zeros_[band] - step, 0);
  if (!known_[band][finer]) {
    round(band, step, rounded_[band][finer]);
    known_[band][finer] = true;
  }
  return rounded_[band][finer];
}

void Spectrum::round(int band, int step, Rounded& result) const {
  const int from = bounds_[band], n = bounds_[band + 1] - from;
  const Tables& t = base::once<Tables>();
  int32_t ix[576 + 2];
  quantize(band, step, ix);
  result = {BandNumbers(std::span(ix).first(n), from)};
  Two noise = {};
  for (int i = 0; i < n; i += 2) {
    Two off;
    std::memcpy(&off, &level_[from + i], sizeof off);
    off -= Two{t.power43[ix[i]], t.power43[ix[i + 1]]} * t.step[step - kLeast];
    noise += off * off;
  }
  result.noise = noise[0] + noise[1];
}

// The noise of each band against what is allowed.
Thresholds Spectrum::distortion(int gg, const Scalefactors& sf, const Thresholds& thr) {
  Thresholds d;
  for (int b = 0; b < kBands; b++)
    d[b] = rounded(b, stepExp(gg, sf, b)).noise / ((bounds_[b + 1] - bounds_[b]) * thr[b]);
  return d;
}

// How much noise can be heard in all.
double Spectrum::over(const Thresholds& d) const {
  double sum = 0;
  for (int b = 0; b < kBands; b++)
    if (d[b] > 1) sum += (bounds_[b + 1] - bounds_[b]) * std::log2(d[b]);
  return sum;
}

Coding Spectrum::planAt(int gg, const Scalefactors& sf, bool full) {
  Bands bands;
  for (int b = 0; b < kBands; b++) bands[b] = &rounded(b, stepExp(gg, sf, b));
  return plan(bands, bounds_, full);
}

// The smallest gain that keeps all numbers in range.
int Spectrum::leastGain(const Scalefactors& sf) const {
  int least = 0;
  for (int b = 0; b < kBands; b++)
    least = std::max(least, least_[b] + (b < kBands - 1 ? 2 * sf[b] : 0));
  return std::min(least, kMostGain);
}

int Spectrum::finest(const Scalefactors& sf, int budget, int guess) {
  budget -= part2Bits(sf).bits;
  return smallest(leastGain(sf), kMostGain, guess,
                  [&](int gg) { return planAt(gg, sf, false).bits3 <= budget; });
}

void Spectrum::settle(GranuleResult& g, int gg, const Scalefactors& sf) {
  g.gg = gg;
  g.sf = sf;
  for (int b = 0; b < kBands; b++) quantize(b, stepExp(gg, sf, b), &g.ix[bounds_[b]]);
  g.neg = neg_;
  const Part2 part2 = part2Bits(sf);
  g.compress = part2.compress;
  g.part2 = part2.bits;
  g.cd = planAt(gg, sf, true);
}

GranuleResult Spectrum::codeGranule(const Thresholds& thr, int budget) {
  budget = std::min(budget, kMostBits);
  GranuleResult g;
  Scalefactors sf = {};
  if (std::ranges::all_of(most_, [](double v) { return v == 0; })) {
    settle(g, 0, sf);
    g.masked = true;
    return g;
  }

  int gg = gain_ = finest(sf, budget, gain_);
  Thresholds d = distortion(gg, sf, thr);
  if (!audible(d)) {
    const int fits = gg;
    for (int hi = kMostGain; gg < hi;) {
      const int mid = (gg + hi + 1) / 2;
      if (audible(distortion(mid, sf, thr)))
        hi = mid - 1;
      else
        gg = mid;
    }
    settle(g, gg, sf);
    if (g.part23() > budget) settle(g, fits, sf);  // a larger gain can need a few bits more
    g.masked = true;
    return g;
  }

  double best = over(d);
  Scalefactors bestSf = sf;
  int bestGain = gg;
  for (int round = 0; round < kRounds && audible(d); round++) {
    const Scalefactors before = sf;
    for (int b = 0; b < kBands - 1; b++)
      if (d[b] > 1) sf[b] = std::min(sf[b] + 1, b < kLow ? kMostLow : kMostHigh);
    if (sf == before || part2Bits(sf).bits > budget) break;
    gg = finest(sf, budget, gg);
    d = distortion(gg, sf, thr);
    if (const double score = over(d); score < best) {
      best = score;
      bestSf = sf;
      bestGain = gg;
    }
  }
  settle(g, bestGain, bestSf);
  g.masked = best == 0;
  return g;
}

void Spectrum::refine(GranuleResult& g, int budget) {
  const int gg = finest(g.sf, std::min(budget, kMostBits), g.gg);
  settle(g, std::min(gg, g.gg), g.sf);
}

Granules<GranuleResult> codeFrame(Granules<Spectrum>& spec, const Granules<Thresholds>& thr,
                                  const Granules<double>& pe, int channels, int capBytes,
                                  int reserve, bool masked) {
  auto weight = [&](int gr, int c) { return std::max(pe[gr][c], 20.0); };
  double all = 0;
  for (int gr = 0; gr < 2; gr++)
    for (int c = 0; c < channels; c++) all += weight(gr, c);

  Granules<GranuleResult> results;
  int remaining = int(reserve * 8 * reserveUse) + capBytes * 8;
  int spare = (capBytes + reserve - kMostReserve) * 8;
  double wsum = all;
  for (int gr = 0; gr < 2; gr++)
    for (int c = 0; c < channels; c++) {
      const double w = weight(gr, c);
      results[gr][c] = spec[gr][c].codeGranule(thr[gr][c], int(remaining * w / wsum));
      if (masked && !results[gr][c].masked) return results;
      remaining -= results[gr][c].part23();
      spare -= results[gr][c].part23();
      wsum -= w;
    }
  wsum = all;
  for (int gr = 0; gr < 2; gr++)
    for (int c = 0; c < channels && spare > 0; c++) {
      GranuleResult& g = results[gr][c];
      const double w = weight(gr, c);
      const int before = g.part23();
      spec[gr][c].refine(g, before + int(spare * w / wsum));
      spare -= g.part23() - before;
      wsum -= w;
    }
  return results;
}

}  // namespace zoruduzo::mp3
