// A desktop starts programs with a window, never sends them to the background, has no remote
// control, no telephone and no devices but cameras, and lets a program return to any folder.

#include "native/platform.h"

#include "native/calls/call_service.h"
#include "native/calls/voice_service.h"
#include "native/requests/device_services.h"

namespace game_runtime {

bool LaunchedInBackground() { return false; }
bool AppInBackground() { return false; }
bool HeadlessMetrics(int&, int&, float&) { return false; }
bool PumpPlatform(double) { return false; }
void ResumeEventPump() {}
bool RemoteFiltersEvent(const SDL_Event&) { return false; }
void SetRemoteMenuToSystem(bool) {}

std::unique_ptr<CallBackend> MakeCallBackend(uint32_t) { return nullptr; }
std::unique_ptr<VoiceBackend> MakeVoiceBackend() { return nullptr; }
CallService* StartedCallService() { return nullptr; }
std::unique_ptr<DeviceServices> MakeDeviceServices() { return nullptr; }

BookmarkResult CreateFolderBookmark(const std::string&) { return {BookmarkResult::kNotNeeded}; }
BookmarkResult ResolveFolderBookmark(std::span<const uint8_t>) {
  return {BookmarkResult::kNotNeeded};
}
void StopFolderBookmarkAccess() {}

}  // namespace game_runtime
