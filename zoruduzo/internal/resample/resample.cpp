// A band-limited interpolator. Each output frame is a weighted sum of the input frames
// around its instant; the weights are a sinc, cut to 48 zero crossings on each side by a
// Blackman window and a little narrower than the lower of the two rates allows.
//
// The instants of the output fall on `out` different places between two input frames (the
// rates being reduced), so the weights of all places are computed beforehand. Only when
// that table would be huge are they computed frame by frame.
//
// A stream that changes its rate would click: on each side of the seam the sum would reach
// into nothing. So both sides are continued beyond it by linear prediction, whose
// coefficients Burg's method finds.

#include "zoruduzo/internal/resample/resample.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

namespace zoruduzo::resample {
namespace {

constexpr int64_t kZeros = 48;     // zero crossings on each side
constexpr int64_t kPerZero = 512;  // entries of the sinc's table from one to the next
constexpr int64_t kMaxPhaseTaps = 1 << 20;
constexpr int64_t kFitFrames = 1024;  // history that a prediction looks at
constexpr int64_t kFitOrder = 32;

// The windowed sinc right of its middle, with two zeros behind it.
const std::vector<double>& kerneltable() {
  static const auto* table = [] {
    auto* t = new std::vector<double>(kZeros * kPerZero + 2);
    for (int64_t i = 0; i < kZeros * kPerZero; i++) {
      const double x = double(i) / kPerZero, turn = std::numbers::pi * x;
      const double window = 0.42 + 0.5 * cos(turn / kZeros) + 0.08 * cos(2 * turn / kZeros);
      (*t)[i] = (i ? sin(turn) / turn : 1) * window;
    }
    return t;
  }();
  return *table;
}

typedef double Four __attribute__((vector_size(32), aligned(8)));

using Channels = std::vector<std::vector<double>>;

// Output frames that share their weights: each channel's sums of products with the n weights, an
// even number. The first frame's input begins at `first`. Each of the others lies `apart` samples
// further in the output, and `in` frames further in the input.
template <int frames>
[[gnu::always_inline]] inline void weigh(float* to, int64_t apart, const double* weights, int64_t n,
                                         const Channels& channels, int64_t first, int64_t in) {
  for (const auto& channel : channels) {
    const double* const x = &channel[first];
    Four a[frames] = {}, b[frames] = {};
    int64_t i = 0;
    for (; i + 8 <= n; i += 8) {
      const Four left = *reinterpret_cast<const Four*>(weights + i);
      const Four right = *reinterpret_cast<const Four*>(weights + i + 4);
#pragma GCC unroll 4
      for (int f = 0; f < frames; f++) {
        a[f] += left * *reinterpret_cast<const Four*>(x + f * in + i);
        b[f] += right * *reinterpret_cast<const Four*>(x + f * in + i + 4);
      }
    }
#pragma GCC unroll 4
    for (int f = 0; f < frames; f++) {
      const Four sum = a[f] + b[f];
      double even = sum[0] + sum[2], odd = sum[1] + sum[3];
      for (int64_t j = i; j < n; j += 2) {
        even += weights[j] * x[f * in + j];
        odd += weights[j + 1] * x[f * in + j + 1];
      }
      to[f * apart] = float(even + odd);
    }
    to++;
  }
}

// The same sums in the same order, for processors with and without wide registers.
template <int frames>
[[gnu::target("avx2")]] void weighwide(float* to, int64_t apart, const double* weights, int64_t n,
                                       const Channels& channels, int64_t first, int64_t in) {
  weigh<frames>(to, apart, weights, n, channels, first, in);
}
template <int frames>
void weighplain(float* to, int64_t apart, const double* weights, int64_t n,
                const Channels& channels, int64_t first, int64_t in) {
  weigh<frames>(to, apart, weights, n, channels, first, in);
}

// Burg's method: the coefficients that predict a value of x from the m before it, the
// nearest first. There are fewer when they suffice.
std::vector<double> burg(std::span<const double> x, int64_t m) {
  const int64_t n = std::ssize(x);
  if (m < 1 || n < 2 * m) return {};
  std::vector<double> f(x.begin(), x.end() - 1), b(x.begin() + 1, x.end());
  std::vector<double> d, prev;
  for (int64_t k = 1; k <= m; k++) {
    double num = 0, den = 0;
    for (int64_t j = 0; j < n - k; j++) {
      num += f[j] * b[j];
      den += f[j] * f[j] + b[j] * b[j];
    }
    if (den == 0) break;
    const double reflection = 2 * num / den;
    for (int64_t i = 0; i < k - 1; i++) d[i] = prev[i] - reflection * prev[k - 2 - i];
    d.push_back(reflection);
    prev = d;
    for (int64_t j = 0; j < n - k - 1; j++) {
      f[j] -= reflection * b[j];
      b[j] = b[j + 1] - reflection * f[j + 1];
    }
  }
  return d;
}

// The next k values of a series, as far as its end tells; zeros for silence.
std::vector<double> extend(std::vector<double> x, int64_t k) {
  const int64_t n = std::ssize(x);
  const std::vector<double> d = burg(x, std::min(n / 2, kFitOrder));
  for (int64_t j = 0; j < k; j++)
    x.push_back(std::inner_product(d.begin(), d.end(), x.rbegin(), 0.0));
  x.erase(x.begin(), x.begin() + n);
  return x;
}

}  // namespace

Resampler::Resampler(int64_t channels, int64_t in, int64_t out)
    : channels_(channels),
      in_(in / std::gcd(in, out)),
      out_(out / std::gcd(in, out)),
      outrate_(out),
      cut_(out >= in ? 0.96 : double(out) * 0.96 / double(in)),
      half_(int64_t(ceil(kZeros / cut_))),
      buf_(channels) {
  Reset();
  if (identity()) return;
  const int64_t width = 2 * half_;
  everyphase_ = out_ * width <= kMaxPhaseTaps;
  phases_.resize(everyphase_ ? out_ * width : width);
  if (everyphase_)
    for (int64_t step = 0; step < out_; step++) taps(&phases_[step * width], step);
}

void Resampler::Reset() {
  before_ = half_ - 1;
  first_ = step_ = 0;
  carry_ = false;
  for (auto& channel : buf_) channel.assign(before_, 0);
}

// The weight of an input frame at the distance x from the output's instant.
double Resampler::kernel(double x) const {
  const auto& table = kerneltable();
  const double place = std::abs(x) * cut_ * kPerZero;
  const auto i = int64_t(place);
  if (i >= kZeros * kPerZero) return 0;
  return table[i] + (place - double(i)) * (table[i + 1] - table[i]);
}

// Their sum is 1, so a constant stays as it is.
void Resampler::taps(double* w, int64_t step) const {
  const double place = double(step) / double(out_);
  double sum = 0;
  for (int64_t k = 0; k < 2 * half_; k++) sum += w[k] = kernel(double(k - half_ + 1) - place);
  for (int64_t k = 0; k < 2 * half_; k++) w[k] /= sum;
}

void Resampler::AppendProcess(std::vector<float>& dst, std::span<const float> in, bool flush) {
  if (identity()) {
    dst.insert(dst.end(), in.begin(), in.end());
    return;
  }
  const size_t frames = in.size() / channels_;
  for (int64_t c = 0; c < channels_; c++) {
    auto& channel = buf_[c];
    const size_t old = channel.size();
    channel.resize(old + frames + (flush ? half_ : 0));
    for (size_t i = 0; i < frames; i++) channel[old + i] = in[i * channels_ + c];
  }
  emit(dst);
}

// Appends what the buffered input gives.
void Resampler::emit(std::vector<float>& dst) {
  const int64_t width = 2 * half_, last = std::ssize(buf_[0]) - width;
  if (first_ > last) return;
  if (std::exchange(carry_, false)) continueback();

  const int64_t frames = ((last - first_ + 1) * out_ - step_ - 1) / in_ + 1;
  const int64_t whole = in_ / out_, part = in_ % out_;
  dst.resize(dst.size() + frames * channels_);
  float* to = dst.data() + dst.size() - frames * channels_;
  const bool wide = __builtin_cpu_supports("avx2");
  auto next = [&] {
    to += channels_;
    first_ += whole;
    step_ += part;
    if (step_ >= out_) {
      step_ -= out_;
      first_++;
    }
  };
  int64_t left = frames;
  // After `out` frames the same weights come again. They are read once for four frames.
  if (everyphase_) {
    const auto weigh = wide ? weighwide<4> : weighplain<4>;
    for (; left >= 4 * out_; left -= 4 * out_) {
      for (int64_t i = 0; i < out_; i++) {
        weigh(to, out_ * channels_, &phases_[step_ * width], width, buf_, first_, in_);
        next();
      }
      to += 3 * out_ * channels_;
      first_ += 3 * in_;
    }
  }
  const auto weigh = wide ? weighwide<1> : weighplain<1>;
  for (; left > 0; left--) {
    double* w = &phases_[everyphase_ ? step_ * width : 0];
    if (!everyphase_) taps(w, step_);
    weigh(to, 0, w, width, buf_, first_, 0);
    next();
  }

  const int64_t over = first_ - kFitFrames;
  if (over <= 0) return;
  for (auto& channel : buf_) channel.erase(channel.begin(), channel.begin() + over);
  first_ -= over;
  before_ = std::max<int64_t>(before_ - over, 0);
}

std::vector<float> Resampler::Process(std::span<const float> in, bool flush) {
  std::vector<float> out;
  AppendProcess(out, in, flush);
  return out;
}

// In place of silence, what may have been before the first frames.
void Resampler::continueback() {
  for (auto& channel : buf_) {
    const auto begin = channel.begin() + before_;
    const auto end = begin + std::min<int64_t>(channel.end() - begin, kFitFrames);
    const auto back = extend({std::reverse_iterator(end), std::reverse_iterator(begin)}, before_);
    std::ranges::copy(back, std::reverse_iterator(begin));
  }
}

std::pair<std::vector<float>, Resampler> Resampler::Change(int64_t in) {
  Resampler next(channels_, in, outrate_);
  next.carry_ = true;
  std::vector<float> tail;
  if (!identity()) {
    for (auto& channel : buf_) {
      const auto begin = channel.end() - std::min(std::ssize(channel) - before_, kFitFrames);
      const auto ahead = extend({begin, channel.end()}, half_);
      channel.insert(channel.end(), ahead.begin(), ahead.end());
    }
    emit(tail);
  }
  return {std::move(tail), std::move(next)};
}

}  // namespace zoruduzo::resample
