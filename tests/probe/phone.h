// A caller of few words: does what the call service asks, says when a call comes and goes,
// and sings into it as long as its sound is on.
#pragma once

#include <atomic>
#include <functional>
#include <nlohmann/json.hpp>
#include <thread>

#include "api/runtime/calls.h"

namespace probe {

class Phone {
 public:
  using Log = std::function<void(const char* call, nlohmann::json line)>;  // from the phone's task

  // Answers the service's actions, or only writes them down.
  Phone(bool answers, Log log);
  ~Phone();

  void Dial(const std::string& handle);
  void HangUp();

 private:
  void run();
  void handle(runtime::CallsHost& calls, const runtime::CallEvent& event);
  void pickup();
  void sing();
  void putdown();
  void check(const char* what, const runtime::Err& err);

  const bool answers_;
  const Log log_;
  runtime::CallUUID call_;  // of the last one dialled

  // The task's.
  std::shared_ptr<runtime::VoiceHost> voice_;  // open, or null
  uint64_t sung_ = 0, heard_ = 0;              // samples; heard: those that are not silence

  std::atomic<bool> stop_ = false;
  std::thread task_;
};

}  // namespace probe
