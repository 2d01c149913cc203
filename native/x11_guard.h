// SDL trusts the other programs at an X11 server, and would fall with them.
#pragma once

namespace game_runtime {

// To be called when SDL has its video; elsewhere than on X11 nothing happens.
void GuardAgainstOtherPrograms();

}  // namespace game_runtime
