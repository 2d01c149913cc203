// The symbols of a frame (RFC 6716, 4.2.7), in their order, and what they mean. Gains, lags and
// frequencies are given as steps from those of the frame before wherever that is cheap, so a frame
// after a loss starts from wrong ones; clamping keeps them in range.
//
// Pulses come in blocks of 16. A block has a count, which is split between its halves, theirs,
// and so on down to single samples. Loud blocks send the low bits of each sample apart.

#include "zoruduzo/opus/silk/channel.h"

namespace zoruduzo::opus {

void silkChannel::decodeIndices(ecDec& dec, int frameIndex, bool lbrr, int condCoding) {
  silkIndices& ix = indices;
  const int type = lbrr || vadFlags[frameIndex] ? dec.icdf(silkTypeOffsetVADICDF, 8) + 2
                                                : dec.icdf(silkTypeOffsetNoVADICDF, 8);
  ix.signalType = int8_t(type >> 1);
  ix.quantOffset = int8_t(type & 1);

  if (condCoding == codeConditionally) {
    ix.gains[0] = int8_t(dec.icdf(silkDeltaGainICDF, 8));
  } else {
    const int high = dec.icdf(silkGainICDF[ix.signalType], 8);
    ix.gains[0] = int8_t(high * 8 + dec.icdf(silkUniform8ICDF, 8));
  }
  for (int k = 1; k < nbSubfr; k++) ix.gains[k] = int8_t(dec.icdf(silkDeltaGainICDF, 8));

  int16_t ecIx[16];
  uint8_t weights[16];
  ix.nlsf[0] = int8_t(dec.icdf(cb->cb1ICDF.data() + (ix.signalType >> 1) * cb->nVectors, 8));
  cb->unpack(ecIx, weights, ix.nlsf[0]);
  for (int i = 0; i < cb->order; i++) {
    int v = dec.icdf(cb->ecICDF.data() + ecIx[i], 8);
    if (v == 0)
      v -= dec.icdf(silkNLSFExtICDF, 8);
    else if (v == 8)
      v += dec.icdf(silkNLSFExtICDF, 8);
    ix.nlsf[i + 1] = int8_t(v - 4);
  }
  ix.nlsfInterpQ2 = int8_t(nbSubfr == 4 ? dec.icdf(silkNLSFInterpICDF, 8) : 4);

  if (ix.signalType == silkVoiced) {
    int delta = 0;
    if (condCoding == codeConditionally && ecPrevSignalType == silkVoiced)
      delta = dec.icdf(silkPitchDeltaICDF, 8);
    if (delta > 0) {
      ix.lagIndex = int16_t(ecPrevLagIndex + delta - 9);
    } else {
      const int high = dec.icdf(silkPitchLagICDF, 8);
      ix.lagIndex = int16_t(high * (fsKHz >> 1) + dec.icdf(pitchLagLowBitsICDF, 8));
    }
    ecPrevLagIndex = ix.lagIndex;
    ix.contourIndex = int8_t(dec.icdf(pitchContourICDF, 8));
    ix.perIndex = int8_t(dec.icdf(silkLTPPerIndexICDF, 8));
    for (int k = 0; k < nbSubfr; k++)
      ix.ltpIndex[k] = int8_t(dec.icdf(silkLTPGainICDF[ix.perIndex], 8));
    ix.ltpScaleIndex = int8_t(condCoding == codeIndependently ? dec.icdf(silkLTPScaleICDF, 8) : 0);
  }
  ecPrevSignalType = ix.signalType;
  ix.seed = int8_t(dec.icdf(silkUniform4ICDF, 8));
}

// ---- Pulses ----

namespace {

// `count` pulses over `size` positions: how many are in the first half, and so on.
template <int size>
void shellDecode(int32_t* out, ecDec& dec, int count) {
  if constexpr (size == 1) {
    *out = count;
  } else {
    if (count == 0) {
      std::fill_n(out, size, 0);
      return;
    }
    const int first = dec.icdf(silkShellICDF(size, count), 8);
    shellDecode<size / 2>(out, dec, first);
    shellDecode<size / 2>(out + size / 2, dec, count - first);
  }
}

}  // namespace

void silkDecodePulses(ecDec& dec, int32_t* pulses, int signalType, int quantOffset,
                      int frameLength) {
  const int blocks = (frameLength + 15) / 16;
  const int level = dec.icdf(silkRateLevelsICDF[signalType >> 1], 8);
  int counts[silkMaxPulses / 16], lowBits[silkMaxPulses / 16];
  for (int i = 0; i < blocks; i++) {
    lowBits[i] = 0;
    counts[i] = dec.icdf(silkPulsesPerBlockICDF[level], 8);
    while (counts[i] == 17) {
      // After ten of them there is no symbol for one more.
      lowBits[i]++;
      counts[i] = dec.icdf(silkPulsesPerBlockICDF[9] + (lowBits[i] == 10), 8);
    }
  }
  for (int i = 0; i < blocks; i++) shellDecode<16>(pulses + 16 * i, dec, counts[i]);
  for (int i = 0; i < blocks; i++) {
    if (lowBits[i] == 0) continue;
    for (int32_t* p = pulses + 16 * i; p < pulses + 16 * (i + 1); p++)
      for (int b = 0; b < lowBits[i]; b++) *p = *p * 2 + dec.icdf(silkLSBICDF, 8);
  }
  for (int i = 0; i < blocks; i++) {
    if (counts[i] == 0 && lowBits[i] == 0) continue;
    const int row = 7 * (quantOffset + 2 * signalType);
    const uint8_t table[] = {silkSignICDF[row + std::min(counts[i], 6)], 0};
    for (int32_t* p = pulses + 16 * i; p < pulses + 16 * (i + 1); p++)
      if (*p > 0 && dec.icdf(table, 8) == 0) *p = -*p;
  }
}

// ---- Parameters ----

void silkChannel::gainsDequant(int32_t* gainQ16, bool conditional) {
  for (int k = 0; k < nbSubfr; k++) {
    if (k == 0 && !conditional) {
      // One packet may not end a loud sound at once.
      lastGainIndex = std::max<int>(indices.gains[0], lastGainIndex - 16);
    } else {
      const int t = indices.gains[k] - 4;
      // Large steps up are twice as large.
      lastGainIndex = t > lastGainIndex + 8 ? 2 * t - 8 : lastGainIndex + t;
    }
    lastGainIndex = std::clamp(lastGainIndex, 0, 63);
    gainQ16[k] = silkGainQ16(lastGainIndex);
  }
}

void silkDecodePitch(int lagIndex, int contourIndex, int* lags, int fsKHz, int nbSubfr) {
  const silkContours contours = silkContoursOf(fsKHz, nbSubfr);
  const int least = 2 * fsKHz, most = 18 * fsKHz;
  for (int k = 0; k < nbSubfr; k++)
    lags[k] = std::clamp(least + lagIndex + contours.at(k, contourIndex), least, most);
}

void silkChannel::decodeParameters(silkControl& ctl, int condCoding) {
  gainsDequant(ctl.gainsQ16, condCoding == codeConditionally);

  int16_t nlsf[16];
  cb->decode(nlsf, indices.nlsf);
  nlsf2a(ctl.predCoefQ12[1], nlsf, lpcOrder);
  if (firstFrameAfterReset) indices.nlsfInterpQ2 = 4;
  if (indices.nlsfInterpQ2 < 4) {
    int16_t first[16];
    nlsfInterpolate(first, prevNLSFQ15, nlsf, indices.nlsfInterpQ2, lpcOrder);
    nlsf2a(ctl.predCoefQ12[0], first, lpcOrder);
  } else {
    std::copy_n(ctl.predCoefQ12[1], lpcOrder, ctl.predCoefQ12[0]);
  }
  std::copy_n(nlsf, lpcOrder, prevNLSFQ15);
  // The past that it predicts from is made up, so the filter is made to forget sooner.
  if (lossCnt)
    for (auto& coefs : ctl.predCoefQ12) bwexpander16({coefs, size_t(lpcOrder)}, 63570);

  if (indices.signalType == silkVoiced) {
    silkDecodePitch(indices.lagIndex, indices.contourIndex, ctl.pitchL, fsKHz, nbSubfr);
    for (int k = 0; k < nbSubfr; k++) {
      const auto& taps = silkLTPVQ[indices.perIndex][size_t(indices.ltpIndex[k])];
      for (int i = 0; i < 5; i++) ctl.ltpCoefQ14[5 * k + i] = int16_t(taps[i] * 128);
    }
    ctl.ltpScaleQ14 = silkLTPScalesQ14[indices.ltpScaleIndex];
  } else {
    std::fill(std::begin(ctl.pitchL), std::end(ctl.pitchL), 0);
    std::fill(std::begin(ctl.ltpCoefQ14), std::end(ctl.ltpCoefQ14), int16_t(0));
    indices.perIndex = 0;
    ctl.ltpScaleQ14 = 0;
  }
}

}  // namespace zoruduzo::opus
