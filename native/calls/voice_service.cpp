// A device must never wait, so samples pass between its thread and the core through rings
// without locks. They get their size when the voice is opened. The core may close and open it
// in one task while it plays in another; a new size therefore waits until no call is inside
// the rings, which is a matter of microseconds.
//
// What is heard must be fresh: the ring for the microphone is larger than what the core may
// be late, and each Capture first drops what is older.

#include "native/calls/voice_service.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "native/calls/loopback_voice.h"
#include "native/platform.h"

namespace game_runtime {

using namespace std::chrono_literals;

namespace {

constexpr uint32_t kMaxWaitMs = 10000;
constexpr uint32_t kEffects =
    GAME_VOICE_ECHO_CANCELLATION | GAME_VOICE_NOISE_SUPPRESSION | GAME_VOICE_GAIN_CONTROL;

bool Between(uint32_t low, uint32_t value, uint32_t high) { return low <= value && value <= high; }

bool Valid(const GameVoiceConfigV1& config) {
  return config.flags <= GAME_VOICE_FLAG_PROXIMITY && !config.reserved &&
         Between(8000, config.sample_rate, 48000) && config.effects <= kEffects &&
         config.route <= GAME_VOICE_ROUTE_BLUETOOTH && Between(10, config.playback_ms, 1000) &&
         Between(10, config.capture_ms, 2000);
}

}  // namespace

// While one exists and is true, the rings keep their size.
class VoiceService::Use {
 public:
  explicit Use(VoiceService& service) : service_(service) { ++service_.uses_; }
  ~Use() { --service_.uses_; }
  explicit operator bool() const { return service_.open_; }

 private:
  VoiceService& service_;
};

VoiceService::VoiceService(std::unique_ptr<VoiceBackend> backend)
    : backend_(std::move(backend)),
      table_{.struct_size = sizeof table_,
             .context = this,
             .status = TableEntry<&VoiceService::Status>::Call,
             .open = TableEntry<&VoiceService::Open>::Call,
             .close = TableEntry<&VoiceService::Close>::Call,
             .play = TableEntry<&VoiceService::Play>::Call,
             .capture = TableEntry<&VoiceService::Capture>::Call,
             .set_route = TableEntry<&VoiceService::SetRoute>::Call,
             .set_effects = TableEntry<&VoiceService::SetEffects>::Call,
             .last_error = TableEntry<&VoiceService::LastErrorText>::Call} {}

// ---- opening and closing ----

GameStatus VoiceService::Open(const GameVoiceConfigV1* config) {
  if (!config || config->struct_size != sizeof *config) return GAME_STATUS_ABI_MISMATCH;
  std::lock_guard lock(mu_);
  if (!Valid(*config))
    return error_.Keep({GAME_STATUS_INVALID_ARGUMENT, "invalid voice configuration"});
  if (open_) return error_.Keep({GAME_STATUS_UNSUPPORTED, "a voice is already open"});

  while (uses_) std::this_thread::yield();
  rate_ = config->sample_rate;
  window_ = size_t(rate_) * config->capture_ms / 1000;
  playback_.Reset(size_t(rate_) * config->playback_ms / 1000);
  capture_.Reset(2 * window_ + rate_ / 10);
  played_ = silent_ = captured_ = dropped_ = 0;
  open_ = true;

  Outcome opened = backend_->Open(*config, *this);
  if (opened.status == GAME_STATUS_OK) return GAME_STATUS_OK;
  open_ = false;
  if (opened.text.empty()) opened.text = "the voice device did not open";
  return error_.Keep({GAME_STATUS_INTERNAL_ERROR, std::move(opened.text)});
}

GameStatus VoiceService::Close() {
  std::lock_guard lock(mu_);
  if (open_.exchange(false)) backend_->Close();
  return GAME_STATUS_OK;
}

GameStatus VoiceService::SetRoute(uint32_t route) {
  std::lock_guard lock(mu_);
  if (route > GAME_VOICE_ROUTE_BLUETOOTH)
    return error_.Keep({GAME_STATUS_INVALID_ARGUMENT, "unknown route"});
  return error_.Keep(backend_->SetRoute(route));
}

GameStatus VoiceService::SetEffects(uint32_t effects) {
  std::lock_guard lock(mu_);
  if (effects > kEffects) return error_.Keep({GAME_STATUS_INVALID_ARGUMENT, "unknown effects"});
  if (!open_) return error_.Keep({GAME_STATUS_UNSUPPORTED, "no voice is open"});
  return error_.Keep(backend_->SetEffects(effects));
}

GameStatus VoiceService::Status(GameVoiceStatusV1* out) {
  if (!out || out->struct_size != sizeof *out) return GAME_STATUS_ABI_MISMATCH;
  std::lock_guard lock(mu_);
  *out = {.struct_size = sizeof *out};
  backend_->Describe(*out);
  if (!open_) {
    out->state &= GAME_VOICE_STATE_NO_MICROPHONE;
    out->effects = out->flags = 0;
    return GAME_STATUS_OK;
  }
  out->state |= GAME_VOICE_STATE_OPEN;
  out->sample_rate = rate_;
  out->queued = uint32_t(playback_.Size());
  out->played = played_;
  out->silent = silent_;
  out->captured = captured_;
  out->dropped = dropped_;
  return GAME_STATUS_OK;
}

// ---- the core's samples ----

uint32_t VoiceService::Play(const float* samples, uint32_t count) {
  Use use(*this);
  return samples && use ? uint32_t(playback_.Push(samples, count)) : 0;
}

uint32_t VoiceService::Capture(float* samples, uint32_t max, uint32_t wait_ms) {
  if (!samples || !max) return 0;
  const auto end =
      std::chrono::steady_clock::now() + std::chrono::milliseconds(std::min(wait_ms, kMaxWaitMs));
  for (;;) {
    if (Use use(*this); use) {
      if (size_t held = capture_.Size(); held > window_)
        dropped_ += capture_.Pop(nullptr, held - window_);
      if (size_t taken = capture_.Pop(samples, max)) return uint32_t(taken);
    } else {
      return 0;
    }
    if (std::chrono::steady_clock::now() >= end) return 0;
    std::this_thread::sleep_for(2ms);
  }
}

// ---- the device's ----

void VoiceService::Render(float* out, uint32_t count) {
  const size_t taken = open_ ? playback_.Pop(out, count) : 0;
  std::fill(out + taken, out + count, 0.f);
  silent_ += count - taken;
  played_ += count;
}

void VoiceService::Captured(const float* in, uint32_t count) {
  if (!open_) return;
  captured_ += count;
  dropped_ += count - capture_.Push(in, count);
}

// ---- the choice of a service ----

std::unique_ptr<VoiceService> MakeVoiceService(std::string_view name, std::string_view audio_driver,
                                               bool automation) {
  std::unique_ptr<VoiceBackend> backend;
  if (name == "loopback" && automation)
    backend = std::make_unique<LoopbackVoiceBackend>(CallAudioGate::Shared());
  else if (name != "0" && audio_driver != "dummy")
    backend = MakeVoiceBackend();
  return backend ? std::make_unique<VoiceService>(std::move(backend)) : nullptr;
}

}  // namespace game_runtime
