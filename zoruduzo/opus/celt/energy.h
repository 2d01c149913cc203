// The energy of each band and channel, in log2 units above celtEMeans, at channel * 21 + band. It
// comes in three parts of a frame: coarse steps of 6 dB, finer ones, and one more bit for
// some bands when the frame has bits left.
#pragma once

#include "zoruduzo/opus/celt/alloc.h"

namespace zoruduzo::opus {

// All take the bands from `start` to `end` - 1 of c channels. `old` holds the energies of the
// frame before when the first one is called, and in the end those of this frame.
void unquantCoarseEnergy(int start, int end, float* old, bool intra, ecDec& dec, int c, int lm);
void unquantFineEnergy(int start, int end, float* old, const celtBandInts& fineQuant, ecDec& dec,
                       int c);
void unquantEnergyFinalise(int start, int end, float* old, const celtBandInts& fineQuant,
                           const celtBandInts& finePriority, int bitsLeft, ecDec& dec, int c);

}  // namespace zoruduzo::opus
