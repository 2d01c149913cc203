// A predictor is sent as frequencies, since they can be rounded, mixed with those of the frame
// before and kept apart, and it stays a stable filter. A codebook gives a rough shape, and small
// steps around it the rest; each step is predicted from that of the next higher frequency.
//
// On the way back, the frequencies are roots on the unit circle: half of them belong to a
// symmetric polynomial and the other half to an antisymmetric one, and the predictor is their
// mean. Rounding may spoil it, so in the end its gain is computed, and until it is safe all its
// resonances are made wider.

#include "zoruduzo/opus/silk/nlsf.h"

#include <algorithm>
#include <numeric>

#include "zoruduzo/opus/silk/fixed.h"
#include "zoruduzo/opus/silk/tables.h"

namespace zoruduzo::opus {

constinit const nlsfCB nlsfCBNBMB = {32,
                                     10,
                                     11796,
                                     silkNLSFCB1NBMBQ8,
                                     silkNLSFCB1ICDFNBMB,
                                     silkNLSFPredNBMBQ8,
                                     silkNLSFCB2SelectNBMB,
                                     silkNLSFCB2ICDFNBMB,
                                     silkNLSFDeltaMinNBMBQ15};
constinit const nlsfCB nlsfCBWB = {32,
                                   16,
                                   9830,
                                   silkNLSFCB1WBQ8,
                                   silkNLSFCB1ICDFWB,
                                   silkNLSFPredWBQ8,
                                   silkNLSFCB2SelectWB,
                                   silkNLSFCB2ICDFWB,
                                   silkNLSFDeltaMinWBQ15};

void nlsfCB::unpack(int16_t* ecIx, uint8_t* weights, int cb1Index) const {
  const uint8_t* sel = ecSel.data() + cb1Index * order / 2;
  for (int i = 0; i < order; i += 2) {
    const int entry = *sel++;
    ecIx[i] = int16_t((entry >> 1 & 7) * 9);
    ecIx[i + 1] = int16_t((entry >> 5) * 9);
    weights[i] = predQ8[size_t(i + (entry & 1) * (order - 1))];
    // The last coefficient has none above it, so its weight doesn't matter and may be missing.
    const size_t next = size_t(i + 1 + (entry >> 4 & 1) * (order - 1));
    weights[i + 1] = next < predQ8.size() ? predQ8[next] : 0;
  }
}

int32_t nlsfCB::step(int index) const {
  // Steps are a tenth nearer to 0 than their number says.
  return smulwb(index * 1024 - (index > 0 ? 102 : index < 0 ? -102 : 0), quantStepSizeQ16);
}

void nlsfCB::decode(int16_t* nlsf, const int8_t* indices) const {
  int16_t ecIx[16], residualQ10[16], w[16];
  uint8_t weights[16];
  unpack(ecIx, weights, indices[0]);

  int32_t out = 0;
  for (int i = order - 1; i >= 0; i--) {
    out = ((out * weights[i]) >> 8) + step(indices[i + 1]);
    residualQ10[i] = int16_t(out);
  }

  for (int i = 0; i < order; i++) nlsf[i] = int16_t(cb1Q8[size_t(indices[0] * order + i)] << 7);
  nlsfVQWeightsLaroia(w, nlsf, order);
  for (int i = 0; i < order; i++) {
    const int32_t wQ9 = sqrtApprox(w[i] * 65536);
    nlsf[i] = int16_t(std::clamp(nlsf[i] + residualQ10[i] * 16384 / wQ9, 0, 32767));
  }
  nlsfStabilize(nlsf, deltaMinQ15.data(), order);
}

void nlsfVQWeightsLaroia(int16_t* w, const int16_t* nlsf, int d) {
  int32_t below = (1 << 17) / std::max<int32_t>(nlsf[0], 1);
  for (int i = 0; i < d; i++) {
    const int32_t gap = (i + 1 < d ? nlsf[i + 1] : 32768) - nlsf[i];
    const int32_t above = (1 << 17) / std::max(gap, 1);
    w[i] = int16_t(std::min(below + above, 32767));
    below = above;
  }
}

void nlsfStabilize(int16_t* nlsf, const int16_t* deltaMin, int l) {
  for (int pass = 0; pass < 20; pass++) {
    // The pair that is too close by the most.
    int32_t least = nlsf[0] - deltaMin[0];
    int at = 0;
    for (int i = 1; i <= l; i++) {
      const int32_t margin = (i < l ? nlsf[i] : 32768) - nlsf[i - 1] - deltaMin[i];
      if (margin < least) least = margin, at = i;
    }
    if (least >= 0) return;

    if (at == 0) {
      nlsf[0] = deltaMin[0];
    } else if (at == l) {
      nlsf[l - 1] = int16_t(32768 - deltaMin[l]);
    } else {
      // It moves apart around its middle, which must leave room for all others.
      const int32_t half = deltaMin[at] >> 1;
      const int32_t lowest = std::accumulate(deltaMin, deltaMin + at, half);
      const int32_t highest = 32768 - std::accumulate(deltaMin + at + 1, deltaMin + l + 1, half);
      const int32_t middle = (nlsf[at - 1] + nlsf[at] + 1) >> 1;
      const int32_t centre =
          std::clamp(middle, std::min(lowest, highest), std::max(lowest, highest));
      nlsf[at - 1] = int16_t(centre - half);
      nlsf[at] = int16_t(nlsf[at - 1] + deltaMin[at]);
    }
  }

  std::sort(nlsf, nlsf + l);
  nlsf[0] = std::max(nlsf[0], deltaMin[0]);
  for (int i = 1; i < l; i++)
    nlsf[i] = std::max(nlsf[i], int16_t(sat16(nlsf[i - 1] + deltaMin[i])));
  nlsf[l - 1] = int16_t(std::min<int32_t>(nlsf[l - 1], 32768 - deltaMin[l]));
  for (int i = l - 2; i >= 0; i--)
    nlsf[i] = int16_t(std::min<int32_t>(nlsf[i], nlsf[i + 1] - deltaMin[i + 1]));
}

void nlsfInterpolate(int16_t* out, const int16_t* from, const int16_t* to, int quarters,
                     int order) {
  for (int i = 0; i < order; i++) out[i] = int16_t(from[i] + ((quarters * (to[i] - from[i])) >> 2));
}

namespace {

// The polynomial (Q16) with the roots of every second frequency.
void findPoly(int32_t* out, const int32_t* cosLSF, int dd) {
  out[0] = 65536;
  out[1] = sub32(0, cosLSF[0]);
  auto times = [](int64_t f, int32_t v) { return int32_t(rshiftRound64(f * v, 16)); };
  for (int k = 1; k < dd; k++) {
    const int32_t f = cosLSF[2 * k];
    out[k + 1] = sub32(mul32(2, out[k - 1]), times(f, out[k]));
    for (int n = k; n > 1; n--) out[n] = add32(out[n], sub32(out[n - 2], times(f, out[n - 1])));
    out[1] = sub32(out[1], f);
  }
}

// Q12 coefficients from Q17 ones.
void round12(int16_t* aQ12, const int32_t* a, int d) {
  for (int k = 0; k < d; k++) aQ12[k] = int16_t(rshiftRound(a[k], 5));
}

// Makes the coefficients small enough for 16 bits.
void limit(int16_t* aQ12, std::span<int32_t> a) {
  const int d = int(a.size());
  for (int i = 0; i < 10; i++) {
    int32_t most = 0;
    int at = 0;
    for (int k = 0; k < d; k++) {
      const int32_t v = a[size_t(k)] < 0 ? sub32(0, a[size_t(k)]) : a[size_t(k)];
      if (v > most) most = v, at = k;
    }
    most = rshiftRound(most, 5);
    if (most <= 32767) return round12(aQ12, a.data(), d);
    most = std::min(most, 163838);
    bwexpander32(a, 65470 - ((most - 32767) << 14) / ((most * (at + 1)) >> 2));
  }
  for (size_t k = 0; k < a.size(); k++) {
    aQ12[k] = int16_t(sat16(rshiftRound(a[k], 5)));
    a[k] = aQ12[k] * 32;
  }
}

}  // namespace

void nlsf2a(int16_t* aQ12, const int16_t* nlsf, int order) {
  // Where each frequency goes: in this order the errors of the polynomials stay small.
  constexpr uint8_t order16[] = {0, 15, 8, 7, 4, 11, 12, 3, 2, 13, 10, 5, 6, 9, 14, 1};
  constexpr uint8_t order10[] = {0, 9, 6, 3, 4, 5, 8, 1, 2, 7};
  const uint8_t* ordering = order == 16 ? order16 : order10;
  const int half = order / 2;

  int32_t cosLSF[16]{}, p[9], q[9], a[16];
  for (int k = 0; k < order; k++) {
    const int at = nlsf[k] >> 8, frac = nlsf[k] & 255;
    const int32_t c = silkLSFCosTabQ12[at], delta = silkLSFCosTabQ12[at + 1] - c;
    cosLSF[ordering[k]] = rshiftRound(c * 256 + delta * frac, 4);
  }
  findPoly(p, cosLSF, half);
  findPoly(q, cosLSF + 1, half);
  for (int k = 0; k < half; k++) {
    const int32_t sum = add32(p[k + 1], p[k]), diff = sub32(q[k + 1], q[k]);
    a[k] = sub32(sub32(0, diff), sum);
    a[order - k - 1] = sub32(diff, sum);
  }

  const std::span<int32_t> all(a, size_t(order));
  limit(aQ12, all);
  for (int i = 0; i < 16 && lpcInversePredGain(aQ12, order) < 107374; i++) {  // 1/10000
    bwexpander32(all, 65536 - (2 << i));
    round12(aQ12, a, order);
  }
}

int32_t lpcInversePredGain(const int16_t* aQ12, int order) {
  constexpr int32_t most = 16773022;  // 0.99975 in Q24
  int32_t a[2][16], sum = 0;
  for (int k = 0; k < order; k++) {
    sum += aQ12[k];
    a[0][k] = aQ12[k] * 4096;
  }
  if (sum >= 4096) return 0;

  // Takes the filter apart into reflections. Each lets a part of the energy through.
  int32_t* now = a[0];
  int32_t* next = a[1];
  int32_t gain = 1 << 30;
  for (int k = order - 1;; k--) {
    if (now[k] > most || now[k] < -most) return 0;
    const int32_t rc = -now[k] * 128;
    const int32_t through = (1 << 30) - int32_t((int64_t(rc) * rc) >> 32);
    gain = shl32(int32_t((int64_t(gain) * through) >> 32), 2);
    if (k == 0) return gain;

    const int q = 32 - clz32(through);
    const int32_t inverse = inverse32VarQ(through, q + 30);
    for (int n = 0; n < k; n++) {
      const int32_t t = subSat32(now[n], int32_t(rshiftRound64(int64_t(now[k - n - 1]) * rc, 31)));
      const int64_t v = rshiftRound64(int64_t(t) * inverse, q);
      if (v != int32_t(v)) return 0;
      next[n] = int32_t(v);
    }
    std::swap(now, next);
  }
}

void bwexpander32(std::span<int32_t> ar, int32_t chirpQ16) {
  int32_t c = chirpQ16;
  for (int32_t& v : ar) {
    v = smulww(c, v);
    c = add32(c, rshiftRound(mul32(c, chirpQ16 - 65536), 16));
  }
}

void bwexpander16(std::span<int16_t> ar, int32_t chirpQ16) {
  int32_t c = chirpQ16;
  for (int16_t& v : ar) {
    v = int16_t(rshiftRound(mul32(c, v), 16));
    c = add32(c, rshiftRound(mul32(c, chirpQ16 - 65536), 16));
  }
}

}  // namespace zoruduzo::opus
