// A desktop starts programs with a window, never sends them to the background, and has no
// remote control.

#include "native/platform.h"

namespace game_runtime {

bool LaunchedInBackground() { return false; }
bool AppInBackground() { return false; }
bool HeadlessMetrics(int&, int&, float&) { return false; }
bool PumpPlatform(double) { return false; }
void ResumeEventPump() {}
bool RemoteFiltersEvent(const SDL_Event&) { return false; }
void SetRemoteMenuToSystem(bool) {}

}  // namespace game_runtime
