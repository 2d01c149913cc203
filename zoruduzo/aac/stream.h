// The streams of files with AAC.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::aac {

// `.aac` files. Reads the whole source.
format::Result<std::unique_ptr<format::Stream>> DecodeADTS(
    std::shared_ptr<format::ByteSource> source);

// `.m4a`, `.mp4` and `.mov` files; those with ALAC too. Reads the sound as it plays.
format::Result<std::unique_ptr<format::Stream>> DecodeMP4(
    std::shared_ptr<format::ByteSource> source);

}  // namespace zoruduzo::aac
