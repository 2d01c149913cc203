// Writes any sound as an Ogg Vorbis file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::vorbis {

// 1 to 8 channels of 2000 to 192000 Hz. Uses Quality (1 to 10, else 4), Bitrate, which the file
// has on average, and Tags. The sink gets the whole file at the end.
format::Err Encode(format::ByteSink& w, format::Stream& s, const format::Options& o);

}  // namespace zoruduzo::vorbis
