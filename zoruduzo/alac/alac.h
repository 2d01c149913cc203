// Apple Lossless in MP4 files: opened and played; `.m4a` files with other sound are the AAC
// reader's.
#pragma once

#include <memory>

#include "zoruduzo/format/format.h"
#include "zoruduzo/internal/mp4/mp4.h"

namespace zoruduzo::alac {

void init();  // registers the format

// The track is one of the source's.
base::Result<std::unique_ptr<format::Stream>> Open(std::shared_ptr<format::ByteSource> source,
                                                   mp4::Track track);

}  // namespace zoruduzo::alac
