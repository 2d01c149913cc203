// Writes any sound of one or two channels as an Ogg Opus file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::opus {

// Uses Bitrate (64 kbit/s for one channel, 96 for two), Speech and Tags. Quality above 0 asks for
// packets of variable length. The sink gets the whole file at the end.
format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o);

}  // namespace zoruduzo::opus
