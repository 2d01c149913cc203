// The search for the indices of a frame's spectral envelope. Of the 32 rough shapes of the codebook
// the 16 nearest are tried in full. The steps from there to the wanted frequencies depend on each
// other, so four chains of steps are kept, each with its error and its bits, from the highest
// frequency down.

#include <cstdlib>
#include <numeric>

#include "zoruduzo/opus/silk/encoding.h"
#include "zoruduzo/opus/silk/linear.h"

namespace zoruduzo::opus {
namespace {

constexpr int nChains = 4, nSurvivors = 16, mostSteps = 10;

struct Chain {
  int32_t rdQ25 = 0;
  int32_t outQ10 = 0;  // of the frequency above
  int8_t steps[16] = {};
};

// Puts `count` chains in order, the cheapest first; without a branch, as nobody can guess them.
void sort(const Chain* from, int count, Chain* to) {
  int place[2 * nChains] = {};
  for (int k = 1; k < count; k++) {
    for (int j = 0; j < k; j++) {
      const bool behind = from[j].rdQ25 <= from[k].rdQ25;
      place[k] += behind;
      place[j] += !behind;
    }
  }
  for (int k = 0; k < count; k++) to[place[k]] = from[k];
}

}  // namespace

void silkChanEnc::nlsfEncode(int16_t* nlsf, const int16_t* wQ2, int32_t muQ20) {
  const int order = cb->order, count = cb->nVectors;
  nlsfStabilize(nlsf, cb->deltaMinQ15.data(), order);

  int32_t err[32], rank[32];
  auto away = [&](int v, int m) {
    const size_t at = size_t(v * order + m);
    return smulbb(nlsf[m] - cb->cb1Q8[at] * 128, cbWght[at]);
  };
  for (int v = 0; v < count; v++) {
    int32_t pred = 0;
    err[v] = 0;
    for (int m = order - 1; m >= 0; m--) {
      const int32_t e = away(v, m);
      err[v] += std::abs(e - (pred >> 1));
      pred = e;
    }
  }
  std::iota(rank, rank + count, 0);
  for (int j = 0; j < nSurvivors; j++)
    std::swap(rank[j], *std::min_element(rank + j, rank + count,
                                         [&](int a, int b) { return err[a] < err[b]; }));

  const int32_t invStepQ6 = (1 << 22) / cb->quantStepSizeQ16 + 1;
  int32_t levels[2 * mostSteps + 1];
  for (int q = -mostSteps; q <= mostSteps; q++) levels[q + mostSteps] = cb->step(q);

  int32_t fewest[8];  // bits in each of the second stage's tables
  for (int t = 0; t < 8; t++) fewest[t] = *std::min_element(cbRates[t], cbRates[t] + 9);

  const uint8_t* icdf = cb->cb1ICDF.data() + (indices.signalType >> 1) * count;
  int32_t least = INT32_MAX;
  for (int s = 0; s < nSurvivors; s++) {
    const int v = rank[s];
    int16_t ecIx[16];
    uint8_t weights[16];
    cb->unpack(ecIx, weights, v);

    // A chain begins with all that it will cost at least, so that most are soon seen to be too
    // dear.
    Chain chains[2 * nChains], next[2 * nChains];
    const int32_t bits = 1024 - lin2log((v == 0 ? 256 : icdf[v - 1]) - icdf[v]);
    chains[0].rdQ25 = smulbb(bits, muQ20 >> 2);
    for (int i = 0; i < order; i++) chains[0].rdQ25 += smulbb(muQ20, fewest[ecIx[i] / 9]);
    int n = 1;
    for (int i = order - 1; i >= 0 && chains[0].rdQ25 < least; i--) {
      const int32_t w = cbWght[size_t(v * order + i)], wQ5 = div32VarQ(wQ2[i], w * w, 21);
      const int32_t x = away(v, i) >> 14;
      const int table = ecIx[i] / 9;
      for (int j = 0; j < n; j++) {
        const int32_t pred = (weights[i] * chains[j].outQ10) >> 8;
        const int q = std::clamp(smulwb(invStepQ6, x - pred), -mostSteps, mostSteps - 1);
        for (int to = q; to <= q + 1; to++) {
          Chain& c = next[2 * j + to - q] = chains[j];
          // Beyond 3 each one more costs as much.
          const int32_t rate =
              std::abs(to) > 3 ? 108 + 43 * std::abs(to) : int(cbRates[table][to + 4]);
          c.outQ10 = levels[to + mostSteps] + pred;
          c.steps[i] = int8_t(to);
          const int32_t miss = smulbb(x - c.outQ10, x - c.outQ10);
          c.rdQ25 = smlabb(add32(c.rdQ25, mul32(miss, wQ5)), muQ20, rate - fewest[table]);
        }
      }
      sort(next, 2 * n, chains);
      n = std::min(2 * n, nChains);
    }
    const Chain& best = chains[0];
    if (best.rdQ25 >= least) continue;
    least = best.rdQ25;
    indices.nlsf[0] = int8_t(v);
    std::copy_n(best.steps, order, indices.nlsf + 1);
  }
  cb->decode(nlsf, indices.nlsf);
}

void silkChanEnc::processNLSFs(silkFrameCtl& c, int16_t* nlsf) {
  int32_t muQ20 = smlawb(3146, -268434, voice.speechQ8);
  if (nbSubfr == 2) muQ20 += muQ20 >> 1;

  const int k = indices.nlsfInterpQ2;
  int16_t w[16], between[16], w0[16];
  nlsfVQWeightsLaroia(w, nlsf, lpcOrder);
  if (k < 4) {
    nlsfInterpolate(between, prevNLSFQ15, nlsf, k, lpcOrder);
    nlsfVQWeightsLaroia(w0, between, lpcOrder);
    for (int i = 0; i < lpcOrder; i++)
      w[i] = int16_t((w[i] >> 1) + (smulbb(w0[i], k * k * 2048) >> 16));
  }
  nlsfEncode(nlsf, w, muQ20);

  nlsfInterpolate(between, prevNLSFQ15, nlsf, k, lpcOrder);
  nlsf2a(c.predCoef[0], between, lpcOrder);
  nlsf2a(c.predCoef[1], nlsf, lpcOrder);
}

}  // namespace zoruduzo::opus
