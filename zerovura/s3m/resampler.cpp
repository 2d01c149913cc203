// A table has the weights for 256 places between two samples. A frame that falls between two of
// these takes weights between theirs.

#include "zerovura/s3m/resampler.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/vectors.h"

namespace zerovura::s3m {
namespace {

using base::Floats;

constexpr int kPlaces = 256;
constexpr uint64_t kOne = uint64_t(1) << 32;
using Kernel = std::array<Floats, 4>;

const std::array<Kernel, kPlaces + 1>& kernels() {
  static const auto table = [] {
    const double beta = 0.1102 * (20 * std::log10(65536.) - 8.7);
    const double middle = std::cyl_bessel_i(0, beta);
    std::array<Kernel, kPlaces + 1> table;
    for (int p = 0; p <= kPlaces; p++) {
      double row[16], sum = 0;
      for (int i = 0; i < 16; i++) {
        const double t = i - 7 - double(p) / kPlaces, x = std::numbers::pi * t;
        const double window =
            std::cyl_bessel_i(0, beta * std::sqrt(std::max(1 - t * t / 64, 0.))) / middle;
        sum += row[i] = (t == 0 ? 1 : std::sin(x) / x) * window;
      }
      for (int i = 0; i < 16; i++) table[p][i / 4][i % 4] = float(row[i] / sum);
    }
    return table;
  }();
  return table;
}

}  // namespace

Resampler::Resampler(double cardRate, double rate)
    : delta_(std::max<uint64_t>(uint64_t(std::round(cardRate / rate * double(kOne))), 1)) {
  const uint64_t room = std::max<uint64_t>(256, (delta_ >> 32) + 1);
  most_ = std::max<size_t>(room * kOne / delta_, 1);
  samples_.resize(2 * (kTaps + room));
}

void Resampler::convert(std::span<float> frames) {
  const auto& table = kernels();
  for (size_t i = 0; i < frames.size(); i += 2) {
    frac_ += delta_;
    const float* at = &samples_[2 * (frac_ >> 32)];
    const Kernel *a = &table[uint32_t(frac_) >> 24], *b = a + 1;
    const float mu = float(frac_ & 0xFFFFFF) * 0x1p-24f;
    Floats sum = {};  // left and right
    auto add = [&](Floats weights) {
      const Floats two = base::four(at) * weights;
      sum += two;
      sum += __builtin_shufflevector(two, two, 2, 3, 2, 3);
      at += 4;
    };
    for (int k = 0; k < 4; k++) {
      const Floats weights = (*a)[k] + mu * ((*b)[k] - (*a)[k]);
      add(__builtin_shufflevector(weights, weights, 0, 0, 1, 1));
      add(__builtin_shufflevector(weights, weights, 2, 2, 3, 3));
    }
    frames[i] = sum[0];
    frames[i + 1] = sum[1];
  }
  std::copy_n(samples_.begin() + 2 * int64_t(frac_ >> 32), 2 * kTaps, samples_.begin());
  frac_ %= kOne;
}

}  // namespace zerovura::s3m
