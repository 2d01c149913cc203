// The audio library: its formats, codecs, players and renderers each have a folder.
#pragma once

#include "zoruduzo/format/format.h"

namespace zoruduzo {

using format::ErrNotSeekable;

}  // namespace zoruduzo
