// The symbols of a frame (RFC 6716, 4.2.7) in the order in which a decoder asks for them.
//
// The pulses of a block of 16 are sent as their sum and how it splits in halves. Sums have a
// limit, so loud blocks are halved until they fit, and send the low bits apart. One of nine
// distributions for the sums is chosen for the whole frame, the one that takes the fewest bits.

#include <cmath>
#include <cstdlib>

#include "zoruduzo/opus/silk/encoding.h"

namespace zoruduzo::opus {
namespace {

constexpr int escape = 17;  // in place of a sum: one more low bit

struct Block {
  int magnitude[16];  // without the low bits
  int count = 0;
  int lowBits = 0;

  bool add();
};

// Sums up; false when a part of the block has too many pulses.
bool Block::add() {
  constexpr int most[] = {8, 10, 12, 16};
  int sums[16];
  std::copy_n(magnitude, 16, sums);
  for (int level = 0, n = 8; level < 4; level++, n /= 2)
    for (int i = 0; i < n; i++) {
      sums[i] = sums[2 * i] + sums[2 * i + 1];
      if (sums[i] > most[level]) return false;
    }
  count = sums[0];
  return true;
}

// What the symbols of a table cost, in 1/32 bit.
template <size_t n>
void costs(uint8_t (&out)[n], const uint8_t (&icdf)[n]) {
  int above = 256;
  for (size_t k = 0; k < n; k++) {
    out[k] = uint8_t(std::min(255.0, std::round(-32 * std::log2((above - icdf[k]) / 256.0))));
    above = icdf[k];
  }
}

struct RateCosts {
  uint8_t level[2][9], count[9][18];
  RateCosts() {
    for (int voiced = 0; voiced < 2; voiced++) costs(level[voiced], silkRateLevelsICDF[voiced]);
    for (int k = 0; k < 9; k++) costs(count[k], silkPulsesPerBlockICDF[k]);
  }
};

template <int size>
int shellEncode(ecEnc& enc, const int* p, int count) {
  if constexpr (size > 1) {
    if (count == 0) return 0;
    int first = 0;
    for (int i = 0; i < size / 2; i++) first += p[i];
    enc.icdf(first, silkShellICDF(size, count), 8);
    shellEncode<size / 2>(enc, p, first);
    shellEncode<size / 2>(enc, p + size / 2, count - first);
  }
  return count;
}

void encodeSilkPulses(ecEnc& enc, const int8_t* pulses, int signalType, int quantOffset,
                      int frameLength) {
  static const RateCosts cost;
  int8_t padded[silkMaxPulses] = {};
  std::copy_n(pulses, frameLength, padded);
  const int n = (frameLength + 15) / 16;
  Block blocks[silkMaxPulses / 16];
  for (int b = 0; b < n; b++) {
    for (int i = 0; i < 16; i++) blocks[b].magnitude[i] = std::abs(padded[16 * b + i]);
    while (!blocks[b].add()) {
      blocks[b].lowBits++;
      for (int& m : blocks[b].magnitude) m >>= 1;
    }
  }

  const int voiced = signalType >> 1;
  int level = 0, least = INT32_MAX;
  for (int k = 0; k < 9; k++) {
    int bits = cost.level[voiced][k];
    for (int b = 0; b < n; b++) bits += cost.count[k][blocks[b].lowBits ? escape : blocks[b].count];
    if (bits < least) least = bits, level = k;
  }
  enc.icdf(level, silkRateLevelsICDF[voiced], 8);

  for (int b = 0; b < n; b++) {
    const uint8_t* table = silkPulsesPerBlockICDF[level];
    for (int i = 0; i < blocks[b].lowBits; i++) {
      enc.icdf(escape, table, 8);
      table = silkPulsesPerBlockICDF[9];
    }
    enc.icdf(blocks[b].count, table, 8);
  }
  for (int b = 0; b < n; b++) shellEncode<16>(enc, blocks[b].magnitude, blocks[b].count);
  for (int b = 0; b < n; b++)
    for (int i = 0; i < 16; i++)
      for (int bit = blocks[b].lowBits - 1; bit >= 0; bit--)
        enc.icdf(std::abs(padded[16 * b + i]) >> bit & 1, silkLSBICDF, 8);
  for (int b = 0; b < n; b++) {
    if (blocks[b].count == 0 && blocks[b].lowBits == 0) continue;
    const int row = 7 * (2 * signalType + quantOffset);
    const uint8_t table[] = {silkSignICDF[row + std::min(blocks[b].count, 6)], 0};
    for (int i = 0; i < 16; i++)
      if (const int8_t v = padded[16 * b + i]) enc.icdf(v > 0, table, 8);
  }
}

}  // namespace

void writeFrame(ecEnc& enc, silkChannel& m, const int8_t* pulses, bool vad, int cond) {
  const silkIndices& ix = m.indices;
  const int type = 2 * ix.signalType + ix.quantOffset;
  if (vad)
    enc.icdf(type - 2, silkTypeOffsetVADICDF, 8);
  else
    enc.icdf(type, silkTypeOffsetNoVADICDF, 8);

  if (cond == codeConditionally) {
    enc.icdf(ix.gains[0], silkDeltaGainICDF, 8);
  } else {
    enc.icdf(ix.gains[0] >> 3, silkGainICDF[ix.signalType], 8);
    enc.icdf(ix.gains[0] & 7, silkUniform8ICDF, 8);
  }
  for (int k = 1; k < m.nbSubfr; k++) enc.icdf(ix.gains[k], silkDeltaGainICDF, 8);

  int16_t ecIx[16];
  uint8_t weights[16];
  enc.icdf(ix.nlsf[0], m.cb->cb1ICDF.data() + (ix.signalType >> 1) * m.cb->nVectors, 8);
  m.cb->unpack(ecIx, weights, ix.nlsf[0]);
  for (int i = 0; i < m.cb->order; i++) {
    const int v = ix.nlsf[i + 1];
    enc.icdf(std::clamp(v, -4, 4) + 4, m.cb->ecICDF.data() + ecIx[i], 8);
    if (std::abs(v) >= 4) enc.icdf(std::abs(v) - 4, silkNLSFExtICDF, 8);
  }
  if (m.nbSubfr == 4) enc.icdf(ix.nlsfInterpQ2, silkNLSFInterpICDF, 8);

  if (ix.signalType == silkVoiced) {
    bool absolute = true;
    if (cond == codeConditionally && m.ecPrevSignalType == silkVoiced) {
      const int delta = ix.lagIndex - m.ecPrevLagIndex;
      absolute = delta < -8 || delta > 11;
      enc.icdf(absolute ? 0 : delta + 9, silkPitchDeltaICDF, 8);
    }
    if (absolute) {
      enc.icdf(ix.lagIndex / (m.fsKHz / 2), silkPitchLagICDF, 8);
      enc.icdf(ix.lagIndex % (m.fsKHz / 2), m.pitchLagLowBitsICDF, 8);
    }
    m.ecPrevLagIndex = ix.lagIndex;
    enc.icdf(ix.contourIndex, m.pitchContourICDF, 8);
    enc.icdf(ix.perIndex, silkLTPPerIndexICDF, 8);
    for (int k = 0; k < m.nbSubfr; k++) enc.icdf(ix.ltpIndex[k], silkLTPGainICDF[ix.perIndex], 8);
    if (cond == codeIndependently) enc.icdf(ix.ltpScaleIndex, silkLTPScaleICDF, 8);
  }
  m.ecPrevSignalType = ix.signalType;
  enc.icdf(ix.seed, silkUniform4ICDF, 8);
  encodeSilkPulses(enc, pulses, ix.signalType, ix.quantOffset, m.frameLength);
}

}  // namespace zoruduzo::opus
