// Two channels that differ only in level sound like one point; what makes a room is that they are
// not quite alike. So a copy of the mono signal is smeared in time, by all-pass filters and delays,
// and each channel gets some of it. An attack must not be smeared: where the power falls quickly,
// the copy is turned down.
//
// All of that happens slot by slot, with the bands of a slot side by side, which the compiler makes
// vectors of. The mixing matrices go straight from the end of an envelope to the end of the next.

#include "zoruduzo/aac/sbr/ps_mix.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

#include "base/once.h"
#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

using std::numbers::pi;
using std::numbers::sqrt2;

// The real matrix for a difference of level and a coherence.
Mixing psMixing(double dB, double rho, bool rb) {
  const double c = std::pow(10, dB / 20);
  if (!rb) {
    const double alpha = std::acos(rho) / 2;
    const double c1 = sqrt2 / std::sqrt(1 + c * c), c2 = c * c1;
    const double beta = alpha * (c1 - c2) / sqrt2;
    return {float(c2 * std::cos(beta + alpha)), float(c1 * std::cos(beta - alpha)),
            float(c2 * std::sin(beta + alpha)), float(c1 * std::sin(beta - alpha))};
  }
  rho = std::max(rho, 0.05);
  double alpha = c == 1 ? pi / 4 : std::atan(2 * c * rho / (c * c - 1)) / 2;
  alpha -= std::floor(alpha / (pi / 2)) * (pi / 2);
  const double mu = 1 + (4 * rho * rho - 4) / ((c + 1 / c) * (c + 1 / c));
  const double gamma = std::atan(std::sqrt((1 - std::sqrt(mu)) / (1 + std::sqrt(mu))));
  return {float(sqrt2 * std::cos(alpha) * std::cos(gamma)),
          float(sqrt2 * std::sin(alpha) * std::cos(gamma)),
          float(-sqrt2 * std::sin(alpha) * std::sin(gamma)),
          float(sqrt2 * std::cos(alpha) * std::sin(gamma))};
}

struct Tables {
  // By procedure, coherence and difference of level + 7, fine ones + 15.
  Mixing coarse[2][8][15], fine[2][8][31];
  Complex turns[8];  // by phase

  Tables() {
    for (int rb = 0; rb < 2; rb++) {
      for (int icc = 0; icc < 8; icc++) {
        for (int i = 0; i < 15; i++)
          coarse[rb][icc][i] = psMixing(psIIDDefault[i], psICCRho[icc], rb);
        for (int i = 0; i < 31; i++) fine[rb][icc][i] = psMixing(psIIDFine[i], psICCRho[icc], rb);
      }
    }
    for (int i = 0; i < 8; i++) turns[i] = Complex(std::polar(1.0, pi / 4 * i));
  }
};

// A phase that follows the last three values, as a factor.
Complex smoothed(int oldest, int old, int now) {
  const Complex* turns = base::once<Tables>().turns;
  const Complex sum = 0.25f * turns[oldest] + 0.5f * turns[old] + turns[now];
  return sum / std::abs(sum);
}

// The channels of a slot. `h` is the matrix of the slot before, and becomes this one's. Without
// phases all matrices are real.
template <bool Phases>
void mix(HybridMixing& h, const HybridMixing& by, const HybridRow& s, const HybridRow& d, int n,
         HybridRow& l, HybridRow& r) {
  for (int k = 0; k < n; k++) {
    for (int i = 0; i < 4; i++) h[i].re[k] += by[i].re[k];
    l.re[k] = h[0].re[k] * s.re[k] + h[2].re[k] * d.re[k];
    l.im[k] = h[0].re[k] * s.im[k] + h[2].re[k] * d.im[k];
    r.re[k] = h[1].re[k] * s.re[k] + h[3].re[k] * d.re[k];
    r.im[k] = h[1].re[k] * s.im[k] + h[3].re[k] * d.im[k];
  }
  if (!Phases) return;
  for (int k = 0; k < n; k++) {
    for (int i = 0; i < 4; i++) h[i].im[k] += by[i].im[k];
    l.re[k] -= h[0].im[k] * s.im[k] + h[2].im[k] * d.im[k];
    l.im[k] += h[0].im[k] * s.re[k] + h[2].im[k] * d.re[k];
    r.re[k] -= h[1].im[k] * s.im[k] + h[3].im[k] * d.im[k];
    r.im[k] += h[1].im[k] * s.re[k] + h[3].im[k] * d.re[k];
  }
}

bool hasPhases(const HybridMixing& h) {
  uint32_t any = 0;
  for (const HybridRow& row : h)
    for (float im : row.im) any |= std::bit_cast<uint32_t>(im) << 1;  // without the sign
  return any;
}

// b - a in n steps.
HybridMixing step(const HybridMixing& a, const HybridMixing& b, int n) {
  HybridMixing out;
  const float part = 1.0f / n;
  for (int i = 0; i < 4; i++) {
    for (int k = 0; k < 96; k++) {
      out[i].re[k] = (b[i].re[k] - a[i].re[k]) * part;
      out[i].im[k] = (b[i].im[k] - a[i].im[k]) * part;
    }
  }
  return out;
}

// So many bands as whole vectors; single ones would take longer than all others. Behind the last
// one lie zeros.
int vectors(int bands) { return (bands + 3) & ~3; }

template <int N>
void clear(Row<N>& row, int from) {
  if (from >= N) return;
  std::fill(row.re + from, row.re + N, 0.0f);
  std::fill(row.im + from, row.im + N, 0.0f);
}

}  // namespace

PSState::PSState(bool started) : started_(started), cfg_(&c20()) { hPrev_ = bandH(hParPrev_); }

void PSState::apply(PSData* p, QmfMatrix& l, QmfMatrix& r, std::span<const LowRow, 6> look,
                    int top) {
  if (p && p->have && p->start) started_ = true;
  if (!p || !started_ || !p->usable()) {
    r = l;
    if (p) p->have = false;
    return;
  }
  configure(*p, top);
  std::array<Envelope, 4> ends;
  const int count = envelopes(*p, ends);
  p->have = false;

  std::array<Row<8>, 44> low;
  auto lowest = [](const auto& row, Row<8>& to) {
    std::copy_n(row.re, 8, to.re);
    std::copy_n(row.im, 8, to.im);
  };
  std::ranges::copy(hist_, low.begin());
  for (int t = 0; t < 32; t++) lowest(l[t], low[6 + t]);
  for (int t = 0; t < 6; t++) lowest(look[t], low[38 + t]);
  std::copy_n(low.begin() + 32, 6, hist_.begin());

  const int bands = vectors(cfg_->nrBands);
  HybridRow sig{}, dec{}, left{}, right{};
  int from = 0;
  for (int e = 0; e <= count; e++) {
    // After the last envelope the matrices stay.
    const int to = e < count ? ends[e].last + 1 : 32;
    if (from == to) continue;
    HybridMixing h = hPrev_, by{};
    if (e < count) {
      by = step(hPrev_, ends[e].target, to - from);
      hPrev_ = ends[e].target;
    }
    const bool phases = hasPhases(h) || hasPhases(by);
    for (; from < to; from++) {
      hybrid(*cfg_, l[from], &low[from], sig);
      decorrelate(sig, dec);
      (phases ? mix<true> : mix<false>)(h, by, sig, dec, bands, left, right);
      unhybrid(*cfg_, left, l[from]);
      unhybrid(*cfg_, right, r[from]);
    }
  }
  settle();
}

// Takes the number of bands that the data has, and forgets the sound that does not go on.
void PSState::configure(const PSData& p, int top) {
  const PSConfig* wanted = cfg_;
  if (p.enableIID || p.enableICC) {
    const bool fine =
        (p.enableIID && psNrPar[p.iidMode] == 34) || (p.enableICC && psNrPar[p.iccMode] == 34);
    wanted = fine ? &c34() : &c20();
  }
  if (wanted == cfg_ && hadPS_) {
    clearDecorrelator(top + cfg_->kAbove);
  } else {
    peak_ = smooth_ = smoothD_ = {};
    clearDecorrelator(0);
  }
  if (wanted != cfg_) {
    cfg_ = wanted;
    hParPrev_ = mapH(hParPrev_, cfg_->bands);
    hPrev_ = bandH(hParPrev_);
    ipdHist_ = opdHist_ = {};
  }
  hadPS_ = p.have;
}

void PSState::clearDecorrelator(int from) {
  for (auto& link : ap_)
    for (auto& row : link) clear(row, from);
  for (auto& row : pre_) clear(row, from);
  for (auto& row : delay_) clear(row, from);
  clear(last_, from);
}

Mixings PSState::coefficients(const PSData& p, const PSBands& iid, const PSBands& icc,
                              const PSBands* ipd, const PSBands* opd) {
  const int bands = cfg_->bands;
  const bool rb = p.enableICC && p.iccMode >= 3;
  const PSBands levels = mapParams(iid, p.enableIID ? psNrPar[p.iidMode] : 20, bands);
  const PSBands coherences = mapParams(icc, p.enableICC ? psNrPar[p.iccMode] : 20, bands);
  const Tables& t = base::once<Tables>();
  Mixings out;
  for (int b = 0; b < bands; b++) {
    // Values from before a change to coarse steps can be too large.
    const int level = p.fine() ? levels[b] : std::clamp(levels[b], -7, 7), icc = coherences[b];
    out[b] = p.fine() ? t.fine[rb][icc][level + 15] : t.coarse[rb][icc][level + 7];
  }
  if (!ipd) return out;

  const PSBands ipds = mapParams(*ipd, psNrIPD[p.iidMode], bands);
  const PSBands opds = mapParams(*opd, psNrIPD[p.iidMode], bands);
  for (int b = 0; b < (bands == 20 ? 11 : 17); b++) {
    const Complex left = smoothed(opdHist_[0][b], opdHist_[1][b], opds[b]);
    const Complex right = left * std::conj(smoothed(ipdHist_[0][b], ipdHist_[1][b], ipds[b]));
    out[b].h11 *= left;
    out[b].h21 *= left;
    out[b].h12 *= right;
    out[b].h22 *= right;
  }
  ipdHist_ = {ipdHist_[1], ipds};
  opdHist_ = {opdHist_[1], opds};
  return out;
}

HybridMixing PSState::bandH(const Mixings& h) const {
  HybridMixing out{};
  for (int k = 0; k < cfg_->nrBands; k++) {
    const Mixing& m = h[cfg_->band[k]];
    const Complex values[4] = {m.h11, m.h12, m.h21, m.h22};
    for (int i = 0; i < 4; i++) {
      out[i].re[k] = values[i].real();
      out[i].im[k] = cfg_->negative[k] ? -values[i].imag() : values[i].imag();
    }
  }
  return out;
}

// The envelopes of a unit; none when the matrices stay as they are.
int PSState::envelopes(const PSData& p, std::array<Envelope, 4>& out) {
  if (!p.have || !p.numEnv) {
    if (!p.enableIPD) {
      const PSBands none{};
      hParPrev_ = coefficients(p, p.enableIID ? p.lastIID : none, p.enableICC ? p.lastICC : none,
                               nullptr, nullptr);
      hPrev_ = bandH(hParPrev_);
    }
    return 0;
  }
  int count = 0;
  for (int e = 0, next = 0; e < p.numEnv; e++) {
    const int last = p.fixed ? (e + 1) * 32 / p.numEnv - 1 : std::max(p.border[e], next);
    if (last > 31) break;
    hParPrev_ = coefficients(p, p.iid[e], p.icc[e], p.enableIPD ? &p.ipd[e] : nullptr,
                             p.enableIPD ? &p.opd[e] : nullptr);
    out[count++] = {last, bandH(hParPrev_)};
    next = last + 1;
  }
  return count;
}

// How much of the copy is left in each band while its power falls.
void PSState::fade(const HybridRow& sig, std::span<float, 96> left) {
  const PSConfig& c = *cfg_;
  const int bands = vectors(c.nrBands);
  alignas(32) float power[96], gain[40];
  alignas(32) std::array<float, 40> sum{};
  for (int k = 0; k < bands; k++) power[k] = sig.re[k] * sig.re[k] + sig.im[k] * sig.im[k];
  for (int k = 0; k < c.runsFrom; k++) sum[c.band[k]] += power[k];
  int from = c.runsFrom;
  for (const auto [b, end] : c.runs) {
    float all = sum[b];  // in memory it would wait for itself
    for (; from < end; from++) all += power[from];
    sum[b] = all;
  }
  for (int b = 0; b < 40; b++) {
    peak_[b] = std::max(sum[b], 0.76592833836465f * peak_[b]);
    smooth_[b] = 0.75f * smooth_[b] + 0.25f * sum[b];
    smoothD_[b] = 0.75f * smoothD_[b] + 0.25f * (peak_[b] - sum[b]);
    const float fall = 1.5f * smoothD_[b];
    const float part = smooth_[b] / fall;
    gain[b] = smooth_[b] < fall ? part : 1;
  }
  for (int k = 0; k < c.runsFrom; k++) left[k] = gain[c.band[k]];
  from = c.runsFrom;
  for (const auto [b, end] : c.runs)
    for (; from < end; from++) left[from] = gain[b];
}

void PSState::decorrelate(const HybridRow& sig, HybridRow& d) {
  const PSConfig& c = *cfg_;
  alignas(32) float left[96];
  fade(sig, left);

  const int links = vectors(c.allpass);
  const unsigned t = slots_++;
  Row<64>& pre = pre_[t % 2];
  Row<64>* lines[3] = {&ap_[0][t % 3], &ap_[1][t % 4], &ap_[2][t % 5]};
  Row<64> chain;
  for (int k = 0; k < links; k++) {
    chain.re[k] = pre.re[k] * c.phiFract.re[k] - pre.im[k] * c.phiFract.im[k];
    chain.im[k] = pre.re[k] * c.phiFract.im[k] + pre.im[k] * c.phiFract.re[k];
    pre.re[k] = sig.re[k];
    pre.im[k] = sig.im[k];
  }
  for (int m = 0; m < 3; m++) {
    Row<64>& line = *lines[m];
    const Row<64>& q = c.qFract[m];
    for (int k = 0; k < links; k++) {
      const float a = c.strength[m][k];
      const float wr = line.re[k] * q.re[k] - line.im[k] * q.im[k];
      const float wi = line.re[k] * q.im[k] + line.im[k] * q.re[k];
      line.re[k] = a * wr + chain.re[k];
      line.im[k] = a * wi + chain.im[k];
      chain.re[k] = wr - a * line.re[k];
      chain.im[k] = wi - a * line.im[k];
    }
  }
  for (int k = 0; k < links; k++) {
    d.re[k] = chain.re[k] * left[k];
    d.im[k] = chain.im[k] * left[k];
  }
  auto delay = [&](HybridRow& line, int from, int to) {
    for (int k = from; k < to; k++) {
      d.re[k] = line.re[k] * left[k];
      d.im[k] = line.im[k] * left[k];
      line.re[k] = sig.re[k];
      line.im[k] = sig.im[k];
    }
  };
  delay(delay_[t % 14], c.allpass, c.shortDelay);
  delay(last_, c.shortDelay, c.nrBands);
}

// In silence the filters would run on for ever, with numbers so small that the processor takes many
// times longer for them.
void PSState::settle() {
  auto quiet = [](auto& values, float least) {
    for (float& v : values) v = std::abs(v) < least ? 0 : v;
  };
  for (auto& link : ap_) {
    for (auto& row : link) {
      quiet(row.re, 1e-15f);
      quiet(row.im, 1e-15f);
    }
  }
  quiet(peak_, 1e-25f);
  quiet(smooth_, 1e-25f);
  quiet(smoothD_, 1e-25f);
}

}  // namespace zoruduzo::aac::sbr
