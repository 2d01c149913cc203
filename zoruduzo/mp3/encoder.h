// Writes a stream as an MP3 file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::mp3 {

// One or two channels of 32000, 44100 or 48000 Hz. Uses Bitrate; without one, a Quality from 1 to
// 10 means a variable rate, and 0 means 128 kbit/s. The sink gets the whole file at the end.
format::Err Encode(format::ByteSink& sink, format::Stream& source, const format::Options& options);

}  // namespace zoruduzo::mp3
