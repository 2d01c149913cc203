// The codes of WMA Professional.
#pragma once

#include "zoruduzo/wma/standard_tables.h"

namespace zoruduzo::wma {

// Codes for a number and the zeros before it. Symbol 0 is the escape and 1 the end.
struct ProRunTable : CodeTable {
  std::span<const uint16_t> runs, levels;
};

extern const CodeTable proScale;      // steps of the scale factors, from -60 on
extern const ProRunTable proScaleRl;  // changes of scale factors
extern const ProRunTable proCoef[2];  // coefficients

// Four magnitudes at once, the first in the highest 4 bits; the last symbol is the escape to two
// pairs. Of these again the last is the escape to two single ones, and of those the last one has
// its value behind it.
extern const CodeTable proVec4, proVec2, proVec1;
extern const std::span<const uint16_t> proToVec4;
extern const std::span<const uint8_t> proToVec2;

// Where bands end, in Hz.
inline constexpr int proCriticalFreq[28] = {
    100,  200,  300,  400,  510,  630,  770,  920,  1080,  1270,  1480,  1720,  2000,  2320,
    2700, 3150, 3700, 4400, 5300, 6400, 7700, 9500, 12000, 15500, 20675, 28575, 41375, 63875};

}  // namespace zoruduzo::wma
