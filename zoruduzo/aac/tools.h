// From a channel's quantised values to its spectrum.
#pragma once

#include <cstdint>

#include "zoruduzo/aac/channel.h"

namespace zoruduzo::aac {

// Fills `c.spec`, once; 32768 is full scale. Noise comes from a generator whose state is `rnd`, so
// the order of calls tells what each band gets.
void dequant(Channel& c, uint32_t& rnd);

// Joint stereo of a pair with common windows, both dequantised. `msMask`: 0 none, 1 the bands of
// `ms`, 2 all.
void stereo(Channel& left, Channel& right, int msMask, const Bands<bool>& ms);

// Temporal noise shaping, for a channel that has it.
void tns(Channel& c, const Config& cfg);

}  // namespace zoruduzo::aac
