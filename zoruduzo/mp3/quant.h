// Chooses how coarsely each band of a granule is rounded, so that its noise stays hidden and its
// bits fit.
#pragma once

#include "zoruduzo/mp3/huffplan.h"

namespace zoruduzo::mp3 {

// The smallest number from `lo` on that passes, or `hi`: all behind it pass too. Tries numbers near
// the guess first, in steps that grow until they halve what is left.
template <typename Test>
int smallest(int lo, int hi, int guess, Test passes) {
  int mid = std::clamp(guess, lo, std::max(lo, hi - 1));
  for (int step = 0; lo < hi; step = 2 * step + 1) {
    if (passes(mid)) {
      hi = mid;
      mid = std::max(hi - 1 - step, (lo + hi) / 2);
    } else {
      lo = mid + 1;
      mid = std::min(lo + step, (lo + hi) / 2);
    }
  }
  return lo;
}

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

// A granule's lines, and all that the tries to round them have found. It takes 300 KB, and serves
// one granule after another.
class Spectrum {
 public:
  // Takes another granule. With `ms` the lines are those of middle or side.
  void set(std::span<const float, 576> xr, const Bounds& bounds, bool ms);

  // The best result of at most `budget` bits.
  GranuleResult codeGranule(const Thresholds& thr, int budget);
  // Makes a result finer, with up to `budget` bits.
  void refine(GranuleResult& g, int budget);

 private:
  using Scalefactors = std::array<int, kBands - 1>;
  // A band that is rounded with some step.
  struct Rounded : BandNumbers {
    double noise = 0;
  };
  // From the step that leaves only zeros down to the one that gives the largest number.
  static constexpr int kSteps = 76;

  int stepExp(int gg, const Scalefactors& sf, int band) const;
  void quantize(int band, int step, int32_t* ix) const;
  void round(int band, int step, Rounded& result) const;
  const Rounded& rounded(int band, int step);
  Thresholds distortion(int gg, const Scalefactors& sf, const Thresholds& thr);
  double over(const Thresholds& d) const;
  Coding planAt(int gg, const Scalefactors& sf, bool full);
  int leastGain(const Scalefactors& sf) const;
  int finest(const Scalefactors& sf, int budget, int guess);
  void settle(GranuleResult& g, int gg, const Scalefactors& sf);

  Bounds bounds_ = {};
  int ms_ = 0;
  std::array<bool, 576> neg_ = {};
  std::array<double, 576> level_ = {};      // |xr|
  std::array<double, 576 + 2> power_ = {};  // |xr|^(3/4)
  std::array<double, kBands> most_ = {};    // the largest of those in each band
  std::array<int, kBands> least_ = {};      // the gain that it needs, without a scalefactor
  std::array<int, kBands> zeros_ = {};      // the first step that rounds it to 0
  int gain_ = 0;                            // of the last try: the next one's is near

  // What is known of each band, by how much finer a step is than `zeros_`.
  std::array<std::array<Rounded, kSteps>, kBands> rounded_;
  std::array<std::array<bool, kSteps>, kBands> known_ = {};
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
// earlier ones left. `pe` says how much each needs. With `masked` only a frame without audible
// noise is of use: the first granule that has some ends the work.
Granules<GranuleResult> codeFrame(Granules<Spectrum>& spec, const Granules<Thresholds>& thr,
                                  const Granules<double>& pe, int channels, int capBytes,
                                  int reserve, bool masked);

}  // namespace zoruduzo::mp3
