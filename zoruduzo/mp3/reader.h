// The stream of an MPEG audio file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::mp3 {

// Reads the whole source. The stream is Parted: files that were joined may differ in their sample
// rates.
format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source);

}  // namespace zoruduzo::mp3
