// The audio library: its formats, codecs, players and renderers each have a folder.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo {

using format::ErrNotSeekable;

// Registers every file format of the library. Call it once, before the first Lookup.
void init();

}  // namespace zoruduzo
