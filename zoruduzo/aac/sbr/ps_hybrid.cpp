// The ear hears direction best in low tones, and there a band of the filter bank is too wide. So
// the lowest bands are split by short filters over 13 slots. The parts of a band add up to the band
// itself, so nothing more is needed to join them.
//
// A split band of complex values also has negative frequencies, which belong to the parameters of
// their positive counterparts, with phases of the other sign.

#include "zoruduzo/aac/sbr/ps_hybrid.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/once.h"
#include "zoruduzo/aac/sbr/tables.h"

namespace zoruduzo::aac::sbr {
namespace {

using std::numbers::pi;

constexpr double psAllpassQ[3] = {0.43, 0.75, 0.347};
constexpr float psAllpassA[3] = {0.65143905753106f, 0.56471812200776f, 0.48954165955695f};

// Runs of hybrid bands with the same parameter band; ~b for negative frequencies.
struct Run {
  int8_t band;
  uint8_t count;
};
constexpr Run psBand20[] = {{~1, 1}, {~0, 1}, {0, 1},  {1, 1},  {2, 1},   {3, 1},  {4, 1},  {5, 1},
                            {6, 1},  {7, 1},  {8, 1},  {9, 1},  {10, 1},  {11, 1}, {12, 1}, {13, 1},
                            {14, 2}, {15, 3}, {16, 4}, {17, 5}, {18, 12}, {19, 29}};
constexpr Run psBand34[] = {
    {0, 1},  {1, 1},  {2, 1},  {3, 1},  {4, 1},  {5, 1},  {6, 2},  {7, 1},  {~2, 1}, {~1, 1},
    {~0, 1}, {10, 2}, {4, 1},  {5, 1},  {6, 1},  {7, 1},  {8, 1},  {9, 1},  {10, 1}, {11, 1},
    {12, 1}, {9, 1},  {14, 1}, {11, 1}, {12, 1}, {13, 1}, {14, 1}, {15, 1}, {16, 1}, {13, 1},
    {16, 1}, {17, 1}, {18, 1}, {19, 1}, {20, 1}, {21, 1}, {22, 2}, {23, 2}, {24, 2}, {25, 2},
    {26, 2}, {27, 3}, {28, 3}, {29, 3}, {30, 3}, {31, 4}, {32, 4}, {33, 23}};

PSConfig make(const PSConfig& sizes, std::span<const Run> runs, std::span<const int8_t> centres,
              double unit) {
  PSConfig c = sizes;
  size_t k = 0;
  for (Run run : runs) {
    for (int i = 0; i < run.count; i++, k++) {
      c.negative[k] = run.band < 0;
      c.band[k] = uint8_t(run.band < 0 ? ~run.band : run.band);
    }
    c.runs.push_back({c.band[k - 1], uint8_t(k)});
    if (run.count > 1) continue;
    c.runs.clear();
    c.runsFrom = int(k);
  }
  auto turn = [](double angle, float& re, float& im) {
    re = float(std::cos(angle));
    im = float(std::sin(angle));
  };
  for (int k = 0; k < c.allpass; k++) {
    const double f = k < std::ssize(centres) ? centres[k] / unit : k + 0.5 - c.kAbove;
    const double decay = k <= c.cutoff ? 1 : std::max(0.0, 1 - 0.05 * (k - c.cutoff));
    turn(-pi * 0.39 * f, c.phiFract.re[k], c.phiFract.im[k]);
    for (int m = 0; m < 3; m++) {
      turn(-pi * psAllpassQ[m] * f, c.qFract[m].re[k], c.qFract[m].im[k]);
      c.strength[m][k] = float(psAllpassA[m] * decay);
    }
  }
  return c;
}

// The filters of a band, side by side, as many as a vector needs: tap t of all, then the next.
struct Split {
  int parts;
  Row<16> taps[13];
};

Split complexSplit(int parts, const double* g) {
  Split s{};
  s.parts = parts;
  for (int n = 0; n < 13; n++) {
    const double tap = g[std::min(n, 12 - n)];
    for (int q = 0; q < parts; q++) {
      const double angle = (q + 0.5) * 2 * pi / parts * (n - 6);
      s.taps[n].re[q] = float(tap * std::cos(angle));
      s.taps[n].im[q] = float(tap * std::sin(angle));
    }
  }
  return s;
}

// Two filters, for the lower and the upper half of the band.
Split realSplit(const double* g) {
  Split s{};
  s.parts = 2;
  for (int n = 0; n < 13; n++) {
    const auto tap = float(g[std::min(n, 12 - n)]);
    s.taps[n].re[0] = tap;
    s.taps[n].re[1] = n % 2 ? -tap : tap;
  }
  return s;
}

struct Splits {
  Split hyb20[3] = {complexSplit(8, psG20Q8), realSplit(psG20Q2), realSplit(psG20Q2)};
  Split hyb34[5] = {complexSplit(12, psG34Q12), complexSplit(8, psG34Q8), complexSplit(4, psG34Q4),
                    complexSplit(4, psG34Q4), complexSplit(4, psG34Q4)};
};

template <int N>
void apply(const Split& s, const Row<8>* in, int band, float* outRe, float* outIm) {
  alignas(32) float re[N] = {}, im[N] = {};
  for (int t = 0; t < 13; t++) {
    const float a = in[12 - t].re[band], b = in[12 - t].im[band];
    for (int q = 0; q < N; q++) {
      re[q] += a * s.taps[t].re[q] - b * s.taps[t].im[q];
      im[q] += a * s.taps[t].im[q] + b * s.taps[t].re[q];
    }
  }
  std::copy_n(re, s.parts, outRe);
  std::copy_n(im, s.parts, outIm);
}

// Which two of 20 bands make each of 34.
constexpr uint8_t psMap20To34[34][2] = {
    {0, 0},   {0, 1},   {1, 1},   {2, 2},   {2, 3},   {3, 3},   {4, 4},   {4, 4},   {5, 5},
    {5, 5},   {6, 6},   {7, 7},   {8, 8},   {8, 8},   {9, 9},   {9, 9},   {10, 10}, {11, 11},
    {12, 12}, {13, 13}, {14, 14}, {14, 14}, {15, 15}, {15, 15}, {16, 16}, {16, 16}, {17, 17},
    {17, 17}, {18, 18}, {18, 18}, {18, 18}, {18, 18}, {19, 19}, {19, 19}};

// Which of 34 bands make each of 20: a run of `count` from `first`. In the runs of two, the first
// band has the weight `weight`.
struct Mean {
  uint8_t first, count;
  float weight;
};
constexpr float kThird = 1 / 3.0f;
constexpr Mean psMap34To20[20] = {
    {0, 2, 2 * kThird}, {1, 2, kThird}, {3, 2, 2 * kThird}, {4, 2, kThird}, {6, 2, 0.5},
    {8, 2, 0.5},        {10, 1, 1},     {11, 1, 1},         {12, 2, 0.5},   {14, 2, 0.5},
    {16, 1, 1},         {17, 1, 1},     {18, 1, 1},         {19, 1, 1},     {20, 2, 0.5},
    {22, 2, 0.5},       {24, 2, 0.5},   {26, 2, 0.5},       {28, 4, 0.25},  {32, 2, 0.5}};

void add(Mixing& sum, const Mixing& h, float weight) {
  sum.h11 += weight * h.h11;
  sum.h12 += weight * h.h12;
  sum.h21 += weight * h.h21;
  sum.h22 += weight * h.h22;
}

}  // namespace

const PSConfig& c20() {
  static const PSConfig& c =
      *new PSConfig(make({20, 3, 71, 30, 10, 42, 7}, psBand20, psFCenter20x8, 8));
  return c;
}
const PSConfig& c34() {
  static const PSConfig& c =
      *new PSConfig(make({34, 5, 91, 50, 32, 62, 27}, psBand34, psFCenter34x24, 24));
  return c;
}

void hybrid(const PSConfig& cfg, const HighRow& row, const Row<8>* in, HybridRow& out) {
  const Splits& s = base::once<Splits>();
  if (cfg.split == 3) {
    // The eight parts of the lowest band become six.
    constexpr int order[6][2] = {{6, -1}, {7, -1}, {0, -1}, {1, -1}, {2, 5}, {3, 4}};
    float re[8], im[8];
    apply<8>(s.hyb20[0], in, 0, re, im);
    for (int k = 0; k < 6; k++) {
      const auto [a, b] = order[k];
      out.re[k] = re[a] + (b < 0 ? 0 : re[b]);
      out.im[k] = im[a] + (b < 0 ? 0 : im[b]);
    }
    apply<4>(s.hyb20[1], in, 1, re, im);
    apply<4>(s.hyb20[2], in, 2, re + 2, im + 2);
    constexpr int from[4] = {1, 0, 2, 3};
    for (int k = 0; k < 4; k++) {
      out.re[6 + k] = re[from[k]];
      out.im[6 + k] = im[from[k]];
    }
  } else {
    apply<12>(s.hyb34[0], in, 0, out.re, out.im);
    apply<8>(s.hyb34[1], in, 1, out.re + 12, out.im + 12);
    for (int j = 2; j < 5; j++)
      apply<4>(s.hyb34[j], in, j, out.re + 12 + 4 * j, out.im + 12 + 4 * j);
  }
  std::copy(row.re + cfg.split, row.re + 64, out.re + cfg.split + cfg.kAbove);
  std::copy(row.im + cfg.split, row.im + 64, out.im + cfg.split + cfg.kAbove);
}

void unhybrid(const PSConfig& cfg, const HybridRow& in, HighRow& out) {
  constexpr uint8_t parts[2][5] = {{6, 2, 2}, {12, 8, 4, 4, 4}};
  const auto& counts = parts[cfg.split == 5];
  for (int j = 0, k = 0; j < cfg.split; j++) {
    float re = 0, im = 0;
    for (const int to = k + counts[j]; k < to; k++) {
      re += in.re[k];
      im += in.im[k];
    }
    out.re[j] = re;
    out.im[j] = im;
  }
  std::copy_n(in.re + cfg.split + cfg.kAbove, 64 - cfg.split, out.re + cfg.split);
  std::copy_n(in.im + cfg.split + cfg.kAbove, 64 - cfg.split, out.im + cfg.split);
}

PSBands mapParams(const PSBands& in, int n, int bands) {
  PSBands v{};
  if (n == 10 || n == 5) {
    for (int k = 0; k < 2 * n; k++) v[k] = in[k / 2];
  } else {
    std::copy_n(in.begin(), n, v.begin());
  }
  if (bands == 20 || n == 34 || n == 17) return v;
  PSBands out;
  for (int k = 0; k < 34; k++) out[k] = (v[psMap20To34[k][0]] + v[psMap20To34[k][1]]) / 2;
  return out;
}

Mixings mapH(const Mixings& h, int bands) {
  Mixings out{};
  for (int k = 0; k < bands; k++) {
    out[k] = {0, 0, 0, 0};
    if (bands == 34) {
      for (uint8_t from : psMap20To34[k]) add(out[k], h[from], 0.5);
      continue;
    }
    const Mean& mean = psMap34To20[k];
    for (int i = 0; i < mean.count; i++)
      add(out[k], h[mean.first + i], mean.count == 2 && i ? 1 - mean.weight : mean.weight);
  }
  return out;
}

}  // namespace zoruduzo::aac::sbr
