// How the host tells what SDL could not do.
#pragma once

namespace game_runtime {

// Prints "what failed: ", and SDL's reason, as a line to standard error; false.
bool SdlFailed(const char* what);

}  // namespace game_runtime
