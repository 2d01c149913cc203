// The table holds one minus a band-limited step, 16 values a frame. The step is the running
// sum of a windowed sinc, whose energy is moved as far to the front as its spectrum allows
// (minimum phase), so that a step sounds at once. That is done with the real cepstrum: folded
// onto its positive times, it gives the spectrum of such a pulse.

#include "zerovura/internal/paula/blep.h"

#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>
#include <vector>

#include "zoruduzo/internal/fft/fft.h"

namespace zerovura::paula {
namespace {

constexpr int kPoints = 257;
constexpr int kCrossing = 16;  // points to a zero crossing of the sinc
constexpr size_t kSize = 512;

std::array<double, kPoints> rests() {
  using std::numbers::pi;
  std::vector<std::complex<double>> wave(kSize);
  for (int i = 0; i < kPoints; i++) {
    const double x = pi * (i - kPoints / 2) / kCrossing, turn = 2 * pi * i / (kPoints - 1);
    const double window = 0.42 - 0.5 * std::cos(turn) + 0.08 * std::cos(2 * turn);
    wave[i] = (x == 0 ? 1 : std::sin(x) / x) * window;
  }
  const auto& fft = zoruduzo::fft::Fft<double>::of(kSize);
  fft.forward(wave, wave);
  for (auto& value : wave) value = std::log(std::max(std::abs(value), 1e-8));
  fft.inverse(wave, wave);
  for (size_t i = 0; i < kSize; i++) {
    const double fold = i == 0 || i == kSize / 2 ? 1 : i < kSize / 2 ? 2 : 0;
    wave[i] = wave[i].real() / kSize * fold;
  }
  fft.forward(wave, wave);
  for (auto& value : wave) value = std::exp(value);
  fft.inverse(wave, wave);

  std::array<double, kPoints> sum;
  double total = 0;
  for (int i = 0; i < kPoints; i++) sum[i] = total += wave[i].real();
  for (double& value : sum) value = 1 - value / total;
  sum[kPoints - 2] = sum[kPoints - 1] = 0;
  return sum;
}

}  // namespace

const Blep::Table& Blep::table() {
  static const Table made = [] {
    const std::array<double, kPoints> rest = rests();
    Table t;
    for (int phase = 0; phase <= kPhases; phase++)
      for (int tap = 0; tap < kTaps; tap++) t[phase][tap] = float(rest[phase + tap * kPhases]);
    return t;
  }();
  return made;
}

Blep::Blep() : table_(&table()) {}

void Blep::Step(float value, float ago) {
  if (at_ + kTaps > int(rest_.size())) {
    std::copy(rest_.begin() + at_, rest_.end(), rest_.begin());
    std::fill(rest_.end() - at_, rest_.end(), 0.f);
    at_ = 0;
  }
  const float place = ago * kPhases;
  const int phase = std::min(int(place), kPhases - 1);  // `ago` may have been rounded to 1
  const float fraction = place - float(phase), height = last_ - value;
  const Taps &here = (*table_)[phase], &next = (*table_)[phase + 1];
  Taps rest;
  std::memcpy(&rest, &rest_[at_], sizeof rest);
  rest += (here + (next - here) * fraction) * height;
  std::memcpy(&rest_[at_], &rest, sizeof rest);
  left_ = kTaps;
  last_ = value;
}

}  // namespace zerovura::paula
