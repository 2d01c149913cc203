// How a CELT frame spends its bits: a budget for the shape of each band, bits for its finer
// energy, and how many bands are coded at all. Decoder and encoder call the same function; the
// few decisions that travel in the frame are read from one coder or written to the other.
//
//   celtAlloc a;                       // decoding
//   computeAllocation(a, start, end, offsets, caps, trim, bits, c, lm, &dec);
//
//   celtAlloc a{.intensity = wanted, .dualStereo = dual, .enc = &enc, .prev = lastCoded};
//   computeAllocation(a, start, end, offsets, caps, trim, bits, c, lm, nullptr);
//
// Bits are eighths wherever nothing else is said.
#pragma once

#include <array>

#include "zoruduzo/opus/celt/tables.h"
#include "zoruduzo/opus/range/range.h"

namespace zoruduzo::opus {

using celtBandInts = std::array<int, celtBands>;

struct celtAlloc {
  celtBandInts pulses{};        // for the band's shape, all channels together
  celtBandInts ebits{};         // whole bits of fine energy a channel, 0 to 8
  celtBandInts finePriority{};  // 0 or 1: when the band gets what is left at the frame's end
  int intensity = 0;            // the first band in intensity stereo; an encoder's wish, lowered
  int dualStereo = 0;           // an encoder's wish, 0 when it can't be
  int balance = 0;              // bits above the caps, for the bands' shapes
  int codedBands = 0;           // one past the last band that is not skipped
  ecEnc* enc = nullptr;         // set to encode
  int prev = 0;                 // for an encoder: codedBands of the frame before

  // What the shape of a band may take when the frame has `left` and the bands below have left over
  // `over`.
  int bandBits(int band, int over, int left) const {
    if (band >= codedBands) return 0;
    const int share = pulses[size_t(band)] + over / std::min(3, codedBands - band);
    return std::max(0, std::min({16383, left, share}));
  }
};

// `offsets` are boosts and `caps` upper limits of the bands from `start` to `end` - 1, `total`
// the bits there are, `c` the channels. `dec` is read when a.enc is not set.
void computeAllocation(celtAlloc& a, int start, int end, const celtBandInts& offsets,
                       const celtBandInts& caps, int allocTrim, int total, int c, int lm,
                       ecDec* dec);

// The limits of all bands.
celtBandInts celtCaps(int c, int lm);

// A step of a band's boost, for `width` lines in all channels.
constexpr int boostUnit(int width) { return std::min(8 * width, std::max(48, width)); }

// ---- The shape of a band as pulses; lm may be -1, for half of a 2.5 ms band ----

// An index q stands for pulsesOf(q) pulses.
constexpr int pulsesOf(int q) { return q < 8 ? q : (8 + (q & 7)) << ((q >> 3) - 1); }

// Row of a band: the highest q, then the cost of each q from 1 on, less one.
inline const uint8_t* pulseCosts(int band, int lm) {
  return celtCacheBits50 + celtCacheIndex50[celtBands * (lm + 1) + band];
}
inline int costOf(const uint8_t* row, int q) { return q == 0 ? 0 : row[q] + 1; }

// The q whose cost is nearest to `bits`.
int bits2pulses(int band, int lm, int bits);
// Whether a part of n lines has more bits than one pulse vector takes, so that it is cut in half.
inline bool isCut(int band, int lm, int n, int bits) {
  if (lm == -1 || n <= 2) return false;
  const uint8_t* row = pulseCosts(band, lm);
  return bits > row[row[0]] + 12;
}
// The pulses for `bits`, or as many as `remaining` has room for; they are paid from there.
int takePulses(int band, int lm, int bits, int& remaining);

}  // namespace zoruduzo::opus
