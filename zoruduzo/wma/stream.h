// The stream of a WMA file.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo::wma {

// Decodes the whole file once, to know its length.
format::Result<std::unique_ptr<format::Stream>> Decode(std::shared_ptr<format::ByteSource> r);

}  // namespace zoruduzo::wma
