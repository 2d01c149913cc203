// Which mode suits speech: it depends on the rate, on how much lies above 8 kHz, where SILK hears
// nothing, and on how far the channels differ.
#pragma once

#include <span>

#include "zoruduzo/opus/packet.h"

namespace zoruduzo::opus {

// Of interleaved sound at 48 kHz, one or two channels.
Mode chooseMode(std::span<const float> pcm, int channels, int64_t bitrate);

}  // namespace zoruduzo::opus
