// Which bands of the spectrum a header has rebuilt, how they are grouped, and where they are copied
// from.
#pragma once

#include <vector>

#include "base/bits.h"
#include "base/error.h"

namespace zoruduzo::aac::sbr {

inline constexpr base::ErrorValue errSBRData{
    "the HE-AAC SBR data is damaged (a value is out of range)"};

// The fields of a header, with the values of those that it may leave out.
struct SbrHeader {
  int ampRes = 0;  // steps of the envelopes: 0 1.5 dB, 1 3 dB
  int startFreq = 0, stopFreq = 0;
  int xover = 0;  // bands at the start that are left to the core
  int freqScale = 2, alterScale = 1;
  int noiseBands = 2;
  int limiterBands = 2, limiterGains = 2;
  int interpol = 1;
  int smoothing = 1;  // 0: on

  bool sameTables(const SbrHeader& o) const;  // but for the limiter's
};

SbrHeader readSBRHeader(base::HighBitReader& r);

// All frequencies are bands of the output's 64. A table has the first band of each group, and then
// the end of the last one.
struct SbrFreq {
  int k0 = 0, k2 = 0;  // the ends of `master`, as the header tells them
  int kx = 0, m = 0;   // the first band that is rebuilt, at most 32, and their number
  std::vector<int> master, high, low;
  std::vector<int> noise, lim;
  int n[2] = {};  // groups of `low` and `high`
  int nq = 0;     // groups of `noise`, 1 to 5
  // The rebuilt bands are copies, in up to six runs of `patchNum` bands from `patchStart` on. The
  // sources lie below k0, which is at most 32.
  std::vector<int> patchNum, patchStart;

  const std::vector<int>& table(int resolution) const { return resolution ? high : low; }
  void limiter(int bands);  // makes `lim`

 private:
  friend base::Result<SbrFreq> newSBRFreq(const SbrHeader& h, int fs);
  bool patches(int fs);
};

// `fs` is the sample rate of the output. The only error is errSBRData.
base::Result<SbrFreq> newSBRFreq(const SbrHeader& h, int fs);

}  // namespace zoruduzo::aac::sbr
