// What the files of the compositing engine share.
#pragma once

#include "pkg/memdraw/memdraw.h"

namespace memdraw {

// Draws with any operator between images of any formats.
void alphadraw(const Memdrawparam& par);

// Fills total bytes with repetitions of the first `unit` bytes.
void repeat(uint8_t* p, int64_t unit, int64_t total);

}  // namespace memdraw
