// The energy of each band and channel, written: the other side of energy.h.
#pragma once

#include "zoruduzo/opus/celt/alloc.h"

namespace zoruduzo::opus {

using celtEnergies = std::array<float, 2 * celtBands>;  // at channel * 21 + band

// All take the bands from `start` to `end` - 1 of c channels. `old` holds the energies of the
// frame before when the first one is called, and then what the decoder has by now of this
// frame. `error` is what the energies have above that.

// `budget` is the frame's size in bits, `bytes` what it has for CELT. An intra frame doesn't need
// the one before; where that costs nothing it is chosen, and `intra` demands it.
void quantCoarseEnergy(int start, int end, const celtEnergies& energies, celtEnergies& old,
                       celtEnergies& error, int budget, ecEnc& enc, int c, int lm, int bytes,
                       bool intra);
void quantFineEnergy(int start, int end, celtEnergies& old, celtEnergies& error,
                     const celtBandInts& fineQuant, ecEnc& enc, int c);
void quantEnergyFinalise(int start, int end, celtEnergies& old, const celtEnergies& error,
                         const celtBandInts& fineQuant, const celtBandInts& finePriority,
                         int bitsLeft, ecEnc& enc, int c);

}  // namespace zoruduzo::opus
