// Which mode suits speech: it depends on the rate, on how much lies above 8 kHz, where SILK hears
// nothing, and on how far the channels differ.
#pragma once

#include <deque>
#include <vector>

#include "zoruduzo/opus/packet.h"

namespace zoruduzo::opus {

// Sound in blocks of whole frames, as it came: a long one is not copied again and again to make
// room.
using Blocks = std::deque<std::vector<float>>;

// Of interleaved sound at 48 kHz, one or two channels.
Mode chooseMode(const Blocks& sound, int channels, int64_t bitrate);

}  // namespace zoruduzo::opus
