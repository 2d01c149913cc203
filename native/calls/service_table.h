// What the tables of services that the host lends to the core have in common: the core calls
// plain functions with a context, from any of its tasks, and asks for the text of the last
// failure.
#pragma once

#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "api/include/game_api.h"

namespace game_runtime {

// A member function as an entry of a table whose context is the service.
template <auto kMethod>
struct TableEntry;
template <class Service, class Result, class... Arguments, Result (Service::*kMethod)(Arguments...)>
struct TableEntry<kMethod> {
  static Result Call(void* context, Arguments... arguments) {
    return (static_cast<Service*>(context)->*kMethod)(arguments...);
  }
};

// How a request ended, and why when it failed.
struct Outcome {
  GameStatus status = GAME_STATUS_OK;
  std::string text = {};
};

class LastError {
 public:
  // Remembers why it failed, if it did, and gives the status.
  GameStatus Keep(Outcome outcome) {
    if (outcome.status == GAME_STATUS_OK) return GAME_STATUS_OK;
    std::lock_guard lock(mu_);
    text_ = std::move(outcome.text);
    return outcome.status;
  }
  // The length with the NUL; copies only what fits as a whole.
  uint32_t Copy(char* buffer, uint32_t capacity) {
    std::lock_guard lock(mu_);
    const auto needed = uint32_t(text_.size() + 1);
    if (buffer && capacity >= needed) std::memcpy(buffer, text_.c_str(), needed);
    return needed;
  }

 private:
  std::mutex mu_;
  std::string text_;
};

}  // namespace game_runtime
