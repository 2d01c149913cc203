// The transforms of the audio codecs, in float or double.
//
// A plan holds the tables of one length. of() makes it on first use and shares it for as
// long as the program runs; it takes a lock, so a decoder asks once and keeps the reference.
// Everything else runs on any number of tasks at once, allocates nothing after a task's
// first call, and gives the same bits on every machine. Spans have exactly the sizes named;
// input and output may be the same memory, but not overlap otherwise.
//
// Floats are off by about 1e-7 of the largest value of the result, and nearly twice as fast.
#pragma once

#include <complex>
#include <cstddef>
#include <span>
#include <vector>

namespace zoruduzo::fft {

// The discrete Fourier transform of n complex values, unscaled. n is a product of the
// factors 2, 3 and 5.
template <typename T>
class Fft {
 public:
  explicit Fft(size_t n);
  static const Fft& of(size_t n);
  size_t size() const { return n_; }

  // out[k] = sum of in[j] e^(-2πi jk/n)
  void forward(std::span<const std::complex<T>> in, std::span<std::complex<T>> out) const;
  // out[k] = sum of in[j] e^(+2πi jk/n)
  void inverse(std::span<const std::complex<T>> in, std::span<std::complex<T>> out) const;

 private:
  template <typename>
  friend class Mdct;
  struct Step {
    size_t radix, groups, stride;
    std::vector<T> twiddles;
  };
  // Transforms `a`, n real and then n imaginary parts; the result is there or in `b`.
  T* run(T* a, T* b) const;

  size_t n_;
  std::vector<Step> steps_;
};

// The modified discrete cosine transform between m lines of a spectrum and blocks of 2m
// samples; m is twice a length that Fft takes. Every result is multiplied by `scale`.
//
// This is the transform of all codecs here, with the same sign. Back to samples AAC has the scale
// 1/m, Vorbis, CELT and WMA have 1; the encoders' way to lines has 2/m.
template <typename T>
class Mdct {
 public:
  explicit Mdct(size_t m, double scale = 1);
  static const Mdct& of(size_t m, double scale = 1);
  size_t size() const { return m_; }

  // lines[k] = sum of in[i] cos(π/m (i + 1/2 + m/2) (k + 1/2)), over 2m samples
  void forward(std::span<const T> in, std::span<T> lines) const;

  // The DCT-IV, m values: out[i] = sum of in[k] cos(π/m (i + 1/2) (k + 1/2)).
  //
  // It holds all samples that lines become, each twice. With h = m/2 and c = dct4(lines), the sums
  // of lines[k] cos(π/m (i + 1/2 + m/2) (k + 1/2)), for the 2m samples of a block, are
  //    c[h], c[h + 1] ... c[m - 1], -c[m - 1] ... -c[h], -c[h - 1] ... -c[0], -c[0] ... -c[h - 1]
  // so a decoder keeps c, and may join() blocks.
  void dct4(std::span<const T> in, std::span<T> out) const;

 private:
  size_t m_;
  const Fft<T>& fft_;
  std::vector<T> before_, after_;  // factors around the Fft: real parts, then imaginary ones
};

// The samples where two blocks overlap, with a symmetric window whose rising half is `window`:
// the falling side of the one before plus the rising side of the one after. `before` is the
// beginning of its dct4(), `after` the end of its own, each half as long as `window` and `out`.
// `out` lies apart from all others.
//
// A block that is longer than the overlap has plain samples at its sides: they are those
// listed above.
template <typename T>
void join(std::span<const T> before, std::span<const T> after, std::span<const T> window,
          std::span<T> out);

// The channels side by side, as frames: out[i * channels + c] = channel c's value i, n of each.
void interleave(std::span<const float* const> channels, size_t n, float* out);

}  // namespace zoruduzo::fft
