// Writes any sound of one or two channels as an Ogg Opus file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::opus {

// Quality above 0 asks for packets of variable length.
format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o);

}  // namespace zoruduzo::opus
