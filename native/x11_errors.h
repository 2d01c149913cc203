// X11 ends a program when one of its requests fails.
#pragma once

namespace game_runtime {

// From here on another program's window may vanish at any time. To be called when SDL has its
// video; elsewhere than on X11 nothing happens.
void OutliveOtherWindows();

}  // namespace game_runtime
