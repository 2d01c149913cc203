// What every exported function shares: the table of running games, and the boundary
// that turns what goes wrong inside the core into a status.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "api/include/game_api.h"
#include "api/runtime/instance.h"
#include "cbridge/cbridge.h"

namespace cbridge {

using base::Err;

class VoiceTable;
class CallsTable;

// A running game. Its fields change only on the host's thread.
struct Entry {
  std::unique_ptr<runtime::Instance> instance;
  std::unique_ptr<runtime::AssetService> assets;  // or none
  std::shared_ptr<VoiceTable> voice;              // lent by the host, or none
  std::shared_ptr<CallsTable> calls;              // lent by the host, or none
  uint64_t caps = 0;                              // of the core
  std::string diagnostic;                         // what game_last_error tells
};

// The registered application; no factory when there is none.
Config current();
uint64_t capabilities(const Config& config);

uint64_t addgame(std::shared_ptr<Entry> entry);  // gives the handle
std::shared_ptr<Entry> findgame(uint64_t handle);
std::shared_ptr<Entry> removegame(uint64_t handle);

// The game uses nothing of the host's from here on.
void withdrawtables(Entry& entry);

// How a call on a game ended. The text becomes the diagnostic; a failure without one
// leaves the diagnostic as it was.
struct Outcome {
  GameStatus status = GAME_STATUS_OK;
  std::string text = {};
};

inline Outcome outcome(const Err& err, GameStatus status = GAME_STATUS_GAME_ERROR) {
  return err ? Outcome{status, err.text()} : Outcome();
}

// For failures that have no handle to be asked with: "cbridge: where: why".
void report(std::string_view where, std::string_view why);

// Called in a catch block: the status of a fault. Its text becomes the entry's diagnostic, or
// without an entry goes to standard error.
GameStatus fault(Entry* entry) noexcept;

// The boundary around a function that works on a game.
template <class F>
GameStatus ongame(uint64_t handle, F&& body) {
  std::shared_ptr<Entry> entry = findgame(handle);
  if (!entry) return GAME_STATUS_INVALID_HANDLE;
  try {
    Outcome end = body(*entry);
    if (end.status == GAME_STATUS_OK || !end.text.empty()) entry->diagnostic = std::move(end.text);
    return end.status;
  } catch (...) {
    return fault(entry.get());
  }
}

// Gives the host a list: its length always, its elements when there is room for all.
template <class List, class Record, class Convert>
Outcome give(const List& list, Record* out, uint32_t capacity, uint32_t* required,
             std::string_view toosmall, std::string_view null, Convert&& convert) {
  *required = uint32_t(std::size(list));
  if (capacity < std::size(list)) return {GAME_STATUS_BUFFER_TOO_SMALL, std::string(toosmall)};
  if (!out && std::size(list) > 0) return {GAME_STATUS_INVALID_ARGUMENT, std::string(null)};
  for (const auto& element : list) *out++ = convert(element);
  return {};
}

}  // namespace cbridge
