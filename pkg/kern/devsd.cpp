// The storage device, of a system that has no disks of its own: an empty control
// file, for programs that look for one.

#include "pkg/kern/devtab.h"
#include "pkg/kern/kern.h"

namespace kern {

enum { Qdir, Qctl };
static constexpr Dirtab sddir[] = {
    {".", {.Path = Qdir, .Type = QTDIR}, 0, DMDIR | 0555},
    {"sdctl", {.Path = Qctl}, 0, 0444},
};

static ChanRef sdopen(ChanRef c, int omode) { return Devopen(std::move(c), omode, sddir, Devgen); }
static int64_t sdread(Chan& c, Buffer buf, int64_t) {
  return Isdir(c) ? Devdirread(c, buf, sddir, Devgen) : 0;
}

const Dev sddevtab = {
    .Dc = 'S',
    .Name = "sd",
    .Tab = sddir,
    .Open = sdopen,
    .Read = sdread,
};

}  // namespace kern
