// Values are logarithms in steps of 1.5 or 3 dB. An envelope may build on one of the other
// resolution: then each group takes the value of the group that its first band was in.

#include "zoruduzo/aac/sbr/sbr_dequant.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace zoruduzo::aac::sbr {
namespace {

// Beyond this an energy is infinite or 0 anyhow, and differences never overflow.
int limited(int v) { return std::clamp(v, -1'000'000, 1'000'000); }

// 2^(v / 2) and 2^v, the same on every machine.
double half(int v) { return std::ldexp(v & 1 ? std::numbers::sqrt2 : 1, v >> 1); }
double power(int v) { return std::ldexp(1, v); }

// The group of `from`, at the other resolution than `k` of `to`, that a value builds on.
int reference(const SbrFreq& f, bool from, bool to, int k) {
  if (from == to) return k;
  const int band = f.table(to)[k];
  const auto& table = f.table(from);
  return int(std::upper_bound(table.begin(), table.end() - 1, band) - table.begin()) - 1;
}

}  // namespace

void Envelopes::decodeEnvelopes(const SbrChData& d, const SbrFreq& f, bool bal) {
  const SbrGrid& g = d.grid;
  const int delta = bal ? 2 : 1;
  for (int l = 0; l < g.numEnv; l++) {
    const bool res = g.freqRes[l];
    const auto& before = l ? e_[l - 1] : prevE_;
    const bool beforeRes = l ? g.freqRes[l - 1] : prevRes_;
    for (int k = 0, sum = 0; k < f.n[res]; k++) {
      if (d.dfEnv[l]) sum = before[reference(f, beforeRes, res, k)];
      e_[l][k] = sum = limited(sum + delta * d.env[l][k]);
    }
  }
  for (int j = 0; j < g.numNoise; j++) {
    const auto& before = j ? q_[0] : prevQ_;
    for (int k = 0, sum = 0; k < f.nq; k++) {
      if (d.dfNoise[j]) sum = before[k];
      q_[j][k] = sum = limited(sum + delta * d.noise[j][k]);
    }
  }
  prevE_ = e_[g.numEnv - 1];
  prevRes_ = g.freqRes[g.numEnv - 1];
  prevQ_ = q_[g.numNoise - 1];
}

void Envelopes::dequant(const SbrChData& d, const SbrFreq& f) {
  const SbrGrid& g = d.grid;
  for (int l = 0; l < g.numEnv; l++)
    for (int k = 0; k < f.n[g.freqRes[l]]; k++)
      eOrig[l][k] = 64 * (g.ampRes ? power(e_[l][k]) : half(e_[l][k]));
  for (int j = 0; j < g.numNoise; j++)
    for (int k = 0; k < f.nq; k++) qOrig[j][k] = power(6 - q_[j][k]);
}

void Envelopes::dequantCoupled(Envelopes& level, Envelopes& balance, const SbrChData& d,
                               const SbrFreq& f) {
  const SbrGrid& g = d.grid;
  auto step = [&](int v) { return g.ampRes ? power(v) : half(v); };
  const int pan = g.ampRes ? 12 : 24;
  for (int l = 0; l < g.numEnv; l++) {
    for (int k = 0; k < f.n[g.freqRes[l]]; k++) {
      const double num = 128 * step(level.e_[l][k]);
      const int side = balance.e_[l][k] - pan;
      level.eOrig[l][k] = num / (1 + step(-side));
      balance.eOrig[l][k] = num / (1 + step(side));
    }
  }
  for (int j = 0; j < g.numNoise; j++) {
    for (int k = 0; k < f.nq; k++) {
      const double num = power(7 - level.q_[j][k]);
      const int side = balance.q_[j][k] - 12;
      level.qOrig[j][k] = num / (1 + power(-side));
      balance.qOrig[j][k] = num / (1 + power(side));
    }
  }
}

}  // namespace zoruduzo::aac::sbr
