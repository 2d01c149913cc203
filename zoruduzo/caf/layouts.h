// The orders of channels that CAF files name by a tag.
#pragma once

#include <cstdint>
#include <vector>

namespace zoruduzo::caf {

// The numbers are those of the bits in a channel mask.
enum Speaker {
  none = -1,
  sL,    // front left
  sR,    // front right
  sC,    // front centre
  sLFE,  // low frequencies
  sRls,  // back left
  sRrs,  // back right
  sLc,   // front left of centre
  sRc,   // front right of centre
  sCs,   // back centre
  sLs,   // side left
  sRs,   // side right
  sTs,   // top centre
  sVhl,  // top front left
  sVhc,  // top front centre
  sVhr,  // top front right
  sRlt,  // top back left
  sRlc,  // top back centre
  sRrt,  // top back right
  kSpeakers,
};

// The speakers of a tag's channels, in their order; none for a tag that is not known.
std::vector<Speaker> tagLayout(uint32_t tag);

}  // namespace zoruduzo::caf
