// What host and core do together: pure functions of their two capability masks.
#pragma once

#include <cstdint>

#include "api/include/game_api.h"

namespace game_runtime {

// ---- both sides must have the capability ----

template <uint64_t kCapability>
constexpr bool OnBothSides(uint64_t core, uint64_t host) {
  return core & host & kCapability;
}

inline constexpr auto FitsWindow = OnBothSides<GAME_CAPABILITY_FIT_WINDOW>;
inline constexpr auto HandsCalls = OnBothSides<GAME_CAPABILITY_CALLS>;
inline constexpr auto HandsVoice = OnBothSides<GAME_CAPABILITY_VOICE>;
inline constexpr auto SendsPause = OnBothSides<GAME_CAPABILITY_PAUSE>;
inline constexpr auto SendsSteering = OnBothSides<GAME_CAPABILITY_STEERING>;
inline constexpr auto UsesGameTextures = OnBothSides<GAME_CAPABILITY_GAME_TEXTURES>;
inline constexpr auto SendsPointerMotion = OnBothSides<GAME_CAPABILITY_POINTER_MOTION>;
inline constexpr auto SendsVirtualSafeArea = OnBothSides<GAME_CAPABILITY_VIRTUAL_SAFE_AREA>;

// ---- the core must take raw input, too ----

// The core needs all bits of the capability, the host one of them.
constexpr bool SendsRawCapability(uint64_t capability, uint64_t core, uint64_t host) {
  uint64_t needed = capability | GAME_CAPABILITY_RAW_INPUT;
  return (core & needed) == needed && host & capability;
}

template <uint64_t kCapability>
constexpr bool AsRawInput(uint64_t core, uint64_t host) {
  return SendsRawCapability(kCapability, core, host);
}

inline constexpr auto SendsSystemTheme = AsRawInput<GAME_CAPABILITY_SYSTEM_THEME>;
inline constexpr auto SendsTouchInput = AsRawInput<GAME_CAPABILITY_TOUCH_INPUT>;
inline constexpr auto SendsSafeArea = AsRawInput<GAME_CAPABILITY_SAFE_AREA>;
inline constexpr auto SendsSoftKeyboard = AsRawInput<GAME_CAPABILITY_SOFT_KEYBOARD>;
inline constexpr auto SendsTextEditing = AsRawInput<GAME_CAPABILITY_TEXT_EDITING>;
inline constexpr auto SendsPinch = AsRawInput<GAME_CAPABILITY_PINCH>;
inline constexpr auto SendsFold = AsRawInput<GAME_CAPABILITY_FOLD>;
inline constexpr auto SendsExternalDisplays = AsRawInput<GAME_CAPABILITY_EXTERNAL_DISPLAY>;
inline constexpr auto SendsRemote = AsRawInput<GAME_CAPABILITY_REMOTE>;

// ---- the core alone decides ----

// Whether it makes requests of the host.
constexpr bool DrainsHostRequests(uint64_t core) { return core & GAME_CAPABILITIES_WITH_REQUESTS; }

// Whether closing the window is a question to the core, and not the end.
constexpr bool BridgeDecidesClose(uint64_t core) {
  constexpr uint64_t kNeeded = GAME_CAPABILITY_RAW_INPUT | GAME_CAPABILITY_WINDOW_CONTROL;
  return (core & kNeeded) == kNeeded;
}

}  // namespace game_runtime
