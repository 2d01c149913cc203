// What a desktop with a mouse has no use for: fingers and remote controls.

#include "pkg/screen/kscreen.h"

namespace screen {

void screen::gesture(const Event&, Time) {}
std::optional<sample> screen::resting() { return {}; }
void screen::remoteinput(const runtime::RemoteEvent&, Time) {}
bool screen::padmode() { return false; }
void screen::padstart() {}

}  // namespace screen
