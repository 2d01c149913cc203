// The kernel's own devices. coresetup() puts them into Devtab in this order.
#pragma once

#include "pkg/kern/dev.h"

namespace kern {

extern const Dev rootdevtab;     // #/
extern const Dev consdevtab;     // #c
extern const Dev pipedevtab;     // #|
extern const Dev ssldevtab;      // #D
extern const Dev tlsdevtab;      // #a
extern const Dev mousedevtab;    // #m
extern const Dev drawdevtab;     // #i
extern const Dev ipdevtab;       // #I
extern const Dev fsdevtab;       // #U
extern const Dev mntdevtab;      // #M
extern const Dev lfddevtab;      // #L
extern const Dev audiodevtab;    // #A
extern const Dev kbddevtab;      // #b
extern const Dev cmddevtab;      // #C
extern const Dev envdevtab;      // #e
extern const Dev dupdevtab;      // #d
extern const Dev srvdevtab;      // #s
extern const Dev devicesdevtab;  // #N
extern const Dev sddevtab;       // #S

// A write to a pipe that hands over the block itself. The pipe has it before this waits.
int64_t Pipepass(Chan& c, BlockRef b);

}  // namespace kern
