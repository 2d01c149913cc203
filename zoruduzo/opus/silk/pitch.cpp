// Is there a pitch, and which lag has it in each subframe? A short predictor takes the formants
// away, and then the sound is compared with itself: first at 4 kHz over all lags, then at 8 kHz
// near the eight best ones, and at last at the full rate around the best of these. Lags are
// searched together with the contours that can be sent.
//
// A lag of twice the pitch fits as well as the pitch itself, so short lags are preferred, and
// such as are near the last frame's.

#include <cmath>

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/linear.h"

namespace zoruduzo::opus {
namespace {

int16_t rounded(double v) { return base::saturate<int16_t>(std::round(v)); }

void resamplerDown2(int16_t* out, const int16_t* in, int length) {
  int32_t s[2] = {};
  for (int k = 0; k < length / 2; k++) {
    const int32_t even = allPass(s[0], in[2 * k] * 1024, 39809);
    const int32_t odd = allPass(s[1], in[2 * k + 1] * 1024, 9872);
    out[k] = int16_t(sat16(rshiftRound(add32(even, odd), 11)));
  }
}

void resamplerDown2_3(int16_t* out, const int16_t* in, int length) {
  int32_t buf[4 + 480] = {}, s0 = 0, s1 = 0;
  for (int k = 0; k < length; k++) {
    const int32_t o = add32(s0, in[k] * 256);
    buf[4 + k] = o;
    s0 = smlawb(s1, shl32(o, 2), -2797);
    s1 = smulwb(shl32(o, 2), -6507);
  }
  for (int p = 0; p + 3 <= length; p += 3) {
    const int32_t* b = buf + p;
    auto mix = [&](int32_t c0, int32_t c1, int32_t c2, int32_t c3, const int32_t* x) {
      const int32_t r = smlawb(smlawb(smlawb(smulwb(x[0], c0), x[1], c1), x[2], c2), x[3], c3);
      *out++ = int16_t(sat16(rshiftRound(r, 6)));
    };
    mix(4697, 10739, 8276, 1567, b);
    mix(1567, 8276, 10739, 4697, b + 1);
  }
}

// The frame and the 20 ms before it at lower rates, `ms` long.
struct Slower {
  double x8[320], x4[160];

  Slower(const double* frame, int fsKHz, int ms) {
    int16_t full[640], at8[320] = {}, at4[160];
    for (int i = 0; i < ms * fsKHz; i++) full[i] = rounded(frame[i]);
    if (fsKHz == 16)
      resamplerDown2(at8, full, 16 * ms);
    else if (fsKHz == 12)
      resamplerDown2_3(at8, full, 12 * ms);
    else
      std::copy_n(full, 8 * ms, at8);
    resamplerDown2(at4, at8, 8 * ms);
    std::copy_n(at8, 8 * ms, x8);
    x4[0] = at4[0];
    for (int i = 1; i < 4 * ms; i++) x4[i] = sat16(at4[i] + at4[i - 1]);
  }
};

// How alike the sound is to itself at each lag at 4 kHz, 8 to 72.
void correlate4(double* r, const double* x, int blocks) {
  std::fill_n(r, 73, 0.0);
  const double* target = x + 80;
  for (int b = 0; b < blocks; b++, target += 40) {
    const double* basis = target - 8;
    double norm = energy(target, 40) + energy(basis, 40) + 160000;
    r[8] += 2 * dot(target, basis, 40) / norm;
    for (int d = 9; d <= 72; d++) {
      basis--;
      norm += basis[0] * basis[0] - basis[40] * basis[40];
      r[d] += 2 * dot(target, basis, 40) / norm;
    }
  }
  for (int d = 72; d >= 8; d--) r[d] -= r[d] * d / 4096;
}

constexpr int lags8 = 149;  // at 8 kHz, with room for contours

// Lags at 8 kHz: those to search, and all that their contours reach.
struct Lags {
  int search[lags8], searched = 0;
  int marks[lags8] = {};

  // What is near the lags with a mark: each one grows by those up to `reach` below.
  void widen(int reach) {
    for (int i = 146; i >= 16; i--)
      for (int j = 1; j <= reach; j++) marks[i] += marks[i - j];
  }
};

// Near the eight best lags at 4 kHz, as far as they are any good.
Lags candidates(const double* x4, int blocks) {
  double r[73];
  correlate4(r, x4, blocks);
  int order[65];
  for (int d = 8; d <= 72; d++) order[d - 8] = d;
  for (int j = 0; j < 8; j++)
    std::swap(order[j],
              *std::max_element(order + j, order + 65, [&](int a, int b) { return r[a] < r[b]; }));
  Lags lags;
  const double most = r[order[0]];
  if (most < 0.2) return lags;
  for (int j = 0; j < 8 && r[order[j]] > 0.7 * most; j++) lags.marks[2 * order[j]] = 1;
  lags.widen(2);
  for (int i = 16; i <= 143; i++)
    if (lags.marks[i + 1] > 0) lags.search[lags.searched++] = i;
  lags.widen(3);
  return lags;
}

// The same for each subframe at 8 kHz, where a mark is.
void correlate8(double (*r)[lags8], const double* x, int nbSubfr, const int* marks) {
  for (int k = 0; k < nbSubfr; k++) {
    const double* target = x + 160 + 40 * k;
    const double e = energy(target, 40) + 1;
    for (int i = 16; i <= 146; i++) {
      if (marks[i] == 0) continue;
      const double* const basis = target - (i - 2);
      const double both = dot(target, basis, 40);
      if (both > 0) r[k][i - 2] = 2 * both / (e + energy(basis, 40));
    }
  }
}

struct Range {
  int low, high;
};

struct Found {
  int lag, contour;
};

// The contour that suits a lag best at 8 kHz, and how alike the subframes are with it.
struct Fit {
  int contour = 0;
  double corr = -1000;

  Fit(const double (*r)[lags8], const silkContours& contours, int searched, int nbSubfr, int lag) {
    for (int j = 0; j < searched; j++) {
      double sum = 0;
      for (int k = 0; k < nbSubfr; k++) sum += r[k][lag + contours.at(k, j)];
      if (sum > corr) corr = sum, contour = j;
    }
  }
};

// The best lag near this one and its contour, at the full rate.
Found refine(const double* frame, int fsKHz, int nbSubfr, int lag) {
  const silkContours contours = silkContoursOf(fsKHz, nbSubfr);
  const int from = std::max(lag - 2, 2 * fsKHz), to = std::min(lag + 2, 18 * fsKHz - 1);
  constexpr Range whole[] = {{-9, 12}, {-3, 7}, {-2, 7}, {-7, 13}}, half[] = {{-3, 7}, {-2, 7}};
  const Range* ranges = nbSubfr == 4 ? whole : half;
  const int n = 5 * fsKHz;
  double cross[4][22], nrg[4][22];
  for (int k = 0; k < nbSubfr; k++) {
    const double* target = frame + 20 * fsKHz + k * n;
    const auto [low, high] = ranges[k];
    const double* basis = target - (from + low);
    double e = energy(basis, n) + 0.001;
    for (int i = 0; i <= high - low; i++) {
      if (i > 0) e += basis[-i] * basis[-i] - basis[n - i] * basis[n - i];
      nrg[k][i] = e;
      cross[k][i] = dot(target, basis - i, n);
    }
  }

  const double all = energy(frame + 20 * fsKHz, nbSubfr * n) + 1;
  Found best{lag, 0};
  double most = -1000;
  for (int d = from; d <= to; d++) {
    for (int v = 0; v < contours.count; v++) {
      double cc = 0, en = all;
      for (int k = 0; k < nbSubfr; k++) {
        const int i = contours.at(k, v) - ranges[k].low + d - from;
        cc += cross[k][i];
        en += nrg[k][i];
      }
      const double value = cc > 0 ? (1 - 0.05 / lag * v) * 2 * cc / en : 0;
      if (value > most && d + silkCBLagsStage3[0][v] <= 18 * fsKHz - 1) {
        most = value;
        best = {d, v};
      }
    }
  }
  return best;
}

}  // namespace

void silkChanEnc::findPitchLags(silkFrameCtl& c, double* res) {
  const int order = lpcOrder, slope = 2 * fsKHz, length = slope + frameLength + ltpMemLength;
  const int heard = (nbSubfr == 4 ? 24 : 14) * fsKHz;
  double windowed[24 * 16], corr[17], a[16];
  window(windowed, xBuf.data() + length - heard, heard, slope);
  for (int i = 0; i <= order; i++) corr[i] = dot(windowed, windowed + i, heard - i);
  corr[0] += 0.001 * corr[0] + 1;
  c.predGain = corr[0] / std::max(predictor(a, corr, order), 1.0);
  bwexpand(a, order, 0.99);
  lpcFilter(res, xBuf.data(), a, length, order);

  if (indices.signalType == silkInactive || firstFrameAfterReset) {
    ltpCorr = 0;
    return;
  }
  const double thr2 = 0.6 - 0.004 * order - 0.1 * voice.speechQ8 / 256 -
                      0.15 * (prevSignalType >> 1) - 0.1 * voice.tiltQ15 / 32768;
  if (pitchCore(res, c, thr2)) {
    indices.signalType = silkVoiced;
  } else {
    indices.signalType = silkUnvoiced;
    ltpCorr = 0;
  }
}

bool silkChanEnc::pitchCore(const double* frame, silkFrameCtl& c, double thr2) {
  const Slower slow(frame, fsKHz, 20 + 5 * nbSubfr);
  const Lags lags = candidates(slow.x4, nbSubfr / 2);
  if (lags.searched == 0) return false;
  double r8[4][lags8] = {};
  correlate8(r8, fsKHz == 8 ? frame : slow.x8, nbSubfr, lags.marks);

  // The best lag with the best contour for it. Short ones are preferred, and such as are near the
  // last frame's.
  const silkContours contours = silkContoursOf(8, nbSubfr);
  const int searched = fsKHz == 8 ? contours.count : 3;
  const int before = prevSignalType == silkVoiced ? lagPrev * 8 / fsKHz : 0;
  const double beforeLog = before > 0 ? std::log2(before) : 0;
  Found found{0, 0};
  double best = -1000, bestCorr = 0;
  for (int s = 0; s < lags.searched; s++) {
    const int d = lags.search[s];
    const Fit fit(r8, contours, searched, nbSubfr, d);
    const double dLog = std::log2(d);
    double value = fit.corr - 0.2 * nbSubfr * dLog;
    if (before > 0) {
      const double away = (dLog - beforeLog) * (dLog - beforeLog);
      value -= 0.2 * nbSubfr * ltpCorr * away / (away + 0.5);
    }
    if (value > best && fit.corr > nbSubfr * thr2) {
      best = value;
      bestCorr = fit.corr;
      found = {d, fit.contour};
    }
  }
  if (found.lag == 0) return false;
  ltpCorr = bestCorr / nbSubfr;

  const int least = 2 * fsKHz, most = 18 * fsKHz;
  if (fsKHz > 8) {
    const int scaled = fsKHz == 12 ? (3 * found.lag >> 1) + (found.lag & 1) : 2 * found.lag;
    const int lag = std::clamp(scaled, least, most - 1);
    found = refine(frame, fsKHz, nbSubfr, lag);
  }
  indices.lagIndex = int16_t(found.lag - least);
  indices.contourIndex = int8_t(found.contour);
  silkDecodePitch(indices.lagIndex, indices.contourIndex, c.pitchL, fsKHz, nbSubfr);
  return true;
}

}  // namespace zoruduzo::opus
