// The stream of an Ogg Vorbis file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::vorbis {

// Of an Ogg file that holds Opus, the stream that the format "opus" makes.
format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> r);

}  // namespace zoruduzo::vorbis
