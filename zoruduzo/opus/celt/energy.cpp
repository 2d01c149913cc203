// Coarse steps are predicted from the frame before and from the band below, and what the
// prediction misses is most often 0: it has a Laplace distribution, whose width a table gives for
// each band. Far from 0 every value keeps a small probability, so all can be sent.

#include "zoruduzo/opus/celt/energy.h"

#include <algorithm>

namespace zoruduzo::opus {
namespace {

// `fs` is the probability of 0 in 1/32768, `decay` the ratio of neighbours in 1/16384.
int laplaceDecode(ecDec& dec, uint32_t fs, uint32_t decay) {
  const uint32_t fm = dec.decodeBin(15);
  uint32_t fl = 0;
  int val = 0;
  if (fm >= fs) {
    val = 1;
    fl = fs;
    fs = (((32736 - fs) * (16384 - decay)) >> 15) + 1;
    while (fs > 1 && fm >= fl + 2 * fs) {
      fs *= 2;
      fl += fs;
      fs = (((fs - 2) * decay) >> 15) + 1;
      val++;
    }
    if (fs <= 1) {
      const uint32_t di = (fm - fl) >> 1;
      val += int(di);
      fl += 2 * di;
    }
    if (fm < fl + fs)
      val = -val;
    else
      fl += fs;
  }
  dec.update(fl, std::min(fl + fs, 32768u), 32768);
  return val;
}

// The step, as exactly as the bits that are left allow.
int coarseStep(ecDec& dec, const uint8_t* model) {
  const int left = int(dec.buf.size()) * 8 - dec.tell();
  if (left >= 15) return laplaceDecode(dec, uint32_t(model[0]) << 7, uint32_t(model[1]) << 6);
  if (left >= 2) {
    const int v = dec.icdf(smallEnergyICDF, 2);
    return (v >> 1) ^ -(v & 1);
  }
  return left == 1 ? -dec.bitLogp(1) : -1;
}

}  // namespace

void unquantCoarseEnergy(int start, int end, float* old, bool intra, ecDec& dec, int c, int lm) {
  const float coef = intra ? 0 : celtPredCoef[lm], beta = intra ? celtBetaIntr : celtBetaCoef[lm];
  const uint8_t* model = celtEProbModel + 84 * lm + 42 * intra;
  float prev[2] = {};
  for (int i = start; i < end; i++) {
    for (int k = 0; k < c; k++) {
      const float q = float(coarseStep(dec, model + 2 * i));
      float& e = old[celtBands * k + i];
      e = coef * std::max(-9.f, e) + prev[k] + q;
      prev[k] += q - beta * q;
    }
  }
}

void unquantFineEnergy(int start, int end, float* old, const celtBandInts& fineQuant, ecDec& dec,
                       int c) {
  for (int i = start; i < end; i++) {
    const int bits = fineQuant[size_t(i)];
    if (bits <= 0) continue;
    for (int k = 0; k < c; k++)
      old[celtBands * k + i] += (float(dec.bits(bits)) + 0.5f) / float(1 << bits) - 0.5f;
  }
}

void unquantEnergyFinalise(int start, int end, float* old, const celtBandInts& fineQuant,
                           const celtBandInts& finePriority, int bitsLeft, ecDec& dec, int c) {
  for (int priority = 0; priority < 2; priority++) {
    for (int i = start; i < end && bitsLeft >= c; i++) {
      const int bits = fineQuant[size_t(i)];
      if (bits >= 8 || finePriority[size_t(i)] != priority) continue;
      for (int k = 0; k < c; k++)
        old[celtBands * k + i] += (float(dec.bits(1)) - 0.5f) / float(2 << bits);
      bitsLeft -= c;
    }
  }
}

}  // namespace zoruduzo::opus
