// The spectrum's shape in each band of a frame, written: the other side of bands.h.
#pragma once

#include "zoruduzo/opus/celt/bands.h"
#include "zoruduzo/opus/celt/energyenc.h"

namespace zoruduzo::opus {

// x has frame.c * (120 << frame.lm) lines, one channel after the other, with each band a unit
// vector, and `bandE` their lengths before. What is left in x is of no use.
void quantAllBandsEnc(const celtShapes& frame, const celtAlloc& alloc, float* x,
                      const celtEnergies& bandE, ecEnc& enc);

}  // namespace zoruduzo::opus
