// The pitch of a sound at 48 kHz, and the comb filter that strengthens it. The decoder
// filters its output and looks for a pitch to repeat when packets are lost; the encoder filters
// its input the other way round.
#pragma once

#include <array>
#include <span>

namespace zoruduzo::opus {

inline constexpr int celtCombMinPeriod = 15;
inline constexpr int celtCombMaxPeriod = 1024;

struct celtComb {
  int period = 0;
  float gain = 0;  // negative to undo the filter
  int tapset = 0;  // 0 to 2, from wide to narrow
};

// y[i] = x[i] plus the comb of its past, for i < n. Over the first `overlap` samples (at most
// 120) the comb changes from `from` to `to`, along celtWindow120; after them it is `to`.
//
// y may be x: then the filter reads what it has written. 1024 + 2 samples must lie before x,
// or as many as the longer period and two.
void combFilter(float* y, const float* x, celtComb from, celtComb to, int n, int overlap);

// The LPC coefficients of order p from the autocorrelation ac[0 ... p].
void celtLPC(const float* ac, float* lpc, int p);

// Half the rate, channels summed up and whitened: x has one or two channels of `length` samples,
// xlp takes length / 2.
void pitchDownsample(std::span<const float* const> x, float* xlp, int length);

// The lag, in samples before halving and below maxPitch, at which y looks most like xlp. Both
// are at half rate, `length` / 2 and (length + maxPitch) / 2 samples. At most 2048 for
// length + maxPitch.
int pitchSearch(const float* xlp, const float* y, int length, int maxPitch);

// Whether a fraction of the period serves as well: changes `period` and gives the gain, 0 to 1.
// x is at half rate, with maxperiod / 2 samples of history before the n / 2 that count.
float removeDoubling(const float* x, int maxperiod, int minperiod, int n, int& period,
                     int prevPeriod, float prevGain);

}  // namespace zoruduzo::opus
