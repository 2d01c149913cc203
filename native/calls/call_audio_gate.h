// While the system has a call, the sound belongs to it: voice runs only once the call's own
// sound is on. The loopbacks for calls and voice agree on it here. Thread-safe.
#pragma once

#include <mutex>

namespace game_runtime {

class CallAudioGate {
 public:
  static CallAudioGate& Shared() {
    static CallAudioGate gate;
    return gate;
  }

  void SetSystemCalls(bool exist) {
    std::lock_guard lock(mu_);
    system_calls_ = exist;
  }
  void SetActive(bool active) {
    std::lock_guard lock(mu_);
    active_ = active;
  }
  bool Active() const {
    std::lock_guard lock(mu_);
    return active_;
  }
  bool VoiceMayRun() const {
    std::lock_guard lock(mu_);
    return active_ || !system_calls_;
  }

 private:
  mutable std::mutex mu_;
  bool system_calls_ = false;
  bool active_ = false;  // the call's sound is on
};

}  // namespace game_runtime
