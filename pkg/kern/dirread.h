// Reading directories as processes see them: unions and mount points included.
#pragma once

#include <optional>

#include "pkg/kern/dev.h"

namespace kern {

// Reads whole entries from an open directory: at the channel's own offset, or at
// `offset`, which is 0 or that same one. Offset 0 starts again. 0 is the end.
int64_t Dirread(Chan& c, Buffer buf, std::optional<int64_t> offset);

}  // namespace kern
