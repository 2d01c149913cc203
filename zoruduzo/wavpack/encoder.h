// Writes a stream as a WavPack file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::wavpack {

// Uses Bits (16) and Quality (1 to 2 fast, 3 to 6, 7 to 8, 9 small). A stream that has
// another length than it says needs a sink that can seek. An empty one gives an empty file.
format::Err Encode(format::ByteSink& sink, format::Stream& source, const format::Options& options);

}  // namespace zoruduzo::wavpack
