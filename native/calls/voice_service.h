// A voice channel for the core: it plays samples and hears the microphone, both mono.
//
// The core works with a table of functions, from any of its tasks, but plays from one at a
// time, and hears from one at a time. Behind the table stands a back end with the device: the
// system's, or for tests the loopback.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

#include "api/include/game_api.h"
#include "native/calls/service_table.h"
#include "native/calls/voice_ring.h"

namespace game_runtime {

// What a device calls, on a thread of its own, while it is open.
class VoiceIO {
 public:
  virtual void Render(float* out, uint32_t count) = 0;  // the next samples to play
  virtual void Captured(const float* in, uint32_t count) = 0;

 protected:
  ~VoiceIO() = default;
};

// Called by one thread at a time.
class VoiceBackend {
 public:
  virtual ~VoiceBackend() = default;
  virtual void Describe(GameVoiceStatusV1& status) = 0;
  virtual Outcome Open(const GameVoiceConfigV1& config, VoiceIO& io) = 0;
  virtual void Close() = 0;  // afterwards the device calls no more
  virtual Outcome SetRoute(uint32_t route) = 0;
  virtual Outcome SetEffects(uint32_t effects) = 0;
};

class VoiceService : public VoiceIO {
 public:
  explicit VoiceService(std::unique_ptr<VoiceBackend> backend);
  ~VoiceService() { Close(); }
  const GameVoiceHostV1* Table() const { return &table_; }

  void Render(float* out, uint32_t count) override;
  void Captured(const float* in, uint32_t count) override;

 private:
  class Use;  // of the rings, by the core

  // The table's entries.
  GameStatus Status(GameVoiceStatusV1* out);
  GameStatus Open(const GameVoiceConfigV1* config);
  GameStatus Close();
  uint32_t Play(const float* samples, uint32_t count);
  uint32_t Capture(float* samples, uint32_t max, uint32_t wait_ms);
  GameStatus SetRoute(uint32_t route);
  GameStatus SetEffects(uint32_t effects);
  uint32_t LastErrorText(char* buffer, uint32_t capacity) { return error_.Copy(buffer, capacity); }

  const std::unique_ptr<VoiceBackend> backend_;
  const GameVoiceHostV1 table_;
  LastError error_;

  std::mutex mu_;  // over opening, closing and the back end
  std::atomic<bool> open_ = false;
  std::atomic<uint32_t> uses_ = 0;
  uint32_t rate_ = 0;
  size_t window_ = 0;  // samples that the core may be late

  VoiceRing playback_, capture_;
  std::atomic<uint64_t> played_ = 0, silent_ = 0, captured_ = 0, dropped_ = 0;
};

// The service that the name asks for: "loopback" only for automation, "0" for none, else the
// system's, if it has one and its sound is not the silent driver.
std::unique_ptr<VoiceService> MakeVoiceService(std::string_view name, std::string_view audio_driver,
                                               bool automation);

}  // namespace game_runtime
