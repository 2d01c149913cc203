// The filter behind the decoder. It brings out what repeats, and takes away the noise that the
// coding has left between the resonances of the voice.

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

#include "base/numbers.h"
#include "zoruduzo/internal/fft/fft.h"
#include "zoruduzo/wma/voice.h"

namespace zoruduzo::wma::voice {
namespace {

constexpr int kSize = 128, kBins = kSize / 2 + 1;
constexpr int kTaps = 47;
using Complex = std::complex<double>;
using Spectrum = std::array<Complex, kSize>;

const fft::Fft<double>& fft128() {
  static const auto& plan = fft::Fft<double>::of(kSize);
  return plan;
}

Spectrum forward128(std::span<const double> x) {
  Spectrum in{}, out;
  std::ranges::copy(x, in.begin());
  fft128().forward(in, out);
  return out;
}
std::array<double, kSize> inverse128(const Spectrum& in) {
  Spectrum out;
  fft128().inverse(in, out);
  std::array<double, kSize> y;
  for (int i = 0; i < kSize; i++) y[i] = 0.5 * out[i].real();
  return y;
}

// The cosine and the sine transform of 65 values: those of a signal that goes on backwards.
using Bins = std::array<double, kBins>;
void dctI64(Bins& x) {
  double in[kSize];
  for (int i = 0; i < kSize; i++) in[i] = x[std::min(i, kSize - i)];
  const Spectrum out = forward128(in);
  for (int k = 0; k < kBins; k++) x[k] = 0.5 * out[k].real();
}
void dstI64(Bins& x) {  // the last value stays
  double in[kSize] = {};
  for (int i = 1; i < kSize / 2; i++) {
    in[i] = x[i];
    in[kSize - i] = -x[i];
  }
  const Spectrum out = forward128(in);
  for (int k = 0; k < kSize / 2 - 1; k++) x[k] = -0.5 * out[k + 1].imag();
  x[kSize / 2 - 1] = 0;
}

double dot(std::span<const double> a, std::span<const double> b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); i++) sum += a[i] * b[i];
  return sum;
}

// How much a filter leans to the low notes.
double tiltFactor(std::span<const double> a) {
  return (a[0] + dot(a.first(a.size() - 1), a.subspan(1))) / (1 + dot(a, a));
}

// Gains from levels: how strong a filter is, and how loud that makes a bin.
double power(int denoise, int j) { return std::pow((j + 6.9) / 64, 0.025 * (denoise + 1)); }
double energy(int m) { return 0.016998213 * std::pow(1.0331663, m); }

}  // namespace

void Apf::wiener(const Setup& s, Half& sig, std::span<const double> a, bool hardcoded) {
  std::array<double, kMostOrder + 2> q{1};
  std::ranges::copy(a, &q[1]);
  const double lean = 0.7 * tiltFactor(a);
  for (size_t j = a.size() + 1; j > 0; j--) q[j] -= lean * q[j - 1];
  const Spectrum Q = forward128(q);
  Bins L;
  for (int k = 0; k < kBins; k++) {
    const double size = k % (kBins - 1) ? std::norm(Q[k]) : Q[k].real() * Q[k].real();
    L[k] = std::log10(size + 1e-300);
  }
  const auto [lo, hi] = std::ranges::minmax(L);
  const double R = hi - lo > 0 && std::isfinite(hi - lo) ? hi - lo : 1e-9;
  const double G = R * 5 / (hardcoded ? 13 : 14.7);
  Bins phi, mag;
  for (int k = 0; k < kBins; k++) {
    const auto j = base::saturate<int>(std::nearbyint(64 / R * (hi - L[k])));
    const double v = power(s.denoise, std::clamp(j - 1, 0, 63));
    phi[k] = G * 8 * std::numbers::ln10 / std::numbers::pi * v;
    mag[k] = energy(std::max(base::saturate<int>((v * G - 0.0295) * 70.570526123), 0));
  }

  // A filter of these strengths that rings as shortly as it can.
  dctI64(phi);
  dstI64(phi);
  auto angle = [](double v) {
    const int x = std::clamp(base::saturate<int>(v), -255, 255);
    const double size = (std::abs(x) + 0.5) * std::numbers::pi / 512;
    return std::polar(1., x < 0 ? -size : size);
  };
  const double end = phi[kBins - 1];
  Spectrum V{};
  V[0] = mag[0] * angle(end).real();
  V[kSize / 2] = mag[kSize / 2] * angle(end - 2 * phi[kSize / 2 - 1]).real();
  for (int m = kSize / 2 - 1; m > 0; m--) {
    V[m] = mag[m] * angle((m % 2 ? -end : end) - 2 * phi[m - 1]);
    V[kSize - m] = std::conj(V[m]);
  }
  std::array<double, kSize> all = inverse128(V);
  const std::span h = std::span(all).first(kTaps);
  if (s.tilt) {
    h[kTaps - 1] = 0;
    const double lean = 1.8 * tiltFactor(h.first(kTaps - 1));
    for (int j = kTaps - 1; j > 0; j--) h[j] += lean * h[j - 1];
  }
  const double e = dot(h, h);
  for (double& tap : h) tap *= std::sqrt(e > 0 ? 1 / e : 1) / 64;

  Spectrum product = forward128(sig);
  const Spectrum H = forward128(h);
  for (int k = 0; k < kSize; k++)
    product[k] = {product[k].real() * H[k].real() - product[k].imag() * H[k].imag(),
                  product[k].real() * H[k].imag() + product[k].imag() * H[k].real()};
  const std::array<double, kSize> y = inverse128(product);
  std::copy_n(y.begin(), kHalf, sig.begin());
  for (size_t i = 0; i < overlap.size(); i++) sig[i] += overlap[i];
  std::copy_n(&y[kHalf], overlap.size(), overlap.begin());
}

void Apf::postfilter(const Setup& s, std::span<const double> r, const Filter& prevLSF,
                     const Filter& cur, int pitch, int fcb, std::span<double, kFrame> out) {
  for (int half = 0; half < 2; half++) {
    const double* in = &r[s.order + kHalf * half];
    Filter lsf = cur;
    for (int i = 0; half == 0 && i < s.order; i++) lsf[i] = (prevLSF[i] + cur[i]) / 2;
    const Filter a = lpcFromLSF(lsf, s.order);

    // The excitation, brought closer to where it was most alike one pitch before
    std::array<double, kMostHistory + 2 * kHalf> memory;
    const int L = s.histLen + kHalf;
    const std::span H = std::span(memory).first(L + kHalf), res = H.last(kHalf);
    std::copy_n(excHist.begin(), L, H.begin());
    for (int n = 0; n < kHalf; n++) {
      res[n] = in[n];
      for (int i = 1; i <= s.order; i++) res[n] += a[i - 1] * in[n - i];
    }
    Half sound;
    std::ranges::copy(res, sound.begin());
    if (fcb >= 2) {
      int best = 0;
      double most = 0;
      for (int D = std::max(s.minPitch, pitch - 3); D <= std::min(s.maxPitch, pitch + 3); D++) {
        const double c = dot(res, H.subspan(L - D, kHalf));
        if (c > most) {
          most = c;
          best = D;
        }
      }
      const auto before = H.subspan(L - best, kHalf);
      const double e = dot(before, before);
      if (best && e > 0) {
        const double f = most <= e ? e / (e + 0.6 * most) : 0.625;
        for (int n = 0; n < kHalf; n++) sound[n] = before[n] + f * (res[n] - before[n]);
      }
    }
    std::copy_n(&H[kHalf], L, excHist.begin());

    std::array<double, kMostOrder + kHalf> again;
    double* y = &again[s.order];
    std::copy_n(syn.begin(), s.order, again.begin());
    for (int n = 0; n < kHalf; n++) {
      y[n] = sound[n];
      for (int i = 1; i <= s.order; i++) y[n] -= a[i - 1] * y[n - i];
    }
    std::copy_n(&y[kHalf - s.order], s.order, syn.begin());
    std::copy_n(y, kHalf, sound.begin());

    if (fcb == 0) {  // of noise, only what is left of the sound before is heard
      for (size_t i = 0; i < overlap.size(); i++) sound[i] += overlap[i];
      overlap.fill(0);
    } else {
      wiener(s, sound, std::span(a).first(s.order), fcb == 1);
    }

    double A = 0, B = 0;  // it gets as loud as it was
    for (int n = 0; n < kHalf; n++) {
      A += std::abs(in[n]);
      B += std::abs(sound[n]);
    }
    for (int n = 0; n < kHalf; n++) {
      gainMem = 0.99 * gainMem + (B > 0 ? 0.01 * A / B : 0);
      double w = sound[n] * gainMem;
      if (s.dcLevel > 8) {
        const double e = 0.93980580475 * w + 1.9330735188 * dc[0] - 0.93589198496 * dc[1];
        w = e - 1.99997 * dc[0] + dc[1];
        dc[1] = dc[0];
        dc[0] = e;
      }
      out[kHalf * half + n] = w;
    }
  }
}

}  // namespace zoruduzo::wma::voice
