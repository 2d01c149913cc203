// What of a frame can be predicted: from the sound a pitch period ago, with five taps out of a
// codebook for each subframe, and from the last few samples. The second filter is found from
// subframes scaled to the same noise, so that the loud ones don't decide alone.
//
// The first half of a frame may have a filter between that of the frame before and its own. That is
// tried with the filter of the second half alone, and taken when the whole frame's is no better.

#include <cmath>
#include <limits>

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/linear.h"

namespace zoruduzo::opus {
namespace {

// ---- Pitch ----

// The five lagged signals x + 4, x + 3 ... x with each other.
void corrMatrix(const double* x, int length, double (*xx)[5]) {
  // The window moves back one sample for each j, so the energy gains the sample that enters in
  // front and loses the one that drops off the end.
  double e = energy(x + 4, length);
  xx[0][0] = e;
  for (int j = 1; j < 5; j++) {
    e += x[4 - j] * x[4 - j] - x[length - j + 4] * x[length - j + 4];
    xx[j][j] = e;
  }
  // Each pass fills one diagonal with the same sliding sum; a full dot product is needed only for
  // its first entry.
  for (int lag = 1; lag < 5; lag++) {
    const int p = 4 - lag;
    double s = dot(x + 4, x + p, length);
    xx[lag][0] = xx[0][lag] = s;
    for (int k = 1; k < 5 - lag; k++) {
      s += x[4 - k] * x[p - k] - x[length - k + 4] * x[length + p - k];
      xx[lag + k][k] = xx[k][lag + k] = s;
    }
  }
}

struct Correlations {
  int32_t matrix[5][5], target[5];  // Q17, over the energy
};

// `nrgQ15` includes the penalty for too much gain, so it can be more than what the vector really
// leaves.
struct Taps {
  int index;
  int32_t nrgQ15, rate, gainQ7;
};

// The vector of a codebook that leaves the least, bits included.
Taps vqWMatEC(const Correlations& c, int codebook, int subfrLength, int32_t maxGainQ7) {
  const auto cb = silkLTPVQ[codebook];
  const auto gains = silkLTPVQGains[codebook], bits = silkLTPBits[codebook];
  Taps best{0, INT32_MAX, INT32_MAX, 0};
  for (size_t v = 0; v < cb.size(); v++) {
    // Too much gain is not forbidden, only dear: 16 steps over the limit add 32768, as much as the
    // whole energy in Q15.
    const int32_t penalty = std::max(gains[v] - maxGainQ7, 0) * 2048;
    // About 1.001 in Q15, the energy before prediction. The loop adds b'Mb - 2b't to it, row by
    // row; as the matrix is symmetric, the part right of the diagonal is read once and doubled.
    int32_t left = 32801;
    for (int i = 0; i < 5; i++) {
      int32_t s = mul32(-128, c.target[i]);
      for (int j = i + 1; j < 5; j++) s = add32(s, mul32(c.matrix[i][j], cb[v][j]));
      s = add32(shl32(s, 1), mul32(c.matrix[i][i], cb[v][i]));
      left = smlawb(left, s, cb[v][i]);
    }
    // Rounding can push the sum below zero, which has no logarithm. If no vector passes, the rate
    // stays INT32_MAX, and so the sums over the subframes have to saturate.
    if (left < 0) continue;
    left = add32(left, penalty);
    // 1920 is the logarithm of 1.0 in Q15 (15 * 128). Halving the energy thus saves 128 per
    // sample, 5120 for a subframe of 40.
    const int32_t rate = smulbb(subfrLength, lin2log(left) - 1920) + 4 * bits[v];
    if (rate <= best.rate) best = {int(v), left, rate, gains[v]};
  }
  return best;
}

// All subframes from one codebook. Gives what is left of the energy (Q15).
int32_t quantLTPGains(silkIndices& ix, const Correlations* c, int32_t& sumLogGainQ7,
                      int subfrLength, int nbSubfr) {
  auto add = [](int32_t a, int32_t b) { return addSat32(a, b); };
  int32_t least = INT32_MAX, bestNrg = 0, bestSum = 0;
  for (int k = 0; k < 3; k++) {
    // Each codebook starts from the sum the last frame left; only the winner's sum is stored,
    // after the loop.
    int32_t sum = sumLogGainQ7, nrg = 0, rate = 0;
    int8_t index[4];
    for (int j = 0; j < nbSubfr; j++) {
      // `sum` is a running log2 of gain + 0.4, in Q7. At 5333 the limit is log2lin(896) - 51 = 77,
      // and a gain of 77 is just the one that leaves the sum where it is (77 + 51 = 128, whose
      // logarithm is 896).
      const int32_t maxGain = log2lin(6229 - sum) - 51;
      const Taps t = vqWMatEC(c[j], k, subfrLength, maxGain);
      index[j] = int8_t(t.index);
      nrg = add(nrg, t.nrgQ15);
      rate = add(rate, t.rate);
      sum = std::max(0, sum + lin2log(51 + t.gainQ7) - 896);
    }
    if (rate > least) continue;
    least = rate;
    bestNrg = nrg;
    bestSum = sum;
    ix.perIndex = int8_t(k);
    std::copy_n(index, nbSubfr, ix.ltpIndex);
  }
  sumLogGainQ7 = bestSum;
  return bestNrg / nbSubfr;
}

// ---- The last samples ----

// Burg's method over `blocks` blocks of n samples. Gives the energy that is left; the gain of the
// prediction is at most 1 / minInvGain.
double burg(double* a, const double* x, double minInvGain, int n, int blocks, int order) {
  double first[16], last[16], forward[17], backward[17], f[17] = {};
  const double c0 = energy(x, blocks * n);
  // Products are taken inside a block only, since neighbouring blocks are scaled differently and
  // don't join up.
  for (int k = 1; k <= order; k++) {
    first[k - 1] = 0;
    for (int s = 0; s < blocks; s++) first[k - 1] += dot(x + s * n, x + s * n + k, n - k);
  }
  std::copy_n(first, order, last);
  // The small extra keeps the divisor of the reflection coefficient above zero in silence.
  forward[0] = backward[0] = c0 + 1e-5 * c0 + 1e-9;

  double invGain = 1;
  bool reached = false;
  for (int m = 0; m < order && !reached; m++) {
    // A longer filter can predict fewer samples, so each step takes the products at both ends of
    // every block out of the correlations.
    for (int s = 0; s < blocks; s++) {
      const double* b = x + s * n;
      const double* e = b + n - m - 1;  // as far from the block's end
      double t1 = b[m], t2 = e[0];
      for (int k = 0; k < m; k++) {
        first[k] -= b[m] * b[m - k - 1];
        last[k] -= e[0] * e[k + 1];
        t1 += b[m - k - 1] * f[k];
        t2 += e[k + 1] * f[k];
      }
      for (int k = 0; k <= m; k++) {
        forward[k] -= t1 * b[m - k];
        backward[k] -= t2 * e[k];
      }
    }
    double t1 = first[m], t2 = last[m];
    for (int k = 0; k < m; k++) {
      t1 += last[m - k - 1] * f[k];
      t2 += first[m - k - 1] * f[k];
    }
    forward[m + 1] = t1;
    backward[m + 1] = t2;

    double num = t2, nb = backward[0], nf = forward[0];
    for (int k = 0; k < m; k++) {
      num += backward[m - k] * f[k];
      nb += backward[k + 1] * f[k];
      nf += forward[k + 1] * f[k];
    }
    double rc = -2 * num / (nf + nb);
    const double next = invGain * (1 - rc * rc);
    if (next <= minInvGain) {
      // Only as much reflection as the limit allows, with the sign kept: from 0.02 down to a limit
      // of 0.01 it is sqrt(1 - 0.5), about 0.71. The later coefficients stay 0.
      rc = std::copysign(std::sqrt(1 - minInvGain / invGain), -num);
      invGain = minInvGain;
      reached = true;
    } else {
      invGain = next;
    }
    // Pairs are updated from both ends inwards, from values read before either is written; for odd
    // m the middle one pairs with itself.
    for (int k = 0; k < (m + 1) / 2; k++) {
      const double u = f[k], v = f[m - k - 1];
      f[k] = u + rc * v;
      f[m - k - 1] = v + rc * u;
    }
    f[m] = rc;
    if (reached) break;
    for (int k = 0; k <= m + 1; k++) {
      const double u = forward[k];
      forward[k] += rc * backward[m - k + 1];
      backward[m - k + 1] += rc * u;
    }
  }

  for (int k = 0; k < order; k++) a[k] = -f[k];
  if (reached) {
    // The correlations weren't updated after the cut, so the energy is estimated from the samples
    // that are predicted and the gain reached.
    double begun = c0;
    for (int s = 0; s < blocks; s++) begun -= energy(x + s * n, order);
    return begun * invGain;
  }
  double left = forward[0], squares = 1;
  for (int k = 0; k < order; k++) {
    left += forward[k + 1] * f[k];
    squares += f[k] * f[k];
  }
  // Takes off what the extra 1e-5 on the diagonal had added.
  return left - 1e-5 * c0 * squares;
}

}  // namespace

void silkChanEnc::findLPC(int16_t* nlsf, const double* x, double minInvGain) {
  const int block = lpcOrder + subfrLength;
  double whole[16];
  double least = burg(whole, x, minInvGain, block, nbSubfr, lpcOrder);
  indices.nlsfInterpQ2 = 4;
  if (!firstFrameAfterReset && nbSubfr == 4) {
    double a[16], res[2 * (16 + silkMaxFrame / 4)];
    // What remains in `least` is the share of the first half under the whole frame's filter, the
    // mark that an interpolated one must beat.
    least -= burg(a, x + 2 * block, minInvGain, block, 2, lpcOrder);
    a2nlsf(nlsf, a, lpcOrder);
    double before = std::numeric_limits<double>::max();
    // From near the second half's filter (3) to that of the frame before (0), stopping once it
    // gets worse.
    for (int k = 3; k >= 0; k--) {
      int16_t between[16];
      nlsfInterpolate(between, prevNLSFQ15, nlsf, k, lpcOrder);
      nlsf2a(a, between, lpcOrder);
      lpcFilter(res, x, a, 2 * block, lpcOrder);
      const double left =
          energy(res + lpcOrder, subfrLength) + energy(res + block + lpcOrder, subfrLength);
      if (left < least) {
        indices.nlsfInterpQ2 = int8_t(k);
        least = left;
      } else if (left > before) {
        break;
      }
      before = left;
    }
  }
  // Otherwise `nlsf` keeps the second half's filter, which the interpolation was tried with.
  if (indices.nlsfInterpQ2 == 4) a2nlsf(nlsf, whole, lpcOrder);
}

void silkChanEnc::findPredCoefs(silkFrameCtl& c, const double* res) {
  const int block = lpcOrder + subfrLength;
  double pre[4 * (16 + silkMaxFrame / 4)];
  if (indices.signalType == silkVoiced) {
    Correlations corr[4];
    for (int k = 0; k < nbSubfr; k++) {
      const double* x = res + ltpMemLength + k * subfrLength;
      // Two samples earlier than the lag, so that tap i meets x[-pitch + 2 - i], as in the filter
      // further down.
      const double* lagged = x - c.pitchL[k] - 2;
      double xx[5][5];
      corrMatrix(lagged, subfrLength, xx);
      // The second term keeps the divisor above zero and the scaled matrix bounded when the target
      // is much quieter than the past.
      const double scale =
          131072 / std::max(energy(x, subfrLength + 5), 0.015 * (xx[0][0] + xx[4][4]) + 1);
      auto fixed = [&](double v) { return base::saturate<int32_t>(std::round(v * scale)); };
      for (int i = 0; i < 5; i++) {
        for (int j = 0; j < 5; j++) corr[k].matrix[i][j] = fixed(xx[i][j]);
        corr[k].target[i] = fixed(dot(lagged + 4 - i, x, subfrLength));
      }
    }
    const int32_t left = quantLTPGains(indices, corr, sumLogGainQ7, subfrLength, nbSubfr);
    // In decibels, 3 for each halving: 16384 left gives -3 * (1792 - 1920) / 128 = 3.
    c.ltpPredCodGain = -3 * (lin2log(left) - 1920) / 128.0;
    for (int k = 0; k < nbSubfr; k++)
      for (int i = 0; i < 5; i++)
        c.ltpCoef[5 * k + i] = silkLTPVQ[indices.perIndex][size_t(indices.ltpIndex[k])][i] / 128.0;
  } else {
    sumLogGainQ7 = 0;
  }

  for (int k = 0; k < nbSubfr; k++) {
    // Each block begins `lpcOrder` samples early, so the short filter has a past with the same
    // taps and gain as its subframe.
    const double* x = xBuf.data() + ltpMemLength + k * subfrLength - lpcOrder;
    const double* taps = c.ltpCoef + 5 * k;
    for (int i = 0; i < block; i++) {
      double v = x[i];
      if (indices.signalType == silkVoiced)
        for (int j = 0; j < 5; j++) v -= taps[j] * x[i - c.pitchL[k] + 2 - j];
      pre[k * block + i] = v / c.gains[k];
    }
  }

  // The prediction gain may reach 100 after a reset. Later, with no pitch gain, it is 10000 at
  // quality 1 and 2500 at quality 0; 3 dB of pitch gain halve it.
  const double minInvGain = firstFrameAfterReset ? 0.01
                                                 : std::exp2(c.ltpPredCodGain / 3) / 10000 /
                                                       (0.25 + 0.75 * c.codingQuality);
  int16_t nlsf[16];
  findLPC(nlsf, pre, minInvGain);
  processNLSFs(c, nlsf);

  double out[2 * (16 + silkMaxFrame / 4)];
  for (int k = 0; k < nbSubfr; k++) {
    // Two subframes share a filter, so an even k filters both blocks and the odd one after it
    // reads the second half of `out`.
    if (k % 2 == 0) lpcFilter(out, pre + k * block, c.predCoef[k / 2], 2 * block, lpcOrder);
    // The squared gain undoes the division made when `pre` was filled.
    c.resNrg[k] = c.gains[k] * c.gains[k] * energy(out + k % 2 * block + lpcOrder, subfrLength);
  }
}

}  // namespace zoruduzo::opus
