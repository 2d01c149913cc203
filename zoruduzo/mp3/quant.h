// Chooses how coarsely each band of a granule is rounded, so that its noise stays hidden and its
// bits fit.
#pragma once

#include "zoruduzo/mp3/huffplan.h"

namespace zoruduzo::mp3 {

// A granule of one channel, as it is written.
struct GranuleResult {
  std::array<int32_t, 576 + 2> ix = {};  // the rounded lines; those behind 576 are nothing
  std::array<bool, 576> neg = {};
  int gg = 0;                           // the global gain: a step of 1 is 1.5 dB
  std::array<int, kBands - 1> sf = {};  // scalefactors: each makes its band 3 dB finer
  int compress = 0, part2 = 0;          // how those are written, and their bits
  Coding cd;
  bool masked = false;  // all noise is hidden

  int part23() const { return part2 + cd.bits3; }
};

// A granule's lines, and what every try to round them needs.
class Spectrum {
 public:
  Spectrum() = default;
  // With `ms` the lines are those of middle or side.
  Spectrum(std::span<const float, 576> xr, const Bounds& bounds, bool ms);

  // The best result of at most `budget` bits.
  GranuleResult codeGranule(const Thresholds& thr, int budget) const;
  // Makes a result finer, with up to `budget` bits.
  void refine(GranuleResult& g, int budget) const;

 private:
  using Scalefactors = std::array<int, kBands - 1>;
  using Numbers = std::array<int32_t, 576 + 2>;

  int stepExp(int gg, const Scalefactors& sf, int band) const;
  void quantize(int gg, const Scalefactors& sf, Numbers& ix) const;
  Thresholds distortion(const Numbers& ix, int gg, const Scalefactors& sf,
                        const Thresholds& thr) const;
  double over(const Thresholds& d) const;
  int bitsAt(int gg, const Scalefactors& sf, Numbers& ix) const;
  int leastGain(const Scalefactors& sf) const;
  int finest(const Scalefactors& sf, int budget, Numbers& ix) const;
  void settle(GranuleResult& g, int gg, const Scalefactors& sf) const;

  Bounds bounds_ = {};
  int ms_ = 0;
  std::array<float, 576> xr_ = {};
  std::array<double, 576 + 2> power_ = {};  // |xr|^(3/4)
  std::array<double, kBands> most_ = {};    // the largest of those in each band
  std::array<int, kBands> least_ = {};      // the gain that it needs, without a scalefactor
};

constexpr int kMostReserve = 511;  // bytes that a frame can leave to later ones

// How scalefactors are written: the index of their two widths, and their bits in all.
struct Part2 {
  int compress = 0, bits = INT32_MAX;
};
Part2 part2Bits(const std::array<int, kBands - 1>& sf);

// The granules of a frame, [granule][channel].
template <typename T>
using Granules = std::array<std::array<T, 2>, 2>;

// Shares a frame's bits among its granules: `capBytes` of its own, and part of the `reserve` that
// earlier ones left. `pe` says how much each needs.
Granules<GranuleResult> codeFrame(const Granules<Spectrum>& spec, const Granules<Thresholds>& thr,
                                  const Granules<double>& pe, int channels, int capBytes,
                                  int reserve);

}  // namespace zoruduzo::mp3
