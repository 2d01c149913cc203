// Stands in for the mount driver until it is linked: mounts are refused. Delete
// this file with the first version of the driver.

#include "pkg/kern/sys.h"

namespace kern {

[[gnu::weak]] ChanRef Mntattach(Chan&, Chan*, std::string_view, int) { Error("mount/attach disallowed"); }
[[gnu::weak]] void Muxclose(Mnt*) {}

}  // namespace kern
