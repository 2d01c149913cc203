// Writes any sound as an Ogg Vorbis file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::vorbis {

format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o);

}  // namespace zoruduzo::vorbis
