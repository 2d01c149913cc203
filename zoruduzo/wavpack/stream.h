// The stream of a WavPack file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::wavpack {

format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> source);

}  // namespace zoruduzo::wavpack
