// Registration of the application, the table of running games, and what the host can
// ask without running anything.
//
// The application registers from a static object, maybe before this file's own statics
// are made, so its record needs no constructor. The table is made at first use and never
// destroyed. Both locks are held for a look-up or a change, never while the game runs.

#include "cbridge/frame.h"

#include <cxxabi.h>
#include <execinfo.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <unordered_map>

#include "base/once.h"

namespace cbridge {
namespace {

constexpr uint64_t kEveryCore =
    GAME_CAPABILITY_RENDER | GAME_CAPABILITY_AUDIO | GAME_CAPABILITY_ASSETS;
constexpr uint64_t kKnown = (GAME_CAPABILITY_TILE_COLOURS << 1) - 1;

constinit std::mutex configmutex;
constinit Config config;

struct Registry {
  std::mutex mu;
  uint64_t last = 0;
  std::unordered_map<uint64_t, std::shared_ptr<Entry>> entries;
};

Registry& registry() { return base::sole<Registry>(); }

// The text of the exception being handled, or its type when it has none.
std::string exceptiontext() {
  try {
    throw;
  } catch (const std::exception& e) {
    return e.what();
  } catch (...) {
    int status;
    std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(abi::__cxa_current_exception_type()->name(), nullptr, nullptr, &status),
        std::free);
    return name ? name.get() : "unknown exception";
  }
}

// Adds a line for each function on the stack, as far as a host has room for the text.
void addstacktrace(std::string& text) {
  std::array<void*, 32> frames;
  int count = backtrace(frames.data(), frames.size());
  std::unique_ptr<char*, decltype(&std::free)> names(backtrace_symbols(frames.data(), count),
                                                     std::free);
  for (int i = 0; names && i < count; ++i) {
    const std::string line = fmt::format("  {}\n", names.get()[i]);
    if (text.size() + line.size() >= GAME_DIAGNOSTIC_BYTES) return;
    text += line;
  }
}

}  // namespace

void Register(const Config& c) {
  if (!c.Factory || (c.Capabilities & (kEveryCore | ~kKnown))) {
    std::fputs("cbridge: invalid configuration\n", stderr);
    std::abort();
  }
  std::lock_guard lock(configmutex);
  config = c;
}

Config current() {
  std::lock_guard lock(configmutex);
  return config;
}

uint64_t capabilities(const Config& c) { return c.Factory ? c.Capabilities | kEveryCore : 0; }

uint64_t addgame(std::shared_ptr<Entry> entry) {
  Registry& all = registry();
  std::lock_guard lock(all.mu);
  all.entries.emplace(++all.last, std::move(entry));
  return all.last;
}

std::shared_ptr<Entry> findgame(uint64_t handle) {
  Registry& all = registry();
  std::lock_guard lock(all.mu);
  auto at = all.entries.find(handle);
  return at == all.entries.end() ? nullptr : at->second;
}

std::shared_ptr<Entry> removegame(uint64_t handle) {
  Registry& all = registry();
  std::lock_guard lock(all.mu);
  auto node = all.entries.extract(handle);
  return node ? std::move(node.mapped()) : nullptr;
}

void report(std::string_view where, std::string_view why) {
  fmt::print(stderr, "cbridge: {}: {}\n", where, why);
}

GameStatus fault(Entry* entry) noexcept {
  try {
    std::string text = fmt::format("panic: {}\n", exceptiontext());
    addstacktrace(text);
    if (entry)
      entry->diagnostic = std::move(text);
    else
      fmt::print(stderr, "cbridge: {}", text);
  } catch (...) {  // no memory left for a text
  }
  return GAME_STATUS_INTERNAL_ERROR;
}

}  // namespace cbridge

using namespace cbridge;

uint32_t game_abi_version() { return GAME_ABI_VERSION; }

uint32_t game_abi_struct_size(uint32_t id) {
  static constexpr uint32_t sizes[] = {
      0,
      sizeof(GameConfigV1),
      sizeof(GameInputV1),
      sizeof(GameLifecycleV1),
      sizeof(GameRenderCommandV1),
      sizeof(GameRenderCommandV2),
      sizeof(GameAudioEventV1),
      sizeof(GameAssetInfoV1),
      sizeof(GameConfigV2),
      sizeof(GameRawInputV1),
      sizeof(GameHostRequestV1),
      sizeof(GameFramebufferInfoV1),
      sizeof(GameRectV1),
      sizeof(GameVoiceHostV1),
      sizeof(GameVoiceConfigV1),
      sizeof(GameVoiceStatusV1),
      sizeof(GameCallsHostV1),
      sizeof(GameCallsStatusV1),
      sizeof(GameCallEventV1),
      sizeof(GameCallInfoV1),
  };
  static_assert(std::size(sizes) == GAME_STRUCT_CALL_INFO_V1 + 1);
  return id < std::size(sizes) ? sizes[id] : 0;
}

uint64_t game_abi_capabilities() { return capabilities(current()); }

GameStatus game_last_error(uint64_t game, char* out, uint32_t capacity, uint32_t* required) {
  if (!required) return GAME_STATUS_INVALID_ARGUMENT;
  std::shared_ptr<Entry> entry = findgame(game);
  if (!entry) return GAME_STATUS_INVALID_HANDLE;
  std::string_view text = entry->diagnostic;
  text = text.substr(0, text.find_last_not_of('\0') + 1);
  *required = uint32_t(text.size() + 1);
  if (capacity < *required) return GAME_STATUS_BUFFER_TOO_SMALL;
  if (!out) return GAME_STATUS_INVALID_ARGUMENT;
  text.copy(out, text.size());
  out[text.size()] = 0;
  return GAME_STATUS_OK;
}
