// The smallest way to write one channel of a frame.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/bits.h"

namespace zoruduzo::flac {

struct Subframe {
  enum Kind { constant = 0, verbatim = 1, fixed = 8, lpc = 31 };  // as the format has them

  int kind = constant;
  int order = 0;                 // of the predictor
  int64_t bits = 0;              // that it will take
  unsigned wasted = 0;           // low bits that are 0 in all samples
  std::vector<int64_t> samples;  // those that are written as they are, without wasted bits
  unsigned prec = 0;             // bits of a coefficient
  int shift = 0;
  std::array<int32_t, 32> coef = {};
  std::vector<int32_t> res;     // what the prediction misses; nothing in the first `order`
  int porder = 0;               // the residual has 2^porder parts
  std::vector<uint8_t> params;  // the Rice parameter of each

  void write(base::HighBitWriter& w, unsigned bps) const;
};

// What it writes depends only on its input. Not thread-safe.
class Predictor {
 public:
  // The highest order of a predictor made for the samples, 0 for none, and the highest
  // order of partitions.
  Predictor(int maxlpc, int maxpart) : maxLPC_(maxlpc), maxPart_(maxpart) {}

  // At least one sample. Those of 64 bits may have 33, the others 32.
  void subframe(std::span<const int32_t> x, unsigned bps, Subframe& best);
  void subframe(std::span<const int64_t> x, unsigned bps, Subframe& best);

 private:
  template <class Sample>
  void choose(std::span<const Sample> x, unsigned bps, std::vector<Sample>& y, Subframe& best);
  template <class Sample>
  std::vector<Subframe> lpcCandidates(std::span<const Sample> y);
  bool codeResidual(Subframe& sub, int64_t least);
  void tukey(size_t n);

  int maxLPC_, maxPart_;
  std::vector<int32_t> narrow_;  // the samples without wasted bits
  std::vector<int64_t> wide_;
  std::vector<double> window_, windowed_;
  std::vector<uint32_t> folded_;
  Subframe next_;
};

// The residual of a prediction: each sample from the coefficients' count on, less the sum of
// products >> shift. False when one leaves +-(2^31 - 1). `width` is the samples' in bits.
template <class Sample>
bool lpcResidual(std::span<const Sample> y, std::span<const int32_t> coef, int shift,
                 unsigned width, std::vector<int32_t>& res);

}  // namespace zoruduzo::flac
