// Where a platform joins the host. A desktop needs none of this: platform_desktop.cpp gives
// the quiet answers, and a phone's or television's layer takes that file's place.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

union SDL_Event;

namespace game_runtime {

class CallBackend;
class CallService;
class DeviceServices;
class VoiceBackend;

bool LaunchedInBackground();
bool AppInBackground();  // asked in each frame after such a launch

// The size of the window that is still to come; false when nobody knows.
bool HeadlessMetrics(int& width, int& height, float& density);

// Lets the system speak while there is no window; false when the host may just sleep.
bool PumpPlatform(double seconds);
void ResumeEventPump();

// Whether the system takes this event for itself, as a television does with its remote.
bool RemoteFiltersEvent(const SDL_Event& event);
void SetRemoteMenuToSystem(bool to_system);

// The system's telephony and voice; null when it has none.
std::unique_ptr<CallBackend> MakeCallBackend(uint32_t platform);
std::unique_ptr<VoiceBackend> MakeVoiceBackend();
// The service that a system started before the program's main, to take a call; or null.
CallService* StartedCallService();

// The machine's own devices; null when there are none.
std::unique_ptr<DeviceServices> MakeDeviceServices();

// Some systems let a program use a folder that the user has chosen only while it runs. A
// bookmark, kept by the program, gives the folder back to the next run.
struct BookmarkResult {
  enum Status { kDone, kNotNeeded, kFailed };
  Status status = kFailed;
  std::vector<uint8_t> bookmark;
  std::string path;     // of a bookmark resolved
  bool stale = false;   // it should be made anew
  std::string message;  // what went wrong, if the system says so
};
BookmarkResult CreateFolderBookmark(const std::string& path);
BookmarkResult ResolveFolderBookmark(std::span<const uint8_t> bookmark);
void StopFolderBookmarkAccess();  // of all that were resolved

}  // namespace game_runtime
