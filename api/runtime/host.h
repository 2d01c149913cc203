// The way from the application to the native host: requests, questions with their
// answers, and what the host last said of itself.
//
// Any task may post and ask. The host takes the whole queue once per step.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "api/include/game_api.h"
#include "api/runtime/raw_input.h"
#include "base/error.h"
#include "base/sync.h"

namespace runtime {

enum Capability : uint64_t {
  CapabilityTexturedRender = GAME_CAPABILITY_RENDER,
  CapabilityAudioEvents = GAME_CAPABILITY_AUDIO,
  CapabilityAudioService = GAME_CAPABILITY_AUDIO_SERVICE,
  CapabilityAssetFiles = GAME_CAPABILITY_ASSETS,
  CapabilityFramebuffer = GAME_CAPABILITY_FRAMEBUFFERS,
  CapabilityRawInput = GAME_CAPABILITY_RAW_INPUT,
  CapabilityClipboard = GAME_CAPABILITY_CLIPBOARD,
  CapabilityCursor = GAME_CAPABILITY_CURSOR,
  CapabilityWindowControl = GAME_CAPABILITY_WINDOW_CONTROL,
  CapabilityHostArguments = GAME_CAPABILITY_HOST_ARGUMENTS,
  CapabilityAutomation = GAME_CAPABILITY_AUTOMATION,
  CapabilityFileDialogs = GAME_CAPABILITY_FILE_DIALOGS,
  CapabilitySystemTheme = GAME_CAPABILITY_SYSTEM_THEME,
  CapabilityTouchInput = GAME_CAPABILITY_TOUCH_INPUT,
  CapabilitySafeArea = GAME_CAPABILITY_SAFE_AREA,
  CapabilitySoftKeyboard = GAME_CAPABILITY_SOFT_KEYBOARD,
  CapabilityTextEditing = GAME_CAPABILITY_TEXT_EDITING,
  CapabilityPinch = GAME_CAPABILITY_PINCH,
  CapabilityFold = GAME_CAPABILITY_FOLD,
  CapabilityExternalDisplay = GAME_CAPABILITY_EXTERNAL_DISPLAY,
  CapabilityRemote = GAME_CAPABILITY_REMOTE,
  CapabilitySystemCursor = GAME_CAPABILITY_SYSTEM_CURSOR,
  CapabilityPointerMotion = GAME_CAPABILITY_POINTER_MOTION,
  CapabilityGameTextures = GAME_CAPABILITY_GAME_TEXTURES,
  CapabilityGeometry = GAME_CAPABILITY_GEOMETRY,
  CapabilityPause = GAME_CAPABILITY_PAUSE,
  CapabilitySteering = GAME_CAPABILITY_STEERING,
  CapabilityVirtualSafeArea = GAME_CAPABILITY_VIRTUAL_SAFE_AREA,
  CapabilityFitWindow = GAME_CAPABILITY_FIT_WINDOW,
  CapabilityNotifications = GAME_CAPABILITY_NOTIFICATIONS,
  CapabilityLocation = GAME_CAPABILITY_LOCATION,
  CapabilityCamera = GAME_CAPABILITY_CAMERA,
  CapabilityDepth = GAME_CAPABILITY_DEPTH,
  CapabilitySensors = GAME_CAPABILITY_SENSORS,
  CapabilityTorch = GAME_CAPABILITY_TORCH,
  CapabilityVoice = GAME_CAPABILITY_VOICE,
  CapabilityCalls = GAME_CAPABILITY_CALLS,
  CapabilityVoIPPush = GAME_CAPABILITY_VOIP_PUSH,
  CapabilityDepthGeometry = GAME_CAPABILITY_DEPTH_GEOMETRY,
  CapabilityDepthMesh = GAME_CAPABILITY_DEPTH_MESH,
  CapabilityDepthMeshIndexed = GAME_CAPABILITY_DEPTH_MESH_INDEXED,
  CapabilityBodyMesh = GAME_CAPABILITY_DEPTH_BODY_MESH,
  CapabilitySkinnedMesh = GAME_CAPABILITY_DEPTH_SKINNED_MESH,
  CapabilityTileColours = GAME_CAPABILITY_TILE_COLOURS,
};

enum HostRequestKind : uint32_t {
  HostSetTitle = GAME_REQUEST_SET_TITLE,
  HostSetWindowSize = GAME_REQUEST_SET_WINDOW_SIZE,
  HostSetWindowPosition = GAME_REQUEST_SET_WINDOW_POSITION,
  HostSetMinimumSize = GAME_REQUEST_SET_MINIMUM_SIZE,
  HostSetFullscreen = GAME_REQUEST_SET_FULLSCREEN,
  HostShowWindow = GAME_REQUEST_SHOW_WINDOW,
  HostSetCursor = GAME_REQUEST_SET_CURSOR,
  HostResetCursor = GAME_REQUEST_RESET_CURSOR,
  HostWarpMouse = GAME_REQUEST_WARP_MOUSE,
  HostSetClipboard = GAME_REQUEST_SET_CLIPBOARD,
  HostGetClipboard = GAME_REQUEST_GET_CLIPBOARD,
  HostQuit = GAME_REQUEST_QUIT,
  HostSetTextInput = GAME_REQUEST_SET_TEXT_INPUT,
  HostInjectInput = GAME_REQUEST_INJECT_INPUT,
  HostReadback = GAME_REQUEST_READBACK,
  HostChooseFolder = GAME_REQUEST_CHOOSE_FOLDER,
  HostCreateBookmark = GAME_REQUEST_CREATE_BOOKMARK,
  HostResolveBookmark = GAME_REQUEST_RESOLVE_BOOKMARK,
  HostSetSurfaceDisplay = GAME_REQUEST_SET_SURFACE_DISPLAY,
  HostSetRemoteMenu = GAME_REQUEST_SET_REMOTE_MENU,
  HostSetSystemCursor = GAME_REQUEST_SET_SYSTEM_CURSOR,
  HostPostNotification = GAME_REQUEST_POST_NOTIFICATION,
  HostGetLocation = GAME_REQUEST_GET_LOCATION,
  HostListCameras = GAME_REQUEST_LIST_CAMERAS,
  HostTakePhoto = GAME_REQUEST_TAKE_PHOTO,
  HostGetDepth = GAME_REQUEST_GET_DEPTH,
  HostListSensors = GAME_REQUEST_LIST_SENSORS,
  HostReadSensor = GAME_REQUEST_READ_SENSOR,
  HostSetTorch = GAME_REQUEST_SET_TORCH,
};

// What the fields of each kind mean is said in game_api.h.
struct HostRequest {
  HostRequestKind Kind{};
  uint32_t RequestID = 0;  // given by Host::Ask; 0: no answer is expected
  uint32_t Flags = 0;
  int32_t X = 0, Y = 0;
  uint32_t Width = 0, Height = 0;
  int32_t Value = 0;
  uint32_t Format = 0;
  std::string Payload = {};
};

inline constexpr size_t MaxHostRequests = 1024;
inline constexpr size_t MaxHostRequestBytes = 16 << 20;

inline constexpr base::ErrorValue ErrHostUnsupported{"host does not support this request"};
inline constexpr base::ErrorValue ErrHostQueueFull{"host request queue is full"};
inline constexpr base::ErrorValue ErrHostClosed{"host connection closed"};
inline constexpr base::ErrorValue ErrHostTimeout{"host did not answer"};
inline constexpr base::ErrorValue ErrHostFailed{"host request failed"};

// An answer that reports a failure carries both: the record has the host's message.
struct Answered {
  RawInput record;
  Err err;
};

struct Taken {
  std::vector<HostRequest> requests;
  size_t count = 0, bytes = 0;  // what is queued, taken or not
  bool ok = true;
};

// What the host last reported of its surroundings.
struct HostState {
  SystemTheme Theme = ThemeUnknown;
  std::optional<Rect> SafeArea;
  bool KeyboardShown = false;
  Rect Keyboard;
  std::optional<runtime::Fold> Fold;
  std::map<uint32_t, ExternalDisplay> Displays;  // the connected ones, by id
};

class Host {
 public:
  explicit Host(uint64_t caps) : caps_(caps) {}

  bool Has(uint64_t caps) const { return (caps_ & caps) == caps; }  // all of them

  // Requests. Each fails with ErrHostUnsupported when the host lacks the capability,
  // with ErrHostQueueFull or with ErrHostClosed; nothing is queued then. A request
  // that sets something replaces a queued one for the same thing.
  Err SetTitle(std::string_view title);
  Err SetWindowSize(uint32_t width, uint32_t height);
  Err SetWindowPosition(int32_t x, int32_t y);
  Err SetMinimumSize(uint32_t width, uint32_t height);
  Err SetFullscreen(bool on);
  Err ToggleFullscreen();
  Err ShowWindow(bool show);
  Err Quit(int32_t code);
  // 16x16 pixels, two bytes a row, the leftmost pixel in the highest bit: image 1 is
  // black, mask 1 is drawn.
  Err SetCursorMono16(std::span<const uint8_t, 32> image, std::span<const uint8_t, 32> mask,
                      int32_t hotX, int32_t hotY);
  Err ResetCursor();
  Err WarpMouse(int32_t x, int32_t y);
  Err SetClipboard(std::string_view text);
  Err SetTextInput(bool on);
  Err SetTextInputPlain(bool on);  // without correction or capitals, where the host can
  Err SetSurfaceDisplay(uint32_t surface, uint32_t display);
  Err SetRemoteMenuToSystem(bool on);

  // Questions wait for the answer, so never ask on the host's own thread. With no
  // time-out (zero or less) they wait until the answer comes or the Host is closed.
  Result<std::string> Clipboard(std::chrono::nanoseconds timeout);
  Answered Ask(uint64_t cap, HostRequest request, std::chrono::nanoseconds timeout);

  HostState State() const;
  // Set at the next change of the theme.
  std::shared_ptr<const base::Event> SystemThemeChanged();

  Err Post(HostRequest request);

  // ---- for the instance, on the host's thread ----

  // The whole queue when it fits both limits, else nothing.
  Taken Take(size_t maxCount, size_t maxBytes);
  // Hands an answer to the task that waits for it. False, and the record untouched,
  // when there is none.
  bool Answer(RawInput&& record);
  void SetSystemTheme(SystemTheme theme);
  void RecordInsets(const RawInput& event);  // safe area, soft keyboard, fold, displays
  void Close();                              // wakes every waiting task with ErrHostClosed

 private:
  using Slot = base::Answer<RawInput>;

  Err postif(uint64_t cap, HostRequest request);
  Err queue(HostRequest&& request);  // under mu_

  const uint64_t caps_;
  mutable std::mutex mu_;  // guards the rest
  std::vector<HostRequest> queue_;
  size_t bytes_ = 0;  // payload in the queue
  uint32_t lastid_ = 0;
  std::unordered_map<uint32_t, std::shared_ptr<Slot>> waiting_;
  bool closed_ = false;
  HostState state_;
  std::shared_ptr<base::Event> themechanged_;  // made when a task asks for it
};

}  // namespace runtime
