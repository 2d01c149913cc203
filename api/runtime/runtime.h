// What an application is made of: it implements Game, and as many of the optional
// interfaces as it has use for; the bridge finds them with dynamic_cast.
//
// All their operations are called on the host's thread, one at a time, and must not
// wait: the host stands still meanwhile. The application's own tasks reach the host
// through its Host and its Framebuffers.
//
//   struct App : runtime::Game, runtime::HostConfigurable, runtime::HostRequestSource { ... };
//
// cbridge/cbridge.h says how the application is made known to the host.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "api/include/game_api.h"
#include "api/runtime/framebuffer.h"
#include "api/runtime/host.h"
#include "api/runtime/meshes.h"
#include "api/runtime/raw_input.h"
#include "api/runtime/render.h"
#include "api/runtime/textures.h"
#include "base/error.h"

namespace runtime {

struct HostConfig {
  uint64_t Capabilities = 0;  // of the host
  uint32_t WindowWidth = 0, WindowHeight = 0;
  uint32_t PixelWidth = 0, PixelHeight = 0;  // the window in pixels
  float PixelDensity = 1, DisplayScale = 1;
  uint32_t DisplayWidth = 0, DisplayHeight = 0;  // 0 when unknown
  std::vector<std::string> Args;                 // the command line, the program first
};

enum InputKind : uint32_t {
  InputAction = GAME_INPUT_ACTION,
  InputAxis = GAME_INPUT_AXIS,
  InputPointer = GAME_INPUT_POINTER,
};
enum InputFlag : uint32_t {
  InputFlagMotion = GAME_INPUT_FLAG_MOTION,
  InputFlagTouch = GAME_INPUT_FLAG_TOUCH
};
enum InputAxisCode : uint32_t { AxisSteer = GAME_AXIS_STEER };
enum InputActionCode : uint32_t {
  ActionSecondary = GAME_ACTION_SECONDARY,
  ActionPause = GAME_ACTION_PAUSE,
  ActionBoost = GAME_ACTION_BOOST,
};

// Coarse input, in viewport coordinates.
struct InputEvent {
  InputKind Kind{};
  uint32_t Code = 0;
  uint32_t Flags = 0;
  uint64_t Sequence = 0;
  float X = 0, Y = 0, Value = 0;
};

enum LifecycleKind : uint32_t {
  LifecyclePause = GAME_LIFECYCLE_PAUSE,
  LifecycleResume = GAME_LIFECYCLE_RESUME,
  LifecycleLowMemory = GAME_LIFECYCLE_LOW_MEMORY,
  LifecycleViewportChanged = GAME_LIFECYCLE_VIEWPORT_CHANGED,
  LifecycleSafeArea = GAME_LIFECYCLE_SAFE_AREA,
};

struct LifecycleEvent {
  LifecycleKind Kind{};
  uint32_t Width = 0, Height = 0;  // the new viewport, or the safe area
  uint32_t X = 0, Y = 0;           // of the safe area
};

enum AudioKind : uint32_t {
  AudioPlay = GAME_AUDIO_PLAY,
  AudioStartLoop = GAME_AUDIO_START_LOOP,
  AudioStopLoop = GAME_AUDIO_STOP_LOOP,
  AudioSetVolume = GAME_AUDIO_SET_VOLUME,
  AudioStopAll = GAME_AUDIO_STOP_ALL,
  AudioPauseLoop = GAME_AUDIO_PAUSE_LOOP,    // with CapabilityPause
  AudioResumeLoop = GAME_AUDIO_RESUME_LOOP,  // with CapabilityPause
};

struct AudioEvent {
  AudioKind Kind{};
  uint32_t SoundID = 0, LoopID = 0;
  float Volume = 0;
};

class Game {
 public:
  virtual ~Game() = default;
  virtual Err Init(uint64_t seed, uint32_t width, uint32_t height) = 0;
  virtual Err HandleInput(std::span<const InputEvent> events) = 0;  // once a step, also with none
  virtual Err HandleLifecycle(const LifecycleEvent& event) = 0;
  virtual Err Update() = 0;  // one fixed step
  virtual Err Render(RenderWriter& frame) = 0;
  virtual Err Close() = 0;  // also after a failed ConfigureHost or Init
};

// ---- optional interfaces ----

struct HostConfigurable {
  virtual ~HostConfigurable() = default;
  virtual Err ConfigureHost(const HostConfig& config) = 0;  // before Init
};

struct RawInputHandler {
  virtual ~RawInputHandler() = default;
  // In the order of their sequence numbers; never empty.
  virtual Err HandleRawInput(std::span<const RawInput> events) = 0;
};

struct HostRequestSource {
  virtual ~HostRequestSource() = default;
  virtual Host* HostRequests() = 0;  // may be null; lives as long as the game
};

struct FramebufferSource {
  virtual ~FramebufferSource() = default;
  // May hold null for an empty slot. The list lives until the next call.
  virtual std::span<Framebuffer* const> Framebuffers() = 0;
};

// Both are asked after each step, for what is new since the last one. A later upload or
// release of the same ID takes the place of one that the host has not fetched yet.
struct SkinnedMeshSource {
  virtual ~SkinnedMeshSource() = default;
  virtual std::vector<SkinnedMesh> DrainSkinnedMeshes() = 0;
};
struct TextureSource {
  virtual ~TextureSource() = default;
  virtual std::vector<GameTexture> DrainTextures() = 0;
};

struct AudioEventSource {
  virtual ~AudioEventSource() = default;
  virtual std::vector<AudioEvent> DrainAudio() = 0;  // the sounds of this step
};

struct AudioServiceGame {
  virtual ~AudioServiceGame() = default;
  virtual Err InitializeAudioService(std::string_view path) = 0;
  virtual Err ReopenAudioService() = 0;
  virtual Err SuspendAudioService(bool suspend) = 0;
};

// ---- assets: files that the host reads through the application, by number ----

inline constexpr base::ErrorValue ErrAssetNotFound{"asset not found"};  // an id or a handle

struct OpenAsset {
  uint64_t handle;
  uint32_t id;
  uint64_t size;
};

struct AssetRead {
  size_t count = 0;  // 0 at the end; valid also with an error
  Err err;
};

struct AssetService {
  virtual ~AssetService() = default;
  virtual Result<OpenAsset> Open(uint32_t id) = 0;
  virtual AssetRead Read(uint64_t handle, std::span<uint8_t> to) = 0;
  virtual Err CloseFile(uint64_t handle) = 0;
  virtual Err Close() = 0;
};

// Makes the application's object. It is shared so that an application whose tasks
// outlive Close can keep it.
using Factory = std::shared_ptr<Game> (*)();

}  // namespace runtime
