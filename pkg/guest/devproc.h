// The process device #p: guest processes as files.
#pragma once

#include "pkg/kern/dev.h"
#include "pkg/kern/proc.h"

namespace guest {

extern const kern::Dev procdevtab;
uint32_t parentpid(kern::Proc& p);  // 0 when it has none

}  // namespace guest
