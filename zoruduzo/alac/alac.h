// Apple Lossless in MP4 files. The AAC reader opens these files, and hands over the tracks that are
// coded so.
#pragma once

#include <memory>

#include "zoruduzo/format/format.h"
#include "zoruduzo/internal/mp4/mp4.h"

namespace zoruduzo::alac {

// The track is one of the source's.
base::Result<std::unique_ptr<format::Stream>> Open(std::shared_ptr<format::ByteSource> source,
                                                   mp4::Track track);

}  // namespace zoruduzo::alac
