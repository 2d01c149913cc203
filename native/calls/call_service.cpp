// The core asks for events when it likes, and the system speaks when it must, so a queue lies
// between them. It has a limit: a core that never asks costs the host only so much memory.
//
// Everything that the core says is checked here, once for all back ends.

#include "native/calls/call_service.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstring>

#include "base/task.h"
#include "native/calls/loopback_calls.h"
#include "native/platform.h"

namespace game_runtime {

using namespace std::chrono_literals;

namespace {

constexpr size_t kMaxQueued = 1024;
constexpr size_t kMaxName = 4096;
constexpr uint32_t kMaxWaitMs = 10000;
constexpr uint32_t kInfoFlags =
    GAME_CALL_INFO_PHONE_NUMBER | GAME_CALL_INFO_HOLD | GAME_CALL_INFO_DTMF;

Uuid ToUuid(const uint8_t* bytes) {
  Uuid uuid;
  std::copy_n(bytes, uuid.size(), uuid.begin());
  return uuid;
}

// No text is read further than it may be long.
std::string ToText(const char* text) {
  return text ? std::string(text, strnlen(text, kMaxName + 1)) : std::string();
}

// Cores up to 1.30 know only that a push was refused, not why.
uint32_t CallPushValueFor(uint32_t value, uint32_t version) {
  return GAME_ABI_MINOR(version) <= 30 && value > GAME_PUSH_INVALID ? GAME_PUSH_REFUSED : value;
}

}  // namespace

CallService::CallService(std::unique_ptr<CallBackend> backend)
    : backend_(std::move(backend)),
      table_{
          .struct_size = sizeof table_,
          .context = this,
          .status = TableEntry<&CallService::Status>::Call,
          .next_event = TableEntry<&CallService::NextEvent>::Call,
          .report_incoming = TableEntry<&CallService::WithInfo<&CallBackend::ReportIncoming>>::Call,
          .start_outgoing = TableEntry<&CallService::WithInfo<&CallBackend::StartOutgoing>>::Call,
          .report_outgoing = TableEntry<&CallService::ReportOutgoing>::Call,
          .update = TableEntry<&CallService::WithInfo<&CallBackend::Update>>::Call,
          .report_ended = TableEntry<&CallService::ReportEnded>::Call,
          .request = TableEntry<&CallService::Request>::Call,
          .fulfil = TableEntry<&CallService::Answer<true>>::Call,
          .fail = TableEntry<&CallService::Answer<false>>::Call,
          .last_error = TableEntry<&CallService::LastErrorText>::Call} {}

void CallService::Start(bool background_launch) {
  background_launch_ = background_launch;
  backend_->Start(*this);
}

// ---- events ----

void CallService::Push(Queued event) {
  event.payload.resize(std::min<size_t>(event.payload.size(), GAME_CALL_MAX_PAYLOAD_BYTES));
  if (queue_.size() == kMaxQueued) {
    fmt::print(stderr, "calls: {} events unread; the oldest dropped\n", queue_.size());
    queue_.pop_front();
  }
  queue_.push_back(std::move(event));
  came_.notify_all();
}

void CallService::Event(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload) {
  std::lock_guard lock(mu_);
  Push({kind, uuid, 0, value, std::string(payload)});
}

void CallService::Action(uint32_t kind, const Uuid& uuid, uint32_t value, std::string_view payload,
                         Done done) {
  std::lock_guard lock(mu_);
  pending_.emplace(next_action_, std::move(done));
  Push({kind, uuid, next_action_++, value, std::string(payload)});
}

void CallService::Reset() {
  std::lock_guard lock(mu_);
  pending_.clear();
  Push({GAME_CALL_EVENT_RESET, {}, 0, 0, {}});
}

GameStatus CallService::NextEvent(GameCallEventV1* event, uint8_t* payload, uint32_t capacity,
                                  uint32_t wait_ms) {
  if (!event || event->struct_size != sizeof *event) return GAME_STATUS_ABI_MISMATCH;
  if (capacity && !payload) return GAME_STATUS_INVALID_ARGUMENT;

  std::unique_lock lock(mu_);
  const auto wait = std::chrono::milliseconds(std::min(wait_ms, kMaxWaitMs));
  if (!came_.wait_for(lock, wait, [&] { return !queue_.empty(); })) return GAME_STATUS_NOT_FOUND;

  const Queued& next = queue_.front();
  const bool push = next.kind == GAME_CALL_EVENT_PUSH;
  *event = {.struct_size = sizeof *event,
            .kind = next.kind,
            .action = next.action,
            .value = push ? CallPushValueFor(next.value, bridge_version_) : next.value,
            .payload_bytes = uint32_t(next.payload.size())};
  std::ranges::copy(next.uuid, event->uuid);
  if (capacity < next.payload.size()) return GAME_STATUS_BUFFER_TOO_SMALL;
  std::ranges::copy(next.payload, payload);
  queue_.pop_front();
  return GAME_STATUS_OK;
}

template <bool kFulfilled>
GameStatus CallService::Answer(uint64_t action) {
  std::unique_lock lock(mu_);
  auto answered = pending_.extract(action);
  lock.unlock();
  if (!answered)
    return error_.Keep({GAME_STATUS_NOT_FOUND, "no such action (answered, or void after a reset)"});
  answered.mapped()(kFulfilled);
  return GAME_STATUS_OK;
}

// ---- what the core reports and asks ----

template <class Call>
GameStatus CallService::Backend(Call call) {
  std::lock_guard lock(backend_mu_);
  Outcome outcome = call(*backend_);
  if (outcome.text.empty()) outcome.text = "the system refused it";
  return error_.Keep(std::move(outcome));
}

template <Outcome (CallBackend::*kReport)(const CallInfo&)>
GameStatus CallService::WithInfo(const GameCallInfoV1* info) {
  if (!info || info->struct_size != sizeof *info) return GAME_STATUS_ABI_MISMATCH;
  if (info->reserved[0] || info->reserved[1] || info->flags & ~kInfoFlags)
    return Refuse("invalid call info");
  const CallInfo call{ToUuid(info->uuid), ToText(info->handle), ToText(info->name), info->flags};
  if (call.uuid == Uuid()) return Refuse("a call needs a UUID");
  if (std::max(call.handle.size(), call.name.size()) > kMaxName)
    return Refuse("handle or name too long");
  return Backend([&](CallBackend& backend) { return (backend.*kReport)(call); });
}

GameStatus CallService::ReportOutgoing(const uint8_t* uuid, uint32_t progress) {
  if (!uuid) return Refuse("no call UUID");
  if (progress != GAME_CALL_OUTGOING_CONNECTING && progress != GAME_CALL_OUTGOING_CONNECTED)
    return Refuse("unknown progress");
  return Backend(
      [&](CallBackend& backend) { return backend.ReportOutgoing(ToUuid(uuid), progress); });
}

GameStatus CallService::ReportEnded(const uint8_t* uuid, uint32_t reason) {
  if (!uuid) return Refuse("no call UUID");
  if (reason < GAME_CALL_END_FAILED || reason > GAME_CALL_END_DECLINED_ELSEWHERE)
    return Refuse("unknown end reason");
  return Backend([&](CallBackend& backend) { return backend.ReportEnded(ToUuid(uuid), reason); });
}

GameStatus CallService::Request(const uint8_t* uuid, uint32_t kind, uint32_t value,
                                const char* text) {
  if (!uuid) return Refuse("no call UUID");
  switch (kind) {
    case GAME_CALL_EVENT_ANSWER:
    case GAME_CALL_EVENT_END:
      break;
    case GAME_CALL_EVENT_HOLD:
    case GAME_CALL_EVENT_MUTE:
      if (value > 1) return Refuse("hold and mute take 0 or 1");
      break;
    case GAME_CALL_EVENT_DTMF:
      if (value < GAME_DTMF_SINGLE_TONE || value > GAME_DTMF_HARD_PAUSE)
        return Refuse("unknown DTMF type");
      if (!text || !*text) return Refuse("no DTMF digits");
      break;
    default:
      return Refuse("not a request: answer, end, hold, mute or DTMF");
  }
  const std::string copy = text ? text : "";
  return Backend(
      [&](CallBackend& backend) { return backend.Request(ToUuid(uuid), kind, value, copy); });
}

GameStatus CallService::Status(GameCallsStatusV1* out) {
  if (!out || out->struct_size != sizeof *out) return GAME_STATUS_ABI_MISMATCH;
  *out = {.struct_size = sizeof *out};
  {
    std::lock_guard lock(backend_mu_);
    backend_->Describe(*out);
  }
  if (background_launch_) out->state |= GAME_CALLS_STATE_BACKGROUND_LAUNCH;
  std::lock_guard lock(mu_);
  out->queued = uint32_t(queue_.size());
  return GAME_STATUS_OK;
}

// ---- the script ----

void CallService::RunScript(std::vector<CallScriptStep> steps,
                            std::function<void(const std::string&)> host) {
  StopScript();
  stop_script_ = false;
  script_ = base::spawn("call script", [this, steps = std::move(steps), host = std::move(host)] {
    Run(steps, host);
  });
}

void CallService::StopScript() {
  stop_script_ = true;
  if (script_.joinable()) script_.join();
}

void CallService::Run(const std::vector<CallScriptStep>& steps,
                      const std::function<void(const std::string&)>& host) {
  for (const CallScriptStep& step : steps) {
    if (stop_script_) return;
    if (step.verb == "wait") {
      const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(step.Number());
      while (!stop_script_ && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(5ms);
      continue;
    }
    fmt::print(stderr, "calls: script: {}\n", step.verb);
    if (step.verb == "foreground" || step.verb == "background" || step.verb == "terminate") {
      if (host) host(step.verb);
    } else {
      std::lock_guard lock(backend_mu_);
      backend_->Inject(step);
    }
  }
}

// ---- the choice of a service ----

std::unique_ptr<CallService> MakeCallService(std::string_view name, bool automation,
                                             uint32_t platform) {
  std::unique_ptr<CallBackend> backend;
  if (name == "loopback" && automation)
    backend = std::make_unique<LoopbackCallBackend>(CallAudioGate::Shared());
  else if (name != "0")
    backend = MakeCallBackend(platform);
  return backend ? std::make_unique<CallService>(std::move(backend)) : nullptr;
}

uint64_t CallsCapabilities(const CallService* service) {
  GameCallsStatusV1 status{.struct_size = sizeof status};
  if (!service || service->Table()->status(service->Table()->context, &status) ||
      !(status.features & GAME_CALLS_FEATURE_SYSTEM_UI))
    return 0;
  const bool push = status.features & GAME_CALLS_FEATURE_VOIP_PUSH;
  return GAME_CAPABILITY_CALLS | (push ? GAME_CAPABILITY_VOIP_PUSH : 0);
}

}  // namespace game_runtime
