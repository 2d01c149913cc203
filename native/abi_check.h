// Whether the core that was linked speaks our language, and what both sides will use.
//
// Messages go to standard error, a line each.
#pragma once

#include <cstdint>
#include <string>

#include "api/include/game_api.h"

namespace game_runtime {

inline constexpr uint32_t kHostAbiVersion = GAME_ABI_VERSION;

// What a desktop host always offers: all but the devices, automation and the remote.
inline constexpr uint64_t kHostCapabilities = 0xfc01feffbf0;

// Whether the core may be used; says why not.
bool CheckAbi();

// Why the core's last call failed, in its words; empty if it has none. The handle may be 0.
std::string CoreError(uint64_t handle);

// Whether a call of the core went well; else says what failed, in the core's words if it has
// any. The handle may be 0.
bool CheckStatus(uint64_t handle, GameStatus status, const char* what);

// The older of both versions; ours when they do not fit at all.
uint32_t CreateAbiVersion(uint32_t host, uint32_t bridge);

// The mask without what came after this version.
uint64_t HostCapabilitiesFor(uint64_t mask, uint32_t version);

// What is wrong with a core's mask; empty when nothing is.
std::string UnmetAbiRequirement(uint32_t version, uint64_t mask);
std::string UnmetCapabilityRequirement(uint64_t mask);

// What was agreed on for this run.
struct Agreement {
  uint32_t version = 0;
  uint64_t core = 0, host = 0;  // capabilities
  bool automation = false;      // the environment may play what the machine has not
  bool background_launch = false;
  bool events_only = false;  // there is no window at first
  bool simulated = false;    // automation plays the background launch
};
Agreement Negotiate();

}  // namespace game_runtime
