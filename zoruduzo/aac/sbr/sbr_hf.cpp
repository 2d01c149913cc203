// The high band begins as a copy of lower bands. What is a tone there may be noise up here, so a
// filter that predicts each band from its last two slots can flatten it, as far as the data says.
// Then each group of bands gets the energy that the data names: as a gain for the copy, as noise
// and as single sines. A limiter keeps a quiet copy from being raised to mere rustle.
//
// The output lies six slots behind the analysis, because envelopes may reach over the end of a
// unit. So row t of `w_`, of the copies and of the result is one time, and row m of the output is
// row m + 2.
//
// The loops over bands have no dependencies, and rows have their real and imaginary parts apart, so
// the compiler makes vectors of them. Energies are doubles: their range is that of a float's
// square.

#include "zoruduzo/aac/sbr/sbr_hf.h"

#include <algorithm>
#include <cmath>

#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

// By the last and the current mode of a band.
constexpr double sbrNewBw[4][4] = {
    {0, 0.6, 0.9, 0.98}, {0.6, 0.75, 0.9, 0.98}, {0, 0.75, 0.9, 0.98}, {0, 0.75, 0.9, 0.98}};
constexpr double sbrLimGain[4] = {0.70795, 1, 1.41254, 1e10};
constexpr float sbrSmooth[5] = {0.33333333333333f, 0.30150283239582f, 0.21816949906249f,
                                0.11516383427084f, 0.03183050093751f};

typedef double Two __attribute__((vector_size(16)));

// Predicts the bands below `bands` from their last two slots: x[t] is about -a0 x[t-1] - a1 x[t-2].
struct Prediction {
  std::array<double, 32> re0{}, im0{}, re1{}, im1{};
};
void predict(std::span<const LowRow, 40> x, int bands, Prediction& out) {
  // The products of values that lie i and j slots back, summed up over the time: for two bands at
  // once, so that the sums stay in registers.
  std::array<double, 32> p11, re12, im12, re02, im02;
  for (int p = 0; p < bands; p += 2) {
    auto two = [&](const float* v) { return Two{v[p], v[p + 1]}; };
    Two s11{}, sre12{}, sim12{}, sre02{}, sim02{};
    Two ar = two(x[0].re), ai = two(x[0].im), br = two(x[1].re), bi = two(x[1].im);
    for (int t = 2; t < 40; t++) {
      const Two cr = two(x[t].re), ci = two(x[t].im);
      s11 += br * br + bi * bi;
      sre12 += br * ar + bi * ai;
      sim12 += bi * ar - br * ai;
      sre02 += cr * ar + ci * ai;
      sim02 += ci * ar - cr * ai;
      ar = br, ai = bi, br = cr, bi = ci;
    }
    auto keep = [&](const Two& sum, auto& to) { std::copy_n(&sum[0], 2, &to[p]); };
    keep(s11, p11), keep(sre12, re12), keep(sim12, im12), keep(sre02, re02), keep(sim02, im02);
  }
  for (int p = 0; p < bands; p++) {
    auto square = [&](int t) {
      const double re = x[t].re[p], im = x[t].im[p];
      return re * re + im * im;
    };
    // Of a value and the one before: the real part, or the imaginary one.
    auto product = [&](int t, bool imaginary) {
      const double ar = x[t - 1].re[p], ai = x[t - 1].im[p], br = x[t].re[p], bi = x[t].im[p];
      return imaginary ? bi * ar - br * ai : br * ar + bi * ai;
    };
    const double p22 = p11[p] + square(0) - square(38);
    const double re01 = re12[p] + product(39, 0) - product(1, 0);
    const double im01 = im12[p] + product(39, 1) - product(1, 1);
    const double dd = p22 * p11[p] - (re12[p] * re12[p] + im12[p] * im12[p]) / 1.000001;
    double re0 = 0, im0 = 0, re1 = 0, im1 = 0;
    if (dd != 0) {
      re1 = (re01 * re12[p] - im01 * im12[p] - re02[p] * p11[p]) / dd;
      im1 = (re01 * im12[p] + im01 * re12[p] - im02[p] * p11[p]) / dd;
    }
    if (p11[p] != 0) {
      re0 = -(re01 + re1 * re12[p] + im1 * im12[p]) / p11[p];
      im0 = -(im01 + im1 * re12[p] - re1 * im12[p]) / p11[p];
    }
    // A filter that strong would only amplify errors.
    if (!(re0 * re0 + im0 * im0 < 16 && re1 * re1 + im1 * im1 < 16)) re0 = im0 = re1 = im1 = 0;
    out.re0[p] = re0;
    out.im0[p] = im0;
    out.re1[p] = re1;
    out.im1[p] = im1;
  }
}

}  // namespace

// One access unit on its way. Bands are those of the output.
struct SbrChannel::Frame {
  Frame(const SbrElem& elem, const SbrChData& data, QmfMatrix& out)
      : e(elem), f(*elem.freq), d(data), g(data.grid), x(out) {}

  const SbrElem& e;
  const SbrFreq& f;
  const SbrChData& d;
  const SbrGrid& g;
  QmfMatrix& x;
  const int kx = f.kx, end = f.kx + f.m;
  int lAPrev = -1;  // 0: the first envelope has the attack that the last unit ended with

  std::array<LowRow, 40> xlow;
  std::array<HighRow, 40> xhigh, y;
  std::array<std::bitset<64>, 5> sIdx;  // bands with a sine, by envelope
  // What each envelope does to each band: the gain of the copy, the levels of noise and sine.
  std::array<Bands, 5> gLB{}, qLB{}, sLB{};

  bool attack(int l) const { return l == g.lA || l == lAPrev; }
};

void SbrChannel::analysis(std::span<const float, 1024> core) {
  std::copy_n(w_.end() - 8, 8, w_.begin());
  analysis_.run(core, std::span(w_).last<32>());
}

void SbrChannel::upsample(std::span<const float, 1024> core, QmfMatrix& x) {
  analysis(core);
  for (int l = 0; l < 32; l++) {
    x[l] = {};
    std::copy_n(w_[l + 2].re, 32, x[l].re);
    std::copy_n(w_[l + 2].im, 32, x[l].im);
  }
  yPrev_ = {};
  prevEnd_ = 16;
  prevKx_ = 32;
  prevM_ = 0;
}

void SbrChannel::frame(std::span<const float, 1024> core, const SbrElem& e, const SbrChData& d,
                       QmfMatrix& x) {
  analysis(core);
  const bool reset = e.reset || !started_;
  started_ = true;

  Frame fr(e, d, x);
  fr.lAPrev = prevLA_ == prevLE_ ? 0 : -1;
  for (int t = 0; t < 40; t++) {
    const int limit = t < 8 ? prevKx_ : fr.kx;
    fr.xlow[t] = w_[t];
    std::fill(fr.xlow[t].re + limit, fr.xlow[t].re + 32, 0.0f);
    std::fill(fr.xlow[t].im + limit, fr.xlow[t].im + 32, 0.0f);
  }
  generate(fr);
  mapSines(fr);
  for (int l = 0; l < fr.g.numEnv; l++) adjust(fr, l);
  if (reset) {
    gHist_.fill(fr.gLB[0]);
    qHist_.fill(fr.qLB[0]);
    idxNoise_ = 0;
  }
  assemble(fr);
  output(fr);

  std::copy_n(fr.y.end() - 8, 8, yPrev_.begin());
  prevEnd_ = fr.g.tE[fr.g.numEnv];
  prevKx_ = fr.kx;
  prevM_ = fr.f.m;
  prevLA_ = fr.g.lA;
  prevLE_ = fr.g.numEnv;
  prevInvf_ = d.invf;
  prevSIdx_ = fr.sIdx[fr.g.numEnv - 1];
}

// Copies low bands, flattened, into `xhigh`.
void SbrChannel::generate(Frame& fr) {
  const SbrFreq& f = fr.f;
  Prediction a;
  predict(fr.xlow, f.k0, a);
  std::array<double, 5> bw{};
  for (int i = 0; i < f.nq; i++) {
    const double next = sbrNewBw[prevInvf_[i]][fr.d.invf[i]];
    const double t =
        next < bw_[i] ? 0.75 * next + 0.25 * bw_[i] : 0.90625 * next + 0.09375 * bw_[i];
    bw[i] = t >= 0.015625 ? t : 0;
  }
  bw_ = bw;

  const int first = 2 * fr.g.tE[0] + 2, last = 2 * fr.g.tE[fr.g.numEnv] + 2;
  int k = fr.kx;
  for (size_t i = 0; i < f.patchNum.size(); i++) {
    const int num = f.patchNum[i], from = f.patchStart[i];
    alignas(32) float re0[64], im0[64], re1[64], im1[64];
    for (int n = 0; n < num; n++) {
      int g = f.nq - 1;
      while (g > 0 && f.noise[g] > k + n) g--;
      re0[n] = float(bw[g] * a.re0[from + n]);
      im0[n] = float(bw[g] * a.im0[from + n]);
      re1[n] = float(bw[g] * bw[g] * a.re1[from + n]);
      im1[n] = float(bw[g] * bw[g] * a.im1[from + n]);
    }
    for (int t = first; t < last; t++) {
      const float *re = fr.xlow[t].re + from, *im = fr.xlow[t].im + from;
      const float *reB = fr.xlow[t - 1].re + from, *imB = fr.xlow[t - 1].im + from;
      const float *reC = fr.xlow[t - 2].re + from, *imC = fr.xlow[t - 2].im + from;
      float *toRe = fr.xhigh[t].re + k, *toIm = fr.xhigh[t].im + k;
      for (int n = 0; n < num; n++) {
        toRe[n] = re[n] + re0[n] * reB[n] - im0[n] * imB[n] + re1[n] * reC[n] - im1[n] * imC[n];
        toIm[n] = im[n] + re0[n] * imB[n] + im0[n] * reB[n] + re1[n] * imC[n] + im1[n] * reC[n];
      }
    }
    k += num;
  }
  for (int t = first; t < last && k < fr.end; t++) {
    std::fill(fr.xhigh[t].re + k, fr.xhigh[t].re + fr.end, 0.0f);
    std::fill(fr.xhigh[t].im + k, fr.xhigh[t].im + fr.end, 0.0f);
  }
}

// A sine stands in the middle of its group. It begins with the attack, unless it was there before.
void SbrChannel::mapSines(Frame& fr) {
  if (fr.d.harmonic.none()) return;
  for (int i = 0; i < fr.f.n[1]; i++) {
    if (!fr.d.harmonic[i]) continue;
    const int mid = (fr.f.high[i] + fr.f.high[i + 1]) / 2;
    for (int l = 0; l < fr.g.numEnv; l++) fr.sIdx[l][mid] = l >= fr.g.lA || prevSIdx_[mid];
  }
}

// Finds what envelope l needs: its row of gLB, qLB and sLB.
void SbrChannel::adjust(Frame& fr, int l) {
  const SbrFreq& f = fr.f;
  const int kx = fr.kx, end = fr.end;
  using Energies = std::array<double, 64>;
  Energies wanted, noise, current;
  std::bitset<64> sine;  // bands whose group has a sine

  const auto& table = f.table(fr.g.freqRes[l]);
  const auto& eOrig = envelopes.eOrig[l];
  for (size_t j = 0; j + 1 < table.size(); j++) {
    bool any = false;
    for (int k = table[j]; k < table[j + 1]; k++) any |= fr.sIdx[l][k];
    for (int k = table[j]; k < table[j + 1]; k++) {
      wanted[k] = eOrig[j];
      sine[k] = any;
    }
  }
  const int half = fr.g.numNoise == 2 && fr.g.tE[l] >= fr.g.tQ[1];
  for (int b = 0; b < f.nq; b++)
    std::fill(noise.begin() + f.noise[b], noise.begin() + f.noise[b + 1], envelopes.qOrig[half][b]);

  const int t0 = 2 * fr.g.tE[l] + 2, t1 = 2 * fr.g.tE[l + 1] + 2;
  alignas(32) Bands sum{};
  for (int t = t0; t < t1; t++) {
    const HighRow& x = fr.xhigh[t];
    for (int k = kx; k < end; k++) sum[k] += x.re[k] * x.re[k] + x.im[k] * x.im[k];
  }
  for (int k = kx; k < end; k++) current[k] = double(sum[k]) / (t1 - t0);
  if (!fr.e.hdr.interpol) {
    for (size_t j = 0; j + 1 < table.size(); j++) {
      double mean = 0;
      for (int k = table[j]; k < table[j + 1]; k++) mean += current[k];
      std::fill(current.begin() + table[j], current.begin() + table[j + 1],
                mean / (table[j + 1] - table[j]));
    }
  }

  const bool attack = fr.attack(l);
  Energies gain, q, s;
  for (int k = kx; k < end; k++) {
    const double part = wanted[k] / (1 + noise[k]), copy = 1 / (1 + current[k]);
    q[k] = std::sqrt(part * noise[k]);
    s[k] = fr.sIdx[l][k] ? std::sqrt(part) : 0;
    gain[k] = std::sqrt(copy * (sine[k] ? part * noise[k] : attack ? wanted[k] : part));
  }

  for (size_t b = 0; b + 1 < f.lim.size(); b++) {
    const int from = f.lim[b], to = f.lim[b + 1];
    double sumO = 1e-12, sumC = 1e-12, den = 1e-12;
    for (int k = from; k < to; k++) {
      sumO += wanted[k];
      sumC += current[k];
    }
    const double most = std::min(sbrLimGain[fr.e.hdr.limiterGains] * std::sqrt(sumO / sumC), 1e5);
    for (int k = from; k < to; k++) {
      if (gain[k] > most) {
        q[k] *= most / gain[k];
        gain[k] = most;
      }
      den += current[k] * gain[k] * gain[k] + s[k] * s[k];
      if (s[k] == 0 && !attack) den += q[k] * q[k];
    }
    // What the limit has taken away, all bands get back together.
    const double boost = std::min(std::sqrt(sumO / den), 1.584893192);
    for (int k = from; k < to; k++) {
      fr.gLB[l][k] = tame(float(gain[k] * boost));
      fr.qLB[l][k] = tame(float(q[k] * boost));
      fr.sLB[l][k] = tame(float(s[k] * boost));
    }
  }
}

// Puts copies, noise and sines together in `y`.
void SbrChannel::assemble(Frame& fr) {
  const SbrGrid& g = fr.g;
  const int kx = fr.kx, end = fr.end, m = end - kx;
  const int first = 2 * g.tE[0], slots = 2 * g.tE[g.numEnv] - first;

  // The gains of the last four slots, and then of all slots.
  const Bands *gt[4 + 38], *qt[4 + 38];
  for (int i = 0; i < 4; i++) {
    gt[i] = &gHist_[i];
    qt[i] = &qHist_[i];
  }
  for (int t = 0; t < 40; t++)
    if (t < first + 2 || t >= first + slots + 2) fr.y[t] = {};
  for (int l = 0; l < g.numEnv; l++) {
    // Where there is a sine, or an attack, there is no noise.
    alignas(32) Bands noisy;
    for (int k = 0; k < 64; k++) noisy[k] = fr.sLB[l][k] == 0 && !fr.attack(l);
    const bool smooth = !fr.e.hdr.smoothing && !fr.attack(l);
    for (int i = 2 * g.tE[l] - first; i < 2 * g.tE[l + 1] - first; i++) {
      gt[i + 4] = &fr.gLB[l];
      qt[i + 4] = &fr.qLB[l];
      alignas(32) Bands gf = fr.gLB[l], qf = fr.qLB[l];
      if (smooth) {
        gf = qf = {};
        for (int j = 0; j < 5; j++) {
          const Bands &gj = *gt[i + 4 - j], &qj = *qt[i + 4 - j];
          for (int k = 0; k < 64; k++) {
            gf[k] += gj[k] * sbrSmooth[j];
            qf[k] += qj[k] * sbrSmooth[j];
          }
        }
      }
      const int noise = (idxNoise_ + i * m + 1) % 512, t = first + i + 2;
      const float *re = &noiseRe[noise], *im = &noiseIm[noise];
      const HighRow& x = fr.xhigh[t];
      HighRow& y = fr.y[t];
      for (int k = kx; k < end; k++) {
        const float q = qf[k] * noisy[k];
        y.re[k] = tame(gf[k] * x.re[k] + q * re[k - kx]);
        y.im[k] = tame(gf[k] * x.im[k] + q * im[k - kx]);
      }
      if (fr.sIdx[l].none()) continue;
      const int phase = (idxSine_ + i) % 4;
      const float sign = phase < 2 ? 1 : -1;
      for (int k = kx; k < end; k++) {
        const float s = sign * fr.sLB[l][k];
        if (phase % 2) {
          y.im[k] += k % 2 ? -s : s;
        } else {
          y.re[k] += s;
        }
      }
    }
  }
  std::array<Bands, 4> gHist, qHist;
  for (int i = 0; i < 4; i++) {
    gHist[i] = *gt[slots + i];
    qHist[i] = *qt[slots + i];
  }
  gHist_ = gHist;
  qHist_ = qHist;
  idxNoise_ = (idxNoise_ + slots * m) % 512;
  idxSine_ = (idxSine_ + slots) % 4;
}

// Joins low and high band. The first slots may still belong to the last unit.
void SbrChannel::output(Frame& fr) const {
  for (int row = 0; row < 32; row++) {
    const bool before = row < 2 * prevEnd_ - 32;
    const int low = before ? prevKx_ : fr.kx, high = before ? prevKx_ + prevM_ : fr.end;
    const HighRow& from = before ? yPrev_[row + 2] : fr.y[row + 2];
    HighRow& x = fr.x[row];
    std::fill(x.re + high, x.re + 64, 0.0f);
    std::fill(x.im + high, x.im + 64, 0.0f);
    std::copy_n(fr.xlow[row + 2].re, low, x.re);
    std::copy_n(fr.xlow[row + 2].im, low, x.im);
    std::copy(from.re + low, from.re + high, x.re + low);
    std::copy(from.im + low, from.im + high, x.im + low);
  }
}

}  // namespace zoruduzo::aac::sbr
