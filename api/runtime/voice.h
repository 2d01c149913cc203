// The host's voice service: a channel for speech, with a microphone and a choice of where it
// sounds. Samples are mono.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "api/include/game_api.h"
#include "base/error.h"

namespace runtime {

using base::Err;
using base::Result;

// A cause of the error when the host has a service, but not this part of it.
inline constexpr base::ErrorValue ErrUnsupported{"unsupported operation"};
// A cause when the host took the service back.
inline constexpr base::ErrorValue ErrWithdrawn{"the host withdrew the service"};

enum VoiceEffects : uint32_t {  // bits
  EchoCancellation = GAME_VOICE_ECHO_CANCELLATION,
  NoiseSuppression = GAME_VOICE_NOISE_SUPPRESSION,
  GainControl = GAME_VOICE_GAIN_CONTROL,
  AllVoiceEffects = EchoCancellation | NoiseSuppression | GainControl,
};
enum VoiceRoute : uint32_t {
  RouteDefault = GAME_VOICE_ROUTE_DEFAULT,
  RouteReceiver = GAME_VOICE_ROUTE_RECEIVER,
  RouteSpeaker = GAME_VOICE_ROUTE_SPEAKER,
  RouteHeadset = GAME_VOICE_ROUTE_HEADSET,
  RouteBluetooth = GAME_VOICE_ROUTE_BLUETOOTH,
};
using VoiceRoutes = uint32_t;  // bit r: route r can be chosen
enum VoiceFlags : uint32_t {   // bits
  VoiceProximity = GAME_VOICE_FLAG_PROXIMITY,
  AllVoiceFlags = VoiceProximity,
};
enum VoiceState : uint32_t {  // bits
  VoiceOpen = GAME_VOICE_STATE_OPEN,
  VoiceRunning = GAME_VOICE_STATE_RUNNING,
  VoiceInterrupted = GAME_VOICE_STATE_INTERRUPTED,
  VoiceNoMicrophone = GAME_VOICE_STATE_NO_MICROPHONE,
};

std::string String(VoiceEffects effects);  // "echo+gain"
std::string String(VoiceRoute route);      // "speaker"

struct VoiceHostConfig {
  uint32_t Rate = 0;  // samples a second
  VoiceEffects Effects{};
  VoiceRoute Route{};
  std::chrono::nanoseconds Playback{}, Capture{};  // how much may wait, in whole milliseconds
  VoiceFlags Flags{};
};

struct VoiceStatus {
  VoiceState State;
  uint32_t Rate;
  VoiceEffects Effects, Available;  // in force, and what the host can do
  VoiceRoute Route;
  VoiceRoutes Routes;
  uint32_t Queued;  // samples waiting to be played
  VoiceFlags Flags;
  uint64_t Played, Silent, Captured, Dropped;
};

// Thread-safe.
class VoiceHost {
 public:
  virtual ~VoiceHost() = default;
  // Waits for samples no longer than that, maybe shorter; gives how many came.
  virtual size_t Capture(std::span<float> samples, std::chrono::nanoseconds wait) = 0;
  virtual Err Close() = 0;
  virtual Err Open(const VoiceHostConfig& config) = 0;
  virtual size_t Play(std::span<const float> samples) = 0;  // gives how many were accepted
  virtual Err SetEffects(VoiceEffects effects) = 0;
  virtual Err SetRoute(VoiceRoute route) = 0;
  virtual Result<VoiceStatus> Status() = 0;
};

// The current host's service, or null. Callbacks are told of one that is replaced or removed,
// while it can still be closed; they run on the host's thread.
std::shared_ptr<VoiceHost> CurrentVoiceHost();
void SetVoiceHost(std::shared_ptr<VoiceHost> h);
void RemoveVoiceHost(const std::shared_ptr<VoiceHost>& h);  // when it is the current one
void OnVoiceHostWithdrawn(std::function<void(const std::shared_ptr<VoiceHost>&)> callback);

}  // namespace runtime
