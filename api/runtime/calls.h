// The host's call service: the system's own screen for calls, and pushes that wake the
// application for one.
//
// What the user does there comes as events. One with an action number waits to be carried
// out: Fulfil says that it was, Fail that it was not.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "api/include/game_api.h"
#include "api/runtime/voice.h"

namespace runtime {

enum CallFeatures : uint32_t {  // bits
  CallSystemUI = GAME_CALLS_FEATURE_SYSTEM_UI,
  CallVoIPPush = GAME_CALLS_FEATURE_VOIP_PUSH,
};
enum PushEnvironment : uint32_t {
  PushNone = GAME_PUSH_ENVIRONMENT_NONE,
  PushSandbox = GAME_PUSH_ENVIRONMENT_SANDBOX,
  PushProduction = GAME_PUSH_ENVIRONMENT_PRODUCTION,
};
enum CallsState : uint32_t {  // bits
  CallsAudioActive = GAME_CALLS_STATE_AUDIO_ACTIVE,
  CallsBackgroundLaunch = GAME_CALLS_STATE_BACKGROUND_LAUNCH,
};
enum CallEventKind : uint32_t {
  CallEventPushToken = GAME_CALL_EVENT_PUSH_TOKEN,
  CallEventPush = GAME_CALL_EVENT_PUSH,  // Value: a PushResult
  CallEventAnswer = GAME_CALL_EVENT_ANSWER,
  CallEventEnd = GAME_CALL_EVENT_END,
  CallEventHold = GAME_CALL_EVENT_HOLD,
  CallEventMute = GAME_CALL_EVENT_MUTE,
  CallEventDTMF = GAME_CALL_EVENT_DTMF,  // Value: a DTMF
  CallEventStart = GAME_CALL_EVENT_START,
  CallEventAudioActivated = GAME_CALL_EVENT_AUDIO_ACTIVATED,
  CallEventAudioDeactivated = GAME_CALL_EVENT_AUDIO_DEACTIVATED,
  CallEventReset = GAME_CALL_EVENT_RESET,
};
enum PushResult : uint32_t {
  PushRinging = GAME_PUSH_RINGING,
  PushRefused = GAME_PUSH_REFUSED,
  PushInvalid = GAME_PUSH_INVALID,
  PushRefusedDND = GAME_PUSH_REFUSED_DND,
  PushRefusedBlocked = GAME_PUSH_REFUSED_BLOCKED,
};
enum DTMF : uint32_t {
  DTMFSingleTone = GAME_DTMF_SINGLE_TONE,
  DTMFSoftPause = GAME_DTMF_SOFT_PAUSE,
  DTMFHardPause = GAME_DTMF_HARD_PAUSE,
};
enum CallInfoFlags : uint32_t {  // bits
  CallPhoneNumber = GAME_CALL_INFO_PHONE_NUMBER,
  CallHold = GAME_CALL_INFO_HOLD,
  CallDTMF = GAME_CALL_INFO_DTMF,
};
enum CallEndReason : uint32_t {
  CallEndFailed = GAME_CALL_END_FAILED,
  CallEndRemote = GAME_CALL_END_REMOTE,
  CallEndUnanswered = GAME_CALL_END_UNANSWERED,
  CallEndAnsweredElsewhere = GAME_CALL_END_ANSWERED_ELSEWHERE,
  CallEndDeclinedElsewhere = GAME_CALL_END_DECLINED_ELSEWHERE,
};
enum OutgoingProgress : uint32_t {
  OutgoingConnecting = GAME_CALL_OUTGOING_CONNECTING,
  OutgoingConnected = GAME_CALL_OUTGOING_CONNECTED,
};

std::string String(PushEnvironment environment);  // "sandbox"
std::string String(CallEventKind kind);           // "answer"

struct CallUUID {
  std::array<uint8_t, 16> bytes{};

  std::string String() const;  // 00010203-0405-0607-0809-0A0B0C0D0E0F
  bool IsZero() const { return *this == CallUUID(); }
  bool operator==(const CallUUID&) const = default;
};

struct CallInfo {
  CallUUID UUID;
  std::string Handle, Name;  // whom to call, and how they are shown
  CallInfoFlags Flags{};
};

struct CallEvent {
  CallEventKind Kind;
  CallUUID UUID;
  uint64_t Action;  // 0 when no answer is wanted
  uint32_t Value;
  std::string Payload;
};

struct CallsStatus {
  CallFeatures Features;
  PushEnvironment Environment;
  uint32_t TokenBytes;
  uint32_t Calls;
  CallsState State;
  uint32_t Queued;  // events waiting
};

// Thread-safe.
class CallsHost {
 public:
  virtual ~CallsHost() = default;
  virtual Err Fail(uint64_t action) = 0;
  virtual Err Fulfil(uint64_t action) = 0;
  // Waits for an event no longer than that, maybe shorter; nothing when none came.
  virtual Result<std::optional<CallEvent>> NextEvent(std::chrono::nanoseconds wait) = 0;
  virtual Err ReportEnded(const CallUUID& uuid, CallEndReason reason) = 0;
  virtual Err ReportIncoming(const CallInfo& call) = 0;
  virtual Err ReportOutgoing(const CallUUID& uuid, OutgoingProgress progress) = 0;
  // Asks for what the user could do: kind answer, end, hold, mute or DTMF.
  virtual Err Request(const CallUUID& uuid, CallEventKind kind, uint32_t value,
                      const std::string& text) = 0;
  virtual Err StartOutgoing(const CallInfo& call) = 0;
  virtual Result<CallsStatus> Status() = 0;
  virtual Err Update(const CallInfo& call) = 0;
};

// As for the voice service.
std::shared_ptr<CallsHost> CurrentCallsHost();
void SetCallsHost(std::shared_ptr<CallsHost> h);
void RemoveCallsHost(const std::shared_ptr<CallsHost>& h);

}  // namespace runtime
