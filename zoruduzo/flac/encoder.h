// Writes a stream as a FLAC file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::flac {

// Uses Bits (16), Quality (1 fast, 5, 8 small) and Tags. A sink that cannot seek gets the
// whole file at the end, in one piece.
format::Err Encode(format::ByteSink& sink, format::Stream& source, const format::Options& options);

}  // namespace zoruduzo::flac
