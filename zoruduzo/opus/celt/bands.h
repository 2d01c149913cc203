// The spectrum's shape in each band of a frame, decoded: unit vectors, which the energies then
// scale.
#pragma once

#include <cstdint>

#include "zoruduzo/opus/celt/alloc.h"

namespace zoruduzo::opus {

// One byte for each band and channel, at band * c + channel: bit k is set when short block k of
// the band got anything.
using celtMasks = std::array<uint8_t, 2 * celtBands>;

struct celtShapes {
  int start, end;  // bands
  int lm, c;
  bool shortBlocks;
  int spread;
  celtBandInts tfRes;  // changes between time and frequency
  int totalBits;       // eighths, of the whole frame
  bool noInvert;       // leave out the phase inversion of intensity stereo
};

// x has c * (120 << lm) lines, one channel after the other. `seed` runs on with the noise.
void quantAllBands(const celtShapes& frame, const celtAlloc& alloc, float* x, celtMasks& masks,
                   ecDec& dec, uint32_t& seed);

// Short blocks that got nothing, next to others that did, would be heard as holes: fills them with
// noise no louder than the frames before, whose energies are `prev1` and `prev2`.
void antiCollapse(const celtShapes& frame, const celtBandInts& pulses, float* x,
                  const celtMasks& masks, const float* logE, const float* prev1, const float* prev2,
                  uint32_t seed);

// Scales n values to length `gain`.
void renormalise(float* x, int n, float gain);

// The generator of all noise in CELT, and a sample of it.
constexpr uint32_t celtRand(uint32_t seed) { return 1664525 * seed + 1013904223; }
constexpr float celtNoise(uint32_t seed) { return float(int32_t(seed) >> 20); }

}  // namespace zoruduzo::opus
