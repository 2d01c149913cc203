// Each band rounds to the nearest step above what is predicted, and hands its error on to the
// finer bits. Whether the frame before helps to predict shows only when both ways are coded: so
// both are, each with a coder of its own, and the better one stays.

#include "zoruduzo/opus/celt/energyenc.h"

#include <algorithm>
#include <cmath>

namespace zoruduzo::opus {
namespace {

// As laplaceDecode has it. Gives the value that was coded, nearer to 0 when there is no room for
// it.
int laplaceEncode(ecEnc& enc, int value, uint32_t fs, uint32_t decay) {
  uint32_t fl = 0;
  if (value != 0) {
    const bool negative = value < 0;
    const int most = std::abs(value);
    fl = fs;
    fs = ((32736 - fs) * (16384 - decay)) >> 15;
    int i = 1;
    for (; fs > 0 && i < most; i++) {
      fs *= 2;
      fl += fs + 2;
      fs = (fs * decay) >> 15;
    }
    if (fs > 0) {
      fs++;
      if (!negative) fl += fs;
    } else {
      // From here on every value has the probability 1.
      const int room = (int(32768 - fl) + negative) >> 1;
      const int di = std::min(most - i, room - 1);
      fl += uint32_t(2 * di + 1 - negative);
      fs = std::min(1u, 32768 - fl);
      value = negative ? -(i + di) : i + di;
    }
  }
  enc.encodeBin(fl, fl + fs, 15);
  return value;
}

// The step that was coded, as near to q as the bits that are left allow.
int coarseStep(ecEnc& enc, int q, int left, const uint8_t* model) {
  if (left >= 15) return laplaceEncode(enc, q, uint32_t(model[0]) << 7, uint32_t(model[1]) << 6);
  if (left >= 2) {
    q = std::clamp(q, -1, 1);
    enc.icdf(q < 0 ? 1 : 2 * q, smallEnergyICDF, 2);
    return q;
  }
  if (left < 1) return -1;
  q = std::clamp(q, -1, 0);
  enc.bitLogp(-q, 1);
  return q;
}

struct Trial {
  ecEnc enc;
  celtEnergies old, error;
  int badness = 0;  // steps between what was wanted and what was coded

  void run(int start, int end, const celtEnergies& energies, int budget, int c, int lm, bool intra,
           float maxDecay);
};

void Trial::run(int start, int end, const celtEnergies& energies, int budget, int c, int lm,
                bool intra, float maxDecay) {
  if (enc.tell() + 3 <= budget) enc.bitLogp(intra, 3);
  const float coef = intra ? 0 : celtPredCoef[lm], beta = intra ? celtBetaIntr : celtBetaCoef[lm];
  const uint8_t* model = celtEProbModel + 84 * lm + 42 * intra;
  float prev[2] = {};
  for (int i = start; i < end; i++) {
    for (int k = 0; k < c; k++) {
      const size_t at = size_t(celtBands * k + i);
      const float x = energies[at];
      const float f = x - coef * std::max(-9.f, old[at]) - prev[k];
      int q = int(std::floor(0.5f + f));
      // After a loud frame the next ones don't fall faster than a bad guess could be mended.
      const float bound = std::max(celtSilenceLogE, old[at]) - maxDecay;
      if (q < 0 && x < bound) q = std::min(0, q + int(bound - x));

      const int wanted = q, left = budget - enc.tell(), spare = left - 3 * c * (end - i);
      if (i != start && spare < 24) q = std::min(q, 1);
      if (i != start && spare < 16) q = std::max(q, -1);
      q = coarseStep(enc, q, left, model + 2 * i);

      error[at] = f - float(q);
      badness += std::abs(wanted - q);
      old[at] = coef * std::max(-9.f, old[at]) + prev[k] + float(q);
      prev[k] += float(q) - beta * float(q);
    }
  }
}

}  // namespace

void quantCoarseEnergy(int start, int end, const celtEnergies& energies, celtEnergies& old,
                       celtEnergies& error, int budget, ecEnc& enc, int c, int lm, int bytes,
                       bool intra) {
  const float maxDecay = std::min(16.f, 0.125f * float(bytes));
  Trial best{enc, old, error};
  if (enc.tell() + 3 > budget) {
    best.run(start, end, energies, budget, c, lm, false, maxDecay);
  } else {
    Trial predicted = best;
    best.run(start, end, energies, budget, c, lm, true, maxDecay);
    if (!intra) {
      predicted.run(start, end, energies, budget, c, lm, false, maxDecay);
      if (std::pair(predicted.badness, predicted.enc.tellFrac()) <=
          std::pair(best.badness, best.enc.tellFrac()))
        best = std::move(predicted);
    }
  }
  enc = std::move(best.enc);
  old = best.old;
  error = best.error;
}

void quantFineEnergy(int start, int end, celtEnergies& old, celtEnergies& error,
                     const celtBandInts& fineQuant, ecEnc& enc, int c) {
  for (int i = start; i < end; i++) {
    const int bits = fineQuant[size_t(i)];
    if (bits <= 0) continue;
    const float steps = float(1 << bits);
    for (int k = 0; k < c; k++) {
      const size_t at = size_t(celtBands * k + i);
      const float q = std::clamp(std::floor((error[at] + 0.5f) * steps), 0.f, steps - 1);
      enc.bits(uint32_t(q), bits);
      const float offset = (q + 0.5f) / steps - 0.5f;
      old[at] += offset;
      error[at] -= offset;
    }
  }
}

void quantEnergyFinalise(int start, int end, celtEnergies& old, const celtEnergies& error,
                         const celtBandInts& fineQuant, const celtBandInts& finePriority,
                         int bitsLeft, ecEnc& enc, int c) {
  for (int priority = 0; priority < 2; priority++) {
    for (int i = start; i < end && bitsLeft >= c; i++) {
      const int bits = fineQuant[size_t(i)];
      if (bits >= 8 || finePriority[size_t(i)] != priority) continue;
      for (int k = 0; k < c; k++) {
        const size_t at = size_t(celtBands * k + i);
        const bool up = !(error[at] < 0);
        enc.bits(up, 1);
        old[at] += (float(up) - 0.5f) / float(2 << bits);
      }
      bitsLeft -= c;
    }
  }
}

}  // namespace zoruduzo::opus
