// Noise is what stays: its level in a band follows the energy slowly upwards and faster downwards,
// and a frame far above it in some band is speech. At first every frame counts, since nothing is
// known yet.

#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

constexpr int32_t tiltWeights[4] = {30000, 6000, -12000, -12000};

// 1 / (1 + e^-x) in Q15, x in Q5.
int32_t sigmQ15(int32_t x) {
  constexpr int32_t slope[] = {237, 153, 73, 30, 12, 7};
  constexpr int32_t above[] = {16384, 23955, 28861, 31213, 32178, 32548};
  constexpr int32_t below[] = {16384, 8812, 3906, 1554, 589, 219};
  if (x >= 192) return 32767;
  if (x <= -192) return 0;
  const int32_t size = x < 0 ? -x : x, i = size >> 5, f = size & 31;
  return x < 0 ? below[i] - slope[i] * f : above[i] + slope[i] * f;
}

int32_t addPosSat32(int32_t a, int32_t b) {
  return int32_t(std::min<uint32_t>(uint32_t(a) + uint32_t(b), INT32_MAX));
}

// Halves the band and the rate: two all-passes whose sum is the lower half, and their
// difference the upper one. outL may be `in`.
void anaFiltBank1(const int16_t* in, int32_t* s, int16_t* outL, int16_t* outH, int n) {
  for (int k = 0; k < n / 2; k++) {
    const int32_t even = allPass(s[0], in[2 * k] * 1024, 41246);
    const int32_t odd = allPass(s[1], in[2 * k + 1] * 1024, 10788);
    outL[k] = int16_t(sat16(rshiftRound(add32(odd, even), 11)));
    outH[k] = int16_t(sat16(rshiftRound(sub32(odd, even), 11)));
  }
}

}  // namespace

void silkVAD::noiseLevels(const int32_t* px) {
  int32_t least = 0;
  if (counter < 1000) least = 32767 / ((counter++ >> 4) + 1);
  for (int k = 0; k < 4; k++) {
    const int32_t energy = addPosSat32(px[k], 50 / (k + 1));
    const int32_t inverse = INT32_MAX / energy;
    int32_t coef = smulwb(smulww(inverse, nl[k]), 2048);
    if (energy > 8 * nl[k])
      coef = 128;
    else if (energy < nl[k])
      coef = 1024;
    invNL[k] = smlawb(invNL[k], inverse - invNL[k], std::max(coef, least));
    nl[k] = std::min(INT32_MAX / invNL[k], 16777215);
  }
}

silkVAD::Result silkVAD::run(std::span<const int16_t> in, int fsKHz) {
  const int frameLen = int(in.size());
  int16_t low[silkMaxFrame / 2], band[4][silkMaxFrame / 2];
  anaFiltBank1(in.data(), anaState, low, band[3], frameLen);
  anaFiltBank1(low, anaState1, low, band[2], frameLen / 2);
  anaFiltBank1(low, anaState2, band[0], band[1], frameLen / 4);

  // The lowest band loses what is too low to hear.
  int16_t* const x = band[0];
  int16_t before = hpState;
  for (int i = 0; i < frameLen / 8; i++) {
    const int16_t half = int16_t(x[i] >> 1);
    x[i] = int16_t(half - before);
    before = half;
  }
  hpState = before;

  int32_t energy[4];
  for (int b = 0; b < 4; b++) {
    const int quarter = (frameLen >> std::min(4 - b, 3)) / 4;
    energy[b] = xnrgSubfr[b];
    for (int s = 0; s < 4; s++) {
      int32_t sum = 0;
      for (int i = s * quarter; i < (s + 1) * quarter; i++)
        sum += (band[b][i] >> 3) * (band[b][i] >> 3);
      energy[b] = addPosSat32(energy[b], s < 3 ? sum : sum >> 1);
      xnrgSubfr[b] = sum;
    }
  }
  noiseLevels(energy);

  int32_t ratio[4], sumSquared = 0, tilt = 0, power = 0;
  for (int b = 0; b < 4; b++) {
    const int32_t speech = energy[b] - nl[b];
    power += (b + 1) * (speech >> 4);
    ratio[b] = 256;
    if (speech <= 0) continue;
    ratio[b] =
        energy[b] < 1 << 23 ? (energy[b] << 8) / (nl[b] + 1) : energy[b] / ((nl[b] >> 8) + 1);
    int32_t snr = lin2log(ratio[b]) - 1024;
    sumSquared += smulbb(snr, snr);
    if (speech < 1 << 20) snr = smulwb(sqrtApprox(speech) << 6, snr);
    tilt += smulwb(tiltWeights[b], snr);
  }
  const int16_t snrDBQ7 = int16_t(3 * sqrtApprox(sumSquared / 4));
  int32_t activity = sigmQ15(smulwb(45000, snrDBQ7) - 128);

  // What is hardly louder than its noise is less sure.
  if (frameLen == 20 * fsKHz) power >>= 1;
  if (power <= 0)
    activity >>= 1;
  else if (power < 16384)
    activity = smulwb(32768 + sqrtApprox(power << 16), activity);

  Result r;
  r.speechQ8 = std::min(activity >> 7, 255);
  r.tiltQ15 = (sigmQ15(tilt) - 16384) * 2;
  int32_t smoothing = smulwb(4096, smulwb(activity, activity));
  if (frameLen == 10 * fsKHz) smoothing >>= 1;
  for (int b = 0; b < 4; b++) {
    nrgRatioSmthQ8[b] = smlawb(nrgRatioSmthQ8[b], ratio[b] - nrgRatioSmthQ8[b], smoothing);
    const int32_t snr = 3 * (lin2log(nrgRatioSmthQ8[b]) - 1024);
    r.qualityQ15[b] = sigmQ15((snr - 2048) >> 4);
  }
  return r;
}

}  // namespace zoruduzo::opus
