// The core hears of everything as it would from a real system. A request of its own becomes
// an action that it must carry out; only when it says that it did, the call's sound goes on,
// or the call is gone. These answers come on the core's thread, so the calls have a lock of
// their own.

#include "native/calls/loopback_calls.h"

#include <numeric>

namespace game_runtime {
namespace {

constexpr size_t kPushTokenBytes = 32;

uint32_t CallPushRefusal(CallRefusal reason) {
  switch (reason) {
    case CallRefusal::kDoNotDisturb:
      return GAME_PUSH_REFUSED_DND;
    case CallRefusal::kBlocked:
      return GAME_PUSH_REFUSED_BLOCKED;
    default:
      return GAME_PUSH_REFUSED;
  }
}

}  // namespace

LoopbackCallBackend::~LoopbackCallBackend() {
  gate_.SetActive(false);
  gate_.SetSystemCalls(false);
}

void LoopbackCallBackend::Start(CallSink& sink) {
  sink_ = &sink;
  std::string token(kPushTokenBytes, '\0');
  std::iota(token.begin(), token.end(), '\0');
  sink_->Event(GAME_CALL_EVENT_PUSH_TOKEN, {}, 0, token);
}

void LoopbackCallBackend::Describe(GameCallsStatusV1& status) {
  std::lock_guard lock(mu_);
  status.features = GAME_CALLS_FEATURE_SYSTEM_UI | GAME_CALLS_FEATURE_VOIP_PUSH;
  status.environment = GAME_PUSH_ENVIRONMENT_SANDBOX;
  status.token_bytes = kPushTokenBytes;
  status.calls = uint32_t(calls_.size());
  if (gate_.Active()) status.state |= GAME_CALLS_STATE_AUDIO_ACTIVE;
}

// ---- calls ----

Outcome LoopbackCallBackend::Known(const Uuid& uuid) {
  std::lock_guard lock(mu_);
  return calls_.contains(uuid) ? Outcome() : Outcome{GAME_STATUS_NOT_FOUND, "no such call"};
}

Outcome LoopbackCallBackend::Add(const Uuid& uuid) {
  std::lock_guard lock(mu_);
  if (!calls_.insert(uuid).second) return {GAME_STATUS_UNSUPPORTED, "a call with that UUID exists"};
  gate_.SetSystemCalls(true);
  return {};
}

bool LoopbackCallBackend::Remove(const Uuid& uuid) {
  bool silenced = false;
  {
    std::lock_guard lock(mu_);
    if (!calls_.erase(uuid)) return false;
    if (calls_.empty()) {
      silenced = gate_.Active();
      gate_.SetActive(false);
      gate_.SetSystemCalls(false);
    }
  }
  if (silenced) sink_->Event(GAME_CALL_EVENT_AUDIO_DEACTIVATED, {}, 0, {});
  return true;
}

void LoopbackCallBackend::Activate(const Uuid& uuid) {
  {
    std::lock_guard lock(mu_);
    // The call may have ended while the core answered it. A script answers also without one.
    const bool ended = uuid != Uuid() && !calls_.contains(uuid);
    if (ended || gate_.Active()) return;
    gate_.SetActive(true);
  }
  sink_->Event(GAME_CALL_EVENT_AUDIO_ACTIVATED, {}, 0, {});
}

Outcome LoopbackCallBackend::StartOutgoing(const CallInfo& call) {
  Outcome added = Add(call.uuid);
  if (added.status == GAME_STATUS_OK)
    sink_->Action(GAME_CALL_EVENT_START, call.uuid, 0, call.handle,
                  [this, uuid = call.uuid](bool fulfilled) {
                    if (fulfilled) Activate(uuid);
                  });
  return added;
}

Outcome LoopbackCallBackend::ReportEnded(const Uuid& uuid, uint32_t) {
  return Remove(uuid) ? Outcome() : Outcome{GAME_STATUS_NOT_FOUND, "no such call"};
}

Outcome LoopbackCallBackend::Request(const Uuid& uuid, uint32_t kind, uint32_t value,
                                     const std::string& text) {
  Outcome known = Known(uuid);
  if (known.status == GAME_STATUS_OK) UserAction(uuid, kind, value, text);
  return known;
}

void LoopbackCallBackend::UserAction(const Uuid& uuid, uint32_t kind, uint32_t value,
                                     const std::string& text) {
  sink_->Action(kind, uuid, value, text, [=, this](bool fulfilled) {
    if (!fulfilled) return;
    if (kind == GAME_CALL_EVENT_ANSWER) Activate(uuid);
    if (kind == GAME_CALL_EVENT_END) Remove(uuid);
  });
}

// ---- the script's steps ----

void LoopbackCallBackend::Inject(const CallScriptStep& step) {
  if (step.verb.starts_with("push")) return InjectPush(step);
  std::unique_lock lock(mu_);
  if (step.verb == "refuse") {
    refusal_ = CallScriptRefusal(step.arguments[0]).value_or(CallRefusal::kOff);
    return;
  }
  const Uuid current = current_;
  lock.unlock();

  const uint32_t on = step.Number() != 0;
  if (step.verb == "answer") UserAction(current, GAME_CALL_EVENT_ANSWER, 0, {});
  if (step.verb == "end") UserAction(current, GAME_CALL_EVENT_END, 0, {});
  if (step.verb == "hold") UserAction(current, GAME_CALL_EVENT_HOLD, on, {});
  if (step.verb == "mute") UserAction(current, GAME_CALL_EVENT_MUTE, on, {});
  if (step.verb == "dtmf")
    UserAction(current, GAME_CALL_EVENT_DTMF, GAME_DTMF_SINGLE_TONE, step.arguments[0]);
}

void LoopbackCallBackend::InjectPush(const CallScriptStep& step) {
  Uuid uuid = RandomUuid();
  const std::string payload = CallScriptPushPayload(step, uuid);
  auto members = JsonObjectStrings(payload);
  auto named = members ? ParseUuid((*members)["uuid"]) : std::nullopt;
  uint32_t value = GAME_PUSH_INVALID;
  {
    std::lock_guard lock(mu_);
    if (named) uuid = *named;
    if (refusal_ != CallRefusal::kOff) {
      value = CallPushRefusal(refusal_);
    } else if (named) {
      value = GAME_PUSH_RINGING;
      calls_.insert(uuid);
      gate_.SetSystemCalls(true);
      current_ = uuid;
    }
  }
  sink_->Event(GAME_CALL_EVENT_PUSH, uuid, value, payload);
}

}  // namespace game_runtime
