// A loud band hides noise in itself and, less with each band, in its neighbours: more in those
// above it than in those below. A pure tone hides less than noise does. How tonal a band is shows
// in how uneven its lines are: their geometric mean against the arithmetic one.

#include "zoruduzo/mp3/psy.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/mp3/analysis.h"

namespace zoruduzo::mp3 {
namespace {

// In dB.
constexpr double psySNRTone = 12, psySNRNoise = 6;  // noise lies below: a tone by both
constexpr double psySpreadUp = 3, psySpreadDn = 9;  // what is left in the next band
constexpr double kFullScale = 96;                   // of hearing

double power(double dB) { return std::pow(10, dB / 10); }

}  // namespace

double athDB(double f) {
  f = std::max(f, 0.02);
  return 3.64 * std::pow(f, -0.8) - 6.5 * std::exp(-0.6 * (f - 3.3) * (f - 3.3)) +
         0.001 * f * f * f * f;
}

Psy::Psy(const Bounds& bounds, int rate, double quality) : bounds_(bounds), quality_(quality) {
  for (int b = 0; b < kBands; b++) {
    const double f = rate / 2.0 * ((bounds[b] + bounds[b + 1]) / 2.0 / 576) / 1000;
    ath_[b] = power(athDB(f) - kFullScale) * fullScaleLine();
  }
}

Psy::Result Psy::psy(std::span<const float, 576> xr) const {
  static const double up = power(-psySpreadUp), down = power(-psySpreadDn);
  std::array<double, kBands> energy, masks;
  for (int b = 0; b < kBands; b++) {
    const int n = bounds_[b + 1] - bounds_[b];
    double sum = 0, logSum = 0;
    for (double x : xr.subspan(bounds_[b], n)) {
      sum += x * x;
      logSum += std::log(0.001 + x * x);
    }
    energy[b] = sum / n;
    const double flatness = std::exp(logSum / n) / (energy[b] + 0.001);
    const double tonality = std::clamp(1 - 2 * flatness, 0.0, 1.0);
    masks[b] = energy[b] * power(-(tonality * psySNRTone + psySNRNoise + quality_));
  }

  // What masks a band from below, and from above, falls by the same factor from band to band.
  Result result{ath_};
  double mask = 0;
  for (int b = 0; b < kBands; b++) {
    mask = std::max(mask * up, masks[b]);
    result.thresholds[b] = std::max(result.thresholds[b], mask);
  }
  mask = 0;
  for (int b = kBands - 1; b >= 0; b--) {
    mask = std::max(mask * down, masks[b]);
    result.thresholds[b] = std::max(result.thresholds[b], mask);
  }
  for (int b = 0; b < kBands; b++)
    result.entropy +=
        (bounds_[b + 1] - bounds_[b]) * std::log2(std::sqrt(energy[b] / result.thresholds[b]) + 1);
  return result;
}

}  // namespace zoruduzo::mp3
